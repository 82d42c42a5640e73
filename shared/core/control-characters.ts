/** Whether a text holds a character below the blank, such as a tab or a line end: names and ids never do. */
export function hasControlCharacter(text: string): boolean {
  // oxlint-disable-next-line no-control-regex
  return /[\u0000-\u001f]/.test(text)
}
