import { createStore } from 'zustand'
import type { ContextUsage } from '#shared/agent/conversation-view.ts'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import type { ComposerCapabilities } from '#shared/plugins/composer-capabilities.ts'
import type { PluginUiParams } from '#shared/plugins/pages/methods.ts'
import type { RunningPluginCommand } from '#shared/plugins/plugin-views.ts'
import type { GameTuningState } from '#shared/preview/game-tuning.ts'
import type { PreviewPick } from '#shared/preview/preview-element-context.ts'
import { errorText } from '../../client/api-error.ts'
import { notifyPluginsChanged } from '../../client/plugin-changes.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import type { FollowWork, useToast } from '../../ui/overlays/toast.tsx'
import { NO_CAPABILITIES } from '../../widgets/composer/mentions/capabilities.ts'
import type { PanelId } from '../../widgets/panel-layout/panels.ts'
import {
  conversationStateReducer,
  INITIAL_CONVERSATION,
  type ConversationAction,
  type ConversationState,
} from '../conversation/conversation-state.ts'
import { NO_CONTRIBUTIONS, type PluginContributions } from '../plugins/plugin-contributions.ts'

/** Something that goes to the agent with the next message. */
export interface MessageContext {
  kind: 'design-document' | 'canvas-board' | 'preview-element' | 'plugin-panel' | 'skill-request'
  label: string
  text: string
}

/** A context that the window has gathered. `key` changes with its content. */
export interface WindowContext {
  key: string
  context: MessageContext
}

export interface FileChange {
  paths: string[]
  truncated: boolean
}

/** The window's whole state. Its parts select what they render. */
export interface WindowState {
  conversation: ConversationState
  conversations: ConversationSummary[]
  capabilities: ComposerCapabilities

  /** A restore gives the workspace a new version, which remounts its panels. */
  workspaceVersion: string
  /** Rises when the project's files may have changed. */
  workspaceRevision: number
  /** Rises when the project's plugins or what they bring may have changed. */
  pluginsRevision: number
  contributions: PluginContributions
  /** By panel key: the state that a plugin's panel was opened with, until its page has heard it. */
  panelOpenings: Record<string, { state: unknown }>
  /** Addresses that wait for the Browser panel to open them. */
  browserRequests: { url: string }[]
  /** What changed on disk since plugin pages were last told. */
  changedFiles?: FileChange
  /** A restore or an undo was cut off and waits for the person. */
  unfinishedRestore: boolean

  /** Only one of these actions runs at a time. */
  creatingConversation?: Promise<unknown>
  /** The change of the conversation's model or account that is under way; false when it failed. */
  changingSettings?: Promise<boolean>
  changingFiles: boolean
  sendingInitialPrompt: boolean
  publishing: boolean
  /** This window runs it, so that the service may not know of it: a plugin publishes, or the person signs in first. */
  publishesHere?: boolean
  exporting?: 'project' | 'web' | 'cancelling'
  removing?: boolean

  /** What the composer says under itself, apart from failures. */
  composerStatus?: string
  limitResume?: ContextUsage['limitResume']
  /** What the design or canvas panel shows. The person may have removed it from the message. */
  designContext?: MessageContext
  removedDesignKey?: string
  picks: PreviewPick[]
  /** By panel key: what the pages of visible panels add to the message, and the keys that the person removed. */
  panelContexts: Record<string, WindowContext | undefined>
  removedPanelKeys: string[]
  /** The size that the person chose for the game, in place of the project's own. */
  gameViewport?: { id: string; inPlaceOf: string }
  /** The file that the code panel shows. */
  shownFile?: string
  /** The page of the game in which the person picks an element. */
  pickingClient?: string
  tuning?: GameTuningState
  commandProgress?: { command: string; message: string }
  runningCommands: readonly RunningPluginCommand[]
  pluginQuestion?: {
    plugin: string
    request: PluginUiParams['ui.confirm']
    answer: (confirmed: boolean) => void
  }
  /** The plugin whose log is open. */
  pluginLog?: string
  openLink?: { url: string; message?: string }
  /** Each request has a new id, so that one path can be asked for again. */
  openFile?: { path: string; id: number }
  /** Shown with what the agent would be asked. */
  buildFailure?: { message: string; prompt: string }
  publishDialog?: 'open' | 'success'
  dialog?: 'plugins' | 'skills' | 'remove'
  /** The tab on which the project's settings are open. */
  settingsDialog?: 'general' | 'workspace'
}

/** What the window asks of the page around it. */
interface WindowHost {
  /** The conversation that the address names. */
  conversationId?: string
  openConversation: (conversationId: string, replace?: boolean) => void
  showPanel: (panel: PanelId) => void
  /** `restore` brings the layout back, unless the person has changed it meanwhile. */
  showPanelBriefly: (panel: PanelId) => { body: HTMLElement; restore: () => void }
  followLatest: () => void
  toast: ReturnType<typeof useToast>
  followWork: FollowWork
}

export class ProjectWindow {
  readonly projectId: string
  readonly store
  #host: WindowHost
  /** Saves the design or canvas panel. The open panel registers itself here. */
  savePanel: (() => Promise<unknown> | undefined) | undefined

  constructor(projectId: string, host: WindowHost) {
    this.projectId = projectId
    this.#host = host
    this.store = createStore<WindowState>(() => ({
      conversation: INITIAL_CONVERSATION,
      conversations: [],
      capabilities: NO_CAPABILITIES,
      workspaceVersion: getWorkspaceVersion(projectId),
      workspaceRevision: 0,
      pluginsRevision: 0,
      contributions: NO_CONTRIBUTIONS,
      panelOpenings: {},
      browserRequests: [],
      unfinishedRestore: false,
      changingFiles: false,
      sendingInitialPrompt: false,
      publishing: false,
      picks: [],
      panelContexts: {},
      removedPanelKeys: [],
      runningCommands: [],
    }))
  }

  get host(): WindowHost {
    return this.#host
  }

  /** Returns the function that withdraws it. */
  registerPanelSave(save: () => Promise<unknown>): () => void {
    this.savePanel = save
    return () => {
      if (this.savePanel === save) this.savePanel = undefined
    }
  }

  /** Updates the host's callbacks when the page re-renders. */
  setHost(host: WindowHost) {
    this.#host = host
  }

  get state(): WindowState {
    return this.store.getState()
  }

  get conversation(): ConversationState {
    return this.state.conversation
  }

  set(change: Partial<WindowState>) {
    this.store.setState(change)
  }

  dispatch(action: ConversationAction) {
    const conversation = conversationStateReducer(this.conversation, action)
    if (conversation !== this.conversation) this.set({ conversation })
  }

  /** Shows a message above the composer, or clears it. */
  notice(message?: string) {
    if (message !== this.conversation.notice) this.dispatch({ type: 'notice', message })
  }

  report(error: unknown) {
    this.notice(errorText(error))
  }

  raiseWorkspaceRevision() {
    this.set({ workspaceRevision: this.state.workspaceRevision + 1 })
  }

  /** Only where the desktop shell offers the Browser panel. */
  readonly openInBrowser = (url: string) => {
    this.set({ browserRequests: [...this.state.browserRequests, { url }] })
    this.#host.showPanel('browser')
  }

  raisePluginsRevision() {
    this.set({ pluginsRevision: this.state.pluginsRevision + 1 })
    notifyPluginsChanged() // for the canvas and the asset sources
  }
}
