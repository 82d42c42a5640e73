import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { normalizeAgentError } from '../../agent/agent-errors/index.ts'
import { LONGEST_WAIT_MS, requestedWait } from '../../agent/agent-errors/requested-wait.ts'
import { UnsentRequestError } from '../media-error.ts'

const SHORTEST_WAIT_MS = 1000

/** A provider that takes only so many requests at a time can't say when one of them will have ended. */
const TOO_MANY_AT_ONCE = /concurren/i
const LONGEST_GUESS_MS = 30_000

/**
 * How long to wait before a refused request is sent again, after `waitedMs` for earlier refusals. `undefined` when
 * waiting won't help.
 */
export function throttleWait(
  { status, headers }: Pick<Response, 'status' | 'headers'>,
  text: string,
  waitedMs: number,
): number | undefined {
  if (status !== 429) return undefined
  if (normalizeAgentError(text, { statusCode: 429 }).code !== 'rate_limited') return undefined
  const guess = TOO_MANY_AT_ONCE.test(text) ? Math.min(LONGEST_GUESS_MS, waitedMs / 2) : undefined
  const wait = requestedWait(headers, text) ?? guess
  return wait !== undefined && wait <= LONGEST_WAIT_MS ? Math.max(SHORTEST_WAIT_MS, wait) : undefined
}

const earlierEnds = new WeakMap<AbortSignal, AbortSignal>()

/** For a request that outlasts the caller's signal: a wait before it is sent again still ends with that. */
export function endWaitsWith(caller: AbortSignal, request: AbortSignal) {
  earlierEnds.set(request, caller)
}

/** Waits until a refused request may be sent again. */
export function waitOutThrottle(ms: number, signal: AbortSignal | undefined): Promise<void> {
  const caller = signal && earlierEnds.get(signal)
  if (!caller) return pause(ms, signal)
  return pause(ms, caller).catch((cause: unknown) => {
    throw new UnsentRequestError(errorMessage(cause), 503, { cause })
  })
}

/** Waits; a cancel ends the wait with the signal's own reason. */
export async function pause(ms: number, signal?: AbortSignal): Promise<void> {
  await delay(ms, undefined, { signal }).catch(() => signal?.throwIfAborted())
}
