import type { ContextUsage } from '#shared/agent/conversation-view.ts'
import { getContextUsage } from '../../../client/requests/conversations.ts'
import { useRead } from '../../../client/use-read.ts'

interface ContextUsageOptions {
  projectId: string
  conversationId: string
  /** The model's provider and id. */
  model: string
  running: boolean
  /** An exact answer is wanted, which may have to wake the agent. */
  wanted: boolean
  /** Anything else after which the exact answer may be another. */
  condition: string
}

/** How full the conversation is: exactly where that is asked for, else as far as it is known. */
export function useContextUsage(options: ContextUsageOptions): {
  exact: ContextUsage | undefined
  shown: ContextUsage | undefined
} {
  const { projectId, conversationId, model, running, wanted, condition } = options
  const read = async (passive: boolean) => (await getContextUsage(projectId, conversationId, passive)) ?? null
  const exact = useRead(
    ['context-usage', projectId, conversationId, model, running, condition],
    () => read(false),
    { enabled: wanted },
  )
  const known = useRead(['known-context-usage', projectId, conversationId, model], () => read(true), {
    enabled: !running,
    keepPrevious: true,
  })

  const current = (wanted && exact.data) || undefined
  return { exact: current, shown: current ?? known.data ?? undefined }
}
