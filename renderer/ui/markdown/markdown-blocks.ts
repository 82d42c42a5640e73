import { Lexer, Tokenizer, type MarkedToken, type Token, type Tokens } from 'marked'

export type Blocks = readonly Token[]

const SECTION_LENGTH = 32
const MAX_DEPTH = 100
const SPARE_CELLS = 200
const MAX_SEARCHED = 50_000
const MAX_SEARCHED_FOR_ROWS = 20_000_000
const MAX_CODE_LENGTH = 2000
const MAX_CONTINUED_LINES = 2000

/**
 * Splits a text into top-level blocks, grouped in sections. What a change can't reach keeps its identity, so a new word
 * costs the same in a text of any length.
 */
export class MarkdownBlocks {
  #text = ''
  /** Full sections, which nothing that follows can change, and how much of the text they hold. */
  #closed: Blocks[] = []
  #closedLength = 0
  #open: Blocks = []
  #links: Lexer['tokens']['links'] = {}

  parse(text: string): readonly Blocks[] {
    if (text !== this.#text) {
      const isParsed =
        this.#text !== '' && (text.startsWith(this.#text) ? this.#parseEnd(text) : this.#parseAround(text))
      if (!isParsed) this.#parseAll(text)
      this.#text = text
    }
    return [...this.#closed, this.#open]
  }

  #parseAll(text: string) {
    const lexer = createLexer()
    this.#closed = []
    this.#closedLength = 0
    this.#open = lexBlocks(lexer, text)
    this.#links = lexer.tokens.links
    this.#closeSections()
  }

  /** False when all of the text must be parsed. */
  #parseEnd(text: string): boolean {
    const settled = this.#open.slice(0, settledCount(this.#open))
    const from = this.#closedLength + rawLength(settled)
    // The lexer normalizes a few characters, such as line ends, after which block offsets no longer match the text.
    const last = settled.at(-1) ?? this.#closed.at(-1)?.at(-1)
    if (last && !text.startsWith(last.raw, from - last.raw.length)) return false

    const end = this.#parsePart(text.slice(from), this.#open.slice(settled.length))
    if (!end) return false
    this.#open = settled.concat(
      end.map((block, at) => {
        const known = this.#open[settled.length + at]
        return known?.raw === block.raw ? known : block
      }),
    )
    this.#closeSections()
    return true
  }

  /** Parses the sections around a change. False when all of the text must be parsed. */
  #parseAround(text: string): boolean {
    const before = this.#text
    if (this.#closedLength + rawLength(this.#open) !== before.length) return false // normalized, as in `#parseEnd`
    const sameStart = commonStart(before, text)
    const changeEnd = before.length - commonEnd(before, text, sameStart)
    const growth = text.length - before.length
    const offsets = [0]
    for (const section of this.#closed) offsets.push(offsets.at(-1)! + rawLength(section))

    let first = offsets.findLastIndex((offset) => offset <= sameStart)
    const unchanged = () => blocksWithin(this.#closed.slice(first).flat(), sameStart - offsets[first]!)
    while (first > 0 && settledCount(unchanged()) === 0) first--
    const start = offsets[first]!

    // The rest can stay when the section after the change comes out as before, whatever follows it.
    const rest = offsets.findIndex((offset) => offset >= changeEnd) + 1
    if (rest === 0 || rest >= this.#closed.length) return this.#parseFrom(first, text.slice(start))
    const replaced = this.#closed.slice(first, rest).flat()
    const length = offsets[rest]! + growth - start
    const blocks = this.#parsePart(text.slice(start, offsets[rest + 1]! + growth), replaced)
    if (!blocks) return false
    const parsed = blocksWithin(blocks, length)
    const [last, known] = [parsed.at(-1), replaced.at(-1)!]
    const isAsBefore = rawLength(parsed) === length && last?.type === known.type && last.raw === known.raw
    if (!isAsBefore || parsed.length > settledCount(blocks)) return false

    this.#closed = this.#closed.toSpliced(first, rest - first, ...inSections(parsed))
    this.#closedLength += growth
    return true
  }

  /** Replaces all sections from `first` on. */
  #parseFrom(first: number, text: string): boolean {
    const replaced = [...this.#closed.slice(first), this.#open].flat()
    const blocks = this.#parsePart(text, replaced)
    if (!blocks) return false
    this.#closed = this.#closed.slice(0, first)
    this.#closedLength = rawLength(this.#closed.flat())
    this.#open = blocks
    this.#closeSections()
    return true
  }

  /** `undefined` when the part defines a link or did so before: words anywhere may be that link. */
  #parsePart(text: string, replaced: Blocks): Blocks | undefined {
    if (replaced.some(definesLink)) return undefined
    const lexer = createLexer()
    Object.assign(lexer.tokens.links, this.#links)
    const blocks = lexBlocks(lexer, text)
    return blocks.some(definesLink) ? undefined : blocks
  }

  #closeSections() {
    const settled = settledCount(this.#open)
    const full = this.#open.slice(0, settled - (settled % SECTION_LENGTH))
    this.#closed.push(...inSections(full))
    this.#closedLength += rawLength(full)
    this.#open = this.#open.slice(full.length)
  }
}

/** Nobody nests this deep by hand, and it could exhaust the stack of the lexer or the page: such text stays as written. */
function lexBlocks(lexer: Lexer, text: string): Token[] {
  if (text.includes(ENDLESS_GAP) || hasEndlessItem(text)) return [asWritten(text)]
  try {
    return lexer.lex(text).map((block) => (isDeeperThan(MAX_DEPTH, block) ? asWritten(block.raw) : block))
  } catch (error) {
    if (error instanceof RangeError) return [asWritten(text)]
    throw error
  }
}

/** The lexer looks at each of its spaces for a line break after the last. */
const ENDLESS_GAP = ' '.repeat(2000)
/** How an item or a quote begins. */
const MARK = /[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]|$))/.source
const ITEM = new RegExp(`^${MARK}`)
const NESTED_ITEMS = new RegExp(`^(?:${MARK}){${MAX_DEPTH + 1}}`)

/** The lexer reads an item or a quote again for each line that continues it, and for each one inside it. */
function hasEndlessItem(text: string): boolean {
  let continued = -1 // outside
  let isAfterBlank = false
  for (const line of text.split('\n')) {
    if (NESTED_ITEMS.test(line)) return true
    const isBlank = !line.trim()
    if (ITEM.test(line)) continued = isAfterBlank || /^\S/.test(line) ? 0 : Math.max(continued, 0)
    else if (isAfterBlank && !isBlank) continued = continued >= 0 && /^[ \t]/.test(line) ? 1 : -1
    else if (continued >= 0 && ++continued > MAX_CONTINUED_LINES) return true
    isAfterBlank = isBlank
  }
  return false
}

function createLexer() {
  const tokenizer = new BoundedTokenizer()
  const lexer = new Lexer({ gfm: true, tokenizer })
  tokenizer.rules.inline = BOUNDED_RULES
  return lexer
}

/** Chinese, Japanese and Korean put no spaces around a mark: `**具体：**与其说` is bold up to the colon. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u

/** Code in a line ends near its start, or it isn't code. Both rules would search the whole paragraph at each backtick. */
const BOUNDED_RULES = {
  ...Lexer.rules.inline.gfm,
  emStrongRDelimAst: endsBeforeUnspaced(Lexer.rules.inline.gfm.emStrongRDelimAst),
  delRDelim: endsBeforeUnspaced(Lexer.rules.inline.gfm.delRDelim),
  code: searchNear(Lexer.rules.inline.gfm.code),
  anyPunctuationOutsideCode: searchNear(Lexer.rules.inline.gfm.anyPunctuationOutsideCode),
}

/** After punctuation a mark ends only before a space or the end. */
function endsBeforeUnspaced({ source, flags }: RegExp) {
  return new RegExp(source.replace('[\\s]|$)', `[\\s]|$|${UNSPACED.source})`), flags)
}

function searchNear({ source, flags }: RegExp) {
  return new RegExp(source.replace('[\\s\\S]*?', `[\\s\\S]{0,${MAX_CODE_LENGTH}}?`), flags)
}

const spacedFrom = (before: string) => (UNSPACED.test(before) ? ' ' : before)

/** Leaves as written what would hold the window for seconds. */
class BoundedTokenizer extends Tokenizer {
  /** How many characters were searched for the ends of marks, by the text that they stand in. */
  #searched = new Map<string, number>()
  #searchedForRows = 0

  override emStrong(source: string, paragraph: string, before = '') {
    const isInName = source.startsWith('_') && /[\p{L}\p{N}]/u.test(before) // as in "max_speed", which begins nothing
    if (isInName || !/^[*_]/.test(source)) return undefined
    return this.#search(source, paragraph, () => super.emStrong(source, paragraph, spacedFrom(before)))
  }

  override del(source: string, paragraph: string, before = '') {
    if (!source.startsWith('~')) return undefined
    return this.#search(source, paragraph, () => super.del(source, paragraph, spacedFrom(before)))
  }

  override url(source: string) {
    const link = super.url(source)
    return link && /^mailto:.*\.\d+$/.test(link.href) ? undefined : link // "phaser@3.90.0" is a version
  }

  /** Each mark without an end is searched for through the whole paragraph, and a few kilobytes may hold thousands. */
  #search<T extends Token>(source: string, paragraph: string, find: () => T | undefined): T | undefined {
    const searched = this.#searched.get(paragraph) ?? 0
    if (searched > MAX_SEARCHED) return undefined
    const token = find()
    this.#searched.set(paragraph, searched + (token?.raw.length ?? source.length))
    return token
  }

  /** Rows may leave out cells, which the lexer then adds: in a few kilobytes, half a million. */
  override table(source: string) {
    const [raw = '', header = '', , rows = ''] = this.rules.block.table.exec(source) ?? []
    const cells = header.split('|').length * rows.split('\n').length
    if (cells > raw.length + SPARE_CELLS) return asWritten(raw) as Token as Tokens.Table
    const table = super.table(source)
    // An underlined heading looks like one, and all lines up to the next empty one like its rows.
    if (!table) this.#searchedForRows += raw.length
    if (this.#searchedForRows > MAX_SEARCHED_FOR_ROWS) throw new RangeError('Too much looks like a table')
    return table
  }
}

/** A text without its marks and code, to be read aloud. */
export function markdownWords(text: string): string {
  return lexBlocks(createLexer(), text).map(wordsOf).join(' ').replace(/\s+/g, ' ').trim()
}

function wordsOf(token: Token): string {
  if (token.type === 'code') return ''
  const inner = innerTokens(token as MarkedToken)
  if (inner.length > 0)
    return inner.map(wordsOf).join(token.type === 'list' || token.type === 'table' ? ' ' : '')
  return 'text' in token ? token.text : ' '
}

function isDeeperThan(depth: number, token: Token): boolean {
  const inner = innerTokens(token as MarkedToken)
  return inner.length > 0 && (depth === 0 || inner.some((each) => isDeeperThan(depth - 1, each)))
}

function innerTokens(token: MarkedToken): Token[] {
  if (token.type === 'table') return [token.header, ...token.rows].flat().flatMap(({ tokens }) => tokens)
  if (token.type === 'list') return token.items
  return ('tokens' in token && token.tokens) || []
}

function asWritten(raw: string): Tokens.HTML {
  return { type: 'html', raw, text: raw, block: true, pre: false }
}

/** A definition in a quote or a list counts for the whole text. */
function definesLink(token: Token): boolean {
  return token.type === 'def' || innerTokens(token as MarkedToken).some(definesLink)
}

function rawLength(blocks: Blocks) {
  return blocks.reduce((sum, { raw }) => sum + raw.length, 0)
}

/** The blocks that end within the first `length` characters. */
function blocksWithin(blocks: Blocks, length: number): Blocks {
  let end = 0
  const outside = blocks.findIndex(({ raw }) => (end += raw.length) > length)
  return outside === -1 ? blocks : blocks.slice(0, outside)
}

function inSections(blocks: Blocks): Blocks[] {
  const count = Math.ceil(blocks.length / SECTION_LENGTH)
  return Array.from({ length: count }, (_, at) =>
    blocks.slice(at * SECTION_LENGTH, (at + 1) * SECTION_LENGTH),
  )
}

function commonStart(one: string, other: string) {
  const longest = Math.min(one.length, other.length)
  let length = 0
  while (length < longest && one.charCodeAt(length) === other.charCodeAt(length)) length++
  return length
}

/** Leaves out the first `start` characters of both. */
function commonEnd(one: string, other: string, start: number) {
  const longest = Math.min(one.length, other.length) - start
  let length = 0
  while (
    length < longest &&
    one.charCodeAt(one.length - 1 - length) === other.charCodeAt(other.length - 1 - length)
  )
    length++
  return length
}

/**
 * How many blocks later text can't change: all but the last two runs between blank lines. New text may still join the
 * last run, and an item after a blank line continues the list before it.
 */
function settledCount(blocks: Blocks): number {
  let gaps = 0
  for (let at = blocks.length - 1; at > 0; at--) {
    if (blocks[at]!.type !== 'space' && /\n\s*\n$/.test(blocks[at - 1]!.raw) && ++gaps === 2) return at
  }
  return 0
}
