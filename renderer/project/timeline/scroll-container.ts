/** The part of the window that scrolls a timeline. */
export function scrollContainerOf(element: Element | null): HTMLElement | null {
  return element?.closest<HTMLElement>('.agent-body, .floating-chat-thread') ?? null
}
