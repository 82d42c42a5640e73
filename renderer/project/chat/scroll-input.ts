import { isFreeFocus } from '../../ui/behavior/lost-focus.ts'

/** Scrolling begins within this time of the wheel, key or press that causes it. */
const RESPONSE_TIME = 300

interface ScrollInputOptions {
  chat: HTMLElement
  composer: HTMLElement
  isAtEnd: () => boolean
  onSettled: () => void
}

/**
 * Tells whether the person has just done something that may scroll the chat, and when that is over. Writing in the
 * composer doesn't count.
 */
export function watchScrollInput({ chat, composer, isAtEnd, onSettled }: ScrollInputOptions) {
  let isRecent = false
  let isHeld = false
  let timer = 0
  let frame = 0
  const note = () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    isRecent = true
    // On a busy machine the next frame, which reports the scrolling, may come later than the timer.
    timer = window.setTimeout(() => {
      frame = requestAnimationFrame(() => {
        isRecent = false
        onSettled()
      })
    }, RESPONSE_TIME)
  }
  const wheel = ({ deltaY }: WheelEvent) => {
    if (deltaY < 0 || !isAtEnd()) note() // a touchpad's momentum goes on at the end
  }
  const press = ({ target }: Event) => {
    isHeld = !composer.contains(target as Node) // the scrollbar may be held for long
  }
  const release = () => {
    if (isHeld) note()
    isHeld = false
  }
  const key = ({ target, key: name }: KeyboardEvent) => {
    const isInChat = isFreeFocus(target) || chat.contains(target as Node)
    const isWriting = composer.contains(target as Node) && !/^(Page|Tab)/.test(name)
    if (isInChat && !isWriting) note()
  }
  const listening = new AbortController()
  const options = { passive: true, signal: listening.signal }
  chat.addEventListener('wheel', wheel, options)
  chat.addEventListener('pointerdown', press, options)
  window.addEventListener('pointerup', release, options)
  window.addEventListener('pointercancel', release, options) // a touch that becomes scrolling
  window.addEventListener('contextmenu', release, options) // the menu may take the event that ends the press
  window.addEventListener('keydown', key, options)
  return {
    isRecent: () => isRecent || isHeld,
    stop: () => {
      clearTimeout(timer)
      cancelAnimationFrame(frame)
      listening.abort()
    },
  }
}
