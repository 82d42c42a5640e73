// Starts the service, which answers in under a second: its code comes built, and Node keeps it compiled.
import { enableCompileCache } from 'node:module'
import { builtProgram } from '../scripts/build-program.mjs'

process.setSourceMapsEnabled(true)
enableCompileCache()
await import(builtProgram('service'))
