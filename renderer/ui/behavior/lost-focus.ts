/** Whether nothing that could be used has the focus: what had it has gone, or was switched off. */
export function hasLostFocus(): boolean {
  return document.activeElement?.matches('body, h1, :disabled, [aria-disabled="true"], [aria-modal]') ?? true
}

/** Whether an element is nothing that takes keys itself. The heading of a new page has the focus that the last one dropped. */
export function isFreeFocus(element: EventTarget | null): boolean {
  return element instanceof Element && element.matches('body, h1')
}
