/** At most the first `length` code units of a text, without splitting a surrogate pair. */
export function textStart(text: string, length: number): string {
  const splitsPair = (text.codePointAt(length - 1) ?? 0) > 0xffff
  return text.slice(0, splitsPair ? length - 1 : length)
}

/** The text itself, or its start and "…" when it is longer than `length`. The result never is. */
export function shortened(text: string, length: number): string {
  return text.length > length ? `${textStart(text, length - 1)}…` : text
}
