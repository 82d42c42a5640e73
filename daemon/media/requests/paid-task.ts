import { setTimeout as delay } from 'node:timers/promises'
import { errorMessageWithCause } from '#shared/core/network-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import { MediaError, RefusedImageError } from '../media-error.ts'
import { NoAnswerError } from './bounded-answer.ts'
import { sendKeyed, type KeyedRequest, type ProviderAnswer } from './keyed-request.ts'

export const POLL_INTERVAL_MS = 5000
export const POLL_REQUEST_TIMEOUT_MS = 60_000
export const MAX_POLL_FAILURES = 3

interface Polling<Task> {
  /** Gives the task once it has ended, well or badly, and `undefined` while it runs. */
  check: () => Promise<Task | undefined>
  intervalMs: number
  /** Without it, only the signal ends the wait. */
  deadline?: { afterMs: number; error: () => Error }
}

/** Checks a task at once, and then after every interval until it has ended. */
export async function pollTask<Task>(
  { check, intervalMs, deadline }: Polling<Task>,
  signal?: AbortSignal,
): Promise<Task> {
  const start = performance.now()
  for (;;) {
    const task = await check()
    if (task !== undefined) return task
    await pause(intervalMs, signal)
    if (deadline && performance.now() - start >= deadline.afterMs) throw deadline.error()
  }
}

/**
 * A request that costs nothing and answers with a JSON object, such as a task's status; never a submission. It is tried
 * three times. The third outcome is the caller's as from `sendKeyed`, except that a success without a JSON object
 * counts as `NoAnswerError`.
 */
export function askStatus(
  request: typeof fetch,
  { retryMs, ...keyed }: KeyedRequest & { retryMs: number },
  signal?: AbortSignal,
): Promise<ProviderAnswer> {
  const ask = async () => {
    const answer = await sendKeyed(request, { timeoutMs: POLL_REQUEST_TIMEOUT_MS, ...keyed }, signal)
    if (answer.ok && !isRecord(answer.json)) throw new NoAnswerError('The answer is not a JSON object', false)
    return answer
  }
  return tryThreeTimes(ask, retryMs, signal)
}

/** Tries again after no answer, 429 or 5xx, and gives the last outcome as it is. */
export async function tryThreeTimes<Answer extends { status: number }>(
  attempt: () => Promise<Answer>,
  retryMs: number,
  signal?: AbortSignal,
): Promise<Answer> {
  for (let failures = 1; failures < MAX_POLL_FAILURES; failures++) {
    try {
      const answer = await attempt()
      if (answer.status !== 429 && answer.status < 500) return answer
    } catch (error) {
      if (!(error instanceof NoAnswerError)) throw error
    }
    await pause(retryMs, signal)
  }
  return attempt()
}

/**
 * For polling and downloading a task that the provider has accepted: when that is given up, the failure names the task,
 * since it may still end well and is paid for. A cancel passes unchanged. Throw the provider's own "failed" outside.
 */
export async function namingTask<Result>(
  taskId: string | undefined,
  signal: AbortSignal | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    signal?.throwIfAborted()
    if (error instanceof RefusedImageError) throw error // it arrived, and is kept
    const failure =
      error instanceof MediaError
        ? error
        : new MediaError(errorMessageWithCause(error), 502, { cause: error })
    failure.message = withTaskSentence(failure.message, taskId)
    throw failure
  }
}

export function withTaskSentence(message: string, taskId: string | undefined): string {
  const stop = /[.!?]$/.test(message) ? '' : '.'
  return `${message}${stop} The provider accepted this task${taskId ? ` as ${taskId}` : ''}; check it there before generating again.`
}

/** Waits; a cancel ends the wait with the signal's own reason. */
export async function pause(ms: number, signal?: AbortSignal): Promise<void> {
  await delay(ms, undefined, { signal }).catch(() => signal?.throwIfAborted())
}
