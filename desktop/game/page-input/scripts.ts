import type { Point, SemanticTarget } from '#shared/game/playtest-actions.ts'
import type { PageElement } from '#shared/game/playtest.ts'

/** The first argument of every page script. */
export type TargetHelpers = ReturnType<typeof targetHelpers>

/** The centre of the target, in the pixels of its frame. */
export function targetPoint({ findTarget }: TargetHelpers, target: SemanticTarget): Point | null {
  const box = findTarget(target)?.getBoundingClientRect()
  return box?.width && box.height ? { x: box.x + box.width / 2, y: box.y + box.height / 2 } : null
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

  return { deepQueryAll, isVisible, findTarget, clean, boxOf, listElements, visibleText }
}
