// Starts the service from its bundle, with Node's compile cache, so that it answers in under a second.
import { enableCompileCache } from 'node:module'
import { builtProgram } from '../scripts/build-program.mjs'

process.setSourceMapsEnabled(true)
enableCompileCache()
await import(builtProgram('service'))
