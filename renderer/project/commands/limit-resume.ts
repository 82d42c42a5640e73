import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { updateAgentRuntime } from '../../client/requests/agent-runtimes.ts'
import { getContextUsage, skipLimitResume } from '../../client/requests/conversations.ts'
import type { ProjectWindow } from '../window/project-window.ts'

/** Whether, and when, the agent goes on by itself after a usage limit. */
export async function readLimitResume(window: ProjectWindow, signal?: AbortSignal) {
  const conversationId = window.conversation.conversation?.id
  if (!conversationId) return
  try {
    const usage = await getContextUsage(window.projectId, conversationId, true)
    if (!signal?.aborted) window.set({ limitResume: usage?.limitResume })
  } catch {
    // Without an answer nothing is offered.
  }
}

export async function skipResume(window: ProjectWindow) {
  const conversationId = window.conversation.conversation?.id
  if (conversationId) await act(window, () => skipLimitResume(window.projectId, conversationId))
}

export async function changeAutoContinue(window: ProjectWindow, autoContinue: boolean) {
  const provider = window.conversation.settings.model?.provider
  if (isAgentRuntimeId(provider)) await act(window, () => updateAgentRuntime(provider, { autoContinue }))
}

async function act(window: ProjectWindow, request: () => Promise<unknown>) {
  try {
    await request()
    await readLimitResume(window)
  } catch (error) {
    window.report(error)
  }
}
