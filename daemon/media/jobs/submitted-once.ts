import { endWaitsWith } from '../requests/throttle.ts'
import { GenerationShutdown, type MediaTaskJournal } from './media-task-journal/index.ts'

/** How long an order may still wait for its answer. A service that closes is killed after 20 s. */
const GRACE_MS = 10_000

interface Submission<Request, Task> {
  journal: MediaTaskJournal | undefined
  signal: AbortSignal | undefined
  /** Not called for a task that is taken up: a catalog that it needs may be out of reach just after a start. */
  prepare: () => Promise<Request>
  send: (request: Request, signal: AbortSignal) => Promise<Task>
}

/** Submits a paid task. With a journal, a second run under its id gets the same task: nothing is paid twice. */
export async function submittedOnce<Request, Task extends object>({
  journal,
  signal,
  prepare,
  send,
}: Submission<Request, Task>): Promise<Task> {
  signal?.throwIfAborted()
  try {
    await journal?.begin('task') // the id alone tells one request from another
    const request = journal?.hasSubmissions() ? undefined : await prepare()
    signal?.throwIfAborted()
    // The number also lets "Generate" take up what a "Stop" has left behind.
    using sending = outlastingShutdown(signal, { outlastsStop: true })
    const create = () => send(request!, sending.signal)
    return await (journal ? journal.submit('submit', 'task', 'task', create) : create())
  } finally {
    journal?.release()
  }
}

/** For a submission's request: a task whose number never arrives is lost, so a shutdown waits for it for a moment. */
export function outlastingShutdown(
  signal: AbortSignal | undefined,
  { graceMs = GRACE_MS, outlastsStop = false } = {},
) {
  const sending = new AbortController()
  let grace: NodeJS.Timeout | undefined
  const stop = () => {
    const abort = () => sending.abort(signal!.reason)
    if (outlastsStop || signal!.reason instanceof GenerationShutdown) grace = setTimeout(abort, graceMs)
    else abort()
  }
  signal?.addEventListener('abort', stop)
  if (signal) endWaitsWith(signal, sending.signal)
  return {
    signal: sending.signal,
    [Symbol.dispose]() {
      signal?.removeEventListener('abort', stop)
      clearTimeout(grace)
    },
  }
}
