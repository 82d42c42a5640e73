/** Whether nothing that could be used has the focus: what had it has gone, or was switched off. */
export function hasLostFocus(): boolean {
  return document.activeElement?.matches('body, h1, :disabled, [aria-disabled="true"], [aria-modal]') ?? true
}
