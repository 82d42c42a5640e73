import type { UploadedAttachment } from '#shared/agent/api.ts'
import type { PluginMention } from '#shared/agent/turns.ts'
import type { NewProject } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { createConversation } from '../../client/requests/conversations.ts'
import { setProjectPluginOn } from '../../client/requests/plugins.ts'
import { flushPendingSave } from '../../navigation/pending-save.ts'
import type { AttachmentDraft } from '../../widgets/composer/attachments/attachment-drafts.ts'
import { uploadAttachments } from '../../widgets/composer/attachments/upload-attachments.ts'
import type { FirstMessage } from '../../widgets/composer/home/first-message.ts'
import { rememberPrompt } from '../../widgets/composer/prompts/prompt-history.ts'
import { createProject } from '../../widgets/project-list/create-project.ts'

/** The conversation that a new project begins with; its first message is still to be sent. */
export interface StartedConversation {
  conversationId: string
  prompt: string
  mentions: PluginMention[]
  mode: FirstMessage['mode']
  attachments: UploadedAttachment[]
}

interface CreatedProject {
  project: ProjectRecord
  started?: StartedConversation
}

interface ProjectPlan {
  fields: NewProject
  turnOn: readonly string[]
  message?: {
    text: string
    mentions: PluginMention[]
    mode: FirstMessage['mode']
    attachments: AttachmentDraft[]
  }
}

/** Creates one project. A retry resumes after the failed step, as long as the project's fields are the same. */
export class ProjectCreation {
  #attempt: { key: string; project: ProjectRecord; conversationId?: string } | undefined

  /** `undefined` when the signal aborted. */
  async run(
    { fields, turnOn, message }: ProjectPlan,
    signal: AbortSignal,
  ): Promise<CreatedProject | undefined> {
    await flushPendingSave()
    if (signal.aborted) return undefined

    const key = JSON.stringify(fields)
    if (this.#attempt?.key !== key) this.#attempt = { key, project: await createProject(fields) }
    const attempt = this.#attempt
    const { project } = attempt
    for (const plugin of turnOn) await setProjectPluginOn(project.id, plugin, true)

    const text = message?.text.trim()
    if (!message || (!text && message.attachments.length === 0)) {
      return signal.aborted ? undefined : { project }
    }
    attempt.conversationId ??= (await createConversation(project.id)).id
    const attachments = await uploadAttachments(project.id, crypto.randomUUID(), message.attachments)
    const { mentions, mode } = message
    rememberPrompt({ prompt: text!, mentions })
    if (signal.aborted) return undefined
    const { conversationId } = attempt
    return { project, started: { conversationId, prompt: text!, mentions, mode, attachments } }
  }
}
