// Runs the command from a checkout. Plain JavaScript, so that its process never loads a compiler.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { runProgram } from '../../scripts/build-program.mjs'
import { dataFolder } from '../../scripts/data-folder.mjs'

const checkout = dirname(dirname(import.meta.dirname))
if (!process.argv.includes('--data-dir')) {
  const files = ['.env.local', '.env'].map((name) => join(checkout, name))
  for (const file of files.filter(existsSync)) process.loadEnvFile(file)
  process.argv.push('--data-dir', dataFolder(checkout, process.env))
}
await runProgram('launcher')
