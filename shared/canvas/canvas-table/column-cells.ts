import type { CanvasCell, CanvasTableColumn } from '../schemas/canvas-table-schema.ts'
import { parseCanvasCell, readCell } from './index.ts'
import { misfitProblem, type CellPlace } from './table-problem.ts'

/** The other sign may separate thousands. */
export type DecimalSign = '.' | ','

const DECIMAL_SIGNS: readonly DecimalSign[] = ['.', ',']

const WITH_THOUSANDS = /^[+-]?[1-9]\d{0,2}([,\s'’])\d{3}(?:\1\d{3})*(?:\.\d*)?$/

/** A column's cells as a spreadsheet program wrote them. */
export interface ColumnText {
  column: CanvasTableColumn
  fields: readonly string[]
}

/** What is known of a text's decimal sign besides its numbers. */
export interface DecimalHints {
  /** What the person said after an `UnclearNumberError`. */
  answer?: DecimalSign
  /** Those that are usual where the text comes from. */
  usual?: readonly DecimalSign[]
}

/** Nothing tells whether "1.250" is 1250 or 1.25. Ask the person, then read again with the answer. */
export class UnclearNumberError extends Error {
  readonly place: CellPlace
  readonly readings: Record<DecimalSign, CanvasCell | undefined>

  constructor(place: CellPlace) {
    const { row, column, text } = place
    const readings = { '.': readNumber(text, '.'), ',': readNumber(text, ',') }
    super(`Row ${row}, “${column}”: “${text}” can be ${readings[',']} or ${readings['.']}.`)
    this.place = place
    this.readings = readings
  }
}

/**
 * The cells of each column by its type. The numbers of a column share one decimal sign: that of its first number with a
 * single reading, else that of the other number columns, else the usual one unless a column of text shows another.
 * Throws when a cell doesn't fit its column, or when nothing decides.
 */
export function readColumns(
  columns: readonly ColumnText[],
  { firstRow, answer, usual = [] }: DecimalHints & { firstRow: number },
): CanvasCell[][] {
  const shown = columns.map(({ fields }) => shownSign(fields))
  const sure = new Set<DecimalSign>()
  const likely = new Set(usual)
  for (const [at, { column, fields }] of columns.entries()) {
    const sign = shown[at]
    const isOfNumbers = sign && fields.every((field) => readNumber(field, sign) !== undefined)
    if (isOfNumbers) (column.type === 'number' ? sure : likely).add(sign)
  }
  const decided = answer ?? onlyOne(sure) ?? onlyOne(likely)

  return columns.map(({ column: { title, type }, fields }, position) => {
    if (type === 'text') return [...fields]
    const sign = shown[position] ?? decided
    return fields.map((text, at) => {
      const place = { row: firstRow + at, column: title || String(position + 1), text: text.trim() }
      const isUnclear = type === 'number' && !sign && readNumber(text, '.') !== readNumber(text, ',')
      if (isUnclear) throw new UnclearNumberError(place)
      const cell = type === 'number' ? readNumber(text, sign ?? '.') : readCell(text, type)
      if (cell === undefined) throw misfitProblem(type, place)
      return cell
    })
  })
}

/** The value of typed text, read like one pasted cell. Throws a sentence for the person when it doesn't fit. */
export function readTypedCell(text: string, type: CanvasTableColumn['type'], usual: DecimalSign): CanvasCell {
  return parseCanvasCell(type === 'number' ? plainNumber(text, shownSign([text]) ?? usual) : text, type)
}

/** Numbers are written without thousands separators. */
export function formatCell(cell: CanvasCell | undefined, sign: DecimalSign): string {
  return typeof cell === 'number' ? String(cell).replace('.', sign) : String(cell ?? '')
}

function onlyOne<T>(values: Set<T>): T | undefined {
  return values.size === 1 ? [...values][0] : undefined
}

/** The decimal sign of the first number that can be read in one way only. */
function shownSign(fields: readonly string[]): DecimalSign | undefined {
  for (const field of fields) {
    const [sign, other] = DECIMAL_SIGNS.filter((each) => readNumber(field, each) !== undefined)
    if (sign && !other) return sign
  }
  return undefined
}

/** `null` for an empty text, `undefined` for one that is no number with this decimal sign. */
function readNumber(text: string, sign: DecimalSign): CanvasCell | undefined {
  return readCell(plainNumber(text, sign), 'number')
}

/** With a decimal point, without thousands separators, and in the digits of ASCII: Chinese keyboards also write "１２５". */
function plainNumber(text: string, sign: DecimalSign): string {
  const ascii = text.replace(/[！-～]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0))
  const withPoint = sign === '.' ? ascii : ascii.replace(/[.,]/g, (each) => (each === '.' ? ',' : '.'))
  const typed = withPoint.trim().replace('−', '-')
  return WITH_THOUSANDS.test(typed) ? typed.replace(/[,\s'’]/g, '') : typed
}
