export type WindowReport = 'focused' | 'blurred' | 'placed' | 'writing' | 'paused'

export function watchWindow(report: (event: WindowReport) => void) {
  if (window !== top) return
  let focused: boolean | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const tell = () => {
    clearTimeout(timer)
    if (focused !== (focused = document.hasFocus())) report(focused ? 'focused' : 'blurred')
    // While a frame holds the focus, the top window gets no focus events.
    if (document.activeElement?.localName === 'iframe') timer = setTimeout(tell, 250)
  }
  for (const name of ['focus', 'blur', 'pageshow', 'visibilitychange'])
    addEventListener(name, () => setTimeout(tell))
  for (const name of ['resize', 'visibilitychange']) addEventListener(name, () => report('placed'))

  let pause: ReturnType<typeof setTimeout> | undefined
  const rest = () => {
    if (pause) report('paused')
    clearTimeout(pause)
    pause = undefined
  }
  const write = () => {
    if (!pause) report('writing')
    clearTimeout(pause)
    pause = setTimeout(rest, 3000)
  }
  addEventListener('keydown', write, true)
  addEventListener('pointerdown', rest, true)
  // Not when a dialog takes the focus.
  addEventListener('blur', () => setTimeout(() => document.activeElement?.localName === 'iframe' && rest()))
}

/** Letters and the names of other keys, by the modifiers held with them. */
export type Keys = Record<string, string>

/**
 * By key code, as the browser matches them itself, since a Cyrillic keyboard has no "s". `ofInterface` are those that the
 * top frame answers.
 */
export function keepKeys(kept: Keys, ofInterface: Keys) {
  const has = (keys: Keys, { ctrlKey, altKey, shiftKey, metaKey, keyCode, key }: KeyboardEvent) => {
    const modifiers = { Control: ctrlKey, Alt: altKey, Shift: shiftKey, Command: metaKey }
    const held = Object.entries(modifiers).flatMap(([name, isHeld]) => (isHeld ? name : []))
    const isLetter = keyCode >= 65 && keyCode <= 90
    return keys[held.join(' ')]?.split(' ').includes(isLetter ? String.fromCharCode(keyCode) : key)
  }
  const keep = (event: KeyboardEvent) => {
    if (has(kept, event) || (window !== top && has(ofInterface, event))) event.preventDefault()
  }
  addEventListener('keydown', keep, true)
}

/** As in the interface, a file or a link dropped on a game that takes none does nothing. */
export function refuseDrops() {
  if (window === top) return
  const refuse = (event: DragEvent) => {
    const types = event.dataTransfer?.types ?? []
    const isText = event.target instanceof Element && event.target.matches(':read-write')
    if (event.defaultPrevented || !(types.includes('Files') || (types.includes('text/uri-list') && !isText)))
      return
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'none'
  }
  // Added anew for each event, so that it runs after the game's own listeners.
  addEventListener('dragover', () => addEventListener('dragover', refuse, { once: true }), true)
}

/**
 * The browser's own menu offers to save the page and to show its source. It stays where it is of use: on text, links and
 * pictures.
 */
export function refuseMenu() {
  const refuse = (event: Event) => {
    const useful = 'a[href], img, video, audio, :read-write'
    const isUseful = event.composedPath().some((node) => node instanceof Element && node.matches(useful))
    const selection = getSelection()
    const isSelected = !selection?.isCollapsed && selection?.containsNode(event.target as Node, true)
    if (!isUseful && !isSelected) event.preventDefault()
  }
  addEventListener('contextmenu', () => addEventListener('contextmenu', refuse, { once: true }), true)
}

/**
 * A game's "alert" stands above the whole window and takes the keyboard. So a game without the focus asks the shell, by
 * requesting `question`, whether the person is busy. One that opens three within 10 seconds would lock the window: from
 * then on, each needs a press in the game. What stood for more than a moment was read, and doesn't count. One that loads
 * again after each would lock the window too: after three, the person gets a pause of 3 seconds.
 */
export function limitDialogs(question: string) {
  if (window === top) return
  let pressedAt = 0
  let closedAt = 0
  let isShown = false
  let isLimited = false
  const unwanted: number[] = []
  const key = 'brivalto:last-dialog'
  const last = { closedAt: 0, loads: 0 }
  try {
    Object.assign(last, JSON.parse(sessionStorage.getItem(key) ?? '{}'))
  } catch {} // a frame may have no storage
  const isRecent = () => Date.now() - last.closedAt < 3000
  if (isRecent()) last.loads++
  const remember = () => {
    last.closedAt = Date.now()
    try {
      sessionStorage.setItem(key, JSON.stringify(last))
    } catch {}
  }

  const press = (event: PointerEvent | KeyboardEvent) => {
    if (event.isTrusted && !('repeat' in event && event.repeat)) pressedAt = event.timeStamp
  }
  for (const name of ['pointerdown', 'keydown'] as const) addEventListener(name, press, true)

  const isPersonFree = () => {
    const request = new XMLHttpRequest()
    request.open('GET', question, false)
    try {
      request.send()
    } catch {} // the game's own policy forbids it
    return request.status === 200
  }
  const limit = <Answer>(open: (...texts: string[]) => Answer, dismissed: Answer) => {
    return (...texts: string[]) => {
      const isAsked = pressedAt > closedAt // a press from while the last one was open arrives after it
      if (!isRecent()) last.loads = 0
      if ((isLimited || last.loads >= 3) && !isAsked) return dismissed
      const openedAt = performance.now()
      // After the last one, the focus takes a moment to come back.
      const isNext = isShown && openedAt - closedAt < 1000
      isShown = isNext || document.hasFocus() || (parent === top && isPersonFree())
      const answer = isShown ? open(...texts) : dismissed
      if (isShown) remember()
      closedAt = performance.now()
      if (!isAsked && closedAt - openedAt < 1000) {
        unwanted.push(openedAt)
        isLimited = openedAt - unwanted.at(-3)! < 10_000
      }
      return answer
    }
  }
  Object.assign(window, {
    alert: limit(alert, undefined),
    confirm: limit(confirm, false),
    prompt: limit(prompt, null),
  })
}

/**
 * The browser reports a close only as a "beforeunload" dialog, and raises one dialog for all frames. A game's would take
 * the place of ours and let the window close unsaved, so frames get a copy of the event, which raises none.
 */
export function holdClose() {
  const hold = (event: Event) => {
    if (window === top) return event.preventDefault()
    if (!event.isTrusted) return
    event.stopImmediatePropagation()
    dispatchEvent(new Event('beforeunload'))
  }
  addEventListener('beforeunload', hold, true)
}

/**
 * Plugins' pages have no network of their own, but Chromium ignores the policy that closes WebRTC. They are the only
 * pages inside a frame of the interface's own origin, so this finds them, and every frame that they make.
 */
export function closePeers() {
  const origins = location.ancestorOrigins
  if (origins.length < 2 || origins[origins.length - 2] !== origins[origins.length - 1]) return
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name)
}
