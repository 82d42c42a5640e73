import { Lexer, Tokenizer, type MarkedToken, type Token, type Tokens } from 'marked'

export type Blocks = readonly Token[]

const SECTION_LENGTH = 32
const MAX_DEPTH = 100
const SPARE_CELLS = 200

/**
 * Splits a text into top-level blocks, grouped in sections. When the text has only grown, everything but its end keeps
 * its identity, so a new word costs the same in a message of any length.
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
      const grown = this.#text !== '' && text.startsWith(this.#text)
      if (!grown || !this.#parseEnd(text)) this.#parseAll(text)
      this.#text = text
    }
    return [...this.#closed, this.#open]
  }

  #parseAll(text: string) {
    const lexer = new Lexer({ gfm: true, tokenizer: new WrittenTables() })
    this.#closed = []
    this.#closedLength = 0
    this.#open = lexBlocks(lexer, text)
    this.#links = lexer.tokens.links
    this.#closeSections()
  }

  /** False when the end defines a link, which may turn earlier words into links. */
  #parseEnd(text: string): boolean {
    const settled = this.#open.slice(0, settledCount(this.#open))
    const from = this.#closedLength + rawLength(settled)
    // The lexer normalizes a few characters, such as line ends, after which block offsets no longer match the text.
    const last = settled.at(-1) ?? this.#closed.at(-1)?.at(-1)
    if (last && !text.startsWith(last.raw, from - last.raw.length)) return false

    const lexer = new Lexer({ gfm: true, tokenizer: new WrittenTables() })
    Object.assign(lexer.tokens.links, this.#links)
    const end = lexBlocks(lexer, text.slice(from))
    if (end.some(({ type }) => type === 'def')) return false
    this.#open = settled.concat(
      end.map((block, at) => {
        const known = this.#open[settled.length + at]
        return known?.raw === block.raw ? known : block
      }),
    )
    this.#closeSections()
    return true
  }

  #closeSections() {
    const settled = settledCount(this.#open)
    for (let at = SECTION_LENGTH; at <= settled; at += SECTION_LENGTH) {
      const section = this.#open.slice(0, SECTION_LENGTH)
      this.#closed.push(section)
      this.#closedLength += rawLength(section)
      this.#open = this.#open.slice(SECTION_LENGTH)
    }
  }
}

/** Nobody nests this deep by hand, and it could exhaust the stack of the lexer or the page: such text stays as written. */
function lexBlocks(lexer: Lexer, text: string): Token[] {
  try {
    return lexer.lex(text).map((block) => (isDeeperThan(MAX_DEPTH, block) ? asWritten(block.raw) : block))
  } catch (error) {
    if (error instanceof RangeError) return [asWritten(text)]
    throw error
  }
}

/** Rows may leave out cells, which the lexer then adds: in a few kilobytes, half a million. Such a table stays as written. */
class WrittenTables extends Tokenizer {
  override table(source: string) {
    const [raw = '', header = '', , rows = ''] = this.rules.block.table.exec(source) ?? []
    const cells = header.split('|').length * rows.split('\n').length
    return cells > raw.length + SPARE_CELLS ? (asWritten(raw) as Token as Tokens.Table) : super.table(source)
  }
}

/** A text without its marks and code, to be read aloud. */
export function markdownWords(text: string): string {
  return lexBlocks(new Lexer({ gfm: true, tokenizer: new WrittenTables() }), text)
    .map(wordsOf)
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim()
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

function rawLength(blocks: Blocks) {
  return blocks.reduce((sum, { raw }) => sum + raw.length, 0)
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
