/*
 * Drives the task journal through real receipts on disk, from what begin reports to paid steps,
 * output files and removal. Most tests open a journal with begun and then submit, save or finish.
 * Others write a receipt by hand first, or alter files behind the journal's back to see what is
 * refused. Leases are shared by the whole process and keyed by path, so a new folder for each
 * setup keeps the tests apart although they reuse the id run.
 */
import { randomUUID } from 'node:crypto'
import { link, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { MediaTaskBusyError, mediaTaskJournal, type SaveOutput } from './index.ts'
import { hashJson, MAX_RESPONSE_BYTES } from './record.ts'

const REQUEST = { prompt: 'A fox' }
const fingerprint = hashJson(REQUEST)
/**
 * A null response still counts as recorded, because the journal asks whether the key is there and
 * not whether its value is truthy.
 */
const staged = { submissionScope: hashJson('scope'), submissions: { start: { fingerprint, response: null } } }

/** A journal on a new folder, which holds this receipt. */
async function setUp(receipt?: object | string) {
  // A string is written as it is, which allows a receipt that isn't valid JSON.
  const folder = await temporaryFolder()
  const path = join(folder, 'run.json')
  if (receipt) await writeFile(path, typeof receipt === 'string' ? receipt : JSON.stringify(receipt))
  return { folder, path, files: join(folder, 'run.files'), journal: mediaTaskJournal(folder, 'run') }
}

async function begun(receipt?: object) {
  const opened = await setUp(receipt)
  await opened.journal.begin(REQUEST)
  return opened
}

// The task 0 and the outputs null are falsy on purpose: begin must tell the states apart by which
// key is present.
test.each([
  { receipt: undefined, start: { state: 'new' } },
  { receipt: { version: 1, fingerprint }, start: { state: 'unconfirmed' } },
  { receipt: { version: 1, fingerprint, ...staged }, start: { state: 'new' } },
  {
    receipt: { version: 1, fingerprint, ...staged, unsafeStart: true },
    start: { state: 'unconfirmed' },
  },
  { receipt: { fingerprint, task: 0 }, start: { state: 'resume', task: 0 } },
  {
    receipt: { version: 1, fingerprint, outputs: null },
    start: { state: 'done', outputs: null },
  },
  {
    receipt: { version: 1, fingerprint: hashJson('other'), task: 1 },
    start: { state: 'changed' },
  },
])('$receipt begins as $start', async ({ receipt, start }) => {
  const { path, journal } = await setUp(receipt)
  expect(await journal.begin(REQUEST)).toEqual(start)
  // The spread covers three outcomes: no receipt leaves a fresh one, an unversioned one gains
  // version 1, and one for another request keeps its own fingerprint.
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({ version: 1, fingerprint, ...receipt })
})

test.each([
  ['{"fingerprint', 'Invalid task record'],
  [{ fingerprint, task: 1, outputs: 1 }, 'Invalid task record'],
  [{ version: 2, fingerprint }, 'Unsupported task record'],
  [{ version: 1, fingerprint, newer: true }, 'Unsupported task record'],
  [{ fingerprint, ...staged }, 'Unsupported task record'],
  [{ version: 1, fingerprint, submissions: {} }, 'Invalid submission scope'],
  [{ version: 1, fingerprint, ...staged, submissions: [] }, 'Invalid submission records'],
  [{ version: 1, fingerprint, ...staged, submissions: { start: {} } }, 'Invalid submission record'],
])('%j is refused and left as it is', async (receipt, message) => {
  const { path, journal } = await setUp(receipt)
  const before = await readFile(path)
  await expect(journal.begin(REQUEST)).rejects.toThrow(new Error(message))
  // A begin that fails while reading has already taken the lease. After this release, clear takes
  // one of its own and reads the receipt before it removes anything, so it fails with the same
  // message.
  journal.release()
  await expect(journal.clear()).rejects.toThrow(message)
  expect(await readFile(path)).toEqual(before)
})

test('links and paths lead nowhere else', async () => {
  const { folder, path } = await setUp({ version: 1, fingerprint })
  expect(() => mediaTaskJournal(folder, '../run')).toThrow('Invalid task recovery id')
  await symlink(folder, join(folder, 'linked'))
  await expect(mediaTaskJournal(join(folder, 'linked'), 'new').begin(REQUEST)).rejects.toThrow(
    'Linked task directory',
  )
  // The twin has the contents of a receipt that would be accepted, so the refusal comes from the
  // hard link alone.
  await link(path, join(folder, 'twin.json'))
  await expect(mediaTaskJournal(folder, 'twin').begin(REQUEST)).rejects.toThrow('Invalid task file')
})

test('a task is replaced by its result, unless the receipt changed hands', async () => {
  const { path, journal } = await begun()
  await journal.save({ id: 'task-1' })
  // Each write spreads the previous record, so this mark survives finish, which only replaces the
  // task with the outputs.
  await journal.unsafeStart()
  await journal.finish(['url'])
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({
    version: 1,
    fingerprint,
    unsafeStart: true,
    outputs: ['url'],
  })
  expect((await stat(path)).mode & 0o777).toBe(0o600)
  // The journal still holds its own record in memory, so save can only notice the change by
  // looking at the disk again.
  await writeFile(path, JSON.stringify({ fingerprint: hashJson('other') }))
  await expect(journal.save(1)).rejects.toThrow('Task ownership changed')
})

test('a paid step runs once, and only for its own request and adapter', async () => {
  const { journal } = await begun()
  const create = vi.fn(async () => ({ id: 'task-1' }))
  // Both calls are queued, and the second finds the answer of the first. The id is constructor
  // because a plain lookup would find that name on the prototype of an empty record.
  const answers = await Promise.all([1, 2].map(() => journal.submit('constructor', 'scope', 'body', create)))
  expect(answers).toEqual([{ id: 'task-1' }, { id: 'task-1' }])
  await expect(journal.submit('constructor', 'scope', 'other', create)).rejects.toThrow(
    'This paid step changed.',
  )
  // The first step fixed the scope for the whole receipt, so even an id that was never used is
  // refused under another one.
  await expect(journal.submit('next', 'other', 'body', create)).rejects.toThrow('The media adapter changed')
  await expect(journal.submit('_reuse-rig', 'scope', 'body', create)).rejects.toThrow('Invalid submission id')
  expect(create).toHaveBeenCalledOnce()
})

test('a step without a recorded answer is never sent again, but a reference is', async () => {
  const { journal } = await begun()
  // As JSON the string gains two quotes, which makes it one byte larger than the maximum.
  const tooLarge = async () => 'x'.repeat(MAX_RESPONSE_BYTES - 1)
  await expect(journal.submit('start', 'scope', 1, tooLarge)).rejects.toThrow(
    'Paid step response cannot be recorded',
  )
  // The marker was written before the step ran and has no response, so this call fails without
  // running its function.
  await expect(journal.submit('start', 'scope', 1, async () => 1)).rejects.toThrow('its response was lost')
  // A reference writes no marker, so this failure leaves no entry behind and the same id can run
  // again below.
  await expect(journal.reference('_reuse-rig', 'scope', 1, (save) => save(Buffer.of(1)))).rejects.toThrow(
    'Only an active paid step',
  )
  expect(await journal.reference('_reuse-rig', 'scope', 1, async () => 'rig')).toBe('rig')
})

test('a generation has at most 128 paid steps', async () => {
  // These 128 entries replace the staged one, while its scope stays and matches the call below. An
  // id among them would be looked up before the count is checked.
  const submissions = Object.fromEntries(Array.from({ length: 128 }, (_, index) => [index, { fingerprint }]))
  const { journal } = await begun({ version: 1, fingerprint, ...staged, submissions })
  await expect(journal.submit('more', 'scope', 1, async () => 1)).rejects.toThrow(
    'Too many paid steps in this generation',
  )
})

test('the lease outlives its release until a late answer is recorded', async () => {
  const { folder, journal } = await begun()
  const answer = Promise.withResolvers<string>()
  const submitting = journal.submit('start', 'scope', 1, () => answer.promise)
  // One operation is still queued, so the lease stays with this journal, which from now on takes
  // no new work.
  journal.release()
  const retry = mediaTaskJournal(folder, 'run')
  await expect(retry.begin(REQUEST)).rejects.toThrow(MediaTaskBusyError)
  // This journal never got the lease, so its release must not free the one that the first journal
  // holds.
  retry.release()
  await expect(retry.clear()).rejects.toThrow(MediaTaskBusyError)
  await expect(journal.save(1)).rejects.toThrow('Task ownership is required')

  answer.resolve('task-1')
  await submitting
  // The only step has a recorded answer and nothing marked the start as unsafe, so it may run
  // again and gets task-1 from the receipt.
  expect(await retry.begin(REQUEST)).toEqual({ state: 'new' })
  expect(await retry.submit('start', 'scope', 1, async () => 'task-2')).toBe('task-1')
})

test("output files are stored once, also after a crash's temporary file, and go with the receipt", async () => {
  const { folder, files, journal } = await begun()
  let lateSave: SaveOutput
  const [first, same] = await journal.submit('one', 'scope', 1, (save) => {
    lateSave = save
    return Promise.all([save(Buffer.of(1)), save(Buffer.of(1))])
  })
  expect(same).toBe(first)
  await expect(lateSave!(Buffer.of(2))).rejects.toThrow('Only an active paid step can save a task output')

  // Looks like a save that was interrupted halfway. The next save has to clear it away, since only
  // the two tokens may remain.
  await writeFile(join(files, `${first}.${randomUUID()}.tmp`), 'half')
  const second = await journal.submit('two', 'scope', 1, (save) => save(Buffer.of(2)))
  expect((await readdir(files)).toSorted()).toEqual([first, second].toSorted())
  expect(await journal.readOutput(second)).toEqual(Buffer.of(2))
  // Two bytes are stored already, so this file brings the total to one byte over 64 MB.
  await expect(
    journal.submit('three', 'scope', 1, (save) => save(Buffer.alloc(64 * 2 ** 20 - 1))),
  ).rejects.toThrow('Task outputs exceed 64 MB')

  journal.release()
  await journal.clear()
  expect(await readdir(folder)).toEqual([])
})

test('an output that was tampered with is refused, and a foreign file is never removed', async () => {
  const { folder, files, journal } = await begun()
  const token = await journal.submit('one', 'scope', 1, (save) => save(Buffer.of(1)))
  await expect(journal.readOutput('../run.json')).rejects.toThrow('Invalid task output reference')
  // The new content has the same length, so the size alone can't reveal the change.
  await writeFile(join(files, token), Buffer.of(2))
  await expect(journal.readOutput(token)).rejects.toThrow('Task output changed')
  await link(join(files, token), join(files, 'twin'))
  await expect(journal.readOutput(token)).rejects.toThrow('Invalid task output file')
  // The folder is checked before the first removal, so the receipt, the output folder and its two
  // files all remain: four entries.
  await expect(journal.clear()).rejects.toThrow('Unsupported task output layout')
  expect(await readdir(folder, { recursive: true })).toHaveLength(4)
})
