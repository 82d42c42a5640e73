/** With more concurrent loads each one is slower, and the page stutters. */
const MAX_MODEL_LOADS = 2

interface ModelLoad {
  status: 'waiting' | 'loading' | 'done'
  start: () => void
}

let running = 0
const waiting: ModelLoad[] = []

/**
 * Queues the loading of a 3D model; `priority` jumps the queue. Call the returned function when the model has loaded,
 * failed or is no longer wanted.
 */
export function queueModelLoad(start: () => void, priority = false): () => void {
  const load: ModelLoad = { status: 'waiting', start }
  if (running < MAX_MODEL_LOADS) begin(load)
  else if (priority) waiting.unshift(load)
  else waiting.push(load)

  return () => {
    const { status } = load
    load.status = 'done'
    if (status === 'waiting') waiting.splice(waiting.indexOf(load), 1)
    if (status !== 'loading') return
    running -= 1
    const next = waiting.shift()
    if (next) begin(next)
  }
}

function begin(load: ModelLoad) {
  load.status = 'loading'
  running += 1
  load.start()
}
