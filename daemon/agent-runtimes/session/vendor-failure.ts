import { isPassingFailure } from '#shared/agent/agent-error.ts'
import { asText } from '#shared/core/outside-values.ts'
import { normalizeAgentError } from '../../agent/agent-errors/index.ts'
import type { NativeTurnOutcome } from './driver.ts'

/**
 * How a turn ends that the agent has received and its vendor has failed. After what passes, the native session goes on.
 * Where the words don't tell what failed, the HTTP status does.
 */
export function vendorFailure(message: string, status?: unknown): NativeTurnOutcome {
  const withStatus = `${asText(status)}: ${message}`
  const error = [message, withStatus].find((text) => isPassingFailure(normalizeAgentError(text)))
  return error === undefined
    ? { status: 'failed', error: message }
    : { status: 'failed', error, resumable: true }
}
