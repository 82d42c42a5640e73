import { expect, test } from 'vitest'
import { readTypedCell, UnclearNumberError } from './column-cells.ts'
import {
  formatRows,
  importCanvasCsv,
  parseCopiedCells,
  parseDelimitedTable,
  pasteCanvasCells,
  serializeDelimitedTable,
} from './delimited-text.ts'
import { canvasCell, createCanvasTable, isCanvasTable, parseCanvasCell, type CanvasTable } from './index.ts'

const prices: CanvasTable = {
  ...createCanvasTable(),
  columns: [
    { id: '__proto__', title: 'Name', type: 'text' },
    { id: 'price', title: 'Price', type: 'number' },
  ],
  rows: [{ id: 'r', cells: {} }],
}

test('a valid table has distinct ids and cells of their column', () => {
  const withCells = (cells: object) => ({ ...prices, rows: [{ id: 'r', cells }] })
  expect([createCanvasTable(), withCells({ price: null })].every(isCanvasTable)).toBe(true)
  const refused = [
    withCells({ price: '1' }),
    withCells({ 'no column': null }),
    { ...prices, rows: [...prices.rows, ...prices.rows] },
    { ...prices, title: `e${'\u0301'.repeat(300)}` },
  ]
  expect(refused.filter(isCanvasTable)).toEqual([])
})

test.each([
  [' a ', 'text', ' a '],
  [' 12. ', 'number', 12],
  ['-.5E1', 'number', -5],
  ['  ', 'number', null],
  ['TRUE', 'boolean', true],
  ['0', 'boolean', false],
] as const)('%j in a %s column is %j', (text, type, cell) => {
  expect(parseCanvasCell(text, type)).toBe(cell)
})

test.each([
  ['1,250', '.', 1250],
  ['1,250', ',', 1.25],
  ['28,5', '.', 28.5],
  ['1.250', ',', 1250],
  ['１２５．５', ',', 125.5],
  ['－１，２５０', '.', -1250],
] as const)('"%s", typed where "%s" is the decimal sign, is %d', (text, sign, number) => {
  expect(readTypedCell(text, 'number', sign)).toBe(number)
})

test('text that is no number or boolean is refused', () => {
  for (const text of ['0x10', '1,000', '1,234,567,890.12', 'Infinity', '1e999']) {
    expect(() => parseCanvasCell(text, 'number')).toThrow('Enter a finite number for a number cell.')
  }
  expect(parseCanvasCell('12345678901234567000', 'number')).toBe(12345678901234567000)
  expect(() => parseCanvasCell('76561198000000001', 'number')).toThrow('Use a text column for longer ones.')
  expect(() => parseCanvasCell('yes', 'boolean')).toThrow('Enter true or false for a boolean cell.')
})

test.each([
  { text: '', rows: [['']] },
  {
    text: '\uFEFFa,b\r\nc,\r\n',
    rows: [
      ['a', 'b'],
      ['c', ''],
    ],
  },
  { text: 'a\n\rb,', rows: [['a'], [''], ['b', '']] },
  { text: '"a,\n""b""",5" disk\n""', rows: [['a,\n"b"', '5" disk'], ['']] },
  { text: '😀'.repeat(10_000), rows: [['😀'.repeat(10_000)]] },
])('delimited text %#', ({ text, rows }) => {
  expect(parseDelimitedTable(text, ',')).toEqual(rows)
})

test.each([
  ['Unexpected text after a quoted cell.', '"a" '],
  ['A quoted cell is missing its closing quote.', '"a""'],
  ['Tables support up to 100 columns.', ','.repeat(100)],
  ['Tables support up to 1,000 rows.', '\n'.repeat(1002)],
  ['Cells support up to 10,000 characters.', 'a'.repeat(10_001)],
  ['The table is too large.', 'a'.repeat(4 * 1024 * 1024 + 1)],
])('%s', (message, text) => {
  expect(() => parseDelimitedTable(text, ',')).toThrow(message)
})

test('an import names missing columns, fills short rows and writes back', () => {
  const imported = importCanvasCsv(prices, 'Name\n"a,""b""",2\nc')
  expect(isCanvasTable(imported)).toBe(true)
  expect(serializeDelimitedTable(imported, ',')).toBe('Name,Column 2\r\n"a,""b""",2\r\nc,')
})

test.each([
  [',', '.', '"Name; alias",HP\r\n"a,b;c",1.125'],
  [';', ',', '"Name; alias";HP\r\n"a,b;c";1,125'],
] as const)('a table exported with "%s" is the same when it is imported', (delimiter, sign, csv) => {
  const table: CanvasTable = {
    ...prices,
    columns: [
      { id: 'name', title: 'Name; alias', type: 'text' },
      { id: 'hp', title: 'HP', type: 'number' },
    ],
    rows: [{ id: 'r', cells: { name: 'a,b;c', hp: 1.125 } }],
  }
  expect(serializeDelimitedTable(table, delimiter, sign)).toBe(csv)
  expect(importCanvasCsv(table, csv)).toEqual(table)
})

test.each([
  { titles: ['Tempo'], cells: ['Tempo 1,5', '1,5', 'schnell'] },
  { titles: ['1,5', '2,5'], cells: ['2,5', 'a'] },
])('a German table $titles of $cells keeps its columns through a file', ({ titles, cells }) => {
  const columns = titles.map((title) => ({ id: title, title, type: 'text' as const }))
  const rows = cells.map((cell) => ({ id: cell, cells: Object.fromEntries(titles.map((id) => [id, cell])) }))
  const table = { ...prices, columns, rows }
  const csv = serializeDelimitedTable(table, ';', ',')
  expect(importCanvasCsv(table, csv, undefined, { usual: [','] })).toEqual(table)
})

test('copied cells keep their quotes, and those with a line break lose the spreadsheet’s', () => {
  const cells = [['"Halt!" he said.', '"Halt!"', '"', 'Two\n"lines"'], ['b']]
  expect(parseCopiedCells('"Halt!" he said.\t"Halt!"\t"\t"Two\n""lines"""\r\nb\r\n')).toEqual(cells)
  expect(parseCopiedCells(formatRows(cells, '\t'))).toEqual(cells)
})

test.each([
  'Name,Price\r\nSword,"12.5"',
  'Name;Price\r\nSword;12,5\r\n',
  'sep=;\r\nName;Price\r\nSword;12,5',
  '\uFEFFPrice,Name\n12.5,Sword',
])('a table that a spreadsheet saved keeps its columns: %j', (text) => {
  const table = { ...prices, rows: [{ id: 'r', cells: { ['__proto__']: 'Sword', price: 10 } }] }
  const imported = importCanvasCsv(table, text)
  expect(imported.columns.toSorted((a, b) => a.title.localeCompare(b.title))).toEqual(prices.columns)
  expect(imported.rows.map(({ cells }) => cells.price)).toEqual([12.5])
  expect(() => importCanvasCsv(table, text.replace('5', 'x'))).toThrow(
    /^Row 2, “Price”, “12.x”: Enter a finite/,
  )
})

const monsters: CanvasTable = {
  ...createCanvasTable(),
  columns: [
    { id: 'name', title: 'Name', type: 'text' },
    { id: 'hp', title: 'HP', type: 'number' },
    { id: 'speed', title: 'Speed', type: 'number' },
    { id: 'boss', title: 'Boss', type: 'boolean' },
  ],
  rows: [],
}
const MONSTERS = [
  ['Ogre', 1250, 12.5, true],
  ['Bat', 3, -0.25, false],
  ['Dragon', 1_234_567, null, true],
]

test.each([
  { program: 'English', delimiter: ',', cells: ['1,250', '12.50', 'TRUE', '-0.25', 'FALSE', '1,234,567'] },
  { program: 'German', delimiter: ';', cells: ['1.250', '12,50', 'WAHR', '-0,25', 'FALSCH', '1.234.567'] },
  {
    program: 'German, online',
    delimiter: ',',
    cells: ['1.250', '12,50', 'WAHR', '-0,25', 'FALSCH', '1.234.567'],
  },
  {
    program: 'French',
    delimiter: ';',
    cells: ['1\u202F250', '12,50', 'VRAI', '-0,25', 'FAUX', '1\u00A0234\u00A0567'],
  },
  { program: 'Chinese', delimiter: ',', cells: ['1250', '12.5', 'TRUE', '−0.25', 'FALSE', '1234567'] },
] as const)(
  'a $program spreadsheet is imported, pasted and exported as it was meant',
  ({ delimiter, cells }) => {
    const [hp, speed, yes, slow, no, most] = cells
    const lines = [
      ['Ogre', hp, speed, yes],
      ['Bat', '3', slow, no],
      ['Dragon', most, '', yes],
    ]
    const values = (table: CanvasTable) =>
      table.rows.map((row) => table.columns.map(({ id }) => canvasCell(row, id)))
    const csv = [['Name', 'HP', 'Speed', 'Boss'], ...lines]
      .map((fields) =>
        fields.map((field) => (field.includes(delimiter) ? `"${field}"` : field)).join(delimiter),
      )
      .join('\r\n')

    const imported = importCanvasCsv(monsters, csv)
    expect(values(imported)).toEqual(MONSTERS)
    expect(values(pasteCanvasCells(monsters, formatRows(lines, '\t'), 0, 0))).toEqual(MONSTERS)
    expect(values(importCanvasCsv(monsters, serializeDelimitedTable(imported, ',')))).toEqual(MONSTERS)
  },
)

test.each([
  { csv: 'HP;A\n1.250;', usual: [','], hp: 1250 },
  { csv: 'HP;Speed\n1.125;12.5', usual: ['.'], hp: 1.125 },
  { csv: 'HP\n1,5', usual: [','], hp: 1.5 },
  { csv: 'HP\n1,5', usual: ['.'], hp: 1 },
  { csv: 'Price, net;HP\n1,5;2,5', usual: ['.'], hp: 2.5 },
  { csv: 'HP,Speed\n1.250,"2,5"', usual: ['.'], hp: 1250 },
  { csv: 'HP,Speed\n1.250,2.5', usual: [','], hp: 1.25 },
  { csv: 'HP,Speed,Level\n1.125,"2,5",12.5', usual: ['.'], hp: 1.125 },
  { csv: 'HP,Text\n1.125,"2,5"\n3,12.5', usual: ['.'], hp: 1.125 },
  { csv: 'HP,A\n1.250,2.5', usual: ['.'], hp: 1.25 },
  { csv: 'HP,A\n0.125,', usual: [','], hp: 0.125 },
] as const)('$csv is $hp where $usual is usual', ({ csv, usual, hp }) => {
  const level = { id: 'level', title: 'Level', type: 'number' } as const
  const table = { ...monsters, columns: [...monsters.columns, level] }
  expect(importCanvasCsv(table, csv, undefined, { usual }).rows[0]!.cells.hp).toBe(hp)
})

test('what nothing decides is asked with its first cell, and a column has one decimal sign', () => {
  const unclear = 'Name,HP\nBat,3\nOgre,1.250'
  const german = { usual: [','] } as const
  expect(() => importCanvasCsv(monsters, unclear, undefined, german)).toThrow(
    'Row 3, “HP”: “1.250” can be 1250 or 1.25.',
  )
  const swiss = 'HP;Speed\n1’250;1.125'
  expect(() => importCanvasCsv(monsters, swiss, undefined, { usual: ['.'] })).toThrow('1125 or 1.125')
  const disputed = 'HP,Text\n1.125,"2,5"'
  expect(() => importCanvasCsv(monsters, disputed, undefined, { usual: ['.'] })).toThrow(UnclearNumberError)
  const answered = importCanvasCsv(monsters, disputed, undefined, { usual: ['.'], answer: '.' })
  expect(answered.rows[0]!.cells.hp).toBe(1.125)
  expect(() => pasteCanvasCells(monsters, '3\r\n1,250\r\n', 4, 1)).toThrow('Row 6, “HP”: “1,250” can be')
  expect(() => pasteCanvasCells(monsters, '1.5\n1,5', 0, 1)).toThrow(
    'Row 2, “HP”, “1,5”: Enter a finite number',
  )
  expect(() => pasteCanvasCells(monsters, '1\nyes', 0, 3)).toThrow(
    'Row 2, “Boss”, “yes”: Enter true or false',
  )
})

test('a paste grows the table and parses by column, or changes nothing', () => {
  const pasted = pasteCanvasCells(prices, 'Sword\t1e21\tsharp\nAxe', 0, 0)
  expect(serializeDelimitedTable(pasted, ',')).toBe('Name,Price,Column 3\r\nSword,1e+21,sharp\r\nAxe,,')
  expect(() => pasteCanvasCells(prices, 'a\tb', 0, 0)).toThrow('Enter a finite number')
  expect(() => pasteCanvasCells(prices, 'a\nb', 999, 0)).toThrow('Paste exceeds the table limit')
  expect(prices.rows).toEqual([{ id: 'r', cells: {} }])
})
