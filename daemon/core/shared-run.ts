/**
 * Shares one run of the work among concurrent callers. A caller that arrives during a run shares the next one, so it
 * never gets a result from before its call.
 */
export function sharedRun<Result>(work: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<unknown> = Promise.resolve()
  let next: Promise<Result> | undefined
  const begin = () => {
    next = undefined
    const run = work()
    running = run.catch(() => {}) // each caller gets the failure, and the next run still starts
    return run
  }
  return () => (next ??= running.then(begin))
}
