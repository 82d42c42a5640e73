/** More at a time make every one of them wait, and the page stutter. */
const MAX_MODEL_LOADS = 2

interface ModelLoad {
  status: 'waiting' | 'loading' | 'done'
  start: () => void
}

let running = 0
const waiting: ModelLoad[] = []

/**
 * Starts loading a 3D model when its turn comes; one with priority goes before those that wait. Call the function that
 * comes back once the model has loaded or failed, or nobody wants it any more.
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
