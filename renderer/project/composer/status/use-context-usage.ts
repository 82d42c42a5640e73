import type { ContextUsage } from '#shared/agent/conversation-view.ts'
import { getContextUsage } from '../../../client/requests/conversations.ts'
import { useRead } from '../../../client/use-read.ts'

interface ContextUsageOptions {
  projectId: string
  conversationId: string
  /** The model's provider and id. */
  model: string
  running: boolean
  /** The service has created the conversation. */
  ready: boolean
  /** Requests the exact usage, which may have to load the agent's session. */
  wanted: boolean
  /** Any other input whose change invalidates the exact usage. */
  condition: string
}

/** How full the context is: exact when `wanted`, else the last known value. */
export function useContextUsage(options: ContextUsageOptions): {
  exact: ContextUsage | undefined
  shown: ContextUsage | undefined
} {
  const { projectId, conversationId, model, running, ready, wanted, condition } = options
  const read = async (passive: boolean) => (await getContextUsage(projectId, conversationId, passive)) ?? null
  const exact = useRead(
    ['context-usage', projectId, conversationId, model, running, condition],
    () => read(false),
    { enabled: ready && wanted },
  )
  const known = useRead(['known-context-usage', projectId, conversationId, model], () => read(true), {
    enabled: ready && !running,
    keepPrevious: true,
  })

  const current = (wanted && exact.data) || undefined
  return { exact: current, shown: current ?? known.data ?? undefined }
}
