/**
 * Runs the work once for all who ask at the same time. Whoever asks while it runs shares the next run, so that nobody
 * is told what held before they asked.
 */
export function sharedRun<Result>(work: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<unknown> = Promise.resolve()
  let next: Promise<Result> | undefined
  const begin = () => {
    next = undefined
    const run = work()
    running = run.catch(() => {}) // each caller hears of a failure, and the next run begins all the same
    return run
  }
  return () => (next ??= running.then(begin))
}
