/*
 * Keeps `limitResume` in window state in line with the service. Skipping the resume and switching
 * automatic continuation both go through `act`, which rereads the value after a successful
 * request.
 */
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { updateAgentRuntime } from '../../client/requests/agent-runtimes.ts'
import { getContextUsage, skipLimitResume } from '../../client/requests/conversations.ts'
import type { ProjectWindow } from '../window/project-window.ts'

/** Reads whether and when the agent continues automatically after a usage limit. */
export async function readLimitResume(projectWindow: ProjectWindow, signal?: AbortSignal) {
  const conversationId = projectWindow.conversation.conversation?.id
  if (!conversationId) return
  try {
    const usage = await getContextUsage(projectWindow.projectId, conversationId, true)
    // An aborted signal keeps a late answer out of the state. An answer without usage clears the
    // old value.
    if (!signal?.aborted) projectWindow.set({ limitResume: usage?.limitResume })
  } catch {
    // Without an answer nothing is offered.
  }
}

export async function skipResume(projectWindow: ProjectWindow) {
  const conversationId = projectWindow.conversation.conversation?.id
  if (conversationId) await act(projectWindow, () => skipLimitResume(projectWindow.projectId, conversationId))
}

export async function changeAutoContinue(projectWindow: ProjectWindow, autoContinue: boolean) {
  const provider = projectWindow.conversation.settings.model?.provider
  // Also false when no model is set, and then no request is sent.
  if (isAgentRuntimeId(provider))
    await act(projectWindow, () => updateAgentRuntime(provider, { autoContinue }))
}

async function act(projectWindow: ProjectWindow, request: () => Promise<unknown>) {
  try {
    await request()
    // This read swallows its own failure, so only an error of `request` is reported.
    await readLimitResume(projectWindow)
  } catch (error) {
    projectWindow.report(error)
  }
}
