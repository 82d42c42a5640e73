interface Edit {
  oldText: string
  newText: string
}

const MAX_QUOTED = 200
const DOUBLE_QUOTES = /["\u201C-\u201F\uFF02]/g
const SINGLE_QUOTES = /['\u2018-\u201B\uFF07]/g
const DASHES = /[-\u2010-\u2015\u2212]/g

/** The edit with the text as the file has it: models write straight quotes for curly ones, for example. */
export function exactEdit(content: string, edit: Edit): Edit {
  const file = withPlainBreaks(content)
  const oldText = withPlainBreaks(edit.oldText)
  if (file.includes(oldText)) return edit
  const found = findAlike(file, oldText)
  if (found === undefined)
    throw new Error(
      `The file has no such text, so nothing was changed. Read it again. Not found:\n${oldText.slice(0, MAX_QUOTED)}`,
    )
  return { oldText: found, newText: withQuotesOf(found, { oldText, newText: withPlainBreaks(edit.newText) }) }
}

function withPlainBreaks(text: string) {
  return text.replace(/\r\n?/g, '\n')
}

/** Looks for a text whose characters mean the same, without regard to blanks at the end of lines. */
function findAlike(content: string, wanted: string): string | undefined {
  const plain = withoutTrailingBlanks(inPlainCharacters(content))
  const part = withoutTrailingBlanks(inPlainCharacters(wanted))
  const lines = content.split('\n')
  const originalPlace = (at: number) => {
    const before = plain.slice(0, at).split('\n')
    const lineStart = lines.slice(0, before.length - 1).reduce((sum, line) => sum + line.length + 1, 0)
    return lineStart + placeInLine(lines[before.length - 1]!, before.at(-1)!.length)
  }
  for (let at = plain.indexOf(part); at >= 0; at = plain.indexOf(part, at + 1)) {
    const found = content.slice(originalPlace(at), originalPlace(at + part.length))
    // Differs where the part begins or ends inside a character, such as "…", which stands for three.
    if (withoutTrailingBlanks(inPlainCharacters(found)) === part) return found
  }
  return undefined
}

function inPlainCharacters(text: string) {
  return text.normalize('NFKC').replace(DOUBLE_QUOTES, '"').replace(SINGLE_QUOTES, "'").replace(DASHES, '-')
}

function withoutTrailingBlanks(text: string) {
  const lines = text.split('\n')
  return lines.map((line, at) => (at < lines.length - 1 ? line.trimEnd() : line)).join('\n')
}

/** How much of a line makes this many plain characters at most. */
function placeInLine(line: string, count: number): number {
  let low = 0
  let high = line.length
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (line.slice(0, middle).normalize('NFKC').length <= count) low = middle
    else high = middle - 1
  }
  return low
}

/** Quotes that the edit leaves where they were keep the file's form: straight ones could end a string of the game's code. */
function withQuotesOf(found: string, { oldText, newText }: Edit): string {
  return [DOUBLE_QUOTES, SINGLE_QUOTES].reduce((text, quotes) => {
    const own = found.match(quotes) ?? []
    const before = [...oldText.matchAll(quotes)]
    if (before.length !== own.length || before.length !== text.match(quotes)?.length) return text
    let next = 0
    return text.replace(quotes, (quote, at: number) => {
      const place = next++
      const { 0: written, index } = before[place]!
      const isSame =
        quote === written && (oldText[index - 1] === text[at - 1] || oldText[index + 1] === text[at + 1])
      return isSame ? own[place]! : quote
    })
  }, newText)
}
