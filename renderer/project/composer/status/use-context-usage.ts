import { useEffect, useState } from 'react'
import type { ContextUsage } from '#shared/agent/conversation-view.ts'
import { getContextUsage } from '../../../client/requests/conversations.ts'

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
  const exactKey = wanted ? JSON.stringify([conversationId, model, running, condition]) : undefined
  const [exact, setExact] = useState<{ key: string; usage?: ContextUsage }>()
  const [known, setKnown] = useState<ContextUsage>()

  useEffect(() => {
    if (exactKey === undefined) return
    return readUsage(projectId, conversationId, false, (usage) => setExact({ key: exactKey, usage }))
  }, [projectId, conversationId, exactKey])
  useEffect(() => {
    if (!running) return readUsage(projectId, conversationId, true, setKnown)
  }, [projectId, conversationId, model, running])

  const current = exact?.key === exactKey ? exact?.usage : undefined
  return { exact: current, shown: current ?? known }
}

/** Gives the function that drops the answer. */
function readUsage(
  projectId: string,
  conversationId: string,
  passive: boolean,
  show: (usage: ContextUsage | undefined) => void,
) {
  let isCurrent = true
  getContextUsage(projectId, conversationId, passive).then(
    (usage) => isCurrent && show(usage),
    () => undefined, // the indicator keeps what it knows
  )
  return () => {
    isCurrent = false
  }
}
