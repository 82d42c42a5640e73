/*
 * Runs the 3D task journal against a real temporary folder and checks when a stage sends its
 * request and what the record file holds afterwards. `setUp` can place a record in `run.json`
 * before it opens the journal, and hands back a mocked `create` with a `submit` that calls it. An
 * answer of `new` therefore means that a request went out, while any other task id came from the
 * record or from a test's own mock.
 */
import { createHash } from 'node:crypto'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { Model3DGenerationError, Model3DRequestNotSent } from '../media-error.ts'
import { model3DJournal, type TaskCredentials } from './model3d-journal.ts'

/**
 * Scope and input JSON are joined without a separator, as the journal does it, so this matches the
 * defaults of `submit`.
 */
const fingerprint = createHash('sha256').update('key{"prompt":"A fox"}').digest('hex')
const recorded = { fingerprint, credentials: { taskId: 'first' } }

/**
 * A string is written as it stands, which allows broken JSON. Without a record the file is absent,
 * and the journal reads that as an empty one.
 */
async function setUp(record?: object | string, options?: { requireExistingStage: boolean }) {
  const folder = await temporaryFolder()
  const path = join(folder, 'run.json')
  if (record) await writeFile(path, typeof record === 'string' ? record : JSON.stringify(record))
  const journal = await model3DJournal(folder, 'run', options)
  const create = vi.fn(async (): Promise<TaskCredentials> => ({ taskId: 'new' }))
  const submit = (stage = 'generate', scope = 'key') =>
    journal.submitted(stage, scope, { prompt: 'A fox' }, create)
  return { folder, path, create, submit, stored: () => readFile(path, 'utf8') }
}

test('two runs under one recovery id submit a stage once', async () => {
  const { folder, create, submit } = await setUp()
  // Both journals resolve to the same path and so share one queue: the second call waits, then
  // finds the first one's answer.
  const other = await model3DJournal(folder, 'run')
  const answers = await Promise.all([
    submit(),
    other.submitted('generate', 'key', { prompt: 'A fox' }, create),
  ])
  expect(answers).toEqual([{ taskId: 'new' }, { taskId: 'new' }])
  // `submitted` doesn't compare fingerprints, so a changed scope still gets the recorded task.
  expect(await submit('generate', 'the new key of the account')).toEqual({ taskId: 'new' })
  await expect(submit('version')).rejects.toMatchObject({ statusCode: 400, message: 'Invalid task stage ID' })
  await expect(model3DJournal(folder, '../run')).rejects.toThrow('Invalid task recovery ID')
  expect(create).toHaveBeenCalledOnce()
})

// The marker written before the request is removed only when the failure shows that no task was
// made. Otherwise it stays and blocks the stage.
test.each([
  { outcome: new Model3DRequestNotSent('Guarded'), submitsAgain: true },
  { outcome: new Model3DGenerationError('Refused', 400), submitsAgain: true },
  { outcome: new Model3DGenerationError('Throttled', 429), submitsAgain: true },
  { outcome: new Model3DGenerationError('Server error'), submitsAgain: false },
  { outcome: new Error('Connection reset'), submitsAgain: false },
  { outcome: {} as TaskCredentials, submitsAgain: false },
  { outcome: { taskId: '' }, submitsAgain: false },
])('after $outcome a stage submits again: $submitsAgain', async ({ outcome, submitsAgain }) => {
  const { create, submit } = await setUp()
  // Only the first call has this outcome; a second would answer `new`.
  create.mockImplementationOnce(async () => (outcome instanceof Error ? Promise.reject(outcome) : outcome))
  await expect(submit()).rejects.toThrow(outcome instanceof Error ? outcome : 'invalid task credentials')
  if (submitsAgain) expect(await submit()).toEqual({ taskId: 'new' })
  else await expect(submit()).rejects.toThrow('Submission could not be confirmed.')
})

test.each([
  '{"generate":{"credentials":{"taskId":"private',
  '{"version":2}',
  JSON.stringify({ generate: { ...recorded, newer: true } }),
  JSON.stringify({ generate: { fingerprint, credentials: {} } }),
])('%s is refused and left as it is', async (text) => {
  const { submit, stored } = await setUp(text)
  // `rig` is in none of these records: one bad entry refuses the whole file.
  await expect(submit('rig')).rejects.toMatchObject({
    statusCode: 409,
    message:
      'The 3D task record is unreadable or unsupported. It was left unchanged; no new task was submitted.',
  })
  expect(await stored()).toBe(text)
})

test('recovery follows a recorded stage, also of an older record, before it submits any', async () => {
  const { submit, stored } = await setUp({ generate: recorded }, { requireExistingStage: true })
  await expect(submit('texture')).rejects.toThrow('The original 3D task stage is missing.')
  // Taking up the recorded stage is what permits `texture` afterwards, on the same journal.
  expect(await submit()).toEqual({ taskId: 'first' })
  expect(await stored()).toBe(JSON.stringify({ version: 1, generate: recorded }))
  expect(await submit('texture')).toEqual({ taskId: 'new' })
})

test('an answer that could not be written is written when the stage is taken up', async () => {
  const { path, create, submit, stored } = await setUp()
  create.mockImplementationOnce(async () => {
    // The marker is already on disk here. A folder in its place makes the write of the answer
    // fail.
    await rm(path)
    await mkdir(join(path, 'in the way'), { recursive: true })
    return { taskId: 'paid' }
  })
  await expect(submit()).rejects.toThrow()
  await rm(path, { recursive: true })
  // The file is gone, so `paid` can only come from the answer kept in memory.
  expect(await submit()).toEqual({ taskId: 'paid' })
  expect(JSON.parse(await stored())).toMatchObject({ generate: { credentials: { taskId: 'paid' } } })
})
