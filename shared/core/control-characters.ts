/** Whether a text contains a C0 control character, such as a tab or a line end. Names and ids never do. */
export function hasControlCharacter(text: string): boolean {
  // oxlint-disable-next-line no-control-regex
  return /[\u0000-\u001f]/.test(text)
}
