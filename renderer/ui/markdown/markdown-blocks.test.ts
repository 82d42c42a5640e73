import { Lexer, type Tokens } from 'marked'
import { expect, test } from 'vitest'
import { MarkdownBlocks } from './markdown-blocks.ts'

// Beginnings that look like one thing and become another.
const SAMPLE = [
  '# Title\n\nSome *text* with `code`\nline\n-',
  '- a\n- b\n\n  more\n\n\n- c',
  '```js\nconst a = 1\n\n\nlet b\n```',
  '| a | b |\n|---|---|\n| 1 | 2 |',
  '> quote\ncontinued\n\n> another',
  'text\n***bold*** text\n\n***\n\n    indented\n\n    code\n\nend\n====',
  '<div>\nhtml\n\n</div>\n\n- [x] done\n- [ ] open\n\nSee [later].',
].join('\n\n')

const blocks = (text: string) => [...new Lexer({ gfm: true }).lex(text)]

test('a text that grows has the blocks of the whole text at every moment', () => {
  const parser = new MarkdownBlocks()
  const text = `${SAMPLE}\n\n`.repeat(4) + '[later]: https://example.com\n\nEnd'
  for (let end = 1; end <= text.length; end++) {
    const grown = text.slice(0, end)
    expect(parser.parse(grown).flat()).toEqual(blocks(grown))
  }
})

test('a text that changes anywhere has the blocks of the whole text', () => {
  const parser = new MarkdownBlocks()
  const text = `${SAMPLE}\n\n`.repeat(10)
  const additions = ['x', '\n\n', '```\n', '- ']
  for (let at = SAMPLE.length * 4; at < SAMPLE.length * 5; at++) {
    parser.parse(text)
    const changed = text.slice(0, at) + additions[at % 4] + text.slice(at + (at % 3))
    expect(parser.parse(changed).flat()).toEqual(blocks(changed))
  }
})

test.each(['[a]: /b', '> [a]: /b', '- item\n\n  [a]: /b'])(
  'a link that comes and goes with %j',
  (definition) => {
    const parser = new MarkdownBlocks()
    const text = 'See [a].\n\n'.repeat(100)
    for (const changed of [
      text,
      `${text}${definition}`,
      `${text}${definition} c`,
      `${definition}\n\n${text}`,
      text,
    ])
      expect(parser.parse(changed).flat()).toEqual(blocks(changed))
  },
)

test.each([
  { text: '**具体：**与其说', marked: '具体：' },
  { text: '与**（一）**的', marked: '（一）' },
  { text: '*"안녕"*이라고', marked: '"안녕"' },
  { text: '~~やめた。~~次', marked: 'やめた。' },
  { text: 'Ask ada@example.com, not phaser@3.90.0', marked: 'ada@example.com' },
])('$marked is marked in $text', ({ text, marked }) => {
  const [paragraph] = new MarkdownBlocks().parse(text).flat() as [Tokens.Paragraph]
  expect(paragraph.tokens.flatMap((token) => ('tokens' in token ? [token.text] : []))).toEqual([marked])
})

test.each([
  ['quotes', '>'.repeat(300)],
  ['quotes without end', '>'.repeat(20_000)],
  ['lists', '- '.repeat(300)],
  ['lists in one line', '+\t'.repeat(100_000)],
  ['lines of one item', `- a\n${'a\n'.repeat(100_000)}`],
  ['headings without a gap', 'a\n--\n'.repeat(50_000)],
  ['spaces', `[${' '.repeat(200_000)}\n`],
  ['emphasis', '*a _b '.repeat(200) + 'c_ d* '.repeat(200)],
])('%s that nobody writes by hand stay as written', (_, text) => {
  expect(new MarkdownBlocks().parse(`${text}x`)).toMatchObject([[{ type: 'html', text: `${text}x` }]])
})

test('a changelog without empty lines is a list', () => {
  const text = '- Added a level\n  with a boss\n'.repeat(3000)
  expect(new MarkdownBlocks().parse(text)).toMatchObject([[{ type: 'list' }]])
})

test('a table of which most cells are missing stays as written', () => {
  const table = (columns: number, rows: string) =>
    new MarkdownBlocks().parse(`${'|a'.repeat(columns)}|\n${'|-'.repeat(columns)}|\n${rows}`)
  expect(table(500, '|\n'.repeat(1000))).toMatchObject([[{ type: 'html' }]])
  expect(table(10, '| a |\n'.repeat(20))).toMatchObject([[{ type: 'table' }]])
  expect(table(20, `${'|'.repeat(21)}\n`.repeat(500))).toMatchObject([[{ type: 'table' }]])
})

test('emphasis that takes too long to find stays as written', () => {
  const [paragraph] = new MarkdownBlocks().parse('_a*b*'.repeat(4000)).flat() as Tokens.Paragraph[]
  expect(paragraph!.tokens.length).toBeLessThan(100)

  const [struck] = new MarkdownBlocks().parse(`${'é。~'.repeat(8000)}a ~~b~~`).flat() as Tokens.Paragraph[]
  expect(struck!.tokens).toHaveLength(1)

  const [names] = new MarkdownBlocks()
    .parse(`${'Mind max_speed_1. '.repeat(300)}**Done**`)
    .flat() as Tokens.Paragraph[]
  expect(names!.tokens.at(-1)).toMatchObject({ type: 'strong', text: 'Done' })
})

test('code in a line ends near its start', () => {
  const tokenTypes = (length: number) => {
    const [paragraph] = new MarkdownBlocks().parse(`\`${'a'.repeat(length)}\` b`).flat() as Tokens.Paragraph[]
    return paragraph!.tokens.map(({ type }) => type)
  }
  expect(tokenTypes(1000)).toEqual(['codespan', 'text'])
  expect(tokenTypes(3000)).toEqual(['text'])
})

test('only what is near a change of a long text is made anew', () => {
  const parser = new MarkdownBlocks()
  const text = 'A paragraph.\n\n'.repeat(500)
  const before = parser.parse(text)
  const after = parser.parse(`${text}One more.`)
  expect(after.filter((section, at) => section !== before[at])).toHaveLength(1)
  const edited = parser.parse(`${text.slice(0, 3500)}word ${text.slice(3500)}One more.`)
  expect(edited.filter((section, at) => section !== after[at]).length).toBeLessThan(5)

  expect(parser.parse('Something else').flat()).toEqual(blocks('Something else'))
  expect(parser.parse('a\r\nb').flat()).toEqual(blocks('a\r\nb'))
  expect(parser.parse('a\r\nb\r\n\r\nc\r\n\r\nd\r\n\r\ne').flat()).toEqual(
    blocks('a\r\nb\r\n\r\nc\r\n\r\nd\r\n\r\ne'),
  )
})
