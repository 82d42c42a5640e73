import type { Point, SemanticTarget } from '#shared/game/playtest-actions.ts'
import type { PageElement } from '#shared/game/playtest.ts'

/** The first argument of every page script. */
export type TargetHelpers = ReturnType<typeof targetHelpers>

/**
 * The centre of the target in the pixels of its frame, which scrolls to it where needed. `null` without a visible
 * target, and "unreachable" for one that a person can't scroll to.
 */
export async function targetPoint(
  { findTarget, shownPoint, isUnderBar, scrollToShow }: TargetHelpers,
  target: SemanticTarget,
): Promise<Point | 'unreachable' | null> {
  const element = findTarget(target)
  const box = element?.getBoundingClientRect()
  if (!element || !box?.width || !box.height) return null

  const shown = await shownPoint(element)
  if (shown?.isCentre && !isUnderBar(element, shown.point)) return shown.point
  scrollToShow(element)
  return (await shownPoint(element))?.point ?? 'unreachable'
}

export function isInView(_: TargetHelpers, { x, y }: Point): boolean {
  return x < innerWidth && y < innerHeight
}

/** Whether the target is an editable field that now has the focus. Text that is inserted next replaces its value. */
export function focusTarget({ findTarget, isVisible }: TargetHelpers, target: SemanticTarget): boolean {
  const element = findTarget(target)
  if (!element) return false
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement
  if (!isField && !(element instanceof HTMLSelectElement) && !element.isContentEditable) return false
  if (element.matches(':disabled') || (isField && element.readOnly) || !isVisible(element)) return false

  element.focus()
  if ((element.getRootNode() as Document | ShadowRoot).activeElement !== element) return false
  if (isField) element.select()
  return true
}

export function readContent({ listElements, visibleText }: TargetHelpers) {
  return { elements: listElements(), text: visibleText() }
}

export function readPage({ listElements, visibleText }: TargetHelpers) {
  const viewport = { width: innerWidth, height: innerHeight }
  // The page chooses these two, and they go into the agent's context.
  const [url, title] = [location.href.slice(0, 4000), document.title.slice(0, 500)]
  return { url, title, viewport, text: visibleText(), elements: listElements() }
}

export function targetHelpers() {
  const INTERACTIVE =
    'button, a, input, textarea, select, [role], [data-testid], [onclick], [tabindex]:not([tabindex="-1"])'
  const MAX_ELEMENTS = 100
  const MAX_TEXT = 4000
  const MAX_TEXT_PIECE = 1000
  /** What a target may name. */
  const MAX_ATTRIBUTE = 200
  const ROLES: Record<string, string> = {
    a: 'link',
    button: 'button',
    input: 'textbox',
    select: 'combobox',
    textarea: 'textbox',
  }

  /** The document's matches first, then those of each open shadow root. */
  function deepQueryAll(selector: string, root: Document | ShadowRoot = document): HTMLElement[] {
    const nested = [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) =>
      shadowRoot ? deepQueryAll(selector, shadowRoot) : [],
    )
    return [...root.querySelectorAll<HTMLElement>(selector), ...nested]
  }

  function roleFor(element: HTMLElement) {
    const isChoice = element instanceof HTMLInputElement && ['checkbox', 'radio'].includes(element.type)
    return element.getAttribute('role') || (isChoice ? element.type : (ROLES[element.localName] ?? ''))
  }

  function nameFor(element: HTMLElement) {
    const { type, value } = element as { type?: unknown; value?: unknown }
    const label =
      element.getAttribute('aria-label') || element.getAttribute('alt') || element.getAttribute('title')
    return label || element.innerText || (type !== 'password' && typeof value === 'string' ? value : '')
  }

  function textOf(element: HTMLElement) {
    return element.innerText || element.textContent
  }

  function isVisible(element: Element) {
    const { width, height } = element.getBoundingClientRect()
    return (
      width > 0 && height > 0 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
    )
  }

  function centreOf({ x, y, width, height }: DOMRectReadOnly): Point {
    return { x: x + width / 2, y: y + height / 2 }
  }

  /** The element's centre, or else that of the part which the page and the frames around it leave to be seen. */
  function shownPoint(element: Element) {
    return new Promise<{ point: Point; isCentre: boolean } | undefined>((resolve) => {
      const observer = new IntersectionObserver((entries) => {
        const { boundingClientRect: box, intersectionRect: shown } = entries.at(-1)!
        // A frame in another process hears late that the page around it has scrolled.
        if (!shown.width || !shown.height) return setTimeout(finish, 300)
        const { x, y } = centreOf(box)
        const isCentre = x >= shown.left && x < shown.right && y >= shown.top && y < shown.bottom
        finish({ point: isCentre ? { x, y } : centreOf(shown), isCentre })
      })
      const finish = (found?: { point: Point; isCentre: boolean }) => {
        observer.disconnect()
        resolve(found)
      }
      observer.observe(element)
      // A page that isn't drawn, as in a minimized window, observes nothing.
      setTimeout(() => {
        const point = centreOf(element.getBoundingClientRect())
        const { x, y } = point
        const isInWindow = x >= 0 && x < innerWidth && y >= 0 && y < innerHeight
        finish(isInWindow ? { point, isCentre: true } : undefined)
      }, 1000)
    })
  }

  /**
   * Whether a click would press something that stays in place when the element scrolls, such as a fixed header. What also
   * lies over the middle, as a dialog or a layer for touches does, would cover the element there, too.
   */
  function isUnderBar(element: Element, point: Point) {
    const [above, own] = [withParents(topmostAt(point)), withParents(element)]
    if (above.includes(element)) return false
    const isFixed = (box: Element) => /fixed|sticky/.test(getComputedStyle(box).position)
    const scrolls = (box: Element) => /auto|scroll/.test(getComputedStyle(box).overflow)
    const isAt = (place: Point, box: Element) => withParents(topmostAt(place)).includes(box)
    const middle = { x: innerWidth / 2, y: innerHeight / 2 }
    return (
      above.some((box) => !own.includes(box) && isFixed(box) && !isAt(middle, box)) ||
      own.some(
        (box) =>
          box !== element &&
          !above.includes(box) &&
          scrolls(box) &&
          isAt(centreOf(box.getBoundingClientRect()), box),
      )
    )
  }

  function topmostAt(point: Point, root: Document | ShadowRoot = document): Element | null {
    const element = root.elementFromPoint(point.x, point.y)
    const inner = element?.shadowRoot
    return inner && inner !== root ? topmostAt(point, inner) : element
  }

  function withParents(element: Element | null): Element[] {
    return element ? [element, ...withParents(parentOf(element))] : []
  }

  /** Scrolls as a person could: what hides its overflow stays in place. */
  function scrollToShow(element: Element) {
    const root = document.documentElement
    const kept: (() => void)[] = []
    const keep = (box: Element | Window, { overflowX, overflowY }: CSSStyleDeclaration, [x, y]: number[]) => {
      const place = {
        left: overflowX === 'hidden' ? x : undefined,
        top: overflowY === 'hidden' ? y : undefined,
      }
      kept.push(() => box.scrollTo({ ...place, behavior: 'instant' }))
    }
    // The page itself takes the body's overflow, unless the root element has its own.
    const page = [root, document.body].find((box) => box && getComputedStyle(box).overflow !== 'visible')
    if (page) keep(window, getComputedStyle(page), [scrollX, scrollY])
    for (let box = parentOf(element); box && box !== root; box = parentOf(box))
      if (box !== page) keep(box, getComputedStyle(box), [box.scrollLeft, box.scrollTop])

    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
    for (const restore of kept) restore()
  }

  function parentOf(element: Element) {
    const root = element.getRootNode()
    return element.assignedSlot ?? element.parentElement ?? (root instanceof ShadowRoot ? root.host : null)
  }

  function candidates(target: SemanticTarget) {
    if (!('selector' in target))
      return deepQueryAll(`${INTERACTIVE}, canvas`).filter((element) => matches(element, target))
    try {
      return deepQueryAll(target.selector)
    } catch {
      return [] // not a selector
    }
  }

  function matches(element: HTMLElement, target: Exclude<SemanticTarget, { selector: string }>) {
    if ('testId' in target) return element.getAttribute('data-testid') === target.testId
    if ('text' in target) return textOf(element).trim().includes(target.text)
    return (
      roleFor(element) === target.role &&
      nameFor(element)
        .trim()
        .includes(target.name ?? '')
    )
  }

  function findTarget(target: SemanticTarget): HTMLElement | null {
    const found = candidates(target)
    return found.find(isVisible) ?? found[0] ?? null
  }

  function clean(text: string, limit = 300) {
    return text.replace(/\s+/g, ' ').trim().slice(0, limit)
  }

  function boxOf(element: Element) {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) }
  }

  function listElements(): PageElement[] {
    const visible = deepQueryAll(INTERACTIVE).values().filter(isVisible).take(MAX_ELEMENTS)
    return [...visible].map((element, index) => ({
      index,
      tag: element.localName.toLowerCase(),
      role: roleFor(element).slice(0, MAX_ATTRIBUTE) || undefined,
      name: clean(nameFor(element)) || undefined,
      text: clean(textOf(element)) || undefined,
      testId: element.getAttribute('data-testid')?.slice(0, MAX_ATTRIBUTE) || undefined,
      disabled: ('disabled' in element && element.disabled === true) || element.ariaDisabled === 'true',
      box: boxOf(element),
    }))
  }

  function* textPieces(root: Node): Generator<string> {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Element && node.shadowRoot) yield* textPieces(node.shadowRoot)
      if (!(node instanceof Text)) continue
      const piece = clean(node.data, MAX_TEXT_PIECE)
      const parent = node.parentElement
      if (piece && parent && !parent.matches('script, style, noscript, template') && isVisible(parent))
        yield piece
    }
  }

  function visibleText() {
    let text = ''
    for (const piece of document.body ? textPieces(document.body) : []) {
      text += ` ${piece.trim()}`
      if (text.length > MAX_TEXT) break
    }
    return clean(text, MAX_TEXT)
  }

  return {
    deepQueryAll,
    isVisible,
    findTarget,
    shownPoint,
    isUnderBar,
    scrollToShow,
    clean,
    boxOf,
    listElements,
    visibleText,
  }
}
