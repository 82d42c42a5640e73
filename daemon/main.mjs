// Starts the service from its bundle, with Node's compile cache, so that it answers in under a second.
// Source maps stay off: Node holds them in memory, and parses them at the first stack trace, which blocks the event loop
// for 300 ms. For traces that name source files, set NODE_OPTIONS=--enable-source-maps.
import { runProgram } from '../scripts/build-program.mjs'
import { preparePreinstalledSkills } from '../scripts/preinstalled-skills.mjs'

preparePreinstalledSkills()
await runProgram('service')
