// Kills a project's process tree from inside its process group, after the service has died.
import { setTimeout as delay } from 'node:timers/promises'
import { descendantGroups, signalProcessTree } from './process-lifecycle.ts'

const GRACEFUL_WAIT = 3000
const POLL = 100

const leader = Number(process.argv[2])
process.on('SIGTERM', () => {}) // the signal is for the rest of the group
const earlier = await descendantGroups(leader)
await signalProcessTree(leader, false)
for (let waited = 0; waited < GRACEFUL_WAIT && isRunning(leader); waited += POLL) await delay(POLL)
await signalProcessTree(leader, true, { earlier })

function isRunning(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
