import { useState } from 'react'
import type { PendingPrompt, ScheduledMessage } from '#shared/agent/conversation-view.ts'
import { canvasDocumentPath } from '#shared/canvas/canvas-document.ts'
import { distinctMentions } from '#shared/plugins/plugin-mentions.ts'
import { skillRequestContext } from '#shared/skills/skill-request.ts'
import { getCanvasDocument } from '../../canvas/client/canvas-requests.ts'
import { errorText } from '../../client/api-error.ts'
import { t } from '../../i18n/translate.ts'
import { hasLostFocus } from '../../ui/behavior/lost-focus.ts'
import { addAttachments, type AttachmentDraft } from '../../widgets/composer/attachments/attachment-drafts.ts'
import { uploadAttachments } from '../../widgets/composer/attachments/upload-attachments.ts'
import {
  hasContent,
  type ComposerDraft,
  type SendingMessage,
} from '../../widgets/composer/drafts/composer-draft.ts'
import type { ComposerDraftSession } from '../../widgets/composer/drafts/composer-drafts.ts'
import { presentMentions } from '../../widgets/composer/mentions/mention-suggestions.ts'
import {
  isCompactCommand,
  isPlanCommand,
  parseCompactCommand,
} from '../../widgets/composer/prompts/prompt-commands.ts'
import { compact, removeQueued, removeScheduled, schedule } from '../commands/answers.ts'
import { designReferenceTo } from '../commands/next-message.ts'
import { sendTurn } from '../commands/send-turn.ts'
import { useProjectWindow } from '../window/use-project-window.ts'
import { sentSkillRequest, skillRequestLabel } from './skill-request.ts'
import './texts.ts'
import type { useChatDraft } from './use-chat-draft.ts'
import { isLaterCommand, laterCommandText, parseLaterCommand } from './waiting/later-command.ts'
import { putBack } from './waiting/sending-messages.ts'

interface ComposerConditions {
  conversationId: string
  /** The conversation's events arrive. */
  ready: boolean
  running: boolean
  stopping: boolean
  blocked: boolean
  canPublish: boolean
}

/** Messages of one draft are sent one after another. */
const deliveries = new WeakMap<ComposerDraftSession, Promise<void>>()

/** What the person does with a draft: send it now or later, or one of the commands that can be typed. */
export function useComposerActions(
  { session, input, replace, remember, setCursor }: ReturnType<typeof useChatDraft>,
  { conversationId, ready, running, stopping, blocked, canPublish }: ComposerConditions,
) {
  const projectWindow = useProjectWindow()
  const [error, setError] = useState<string>()
  const isIdle = !blocked && !running && !stopping

  /** Frees the box for the next message. One that the service refuses comes back into it. */
  const submit = (text: string, send: (sent: SendingMessage) => Promise<boolean | undefined>) => {
    const message = session.send(text)
    const prompt = message.prompt.trim()
    remember({ prompt, mentions: presentMentions(prompt, message.mentions) })
    setError(undefined)
    setCursor(0)
    input.current?.focus()

    const deliver = async () => {
      await projectWindow.state.creatingConversation?.catch(() => {}) // which tells, and takes the messages back
      if (!session.getSnapshot().sending.includes(message)) return // the one before it was refused
      const isTaken = await send(message).catch((failure: unknown) => {
        setError(errorText(failure))
        return false
      })
      if (isTaken) {
        session.sent(message)
      } else if (isTaken === undefined) {
        session.interrupt(message)
      } else {
        await putBack(session, input, () => {
          const { sending } = session.getSnapshot()
          return sending.slice(sending.indexOf(message)) // those behind it are for after it
        })
        if (hasLostFocus()) input.current?.focus()
      }
    }
    deliveries.set(session, (deliveries.get(session) ?? Promise.resolve()).then(deliver))
  }

  const send = () => {
    const { prompt, reference } = session.getSnapshot()
    const typed = prompt.trim()
    const text = reference ? selectedTextPrompt(reference.text, typed) : typed
    submit(text, async (sent) => {
      const { designReference, skillRequest } = sent
      const added = await uploadAttachments(projectWindow.projectId, crypto.randomUUID(), sent.attachments)
      return sendTurn(projectWindow, {
        conversationId,
        prompt: text,
        mentions: presentMentions(typed, sent.mentions),
        mode: sent.planning ? 'planning' : 'normal',
        attachments: [...(sent.uploaded ?? []), ...added],
        references: designReference?.references,
        contexts: [
          ...(skillRequest ? [skillRequestContext(skillRequest, skillRequestLabel(skillRequest))] : []),
          ...(designReference ? [designReference.context] : []),
        ],
      })
    })
  }

  const sendLater = () => {
    const draft = session.getSnapshot()
    if (!/^\s*\/later\s/i.test(draft.prompt)) {
      const rest = draft.prompt.replace(/^\s*\/\S*\s*/, '')
      return replace(`/later ${rest}`, draft.mentions, '/later '.length)
    }
    if (blocked) return
    const message = parseLaterCommand(draft.prompt)
    const problem = draft.planning
      ? 'planning'
      : !isTextOnly(draft)
        ? 'textOnly'
        : message
          ? undefined
          : 'invalid'
    if (problem || !message) return setError(t(`later.${problem}`))
    submit(message.prompt, () => schedule(projectWindow, conversationId, message))
  }

  /** Moves a waiting message back into the box, above what is being written there. */
  const takeBack = (prompt: string, message: TakenMessage) => {
    setError(undefined)
    const written = session.getSnapshot()
    const text = written.prompt.trim() ? `${prompt}\n${written.prompt}` : prompt
    replace(text, distinctMentions([...(message.mentions ?? []), ...written.mentions]), prompt.length)
    session.update({
      skillRequest: sentSkillRequest(message.contexts) ?? written.skillRequest,
      designReference: sentDesignReference(message) ?? written.designReference,
    })
  }

  const compactNow = () => {
    const { prompt } = session.getSnapshot()
    const instructions = parseCompactCommand(prompt)?.instructions
    if (isCompactCommand(prompt)) replace('') // the menu also offers it while a message is being written
    void compact(projectWindow, instructions || undefined)
  }

  const togglePlanning = () => {
    session.update(({ planning }) => ({ planning: !planning }))
    input.current?.focus()
  }

  const publish = () => projectWindow.set({ publishDialog: 'open' })

  return {
    error,
    showError: (message: string) => setError(message),
    sendLater,
    compactNow,
    togglePlanning,
    publish,

    /** For the send key and button. A typed command takes precedence over sending. */
    submit: () => {
      const draft = session.getSnapshot()
      const { prompt } = draft
      if (isLaterCommand(prompt)) return sendLater()
      if (canPublish && !blocked && prompt.trim().toLowerCase() === '/publish') {
        replace('')
        return publish()
      }
      if (isIdle && parseCompactCommand(prompt)) return ready ? compactNow() : undefined
      if (isIdle && isPlanCommand(prompt)) {
        replace('')
        return togglePlanning()
      }
      if (!blocked && !stopping && hasContent(draft)) send()
    },

    attach: (added: AttachmentDraft[]) => {
      setError(undefined)
      try {
        session.update({ attachments: addAttachments(session.getSnapshot().attachments, added) })
        input.current?.focus()
      } catch (failure) {
        setError(errorText(failure))
      }
    },

    /** Attaches the project's main design document. */
    referenceDesign: async () => {
      setError(undefined)
      try {
        const main = await getCanvasDocument(projectWindow.projectId)
        if (!main) return setError(t('composer.noDesign'))
        const { id, title } = main.document
        session.update({ designReference: designReferenceTo({ source: canvasDocumentPath(id), title }) })
      } catch (failure) {
        setError(errorText(failure))
      } finally {
        input.current?.focus()
      }
    },

    editQueued: async (message: PendingPrompt) => {
      if (blocked || !(await removeQueued(projectWindow, message.turnId))) return
      takeBack(message.prompt, message)
    },

    editScheduled: async (message: ScheduledMessage) => {
      if (blocked || !(await removeScheduled(projectWindow, message.id))) return
      takeBack(message.missed ? message.prompt : laterCommandText(message), message)
      const { attachments } = message
      if (attachments) session.update(({ uploaded = [] }) => ({ uploaded: [...uploaded, ...attachments] }))
    },
  }
}

type TakenMessage = Pick<ScheduledMessage, 'mentions' | 'references' | 'contexts'>

/** The design document that a message referred to, of which only its path and title were kept. */
function sentDesignReference({ references = [], contexts = [] }: TakenMessage) {
  const source = references[0]?.path
  const document = contexts.find(({ kind }) => kind === 'design-document')
  return source && document ? designReferenceTo({ source, title: document.label }) : undefined
}

function isTextOnly(draft: ComposerDraft) {
  const { prompt, mentions, attachments, uploaded, reference, designReference, skillRequest } = draft
  const hasFiles = attachments.length > 0 || Boolean(uploaded?.length)
  const hasMentions = presentMentions(prompt, mentions).length > 0
  return !hasFiles && !hasMentions && !reference && !designReference && !skillRequest
}

function selectedTextPrompt(selected: string, prompt: string) {
  return `[Selected text]\n${selected.trim()}\n\n[User prompt]\n${prompt}`
}
