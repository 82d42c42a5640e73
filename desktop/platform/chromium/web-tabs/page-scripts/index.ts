/**
 * What the scripts inside a tab's pages tell the shell, and those scripts. `CastPage` turns the
 * functions into source text, so each must stand alone: a helper or constant of this module would
 * be undefined in the page. The watchers run in an isolated world and send their reports as JSON
 * through a binding. `fillClipboard` runs in that same world and shares the global `pasting` with
 * `watchClipboard`, while `announceClipboardWrites` runs among the page's own scripts and reaches
 * it by a DOM event.
 */
export type PageReport =
  | { type: 'title'; title: string }
  | { type: 'icons'; urls: string[] }
  | { type: 'context-menu'; linkURL: string; isEditable: boolean; selectionText: string }
  /** The page wanted to go to an address that is no web page, and was stopped. */
  | { type: 'refused'; url: string }
  /** A click or a key. */
  | { type: 'pressed' }
  | { type: 'pointing'; cursor: string; title: string }
  | { type: 'caret'; x: number; y: number }
  | { type: 'copy'; text: string }

type Report = (report: PageReport) => void

/** Each runs in every frame before the page's own scripts, in a world that those can't see. */
export const WATCHERS = [
  watchHead,
  watchNavigation,
  watchPresses,
  watchPointer,
  watchCaret,
  watchClipboard,
  drawSelectLists,
]

function watchHead(report: Report) {
  if (window !== top) return
  const told = new Map<string, string>()
  // Keeps the last report of each type, so a change of the icon alone doesn't send the title
  // again.
  const tell = (found: PageReport) => {
    if (told.get(found.type) !== JSON.stringify(found)) report(found)
    told.set(found.type, JSON.stringify(found))
  }
  const look = () => {
    const urls = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')].map(
      ({ href }) => href,
    )
    tell({ type: 'title', title: document.title.slice(0, 500) })
    // A page without icon links gets the usual `/favicon.ico`. One whose only icon is a `data:`
    // address gets an empty list, not that fallback.
    tell({
      type: 'icons',
      urls: urls.length > 0 ? urls.filter((url) => url.startsWith('http')) : [`${origin}/favicon.ico`],
    })
  }
  addEventListener('DOMContentLoaded', () => {
    look()
    // Setting `attributeFilter` turns on the watching of attributes by itself. `characterData`
    // catches a title whose text node is edited in place.
    const changes = { subtree: true, childList: true, characterData: true, attributeFilter: ['href'] }
    if (document.head) new MutationObserver(look).observe(document.head, changes)
  })
  addEventListener('pageshow', () => {
    told.clear() // the page may come from the back-forward cache
    look()
  })
}

/** Such addresses make no request that the shell could refuse, and the browser would hand them to the system. */
function watchNavigation(report: Report) {
  // Frames may also hold `about:`, `blob:` and `data:` documents. A `mailto:` address is stopped
  // in both cases, a `blob:` one just in the top frame.
  const allowed = window === top ? /^https?:/ : /^(https?|about|blob|data):/
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination
    if (allowed.test(url) || event.destination.sameDocument || event.downloadRequest !== null) return
    event.preventDefault()
    // A frame that tries this without the person's doing is stopped silently.
    if (window === top || event.userInitiated) report({ type: 'refused', url })
  })
}

function watchPresses(report: Report) {
  for (const name of ['pointerdown', 'keydown'] as const) {
    const pressed = (event: PointerEvent | KeyboardEvent) => {
      // Events made by the page's scripts don't count as the person's, and a key held down counts
      // once.
      if (event.isTrusted && !('repeat' in event && event.repeat)) report({ type: 'pressed' })
    }
    // Capturing on the window, and registered before the page's scripts, so the page can't stop
    // the event first.
    addEventListener(name, pressed, true)
  }
}

function watchPointer(report: Report) {
  const targetOf = (event: Event) => event.composedPath().find((node) => node instanceof Element)
  const isEditable = (element: Element) => element.matches(':read-write:not([type="date"], [type="time"])')
  const isOverText = ({ clientX: x, clientY: y }: MouseEvent, element: Element) => {
    // The browser gives the nearest caret position even for a point beside the text, so the boxes
    // of the text's lines are checked below.
    const node = document.caretPositionFromPoint(x, y)?.offsetNode
    if (!(node instanceof Text) || node.parentElement !== element || element.closest('button, select'))
      return false
    const range = new Range()
    range.selectNodeContents(node)
    return [...range.getClientRects()].some(
      (box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom,
    )
  }
  let told = ''
  const point = (event: MouseEvent) => {
    const element = targetOf(event)
    if (!element || !event.isTrusted) return
    // For example, `url(a.png) 2 2, pointer` gives `pointer`.
    let cursor = getComputedStyle(element).cursor.split(' ').at(-1)! // the keyword after any pictures
    // The computed value stays `auto`, so the choice that a browser makes on screen is worked out
    // here.
    if (cursor === 'auto') cursor = isEditable(element) || isOverText(event, element) ? 'text' : 'default'
    const title = element.closest('[title]')?.getAttribute('title')?.slice(0, 300) ?? ''
    // Each frame has its own `told`. When the pointer comes back from another frame, this one's
    // value may be unchanged though the other has reported since, so entering an element always
    // reports.
    if (event.type === 'pointerover' || told !== cursor + title) report({ type: 'pointing', cursor, title })
    told = cursor + title
  }
  for (const name of ['pointerover', 'pointermove', 'pointerup'] as const) addEventListener(name, point, true)

  const offerMenu = (event: Event) => {
    const element = targetOf(event)
    // A page that has prevented the default shows a menu of its own.
    if (event.defaultPrevented || !event.isTrusted || !element) return
    event.preventDefault()
    const linkURL = event.composedPath().find((node) => node instanceof HTMLAnchorElement)?.href ?? ''
    const selectionText = String(getSelection()).slice(0, 100)
    report({ type: 'context-menu', linkURL, isEditable: isEditable(element), selectionText })
  }
  // Added anew for each event, so that it runs after the page's own listeners.
  addEventListener('contextmenu', () => addEventListener('contextmenu', offerMenu, { once: true }), true)
}

/** Only the top frame knows where it is. In other frames the last click stands for the caret. */
function watchCaret(report: Report) {
  if (window !== top) return
  addEventListener(
    'compositionstart',
    ({ target }) => {
      if (!(target instanceof HTMLElement)) return
      const selection = getSelection()
      // A range has no boxes on an empty line, and the text of an input isn't in the document's
      // ranges. Both fall back to the element's corner.
      const caret =
        target.isContentEditable && selection?.rangeCount
          ? selection.getRangeAt(0).getClientRects()[0]
          : undefined
      const box = caret ?? target.getBoundingClientRect()
      report({ type: 'caret', x: box.left, y: box.top })
    },
    true,
  )
}

function watchClipboard(report: Report) {
  const copy = (text: unknown) => {
    // The detail of a custom event can be of any type, and a page may write to its clipboard
    // unasked. Only text that follows a recent action of the person is reported.
    if (text && typeof text === 'string' && navigator.userActivation.isActive) report({ type: 'copy', text })
  }
  const copyOwnData = (event: ClipboardEvent) => {
    // Data that the page sets on the event takes effect only if it prevents the default.
    if (event.defaultPrevented) copy(event.clipboardData?.getData('text/plain'))
  }
  const scope = globalThis as { pasting?: Record<string, string> }
  for (const name of ['copy', 'cut'] as const) {
    const copied = (event: ClipboardEvent) => {
      if (!event.isTrusted) return
      // This copy comes from `fillClipboard`. Preventing the default makes the browser take the
      // data set here instead of the selection. Stopping the event hides it from the page, and
      // returning early keeps the person's own clipboard from being reported back.
      if (scope.pasting) {
        for (const [type, data] of Object.entries(scope.pasting))
          if (data) event.clipboardData!.setData(type, data)
        event.preventDefault()
        return event.stopImmediatePropagation()
      }
      if (!document.activeElement?.matches('[type="password"]')) copy(String(getSelection()))
      // Added during the capture phase, so it runs after the page's own listeners and can send
      // their data as a second report.
      addEventListener(name, copyOwnData, { once: true })
    }
    addEventListener(name, copied, true)
  }
  addEventListener('brivalto-copy', (event) => copy((event as CustomEvent).detail), true)
}

/** Puts the person's clipboard on the headless browser's own, through `watchClipboard`. */
export function fillClipboard(pasting: Record<string, string>) {
  Object.assign(globalThis, { pasting })
  // Fires the copy event before it returns, so `pasting` is set for exactly this one. It needs the
  // user gesture that the caller's evaluation grants.
  document.execCommand('copy')
  // Left in place, it would replace whatever the person copies next.
  Object.assign(globalThis, { pasting: undefined })
}

/** Runs in the page's own world: the Clipboard API fires no event that `watchClipboard` could see. */
export function announceClipboardWrites() {
  // Browsers offer this interface only in secure contexts, so a plain HTTP site may lack it.
  if (!('Clipboard' in globalThis)) return
  const announce = (detail: string) => dispatchEvent(new CustomEvent('brivalto-copy', { detail }))
  const after = <Value>(name: 'write' | 'writeText', read: (value: Value) => Promise<string | undefined>) => {
    const apply = async (write: (value: Value) => Promise<void>, clipboard: Clipboard, [value]: [Value]) => {
      // If the browser refuses the write, the error goes on to the page and nothing is announced.
      await write.call(clipboard, value)
      announce((await read(value)) ?? '')
    }
    Reflect.set(
      Clipboard.prototype,
      name,
      new Proxy(Reflect.get(Clipboard.prototype, name) as never, { apply }),
    )
  }
  after('writeText', async (text: string | number) => String(text))
  // Items without plain text, such as a lone picture, give undefined, which is announced as an
  // empty string and dropped by `copy`.
  after('write', async (items: ClipboardItem[]) =>
    (await items.find(({ types }) => types.includes('text/plain'))?.getType('text/plain'))?.text(),
  )
}

/** A native list is a window of its own, which no screencast shows. While a select is in use, the page draws its list. */
function drawSelectLists() {
  const MARK = 'data-brivalto-list'
  let sheet: CSSStyleSheet | undefined
  const use = (event: Event) => {
    const select = event.composedPath().find((node) => node instanceof HTMLSelectElement)
    // Lists with several visible rows are already part of the page, and so is a `base-select`. A
    // select that was marked earlier also returns here, so its size isn't measured again while in
    // use.
    if (
      !select ||
      select.multiple ||
      select.size > 1 ||
      getComputedStyle(select).appearance === 'base-select'
    )
      return
    // Read before the mark is set, since the style below changes both.
    const { display, appearance } = getComputedStyle(select)
    sheet ??= new CSSStyleSheet()
    // The new appearance would resize the select, so its measured size is fixed: one of 120 by 22
    // pixels stays so, borders included. The `:where` rule has no specificity, which lets the
    // page's own padding win.
    sheet.replaceSync(`
      [${MARK}], [${MARK}]::picker(select) { appearance: base-select !important }
      [${MARK}] { box-sizing: border-box !important; width: ${select.offsetWidth}px !important; height: ${select.offsetHeight}px !important;
        display: ${display.startsWith('inline') ? 'inline-flex' : 'flex'} !important;
        min-width: 0; min-height: 0; align-items: center; overflow: clip; white-space: nowrap }
      :where([${MARK}]) { padding: 0 3px; border-radius: 2px; gap: 0 }
      ${appearance === 'none' ? `[${MARK}]::picker-icon { display: none }` : ''}`)
    // A document's sheets don't reach into a shadow root, so the sheet goes to the root that holds
    // the select.
    const root = select.getRootNode() as Document | ShadowRoot
    if (!root.adoptedStyleSheets.includes(sheet)) root.adoptedStyleSheets.push(sheet)
    select.toggleAttribute(MARK, true)
    select.getBoundingClientRect() // applies the style before the browser acts on the event
    const leave = ({ relatedTarget }: FocusEvent) => {
      // Moving the focus to an option inside the select isn't leaving it. Without a new target
      // `contains(null)` is false, and the native look returns.
      if (select.contains(relatedTarget as Node | null)) return
      select.removeAttribute(MARK)
      select.removeEventListener('focusout', leave)
    }
    select.addEventListener('focusout', leave)
  }
  for (const name of ['pointerdown', 'keydown']) addEventListener(name, use, true)
}
