import { useEffect, useRef, useState } from 'react'
import type { ComposerCapabilities } from '#shared/plugins/composer-capabilities.ts'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { getConversationCapabilities } from '../../client/requests/conversations.ts'
import { holdPreviewLease, releasePreviewLease } from '../../client/requests/preview.ts'
import { useRuntimeState } from '../../client/use-runtime-state.ts'
import type { InitialPrompt } from '../../navigation/initial-prompts.ts'
import { NO_CAPABILITIES } from '../../widgets/composer/mentions/capabilities.ts'
import { followInitialPrompt } from '../commands/initial-prompt.ts'
import { readLimitResume } from '../commands/limit-resume.ts'
import { announceSkills } from '../commands/skill-follow-up.ts'
import { isFollowing, openWindow, showComposerOf, stopFollowing, switchConversation } from './open-window.ts'
import type { ProjectWindow } from './project-window.ts'
import { useWindowState } from './use-project-window.ts'
import { isBusy, isConnected, isRunning } from './window-values.ts'
import '../texts.ts'

/** Opens the project, again after each restart of the service, and shows the conversation that the address names. */
export function useOpenWindow(projectWindow: ProjectWindow, wanted: string | undefined) {
  const { status, generation } = useRuntimeState()
  useEffect(() => {
    const opening = new AbortController()
    void openWindow(projectWindow, opening.signal)
    return () => {
      opening.abort()
      stopFollowing(projectWindow)
    }
  }, [projectWindow, status, generation])

  const loaded = useWindowState(({ conversation }) => conversation.conversation?.id)
  const isOpen = useWindowState(
    ({ conversation }) => conversation.project !== undefined && conversation.phase !== 'fatal',
  )
  const isReady = isOpen && status === 'ready'
  useEffect(() => {
    if (!isReady || !wanted) return
    // After a restart of the service `openWindow` brings the conversation back.
    const isReopening = projectWindow.conversation.connection === 'reconnecting'
    // Back at the loaded conversation before another one had loaded: its events must be subscribed to again.
    if (wanted === loaded && (isReopening || isFollowing(projectWindow))) return
    if (wanted !== loaded && showComposerOf(projectWindow, wanted)) return // this runs again, for what is shown now
    const switching = new AbortController()
    void switchConversation(projectWindow, wanted, switching.signal)
    return () => switching.abort()
  }, [projectWindow, wanted, loaded, isReady])
}

const LEASE_RENEWAL = 20_000

/**
 * Keeps the game running while the window is open. Returns true once the service has restarted since the window opened.
 */
export function usePreviewLease(projectWindow: ProjectWindow): boolean {
  const { status, generation } = useRuntimeState()
  const [firstGeneration] = useState(generation)
  const paused = status !== 'ready' || generation !== firstGeneration
  const hasPreview = useWindowState(
    ({ conversation: { project }, unfinishedRestore }) =>
      project !== undefined && supportsWebPreview(project) && !unfinishedRestore,
  )
  const { projectId } = projectWindow
  useEffect(() => {
    if (!hasPreview || status !== 'ready') return
    const leaseId = crypto.randomUUID()
    const ignore = () => {} // the next renewal tries again, and a lost lease ends by itself
    holdPreviewLease(projectId, leaseId, true, paused).catch(ignore)
    const timer = setInterval(() => void holdPreviewLease(projectId, leaseId).catch(ignore), LEASE_RENEWAL)
    return () => {
      clearInterval(timer)
      releasePreviewLease(projectId, leaseId).catch(ignore)
    }
    // `paused` only affects the first hold; it changes only together with the generation.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [projectId, hasPreview, status, generation])
  return paused
}

/** Loads the plugins and skills that a message may mention. */
export function useCapabilities(projectWindow: ProjectWindow) {
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  const connected = useWindowState(isConnected)
  const pluginsRevision = useWindowState((state) => state.pluginsRevision)
  const workspaceRevision = useWindowState((state) => state.workspaceRevision) // skills are files of the project
  const provider = useWindowState(({ conversation }) => conversation.settings.model?.provider)
  useEffect(() => {
    if (!conversationId || !connected) return projectWindow.set({ capabilities: NO_CAPABILITIES })
    let current = true
    getConversationCapabilities(projectWindow.projectId, conversationId).then(
      (capabilities) => current && projectWindow.set({ capabilities: capabilities as ComposerCapabilities }),
      () => current && projectWindow.set({ capabilities: NO_CAPABILITIES }),
    )
    return () => {
      current = false
    }
  }, [projectWindow, conversationId, connected, pluginsRevision, workspaceRevision, provider])
}

/** Shows the prompt that the project was made with until the service has taken it. */
export function useInitialPrompt(
  projectWindow: ProjectWindow,
  initial: InitialPrompt | undefined,
  onHandled: () => void,
) {
  const followed = useRef<InitialPrompt>(undefined)
  const isLoaded = useWindowState(
    (state) => isConnected(state) && state.conversation.conversation?.id === initial?.conversationId,
  )
  useEffect(() => {
    if (!initial || !isLoaded || followed.current === initial) return
    followed.current = initial
    void followInitialPrompt(projectWindow, initial).then(onHandled)
  }, [projectWindow, initial, isLoaded, onHandled])
}

/** The follow-up reads and announcements once the agent is idle. */
export function useAfterTurns(projectWindow: ProjectWindow) {
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  const failedTurn = useWindowState(
    ({ conversation }) => conversation.turns.findLast(({ status }) => status === 'failed')?.id,
  )
  const running = useWindowState(isRunning)
  const isNew = useWindowState((state) => state.creatingConversation !== undefined)
  const changingFiles = useWindowState((state) => state.changingFiles)
  const provider = useWindowState(({ conversation }) => conversation.settings.model?.provider)
  const profiles = useWindowState(({ conversation }) => conversation.settings.accountProfiles)
  useEffect(() => {
    if (isNew) return
    const reading = new AbortController()
    projectWindow.set({ limitResume: undefined })
    void readLimitResume(projectWindow, reading.signal)
    return () => reading.abort()
  }, [projectWindow, conversationId, isNew, failedTurn, running, changingFiles, provider, profiles])

  const resting = useWindowState((state) => {
    const { phase, pendingPrompts } = state.conversation
    return phase === 'ready' && !isBusy(state) && pendingPrompts.length === 0
  })
  useEffect(() => {
    if (resting) void announceSkills(projectWindow)
  }, [projectWindow, resting])
}
