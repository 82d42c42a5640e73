// Measures each promise of speed beside the best known tool doing the same work in the same run.
// `npm run bench` runs every part, `npm run bench -- history` one.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { glob } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

interface Measured {
  /** "First checkpoint of 20,000 files". */
  what: string
  /** Milliseconds, or what `unit` says. */
  ours: number
  unit?: string
}

/** Ours beside another tool. `reference` is that tool's own figure, `limit` the highest ratio that is promised. */
interface Compared extends Measured {
  reference: number
  referenceName: string
  limit?: number
}

/** Ours against a promise in the row's own unit. */
interface Bounded extends Measured {
  limit: number
}

export type Measurement = Compared | Bounded

/** A part's default export: its measurements, one after the other. */
export type Bench = () => Promise<Measurement[]>

const folder = dirname(fileURLToPath(import.meta.url))
const files = await Array.fromAsync(glob('*.ts', { cwd: folder }))
const parts = files.map((file) => basename(file, '.ts')).filter((name) => name !== 'run')
parts.sort()
const wanted = process.argv.slice(2)
const unknown = wanted.filter((name) => !parts.includes(name))
if (unknown.length > 0) {
  console.error(`No such part: ${unknown.join(', ')}. The parts are: ${parts.join(', ')}.`)
  process.exit(1)
}

const HEADINGS = ['what', 'ours', 'reference', 'ratio', 'limit', '']
const failed: string[] = []
for (const name of wanted.length > 0 ? wanted : parts) {
  console.error(`Measuring ${name}…`)
  try {
    printTable([HEADINGS, ...(await measure(name)).map(toRow)])
  } catch {
    failed.push(name) // it has said why
  }
}
if (failed.length > 0) console.error(`Not measured, since they failed: ${failed.join(', ')}.`)
process.exit(failed.length > 0 ? 1 : 0)

/** In a process of its own: after other parts the same code was up to three times as slow. */
async function measure(name: string) {
  const part = fork(join(folder, 'support/part.ts'), [join(folder, `${name}.ts`)])
  const ended = once(part, 'exit').then(() => {
    throw new Error('The part failed')
  })
  const [measurements] = await Promise.race([once(part, 'message'), ended])
  return measurements as Measurement[]
}

function toRow(measurement: Measurement) {
  const { what, ours, limit, unit = 'ms' } = measurement
  const amount = (value: number) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`
  const verdict = (value: number) => (limit !== undefined && value > limit ? 'missed' : '')
  if (!('reference' in measurement)) {
    return [what, amount(ours), '', '', amount(measurement.limit), verdict(ours)]
  }
  const { reference, referenceName } = measurement
  const ratio = ours / reference
  const promised = limit?.toFixed(2) ?? ''
  return [
    what,
    amount(ours),
    `${amount(reference)} (${referenceName})`,
    ratio.toFixed(2),
    promised,
    verdict(ratio),
  ]
}

function printTable(table: string[][]) {
  const widths = table[0]!.map((_, column) => Math.max(...table.map((row) => row[column]!.length)))
  for (const row of table) {
    console.log(
      row
        .map((cell, column) => cell.padEnd(widths[column]!))
        .join('  ')
        .trimEnd(),
    )
  }
}
