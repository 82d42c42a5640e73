/*
 * Interrupts a running service while its work is under way and then checks what the interruption
 * left behind. The first test uses an undo, a graceful stop and a removal of the project; the
 * second kills the service at seeded random moments and starts it again. In both, `work.begin`
 * gives the function that ends the work, and `work.check` looks at the service afterwards. A
 * stopped or killed service is replaced by one from `start`, so what follows has to use the new
 * one.
 */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { itemsOf } from '../outside-agents/conversation.ts'
import { prepareBusyProject } from '../support/busy-project.ts'
import { processesWith } from '../support/processes.ts'
import { seeded, testSeeds } from '../support/seeded.ts'
import type { TestService } from '../support/test-service.ts'

const KILLS = Number(process.env.TEST_KILLS ?? 3)
/** How long the service works before it is killed, at most. */
const LONGEST_RUN = 1500

const { platform } = process

test.skipIf(platform === 'win32')(
  'an undo, a quit and a removal in the middle of everything lose nothing and leave nothing',
  async () => {
    const { work, project, conversationId, firstTurn, service, start, temporary } = await prepareBusyProject()
    const inTheMiddle = async (running: TestService, action: () => Promise<unknown>) => {
      const end = work.begin(running)
      await delay(500)
      // Both start together, so the action meets work that hasn't ended. Awaiting `end` first
      // would leave nothing to collide with.
      await Promise.all([end(), action()])
    }
    /** Repeats a request that is refused while the agent works. */
    const untilAllowed = (running: TestService, method: string, path: string, body?: object) =>
      expect.poll(() => work.send(running, method, path, body)).toBeDefined()

    const { checkpointId } = itemsOf(firstTurn, 'userMessage')[0]!
    const undo = `/conversations/${conversationId}/checkpoints/${checkpointId}/undo`
    const written = join(project.workspacePath, 'turn-first.txt')
    expect(existsSync(written)).toBe(true)
    await inTheMiddle(service, () => untilAllowed(service, 'POST', undo, { conflicts: 'keep' }))
    expect(existsSync(written)).toBe(false)
    await work.check(service)

    await inTheMiddle(service, () => service.stop())
    expect(processesWith(temporary)).toEqual([])
    const next = await start()
    await work.check(next)

    // The empty path stands for the project itself, which is why its folder and its entry in the
    // list are gone afterwards.
    await inTheMiddle(next, () => untilAllowed(next, 'DELETE', ''))
    expect(existsSync(project.workspacePath)).toBe(false)
    expect(await next.call('GET /projects')).toEqual([])
    await next.stop()
    expect([processesWith(temporary), await readdir(temporary)]).toEqual([[], []])
  },
)

test.skipIf(platform === 'win32').each(testSeeds(1))(
  `killed ${KILLS} times at random moments, the service loses nothing that it answered (seed %i)`,
  { timeout: 60_000 + KILLS * 20_000 },
  async (seed) => {
    const random = seeded(seed)
    const { work, start, temporary, ...prepared } = await prepareBusyProject({ random })
    let { service } = prepared
    for (let kill = 0; kill < KILLS; kill++) {
      const end = work.begin(service)
      // A random value of 0.4 gives a run of 600 ms.
      await delay(random() * LONGEST_RUN)
      await Promise.all([end(), service.kill()])
      // Child processes can outlive a killed service for a moment, so the next start waits until
      // none is left.
      await expect.poll(() => processesWith(temporary)).toEqual([])
      service = await start()
      await work.check(service)
    }

    // The file history keeps what was cut off for a day.
    const leftovers = async () => {
      const names = await readdir(service.dataDirectory, { recursive: true })
      return names.filter((name) => /\.tmp$|staging|\.import-/.test(name) && !name.includes('checkpoints'))
    }
    // Polled, since tidying up may go on after the service has started.
    await expect.poll(leftovers).toEqual([])
    await service.stop()
    expect(await readdir(temporary)).toEqual([])
  },
)
