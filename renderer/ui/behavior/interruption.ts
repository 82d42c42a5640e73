/** What takes letters, unlike a checkbox, whose press may open a dialog. A plugin's page tells whether it has a text. */
const TEXT = ':read-write, iframe[data-has-text=true]'
/** A dialog that opens later than this after a press opened by itself. */
const PRESS_TIME = 1000

/** When the person last pressed or commanded something. `undefined` once they have gone on writing, scrolling or panning. */
let pressedAt: number | undefined = 0

export function followPresses() {
  // A screen reader sends only `click`. The `input` after Enter tells that it began a line, and sent nothing.
  for (const type of ['pointerdown', 'click', 'drop', 'keydown', 'input'])
    window.addEventListener(type, noteInput, { capture: true }) // the canvas stops the events
}

/** Whether a dialog that opens now would get a Space or an Enter that is meant for something else. */
export function isInterruption(): boolean {
  if (pressedAt === undefined) return true
  // The keys of a game are heard only in its frame.
  const isPlaying = document.activeElement!.matches('iframe:not([data-has-text])')
  return isPlaying && performance.now() > pressedAt + PRESS_TIME
}

function noteInput({ target, timeStamp, key = '', ctrlKey, metaKey }: Event & Partial<KeyboardEvent>) {
  const isCommand = /^(Enter|Escape)$/.test(key) || ctrlKey || metaKey
  const isMove = /^( |Arrow\w+)$/.test(key) && !(target instanceof HTMLButtonElement)
  const goesOn = isMove || (target as Element).matches(TEXT)
  pressedAt = goesOn && !isCommand ? undefined : timeStamp
}
