/*
 * Checks how a 3D task begun by a built-in client is resumed after its vendor has moved, and when
 * that is refused. A helper first runs the real client against a fake service, so that the journal
 * on disk holds a started task. The recovery then opens that same journal, and a fake `request`
 * counts what gets past its guard. The last test needs no journal, since each of its cases ends
 * before one is opened.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MODEL_3D_PRESETS } from '#shared/media/model3d/model3d-presets.ts'
import { failureOf } from '../../../tests/support/media/vendor-clients.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { model3DJournal } from '../jobs/model3d-journal.ts'
import { MODEL3D_CLIENTS } from '../vendors/index.ts'
import type { Model3DMigration } from './model3d-references.ts'
import { NativeModel3DRecovery, type AuthorizeRecovery } from './task-recovery.ts'

const [preset] = MODEL_3D_PRESETS.tripo
const MODEL = { provider: 'tripo', id: preset!.id }
const INPUT = { model: MODEL, operation: 'text' as const, prompt: 'A fox', images: [] }
const MIGRATION = {
  references: { source: 'tripo', target: 'plugin.brivalto.tripo.tripo', models: [] },
  recovery: {
    models: [{ id: preset!.id, settings: preset!.settings }],
    processing: { id: 'connection', settings: preset!.settings },
  },
} as Model3DMigration

/** A task that the built-in client started and never saw the end of. */
async function startedTask() {
  // The folder below it and the id "job" have to match what `forTask` opens, because recovery
  // requires an existing stage.
  const dataDirectory = await temporaryFolder()
  // The POST that starts the task succeeds and names "task-1"; every other request gets a 400, so
  // the client knows of a paid task but gets no result.
  const request: typeof fetch = async (_url, init) =>
    init?.method === 'POST'
      ? Response.json({ code: 0, data: { task_id: 'task-1' } })
      : new Response(null, { status: 400 })
  const client = new MODEL3D_CLIENTS.tripo({ apiKey: () => 'old-key', request, pollIntervalMs: 0 })
  const execution = await model3DJournal(join(dataDirectory, 'tools', 'model3d-tasks'), 'job')
  await client.generate({ ...INPUT, execution }, undefined, preset!.settings).catch(() => {})
  return dataDirectory
}

test.each<{ why: string; authorize: AuthorizeRecovery; answer?: object; failure: string; sent: number }>([
  {
    why: 'a key that changes on the way',
    // `forTask` asks without a URL and gets "old-key"; the guard asks with one and gets "new-key".
    // The mismatch stops the first request, so the count stays 0.
    authorize: async (_migration, url) => (url ? 'new-key' : 'old-key'),
    failure: '409 The 3D plugin connection changed during recovery',
    sent: 0,
  },
  {
    why: 'a result on plain HTTP, and not at the new key of the account',
    // The guard compares with the key that `forTask` was given, not with the one that started the
    // task. The status request therefore passes and counts as 1; the download address then fails
    // the HTTPS check before it is counted.
    authorize: async () => 'new-key',
    answer: { code: 0, data: { status: 'success', output: { model_url: 'http://files.test/a' } } },
    failure: '409 The native 3D recovery address must use HTTPS without credentials',
    sent: 1,
  },
])('a task stops before a request at $why', async ({ authorize, answer, failure, sent }) => {
  let requests = 0
  const recovery = new NativeModel3DRecovery({
    dataDirectory: await startedTask(),
    migrations: [MIGRATION],
    authorize,
    async request() {
      requests++
      return Response.json(answer)
    },
  })
  const generator = await recovery.forTask(MODEL, 'text', 'job')
  expect(await failureOf(generator!.generate(INPUT))).toContain(failure)
  expect(requests).toBe(sent)
})

test('only the models and operations from before the move are taken up', async () => {
  const recovery = new NativeModel3DRecovery({
    dataDirectory: await temporaryFolder(),
    migrations: [MIGRATION],
    // Without a key only the last case gets as far as this answer: the first two find no
    // migration, and the unknown model id is refused earlier.
    authorize: async () => undefined,
    request: fetch,
  })
  expect(await recovery.forTask({ provider: 'meshy', id: 'latest' }, 'text', 'job')).toBeUndefined()
  expect(await recovery.forTask(undefined, 'animate', 'job')).toBeUndefined()
  expect(await failureOf(recovery.forTask({ ...MODEL, id: 'new' }, 'text', 'job'))).toBe(
    '409 The original 3D model settings are unavailable for recovery',
  )
  expect(await failureOf(recovery.forTask(MODEL, 'animate', 'job'))).toBe(
    '409 Enable the migrated 3D plugin and configure its original API key to resume this task',
  )
})
