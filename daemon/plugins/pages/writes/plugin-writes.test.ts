/*
 * Tests how plugin changes are run, recorded, announced and undone, using a real checkpoint store
 * and write gate on temporary folders. Snapshots, the busy check and announcements go through
 * mocks, so that a test can make them fail or count them. Most tests make a change that writes one
 * file, then compare the history, the notice left for the next conversation and the files on disk.
 * Others put the history file or the gate into a given state first.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { CheckpointStore } from '../../../history/checkpoint-store/index.ts'
import { ProjectWrites } from '../../../history/project-writes.ts'
import { readWorkspaceNotice } from '../../../history/workspace-notice.ts'
import { PluginWrites } from './plugin-writes.ts'

const ACTION = { plugin: 'acme/kit', action: 'command:make', title: 'Make' }
/**
 * Shared by the tests in this file, so a spy on one of its methods must not leave a lasting fake
 * behind.
 */
const checkpoints = new CheckpointStore()

async function setUp() {
  const storagePath = await temporaryFolder()
  // The workspace is a subfolder of the storage folder, so the history file lies outside it and
  // doesn't itself count as a changed workspace file.
  const project = { id: 'game', storagePath, workspacePath: join(storagePath, 'game') } as ProjectRecord
  await mkdir(project.workspacePath)
  onTestFinished(() => checkpoints.settled(project))
  const gate = new ProjectWrites({ warn() {} })
  // Takes real snapshots until a test replaces the behaviour.
  const snapshot = vi.fn(() => checkpoints.snapshot(project))
  const busy = vi.fn(() => false)
  const announce = vi.fn()
  const writes = new PluginWrites({
    writes: gate,
    checkpoints,
    snapshot,
    busy,
    announce,
    turnsClosed: async () => {},
  })
  const write = (name: string, text = 'new') => writeFile(join(project.workspacePath, name), text)
  return {
    project,
    gate,
    snapshot,
    busy,
    announce,
    writes,
    write,
    file: join(storagePath, 'plugin-changes.json'),
    has: (name: string) => existsSync(join(project.workspacePath, name)),
    // The action's fields can be overridden, for example with inPlace. The operation itself is a
    // single file write.
    change: (name: string, action = {}) => writes.run(project, { ...ACTION, ...action }, () => write(name)),
  }
}

// The two announcements are one for the change and one for its undo. The first run writes nothing
// and must not add a third.
test.each([
  { inPlace: false, announced: 2 },
  { inPlace: true, announced: 0 },
])(
  'a change is recorded, told of and undone on its own, and no editor is cut off; in place: $inPlace',
  async ({ inPlace, announced }) => {
    const { project, gate, writes, change, write, has, announce } = await setUp()
    // An operation that changes no file gives back its result alone, without an entry or a notice.
    expect(await writes.run(project, ACTION, async () => 7)).toEqual({ result: 7 })
    expect(await readWorkspaceNotice(project)).toBeUndefined()

    const entry = (await change('a.txt', { inPlace })).change!
    expect(await readWorkspaceNotice(project)).toBe(
      'The acme/kit plugin\'s "Make" changed workspace files outside a conversation. Inspect them before continuing. Changed workspace paths: ["a.txt"].',
    )
    // Written after the change and outside the plugin, so the undo has to leave it in place.
    await write('mine.txt')
    await writes.undo(project, entry.id)
    expect([has('a.txt'), has('mine.txt')]).toEqual([false, true])
    // An undone entry stays in the history and is marked, not removed.
    expect(await writes.history(project)).toEqual([{ ...entry, undone: true }])
    expect(await readWorkspaceNotice(project)).toContain(
      'The user undid the acme/kit plugin\'s "Make". Inspect',
    )
    expect(announce).toHaveBeenCalledTimes(announced)
    // The gate's version must not move in either case, neither for the change nor for the undo.
    expect(gate.version(project.id)).toBe('0')

    await expect(writes.undo(project, entry.id)).rejects.toThrow('This change was already undone')
    await expect(writes.undo(project, 'other')).rejects.toMatchObject({ statusCode: 404 })
  },
)

test('an undo that was killed before it was stored can be repeated', async () => {
  const { project, writes, change } = await setUp()
  const { id, before, after } = (await change('a.txt')).change!
  // Undoing through the store alone restores the files but leaves the history unmarked, which is
  // the state after a kill between the two steps. The repeated undo must accept files that are
  // already restored.
  await checkpoints.undo(project, { before, after })
  expect(await writes.undo(project, id)).toMatchObject({ undone: true })
})

test('an operation that fails after writing leaves an entry with its message', async () => {
  const { project, writes, write } = await setUp()
  const failure = new Error('Half done')
  const operation = () => write('a.txt').then(() => Promise.reject(failure))
  // The caller must get the very same error object, not a wrapped one.
  await expect(writes.run(project, ACTION, operation)).rejects.toBe(failure)
  expect(await writes.history(project)).toMatchObject([{ failed: 'Half done', changed: ['a.txt'] }])
  expect(await readWorkspaceNotice(project)).toContain('failed after changing')
})

test('a busy project refuses at once, even while a save is under way', async () => {
  const { project, gate, busy, change } = await setUp()
  // This entry is never left, so a change that queued at the gate before asking whether the
  // project is busy would hang here instead of being refused.
  await gate.enter(project.id, { isRead: false })
  busy.mockReturnValue(true)
  await expect(change('a.txt')).rejects.toThrow(
    'Wait for the agent, generation jobs and publishing to finish first.',
  )
})

test("a change that couldn't be recorded blocks the next one until it is recorded late", async () => {
  const { project, writes, write, change, snapshot, has } = await setUp()
  async function fillDisk() {
    await write('a.txt')
    // While the operation runs, its pending note must not show up in the history.
    expect(await writes.history(project)).toEqual([])
    // The snapshot before the change already exists at this point, so it is the one after it that
    // fails.
    snapshot.mockRejectedValue(new Error('ENOSPC'))
  }
  await expect(writes.run(project, { ...ACTION, inPlace: true }, fillDisk)).rejects.toThrow(
    'The change was made, but',
  )
  const [note] = await writes.history(project)
  expect(note).toMatchObject({ unrecorded: true, changed: [] })
  // Even with a cutoff later than any time, the pending note's first snapshot stays named, because
  // recording the change late still needs it.
  expect(await writes.snapshots(project, Infinity)).toEqual(new Set([note!.before]))

  // Brings back the real snapshot function, on which the last change in this test relies.
  snapshot.mockReset()
  // Applies to one call only: the next change is refused before its operation runs, and the one
  // after that can record the earlier change.
  vi.spyOn(checkpoints, 'lostSight').mockResolvedValueOnce(true)
  await expect(change('b.txt')).rejects.toThrow("An earlier plugin change still can't be recorded")
  expect(has('b.txt')).toBe(false)

  await change('b.txt')
  // The history is returned newest first. The late entry keeps the time of its note, though it was
  // recorded just before the second change.
  const [second, first] = await writes.history(project)
  expect(second).toMatchObject({ changed: ['b.txt'] })
  expect(first).toMatchObject({ changed: ['a.txt'], late: true, at: note!.at })
  expect(first).not.toHaveProperty('inPlace')
})

test('the history keeps its newest 50 whole entries, and marks those from before a clear', async () => {
  const { project, writes, change, file } = await setUp()
  // These have the ids 0 to 49, oldest first as in the file. The "broken" entry added below lacks
  // "after" and "changed", so reading drops it and it takes no place among the 50.
  const old = Array.from({ length: 50 }, (_, n) => ({
    id: `${n}`,
    before: `b${n}`,
    after: `a${n}`,
    changed: ['x'],
    at: '2020-01-01',
  }))
  await writeFile(file, JSON.stringify({ changes: [...old, { id: 'broken', before: 'b' }] }))
  const entry = (await change('a.txt')).change!
  const named = await writes.snapshots(project)
  // The new entry makes 51, so the oldest falls out along with its snapshot "b0". The remaining 50
  // entries name two snapshots each, which gives 100.
  expect([named.size, named.has('b0')]).toEqual([100, false])

  // Lies between the old entries of 2020 and the one just made, so only the latter's two snapshots
  // are still named.
  const before = Date.parse('2021-01-01')
  expect(await writes.snapshots(project, before)).toEqual(new Set([entry.before, entry.after]))
  await checkpoints.clear(project, () => writes.snapshots(project, before), { before })
  // Entries from before the clear stay listed and are marked, but can't be undone any more.
  expect((await writes.history(project)).slice(0, 2)).toEqual([entry, { ...old[49], cleared: true }])
  await expect(writes.undo(project, '49')).rejects.toThrow('was cleared, so it can no longer be undone')
})

// One text is cut-off JSON. The other parses, but to something that isn't a record, and must be
// treated as damage too.
test.each(['{"changes": [', 'null'])(
  'the damaged history %s stays, and stops writes and pruning but no turn',
  async (text) => {
    const { project, writes, change, file, has } = await setUp()
    await writeFile(file, text)
    // Must resolve despite the damage, unlike the change and the snapshot list below.
    await writes.settle(project)
    await expect(change('a.txt')).rejects.toThrow("This change can't be recorded for Undo")
    // A rejection, not an empty set, keeps pruning from treating every snapshot as unused.
    await expect(writes.snapshots(project)).rejects.toThrow()
    expect([has('a.txt'), await readFile(file, 'utf8')]).toEqual([false, text])
  },
)
