/** From a menu: without access to the clipboard nothing happens. */
export function copyText(text: string) {
  navigator.clipboard?.writeText(text).catch(() => {})
}
