/*
 * A hook that puts an error's report on the clipboard and stores the outcome with that error
 * object, so a different error starts with both flags false.
 */
import { useEffect, useState } from 'react'
import type { AgentError } from '#shared/agent/agent-error.ts'
import { agentErrorReport } from '../../i18n/agent-error.ts'

const COPIED_TIME = 1500

/** Copies what is known of an error, and says for a moment how that went. */
export function useCopyReport(error: AgentError) {
  const [outcome, setOutcome] = useState<{ of: AgentError; copied: boolean }>()
  useEffect(() => {
    // Only a success is cleared, after 1500 ms. A failure starts no timer and stays until another
    // copy or another error replaces it.
    if (!outcome?.copied) return
    const timer = setTimeout(() => setOutcome(undefined), COPIED_TIME)
    return () => clearTimeout(timer)
  }, [outcome])
  const current = outcome?.of === error ? outcome : undefined
  return {
    copied: current?.copied === true,
    copyFailed: current?.copied === false,
    copy: () =>
      navigator.clipboard.writeText(agentErrorReport(error)).then(
        () => setOutcome({ of: error, copied: true }),
        () => setOutcome({ of: error, copied: false }),
      ),
  }
}
