// Runs the command from a checkout. Plain JavaScript, so that its process never loads a compiler.
import { runProgram } from '../../scripts/build-program.mjs'

await runProgram('launcher')
