/**
 * Keeps the default value of a text area that is on the page. React sets it to the current value at each letter, which
 * replaces the area's text node. Chromium then begins a new undo step, so Ctrl+Z would take back one letter at a time.
 */
export function keepTextUndo() {
  const { prototype } = HTMLTextAreaElement
  const original = Object.getOwnPropertyDescriptor(prototype, 'defaultValue')!
  Object.defineProperty(prototype, 'defaultValue', {
    ...original,
    set(this: HTMLTextAreaElement, text: string) {
      if (!this.isConnected) original.set!.call(this, text)
    },
  })
}
