/** Tells what a pointer is pressed on, before the page handles the press. */
export function listenForPresses(press: (target: EventTarget | null) => void, signal: AbortSignal) {
  document.addEventListener('pointerdown', ({ target }) => press(target), { capture: true, signal })
  // A press in a frame, such as the game's, is only heard there. But it takes the focus from this window.
  const pressInFrame = () =>
    document.activeElement instanceof HTMLIFrameElement && press(document.activeElement)
  window.addEventListener('blur', pressInFrame, { signal })
}
