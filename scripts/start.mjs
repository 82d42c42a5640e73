// Opens the application. Plain JavaScript, so that the shell's process, which stays, never loads a compiler.
import { runProgram } from './build-program.mjs'

await runProgram('chromium')
