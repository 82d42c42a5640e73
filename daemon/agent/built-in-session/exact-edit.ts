interface Edit {
  oldText: string
  newText: string
}

const DOUBLE_QUOTES = /["\u201C-\u201F\uFF02]/g
const SINGLE_QUOTES = /['\u2018-\u201B\uFF07]/g
const DASHES = /[-\u2010-\u2015\u2212]/g

/** Blanks at the end of a line, or else one character with its accents. */
const CHARACTERS = /([^\S\n]+(?=\n))|\P{M}\p{M}*|\p{M}+/gu

/** The edit with the text as the file has it: models write straight quotes for curly ones, for example. */
export function exactEdit(content: string, edit: Edit): Edit {
  const file = withPlainBreaks(content)
  const oldText = withPlainBreaks(edit.oldText)
  if (file.includes(oldText)) return edit
  const found = findAlike(file, oldText)
  if (found === undefined)
    throw new Error(
      `The file has no such text, so nothing was changed. Read it again. Not found:\n${oldText}`,
    )
  return { oldText: found, newText: withQuotesOf(found, { oldText, newText: withPlainBreaks(edit.newText) }) }
}

function withPlainBreaks(text: string) {
  return text.replace(/\r\n?/g, '\n')
}

function findAlike(content: string, wanted: string): string | undefined {
  const { text, starts, ends } = plainText(content)
  const plain = plainText(wanted).text
  for (let at = text.indexOf(plain); at >= 0; at = text.indexOf(plain, at + 1)) {
    const start = starts[at]
    const end = ends[at + plain.length - 1]
    if (start !== undefined && end !== undefined) return content.slice(start, end)
  }
  return undefined
}

/** The text in plain characters, and where the original of each starts and ends: "…" starts the first of three points. */
function plainText(original: string) {
  let text = ''
  const starts: number[] = []
  const ends: number[] = []
  for (const { 0: character, 1: trailingBlanks, index } of original.matchAll(CHARACTERS)) {
    if (trailingBlanks) continue
    starts[text.length] = index
    text += character
      .normalize('NFKC')
      .replace(DOUBLE_QUOTES, '"')
      .replace(SINGLE_QUOTES, "'")
      .replace(DASHES, '-')
    ends[text.length - 1] = index + character.length
  }
  return { text, starts, ends }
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
