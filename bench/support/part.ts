// Measures one part for `run.ts`, which started this process with the part's file.
import type { Bench } from '../run.ts'

const { default: bench } = (await import(process.argv[2]!)) as { default: Bench }
const rows = await bench()
process.send!(rows, () => process.exit())
