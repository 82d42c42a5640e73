import { existsSync } from 'node:fs'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { UndoResult } from '#shared/history/api.ts'
import { itemsOf, joinConversation } from '../outside-agents/conversation.ts'
import { connectModel } from '../support/connected-model.ts'
import { seeded, testSeeds } from '../support/seeded.ts'
import { startTestService } from '../support/test-service.ts'

const KILLS = Number(process.env.TEST_KILLS ?? 3)
const FILES = Array.from({ length: 40 }, (_, index) => `level-${index}.txt`)
const SCENERY = Array.from({ length: 3_000 }, (_, index) => `${index}.txt`)

test.each(testSeeds(1))(
  `killed ${KILLS} times in the middle of undos, the service keeps every turn in reach (seed %i)`,
  { timeout: 60_000 + KILLS * 20_000 },
  async (seed) => {
    const random = seeded(seed)
    let service = await startTestService()
    const { dataDirectory } = service
    await connectModel(service, {
      aside: 'Fox',
      steps: [
        { calls: FILES.map((path) => ({ name: 'write', args: { path, content: path } })) },
        { text: 'Done.' },
      ],
    })
    const project = await service.call('POST /projects', { body: { name: 'Fox' } })
    const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
    const path = `/projects/${project.id}/conversations/${id}`
    // The larger the project, the longer an undo goes on after it has changed its files.
    const scenery = join(project.workspacePath, 'scenery')
    await mkdir(scenery)
    await Promise.all(SCENERY.map((name) => writeFile(join(scenery, name), name)))
    const conversation = await joinConversation(service, project, id)
    const { checkpointId } = itemsOf(await conversation.turn('Build the levels'), 'userMessage')[0]!

    const recoveryRecord = join(project.storagePath, 'checkpoints/brivalto-unfinished.json')

    /** Whether the conversation shows the turn as undone. */
    const isUndone = async () => {
      const [turn] = (await service.ask<ConversationView>(path)).turns
      return itemsOf(turn!, 'userMessage')[0]!.changes?.undone === true
    }
    /** Presses the button that the turn shows, and waits until files change. */
    const press = async () => {
      const action = (await isUndone()) ? 'reapply' : 'undo'
      const answer = service.ask<UndoResult>(`${path}/checkpoints/${checkpointId}/${action}`, {})
      let isOver = false
      const ended = answer.then(
        () => (isOver = true),
        () => (isOver = true),
      )
      while (!isOver && !existsSync(recoveryRecord)) await nextTurn()
      return { answer, ended }
    }
    /** Changes all files, and returns how long that took. */
    const pressWhole = async () => {
      const { answer } = await press()
      const began = performance.now()
      expect((await answer).changed).toHaveLength(FILES.length)
      return performance.now() - began
    }

    let duration = await pressWhole()
    for (let kill = 0; kill < KILLS; kill++) {
      const { ended } = await press()
      await delay(random() * duration)
      await Promise.all([ended, service.kill()])
      service = await startTestService({ dataDirectory })

      const unfinished = `/projects/${project.id}/checkpoints/unfinished`
      const recovery = await service.ask<{ unfinished: boolean }>(unfinished)
      if (recovery.unfinished) await service.ask(`${unfinished}/restore`, undefined, 'POST')
      const levels = (await readdir(project.workspacePath)).filter((name) => name.startsWith('level-'))
      expect(levels).toHaveLength((await isUndone()) ? 0 : FILES.length)
      duration = await pressWhole()
    }
    await service.stop()
  },
)
