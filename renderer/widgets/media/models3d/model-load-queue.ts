/** A model that neither loads nor fails holds up the others no longer than this. */
const LONGEST_TURN = 20_000

interface ModelLoad {
  status: 'waiting' | 'loading' | 'done'
  start: () => void
  timer?: ReturnType<typeof setTimeout>
}

let isBusy = false
const waiting: ModelLoad[] = []

/**
 * Queues the loading of a 3D model; `priority` jumps the queue. One loads at a time, since all are drawn on the
 * same canvas. Call the returned function when the model has loaded, failed or is no longer wanted.
 */
export function queueModelLoad(start: () => void, priority = false): () => void {
  const load: ModelLoad = { status: 'waiting', start }
  if (!isBusy) begin(load)
  else if (priority) waiting.unshift(load)
  else waiting.push(load)

  return () => end(load)
}

function begin(load: ModelLoad) {
  load.status = 'loading'
  isBusy = true
  load.timer = setTimeout(end, LONGEST_TURN, load)
  load.start()
}

function end(load: ModelLoad) {
  const { status } = load
  load.status = 'done'
  clearTimeout(load.timer)
  if (status === 'waiting') waiting.splice(waiting.indexOf(load), 1)
  if (status !== 'loading') return
  isBusy = false
  const next = waiting.shift()
  if (next) begin(next)
}
