/*
 * Checks how a page's file changes wait while the project is busy, survive a restart and land
 * later, and how page storage and the right to write behave. Most tests build a real project
 * folder with setUp and drive PageFiles over a real PluginPendingWrites, with only the busy state,
 * the change runner and the callbacks replaced. A test saves while state.isBusy is true, then
 * calls idle to let the waiting changes land, and compares the page's view with the disk. Since
 * idle leaves the project idle, later saves in the same test no longer start by waiting.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { panelPlugin } from '../../../../tests/plugins/panel-plugin.ts'
import { pluginRuntime } from '../../../../tests/plugins/plugin-runtime.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { mayStillWrite } from './index.ts'
import { PageFiles, type FilePage } from './page-files.ts'
import { PluginPageStorage } from './page-storage.ts'
import { PluginPendingWrites, type PendingWritesOptions } from './pending-writes/index.ts'
import { deletePluginFile, writePluginFile } from './plugin-files/changing.ts'

const KIT = 'acme/kit'
/**
 * The message holds a path on purpose: the loss that is logged for the user is compared whole and
 * must show only the code.
 */
const failure = (code: string) => Object.assign(new Error(`${code} at /home/someone`), { code })

/** A page that owns "levels" in a busy project. Nothing lands but by `idle` or the page's own changes. */
async function setUp() {
  // Only setInterval is faked, so no interval fires between two steps, while promises and file
  // access run as usual.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const storagePath = await temporaryFolder()
  const root = join(storagePath, 'game')
  await mkdir(join(root, 'levels/old'), { recursive: true })
  await writeFile(join(root, 'levels/old/1.txt'), 'old')
  const project = { id: 'game', storagePath, workspacePath: root } as ProjectRecord
  const entry = { manifest: { projectFiles: ['./levels/'] } }
  // isDraft is left unset, so the manifest's folder counts as owned and changes below it can wait.
  // "./levels/" also has to be normalised to "levels" for that.
  const page = { project, plugin: KIT, root, entry } as FilePage
  const state = { isBusy: true, titles: [] as string[] }

  // Refuses while busy, and otherwise records one title for each change that is run. That makes
  // state.titles the count of recorded plugin changes.
  async function run<T>(_project: unknown, { title }: { title: string }, operation: () => Promise<T>) {
    if (state.isBusy) throw new Error('Wait for the agent')
    state.titles.push(title)
    return { result: await operation() }
  }
  const options = {
    projects: { list: () => [project], get: () => project },
    busy: () => state.isBusy,
    allowed: vi.fn<PendingWritesOptions['allowed']>(async () => true),
    run,
    beforeChange: async () => {},
    write: vi.fn<PendingWritesOptions['write']>((_, path, bytes) => writePluginFile(root, path, bytes)),
    remove: vi.fn<PendingWritesOptions['remove']>((_, path) => deletePluginFile(root, path)),
    warn: vi.fn(),
    logLoss: vi.fn(),
  }

  // Builds new services over the same storage folder, so only what was written to disk carries
  // over. The options are shared, so mocks and their call counts live on across a restart.
  async function restart() {
    const pending = new PluginPendingWrites(options)
    await pending.load()
    pending.start()
    // Only a page whose panel is "answering" counts as being inside a tool call.
    const pageTools = { running: (_id: string, _plugin: string, panel: string) => panel === 'answering' }
    const { busy, beforeChange } = options
    const files = new PageFiles({ writes: { run, busy }, pending, pageTools, beforeChange })
    return {
      files,
      save: (path: string, content = 'new') => files.write(page, path, Buffer.from(content)),
      read: async (path: string) => text((await files.open(page, path)).stream()),
      list: async (folder: string, recursive = false) =>
        (await files.list(page, { folder, recursive })).entries.map(({ path }) => path),
      idle: async () => {
        state.isBusy = false
        await pending.flush(project, KIT)
      },
    }
  }
  const onDisk = (path: string) => readFile(join(root, path), 'utf8').catch(() => undefined)
  const folder = join(storagePath, 'plugin-pending', KIT)
  return { ...(await restart()), options, restart, page, root, folder, state, onDisk }
}

test('the page sees what waits, also after a restart, and it lands as one change', async () => {
  const { files, save, page, restart, onDisk, folder, state } = await setUp()
  await save('levels/a/b.json', 'first')
  // The second save names the same file with backslashes. It replaces the first and returns the
  // path with slashes.
  expect(await save('levels\\a\\b.json', 'second')).toBe('levels/a/b.json')
  await save('levels/old/2.txt')
  await files.delete(page, 'levels/old')
  await save('levels/brief.txt')
  await files.delete(page, 'levels/brief.txt')
  // These are pending.json and one blob: the second save replaced the first blob, and the brief
  // file left nothing once it was deleted.
  expect(await readdir(folder)).toHaveLength(2)

  // The checks run against the page's view and not the disk: old/1.txt still exists there, and
  // levels/a is a folder only through a waiting write.
  await expect(files.delete(page, 'levels/old/1.txt')).rejects.toThrow('File not found')
  await expect(save('levels/a')).rejects.toThrow('Path is not a file')
  await expect(save('levels/a/b.json/c')).rejects.toThrow('Path is not a directory')
  await expect(save('levels/AGENTS.md')).rejects.toThrow("Pages can't change an agent's instructions")
  // This path lies outside the owned folder and a move has no stage step, so both reach the
  // runner, which refuses while busy.
  await expect(save('elsewhere.txt')).rejects.toThrow('Wait for the agent')
  await expect(files.move(page, 'levels/a', 'levels/b')).rejects.toThrow('Wait for the agent')

  const { read, list, idle } = await restart()
  expect(await read('levels/a/b.json')).toBe('second')
  await expect(read('levels/old/1.txt')).rejects.toThrow('File not found')
  expect(await list('levels')).toEqual(['levels/a'])
  expect(await list('levels/a')).toEqual(['levels/a/b.json'])
  expect(await list('', true)).toEqual(['levels', 'levels/a', 'levels/a/b.json'])
  await expect(list('levels/none')).rejects.toThrow('File not found')
  // The page already sees the folder as gone, yet nothing was removed while the project is busy.
  expect(await onDisk('levels/old/1.txt')).toBe('old')

  await idle()
  expect(state.titles).toEqual(["Save 2 changes made during the agent's turn"])
  expect([await onDisk('levels/a/b.json'), await onDisk('levels/old/1.txt')]).toEqual(['second', undefined])
  expect(existsSync(folder)).toBe(false)
})

test('a folder that was deleted and written into again can be deleted again', async () => {
  const { files, save, page, list } = await setUp()
  await files.delete(page, 'levels/old')
  await save('levels/old/2.txt')
  // The second delete has to cover the waiting 2.txt as well as 1.txt, which is still on disk
  // under the first delete.
  await files.delete(page, 'levels/old')
  expect(await list('levels')).toEqual([])
})

test("a page tool's change is made at once, after what waits, in no change of its own", async () => {
  const { files, save, page, onDisk, state } = await setUp()
  await save('levels/a.txt')
  // The project is still busy here, so going through the runner would throw. The waiting a.txt has
  // to land first, or the move would find no source.
  await files.move({ ...page, panel: 'answering' }, 'levels/a.txt', 'b.txt')
  expect([await onDisk('b.txt'), state.titles]).toEqual(['new', []])
})

test('a delete that is kept for another try never takes the files that were written after it', async () => {
  const { files, save, page, idle, onDisk, options } = await setUp()
  await files.delete(page, 'levels/old')
  await save('levels/old/2.txt')
  await save('levels/other.txt')
  options.remove.mockRejectedValue(failure('EBUSY'))
  await idle()
  // 2.txt lies under the folder whose delete failed, so it stays behind that delete. Written
  // earlier, it would be removed by the next try. other.txt has no such tie and lands.
  expect([await onDisk('levels/old/2.txt'), await onDisk('levels/other.txt')]).toEqual([undefined, 'new'])
  // The project is idle now, but the failed delete still covers this path, so the save waits
  // behind it. The move can't wait and gets 409.
  await save('levels/old/3.txt')
  await expect(files.move(page, 'levels/other.txt', 'levels/old/4.txt')).rejects.toMatchObject({
    statusCode: 409,
  })

  // This brings back the real delete. It then runs before the two waiting writes, so 1.txt goes
  // while 2.txt and 3.txt stay.
  options.remove.mockReset()
  await idle()
  expect(await Promise.all([1, 2, 3].map((n) => onDisk(`levels/old/${n}.txt`)))).toEqual([
    undefined,
    'new',
    'new',
  ])
})

test('a write that is kept for another try never replaces a newer save', async () => {
  const { save, idle, read, onDisk, options, state } = await setUp()
  await save('levels/a.txt', 'older')
  options.write.mockRejectedValueOnce(failure('EBUSY'))
  state.isBusy = false
  // The save first flushes, which uses up the one rejection on "older". As that write still waits,
  // "newer" is staged over it instead of being written directly and overwritten by the retry.
  await save('levels/a.txt', 'newer')
  expect(await read('levels/a.txt')).toBe('newer')
  await idle()
  expect(await onDisk('levels/a.txt')).toBe('newer')
})

// EBUSY is given up after the fifth try and EIO after the first. ENOSPC is still kept after seven,
// so nothing is logged as lost.
test.each([
  { code: 'EBUSY', tries: 5, lost: 'the file system refused it (EBUSY)' },
  { code: 'EIO', tries: 1, lost: 'the file system refused it (EIO)' },
  { code: 'ENOSPC', tries: 7, lost: undefined },
])('a write that fails with $code is tried $tries times of 7', async ({ code, tries, lost }) => {
  const { save, idle, options, folder } = await setUp()
  await save('levels/a.txt')
  options.write.mockRejectedValue(failure(code))
  for (let n = 0; n < 7; n++) await idle()
  expect(options.write).toHaveBeenCalledTimes(tries)
  const logged = `Some of what the panel saved during the agent's turn couldn't be written. levels/a.txt: ${lost}`
  expect(options.logLoss.mock.calls).toEqual(lost ? [[KIT, logged]] : [])
  expect(existsSync(folder)).toBe(!lost)
})

test.skipIf(process.platform === 'win32')(
  'a target that became a link is given up, and the rest lands',
  async () => {
    const { save, idle, root, onDisk, options } = await setUp()
    await save('levels/a.txt')
    await save('levels/b.txt')
    // The link resolves to levels/old/1.txt, so a write that followed it would change that file's
    // "old".
    await symlink('old/1.txt', join(root, 'levels/a.txt'))
    await idle()
    expect([await onDisk('levels/old/1.txt'), await onDisk('levels/b.txt')]).toEqual(['old', 'new'])
    expect(options.warn.mock.calls[0]![0].message).toMatch(/levels\/a.txt: Symbolic links cannot be opened$/)
  },
)

test('writes wait while the right to write is unknown, and are dropped once it is gone', async () => {
  const { save, idle, options, folder, onDisk } = await setUp()
  await save('levels/a.txt')
  // The first idle gets undefined and keeps the folder, the second gets false and deletes it with
  // nothing written.
  options.allowed.mockResolvedValueOnce(undefined).mockResolvedValueOnce(false)
  await idle()
  expect(existsSync(folder)).toBe(true)
  await idle()
  expect([existsSync(folder), await onDisk('levels/a.txt')]).toEqual([false, undefined])
})

test('the right to write is unknown in safe mode and with a broken project file or copy', async () => {
  const { services, open, project, install, carry, folder, writeProjectFile } = await pluginRuntime()
  const may = (of = services) => mayStillWrite(of, project as ProjectRecord, KIT)
  // Nothing is installed yet, so there is no manifest to grant the right and the answer is a plain
  // false.
  expect(await may()).toBe(false)
  await install(panelPlugin({ capabilities: { 'project.files': 'write' } }))
  await services.setEveryProject(KIT, true)
  expect([await may(), await may(open({ safeMode: true }))]).toEqual([true, undefined])
  await writeFile(join(folder, 'brivalto.json'), '{')
  expect(await may()).toBeUndefined()
  await writeProjectFile({ plugins: { [KIT]: false } })
  expect(await may()).toBe(false)
  await writeProjectFile({})
  await carry(KIT, { manifest: { version: 'broken' } })
  expect(await may()).toBeUndefined()
})

const at = '2026-01-01T00:00:00.000Z'

// In order: broken JSON, another version, a blob name that leads out of the folder, a blob that
// isn't there, a path that leads out of the project, and an unknown operation.
test.each([
  '{',
  { version: 2, operations: [] },
  { version: 1, operations: [{ op: 'write', path: 'levels/a', blob: '../x.bin', size: 1, at }] },
  { version: 1, operations: [{ op: 'write', path: 'levels/a', blob: 'abc.bin', size: 1, at }] },
  { version: 1, operations: [{ op: 'delete', path: '../game', at }] },
  { version: 1, operations: [{ op: 'move', path: 'levels', at }] },
])('the damaged list %j stays, and only stops further staging', async (list) => {
  const { folder, restart, state } = await setUp()
  const stored = typeof list === 'string' ? list : JSON.stringify(list)
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'pending.json'), stored)
  const { save } = await restart()
  await expect(save('levels/b')).rejects.toThrow("during an earlier agent turn can't be read")
  // When idle, a save goes straight to the workspace and needs no list, so the damaged one blocks
  // nothing and stays byte for byte.
  state.isBusy = false
  await save('levels/b')
  expect(await readFile(join(folder, 'pending.json'), 'utf8')).toBe(stored)
})

test('the limits count what a write replaces only once, and never refuse a delete', async () => {
  const { folder, restart, page } = await setUp()
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'a.bin'), '')
  // truncate gives the blob its length without writing 256 MiB of data. The list claims size 0, so
  // the refusal below shows that the real length counts.
  await truncate(join(folder, 'a.bin'), 256 * 1024 * 1024)
  const large = { op: 'write', path: 'levels/large', blob: 'a.bin', size: 0, at }
  // With the large write these make 999 operations, so one more path fits and the 1001st is
  // refused.
  const deletes = Array.from({ length: 998 }, (_, n) => ({ op: 'delete', path: `levels/${n}`, at }))
  await writeFile(
    join(folder, 'pending.json'),
    JSON.stringify({ version: 1, operations: [large, ...deletes] }),
  )
  const { save, files } = await restart()
  await expect(save('levels/a')).rejects.toThrow('Too much is waiting')
  // Replacing the large blob frees its bytes, so the next save fits and brings the list to 1000.
  // Saving levels/a again adds no operation, and the final delete is accepted beyond the limit.
  await save('levels/large')
  await save('levels/a')
  await expect(save('levels/b')).rejects.toThrow('Too much is waiting')
  await save('levels/a')
  await files.delete(page, 'levels/old')
})

test('page storage keeps any key, loses no concurrent write, and refuses what is too large or damaged', async () => {
  const project = { storagePath: await temporaryFolder() } as ProjectRecord
  const file = join(project.storagePath, 'plugin-storage/acme__kit.json')
  const storage = new PluginPageStorage()
  const set = (key: string, value: unknown) => storage.set(project, KIT, key, value)
  // On a plain object this key would find the inherited constructor instead of null.
  expect(await storage.get(project, KIT, 'constructor')).toBeNull()
  // Each call reads, changes and rewrites the whole file, so without the queue the last to finish
  // would drop the others' keys. Only null removes a key, so false stays.
  await Promise.all([set('__proto__', { a: 1 }), set('b', 2), set('c', false), set('b', null)])
  expect(await readFile(file, 'utf8')).toBe('{"__proto__":{"a":1},"c":false}')
  expect(await storage.get(project, KIT, '__proto__')).toEqual({ a: 1 })

  await set('__proto__', null)
  // "é" takes two bytes in UTF-8: 524284 of them and the 8 bytes around them make exactly 1048576.
  // One more "x" goes over, so the limit counts bytes, not characters.
  const filling = 'é'.repeat((1024 * 1024 - '{"c":""}'.length) / 2)
  await set('c', filling)
  await expect(set('c', `${filling}x`)).rejects.toThrow('A plugin keeps at most 1024 KB in a project')

  await writeFile(file, '{"c":')
  // Parsing fails before anything is written, so the damaged file isn't replaced by one that holds
  // only the new key.
  await expect(set('c', 1)).rejects.toThrow(SyntaxError)
  expect(await readFile(file, 'utf8')).toBe('{"c":')
})
