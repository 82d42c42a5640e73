/*
 * Posts a prompt to a conversation along with what the window holds for it at that moment: the
 * design, the preview picks and the contexts of plugin panels. `windowContexts` builds that list
 * both for sending and for the composer's chips, and `removeContext` takes back one of its keys,
 * telling the sources apart by prefix. A successful post clears the sent picks and refreshes the
 * settings. A failure is reported, and may also open the plugin panel that the error names.
 */
import type { UploadedAttachment } from '#shared/agent/api.ts'
import type { PluginMention, PromptReference } from '#shared/agent/turns.ts'
import { previewElementContext, type PreviewPick } from '#shared/preview/preview-element-context.ts'
import { ApiError, ServiceUnavailableError } from '../../client/api-error.ts'
import { postTurn, getConversation } from '../../client/requests/conversations.ts'
import { notifyPromptSent } from '../../shell/notifications/desktop-notifications.ts'
import { openPluginPanel } from '../plugins/window-panels.ts'
import type { MessageContext, ProjectWindow, WindowContext, WindowState } from '../window/project-window.ts'
import { rememberSkills } from './skill-follow-up.ts'

interface OutgoingMessage {
  /** Default: the open one. */
  conversationId?: string
  prompt: string
  mentions?: readonly PluginMention[]
  mode: 'normal' | 'planning'
  attachments?: readonly Pick<UploadedAttachment, 'id' | 'batchId'>[]
  references?: readonly PromptReference[]
  /** What the composer adds itself. */
  contexts?: readonly MessageContext[]
}

/**
 * The cut falls on the end of the list, where the panels' contexts are: 2 of the message's own, 1
 * design, 8 picks and 3 panels make 14, so the last two panels are dropped.
 */
const MAX_TURN_CONTEXTS = 12
const MAX_PLUGIN_PANEL_CONTEXTS = 3

/**
 * Sends a message with what the window has gathered for it. True when the service took it, `undefined` when its answer
 * never came.
 */
export async function sendTurn(
  projectWindow: ProjectWindow,
  message: OutgoingMessage,
): Promise<boolean | undefined> {
  const { projectId } = projectWindow
  const conversationId = message.conversationId ?? projectWindow.conversation.conversation?.id
  if (!projectWindow.conversation.project || !conversationId) return false

  projectWindow.host.followLatest()
  projectWindow.notice()
  try {
    await projectWindow.state.creatingConversation
    // The message is for the model that the person has just chosen.
    if ((await projectWindow.state.changingSettings) === false) return false
    // The contexts are read from the state after this wait, so a change made during the save goes
    // along in its new form.
    await projectWindow.savePanel?.()
    notifyPromptSent()
    // Picks added while the post is under way aren't in this array and stay for the next message:
    // with a and b sent and c added meanwhile, c is left.
    const { picks } = projectWindow.state
    const contexts = [
      ...(message.contexts ?? []),
      ...windowContexts(projectWindow.state).map(({ context }) => context),
    ]
    // The sizes must be read before the post, since the agent may change skills as soon as it has
    // the prompt.
    if (contexts.some(({ kind }) => kind === 'skill-request'))
      await rememberSkills(projectWindow, conversationId)

    const { prompt, references, mode, mentions, attachments = [] } = message
    await postTurn(projectId, conversationId, {
      prompt,
      references,
      mode,
      mentions,
      attachments,
      contexts: contexts.slice(0, MAX_TURN_CONTEXTS),
    })
    void refreshSettings(projectWindow, conversationId)
    projectWindow.set({
      picks: projectWindow.state.picks.filter((pick) => !picks.includes(pick)),
      composerStatus: undefined,
    })
    if (attachments.length > 0) projectWindow.raiseWorkspaceRevision()
    return true
  } catch (error) {
    showNeededPanel(projectWindow, error)
    projectWindow.report(error)
    return error instanceof ServiceUnavailableError ? undefined : false
  }
}

type ContextSources = Pick<
  WindowState,
  'designContext' | 'removedDesignKey' | 'picks' | 'panelContexts' | 'removedPanelKeys'
>

/** What the next message takes along, in the order in which the composer shows it. */
export function windowContexts(sources: ContextSources): WindowContext[] {
  const { designContext, removedDesignKey, picks, panelContexts, removedPanelKeys } = sources
  // The key holds the text, so a removed design comes back once its text differs from the removed
  // one.
  const design = designContext && { key: `design:${designContext.text}`, context: designContext }
  // Removed panels are left out before the limit applies, so removing one of four lets the fourth
  // in.
  return [
    ...(design && design.key !== removedDesignKey ? [design] : []),
    ...picks.map((pick) => ({ key: pickKey(pick), context: previewElementContext(pick) })),
    ...Object.values(panelContexts)
      .flatMap((each) => (each && !removedPanelKeys.includes(each.key) ? [each] : []))
      .slice(0, MAX_PLUGIN_PANEL_CONTEXTS),
  ]
}

export function removeContext(projectWindow: ProjectWindow, key: string) {
  // Design and panel contexts stay in the state and are only hidden by key, whereas a pick is
  // dropped from it. Picks with the same path and selector share a key and go together.
  if (key.startsWith('design:')) return projectWindow.set({ removedDesignKey: key })
  if (key.startsWith('panel:')) {
    return projectWindow.set({ removedPanelKeys: [...projectWindow.state.removedPanelKeys, key] })
  }
  projectWindow.set({ picks: projectWindow.state.picks.filter((pick) => pickKey(pick) !== key) })
}

function pickKey({ path, selector }: PreviewPick) {
  return `preview:${path}:${selector}`
}

/** A conversation gets its model with its first message. */
export async function refreshSettings(projectWindow: ProjectWindow, conversationId: string) {
  if (projectWindow.conversation.settings.model) return
  try {
    const { settings } = await getConversation(projectWindow.projectId, conversationId)
    projectWindow.dispatch({ type: 'conversation-settings', settings, conversationId })
  } catch {
    // The conversation's next event refreshes the settings.
  }
}

/** Opens the plugin panel in which the project must be set up first. Returns false for any other error. */
export function showNeededPanel(projectWindow: ProjectWindow, error: unknown): boolean {
  if (!(error instanceof ApiError) || error.code !== 'project-not-ready' || !error.panel) return false
  // The last colon divides, so the first part may contain colons itself: `a:b:c` gives `a:b` and
  // `c`.
  const end = error.panel.lastIndexOf(':')
  void openPluginPanel(projectWindow, error.panel.slice(0, end), error.panel.slice(end + 1))
  return true
}
