import { onModelsChanged } from './models-changed.ts'

const REFRESH_INTERVAL = 30_000

/**
 * Runs a loading task now and every 30 seconds while the page is visible, and when the window gets focus or the
 * models change. Runs never overlap. The task catches its own failures. Gives the function that ends it.
 */
export function startRefreshLoop(task: () => Promise<void>): () => void {
  let active = true
  let running = false
  let pending = false
  let interval: ReturnType<typeof setInterval> | undefined

  const refresh = async () => {
    pending = true
    if (running) return
    running = true
    try {
      while (active && pending && !document.hidden) {
        pending = false
        await task()
      }
    } finally {
      running = false
    }
  }
  const trigger = () => void refresh()
  const followVisibility = () => {
    clearInterval(interval)
    if (document.hidden) return
    interval = setInterval(trigger, REFRESH_INTERVAL)
    trigger()
  }

  window.addEventListener('focus', trigger)
  document.addEventListener('visibilitychange', followVisibility)
  const unsubscribe = onModelsChanged(trigger)
  followVisibility()

  return () => {
    active = false
    clearInterval(interval)
    window.removeEventListener('focus', trigger)
    document.removeEventListener('visibilitychange', followVisibility)
    unsubscribe()
  }
}
