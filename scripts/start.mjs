// Opens the application. Plain JavaScript, so that the shell's process, which stays, never loads a compiler.
import { enableCompileCache } from 'node:module'
import { builtProgram } from './build-program.mjs'

enableCompileCache()
await import(builtProgram('chromium'))
