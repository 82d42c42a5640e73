import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { startAgentFixture } from '../tests/support/agent/agent-fixture.ts'
import type { Bench } from './run.ts'

const CONVERSATIONS = 20
const MIB = 1024 * 1024
/** Extensions get five seconds to shut down before their session is disposed. */
const RELEASE_TIME = 6000

/** Whether memory falls back when the sessions of long conversations are released. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    const steps = Array.from({ length: CONVERSATIONS + 1 }, () => ({ text: 'Hello.' }))
    await using fixture = await startAgentFixture(folder, { steps })
    const { agents, conversations, project } = fixture
    const talk = async (length: number) => {
      const stored = await conversations.create(project)
      const session = await conversations.open(project, stored)
      session.appendCustomEntry('bench', { text: Buffer.alloc(length, 'text').toString() })
      await agents.prompt(project, stored, { prompt: 'Hello' }).result
    }
    await talk(1) // warm-up: the first run loads the modules that all runs share
    const before = await usedMemory()
    for (let count = 0; count < CONVERSATIONS; count++) await talk(4 * MIB) // a project runs one at a time
    const loaded = await usedMemory()
    agents.invalidateProjectSessions(project.id)
    await conversations.list(project)
    conversations.forget(project)
    await delay(RELEASE_TIME)
    return [
      {
        what: `Memory that ${CONVERSATIONS} conversations keep once released`,
        ours: (await usedMemory()) - before,
        reference: loaded - before,
        referenceName: 'while loaded',
        unit: 'MB',
      },
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

async function usedMemory(): Promise<number> {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  await delay(50)
  collectGarbage()
  const { heapUsed, external } = process.memoryUsage()
  return (heapUsed + external) / MIB
}
