import { setTimeout as delay } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { normalizeAgentError } from '../../agent/agent-errors/index.ts'
import { UnsentRequestError } from '../media-error.ts'

/** A longer wait is a day's or a month's limit, which the person must hear of. */
export const LONGEST_WAIT_MS = 10 * 60_000
const SHORTEST_WAIT_MS = 1000
const UNITS: Record<string, number> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 }
/** "Please try again in 1m3.5s", "Please retry after 20 seconds", and Google's `"retryDelay": "59s"`. */
const WAIT_IN_TEXT =
  /(?:(?:try again|retry) (?:in|after) |"retryDelay":\s*")((?:\d+(?:\.\d+)?\s*(?:ms|[hms])[a-z]*\s*)+)/i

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
  const wait = waitInHeaders(headers) ?? waitInText(text) ?? guess
  return wait !== undefined && wait <= LONGEST_WAIT_MS ? Math.max(SHORTEST_WAIT_MS, wait) : undefined
}

function waitInHeaders(headers: Headers): number | undefined {
  const exact = Number(headers.get('retry-after-ms') ?? NaN)
  const after = headers.get('retry-after')
  if (exact >= 0 || after === null) return exact >= 0 ? exact : undefined
  const wait = /^\d+(\.\d+)?$/.test(after) ? Number(after) * 1000 : Date.parse(after) - Date.now()
  return Number.isNaN(wait) ? undefined : Math.max(0, wait)
}

function waitInText(text: string): number | undefined {
  const parts = WAIT_IN_TEXT.exec(text)?.[1]?.matchAll(/([\d.]+)\s*(ms|[hms])/gi)
  return (
    parts && [...parts].reduce((sum, [, count, unit]) => sum + Number(count) * UNITS[unit!.toLowerCase()]!, 0)
  )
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
