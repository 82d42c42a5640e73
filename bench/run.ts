// Measures each promise of speed beside the best known tool doing the same work in the same run.
// `npm run bench` runs all, `npm run bench history` one file.
import { glob } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export interface Measurement {
  /** "First checkpoint of 20,000 files". */
  what: string
  /** Milliseconds, or what `unit` says. */
  ours: number
  /** The reference's measure and name, or the limit that is promised. */
  reference: number
  referenceName: string
  unit?: string
}

/** A bench file's default export: its measurements, one after the other. */
export type Bench = () => Promise<Measurement[]>

const folder = dirname(fileURLToPath(import.meta.url))
const wanted = process.argv.slice(2)
const rows: Record<string, string>[] = []
const files = await Array.fromAsync(glob('*.ts', { cwd: folder }))
for (const file of files.toSorted()) {
  const name = basename(file, '.ts')
  if (name === 'run' || (wanted.length > 0 && !wanted.includes(name))) continue
  const { default: bench } = (await import(join(folder, file))) as { default: Bench }
  console.error(`Measuring ${name}…`)
  for (const { what, ours, reference, referenceName, unit = 'ms' } of await bench()) {
    rows.push({
      what,
      ours: `${round(ours)} ${unit}`,
      reference: `${round(reference)} ${unit} (${referenceName})`,
      ratio: (ours / reference).toFixed(2),
    })
  }
}
console.table(rows)
process.exit(0)

function round(value: number) {
  return value < 10 ? value.toFixed(2) : value.toFixed(0)
}
