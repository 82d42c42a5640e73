import { isPassingFailure } from '#shared/agent/agent-error.ts'
import { normalizeAgentError } from '../../agent/agent-errors/index.ts'
import type { NativeTurnOutcome } from './driver.ts'

/** How a turn ends that the agent has received and its vendor has failed. After what passes, the native session goes on. */
export function vendorFailure(error: string): NativeTurnOutcome {
  const resumable = isPassingFailure(normalizeAgentError(error))
  return { status: 'failed', error, ...(resumable && { resumable }) }
}
