/** At most the first `length` code units of a text, without splitting a surrogate pair. */
export function textStart(text: string, length: number): string {
  const splitsPair = (text.codePointAt(length - 1) ?? 0) > 0xffff
  return text.slice(0, splitsPair ? length - 1 : length)
}
