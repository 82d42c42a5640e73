/**
 * `indexOf` for a text that is read from front to back. It remembers what it found, so that all searches together read
 * the text about once, whatever the text is made of.
 */
export function forwardSearch(text: string): (part: string, from: number) => number {
  const found = new Map<string, { from: number; index: number }>()
  return (part, from) => {
    const known = found.get(part)
    if (known && known.from <= from && (known.index < 0 || known.index >= from)) return known.index
    const index = text.indexOf(part, from)
    found.set(part, { from, index })
    return index
  }
}
