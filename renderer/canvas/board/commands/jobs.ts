import { sameJson } from '#shared/core/same-json.ts'
import type { CanvasGenerationJob } from '#shared/media/media-job.ts'
import { startCanvasRefreshLoop } from '../../client/canvas-stream.ts'
import type { BoardSession } from '../state/board-session.ts'

/** Keeps each node's latest job current. Returns the function that stops it. */
export function followJobs(session: BoardSession): () => void {
  let active = true
  const refresh = async () => {
    const asked = session.state.jobs
    const listed = await session.storage.jobs()
    // The outputs first: the nodes that read them are saved with them, and one that is deleted comes back with its own.
    await session.sync.refresh().catch(() => {}) // the board shows the failure
    if (!active) return

    const { jobs: shown, upstream: shownUpstream } = session.state
    const jobs = new Map(
      [...firstByNode(listed)].map(([id, job]) => [id, sameJson(job, shown.get(id)) ? shown.get(id)! : job]),
    )
    // A job that started while the list was on its way is newer than the list.
    for (const [id, job] of shown) {
      if (job !== asked.get(id) && !listed.some((each) => each.id === job.id)) jobs.set(id, job)
    }
    // Such as "already generating", when another window was quicker: what that one started is news.
    for (const [id, job] of jobs) if (job !== shown.get(id)) session.setNodeError(id)
    const succeeded = firstByNode(listed.filter(({ status }) => status === 'succeeded'))
    const upstream = Object.fromEntries(
      [...succeeded].flatMap(([id, job]) => (job.upstream ? [[id, job.upstream]] : [])),
    )
    session.set({ jobs, upstream: sameJson(upstream, shownUpstream) ? shownUpstream : upstream })
  }
  // A group run goes on in a hidden window, and learns here that a node has finished.
  const runsHidden = () => session.state.groupRun !== undefined
  const stop = startCanvasRefreshLoop(session.projectId, 'jobs', refresh, { runsHidden })
  return () => {
    active = false
    stop()
  }
}

/** The service lists running jobs first, then finished ones from the newest on. */
function firstByNode(jobs: CanvasGenerationJob[]) {
  const byNode = Map.groupBy(jobs, ({ context }) => context!.nodeId)
  return new Map([...byNode].map(([id, [first]]) => [id, first!]))
}

/** Resolves with the node's latest job once it no longer runs; with `undefined` when it has none any more. */
export async function jobEnd(
  session: BoardSession,
  nodeId: string,
  signal: AbortSignal,
): Promise<CanvasGenerationJob | undefined> {
  const latest = () => session.state.jobs.get(nodeId)
  await until(session, () => latest()?.status !== 'running', signal)
  return latest()
}

/** Resolves once this holds for the board's state. */
export function until(session: BoardSession, isReached: () => boolean, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const check = () => {
    if (isReached()) resolve()
  }
  const abort = () => reject(signal.reason)
  const unsubscribe = session.store.subscribe(check)
  signal.addEventListener('abort', abort)
  check()
  return promise.finally(() => {
    unsubscribe()
    signal.removeEventListener('abort', abort)
  })
}
