// Runs the command from a checkout. Plain JavaScript, so that its process never loads a compiler.
import { enableCompileCache } from 'node:module'
import { builtProgram } from '../../scripts/build-program.mjs'

enableCompileCache()
await import(builtProgram('launcher'))
