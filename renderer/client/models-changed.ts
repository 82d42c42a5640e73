/** The name of the window event and of the channel between windows. */
export const MODELS_CHANGED_EVENT = 'brivalto-models-changed'

let channel: BroadcastChannel | undefined
let subscribers = 0

/** Tells every window that other models are on offer. Call it after a change has succeeded. */
export function notifyModelsChanged() {
  window.dispatchEvent(new Event(MODELS_CHANGED_EVENT))
  openChannel()?.postMessage(undefined)
  closeIdleChannel()
}

export function onModelsChanged(listener: () => void): () => void {
  subscribers += 1
  const shared = openChannel()
  shared?.addEventListener('message', listener)
  // A channel doesn't deliver to its own sender, so this window's changes come by the window event.
  window.addEventListener(MODELS_CHANGED_EVENT, listener)

  let subscribed = true
  return () => {
    if (!subscribed) return
    subscribed = false
    shared?.removeEventListener('message', listener)
    window.removeEventListener(MODELS_CHANGED_EVENT, listener)
    subscribers -= 1
    closeIdleChannel()
  }
}

function openChannel() {
  if (typeof BroadcastChannel === 'undefined') return undefined
  return (channel ??= new BroadcastChannel(MODELS_CHANGED_EVENT))
}

function closeIdleChannel() {
  if (subscribers > 0) return
  channel?.close()
  channel = undefined
}
