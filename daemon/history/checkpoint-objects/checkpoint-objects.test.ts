/*
 * Checks the checkpoint store against real files on disk, from making it to writing, reading,
 * verifying, listing and removing objects. Before each test a store is initialized in a temporary
 * folder, and its path is shared through `store`. Most tests write an object, read it back by the
 * returned id, and then damage or misuse it to see which error comes out. Ids and stored bytes are
 * held to git's format, partly through fixed ids and partly by running git itself, which must
 * therefore be installed.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import { lstat, mkdir, readdir, readFile, truncate, utimes, writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { hasObjectFile, initialize, listObjects, readHead, removeObject, writeHead } from './index.ts'
import { objectPath } from './object-file.ts'
import {
  readBlobLimited,
  readCommit,
  readObject,
  readObjectType,
  readTree,
  verifyBlob,
  writeBlobTo,
} from './read.ts'
import { ObjectVerifier } from './verifier.ts'
import {
  BUFFERED_BYTES,
  fileBlobId,
  writeCommit,
  writeFileBlob,
  writeObject,
  writeObjectAtOnce,
  writeTree,
} from './write.ts'
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'
const EMPTY_BLOB = 'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391'

let store: string
beforeEach(async () => {
  store = join(await temporaryFolder(), 'checkpoints')
  await initialize(store)
})

test('a store is only made where its project still is', async () => {
  const folder = await temporaryFolder()
  // `initialize` makes the store's folder without its parents, so the absent `removed` folder
  // gives ENOENT, and the empty listing shows that nothing was left behind.
  await expect(initialize(join(folder, 'removed/checkpoints'))).rejects.toThrow('ENOENT')
  expect(await readdir(folder)).toEqual([])
})

test('files are stored under the ids that git gives them, large ones too', async () => {
  const path = join(store, '..', 'file')
  // An empty file, one of exactly the limit and one a byte over it, so that both sides of
  // `BUFFERED_BYTES` are covered.
  const sizes = [0, BUFFERED_BYTES, BUFFERED_BYTES + 1]
  for (const size of sizes) {
    const content = Buffer.alloc(size, 'game')
    await writeFile(path, content)
    const oid = await writeFileBlob(store, path, size)
    if (size === 0) expect(oid).toBe(EMPTY_BLOB)
    expect(await fileBlobId(path, size)).toBe(oid)
    expect(content.equals(await readObject(store, oid, 'blob'))).toBe(true)
    // The size in the name gives each round a new target, since `writeBlobTo` refuses to overwrite
    // an existing file.
    await writeBlobTo(store, oid, `${path} ${size}`, 0o600)
    expect(content.equals(await readFile(`${path} ${size}`))).toBe(true)
  }
  // The file still holds `BUFFERED_BYTES + 1` bytes from the last round, one fewer than claimed
  // here.
  await expect(writeFileBlob(store, path, BUFFERED_BYTES + 2)).rejects.toThrow('changed while it was read')
})

test.each([100_000, BUFFERED_BYTES + 1])(
  '%i bytes that do not compress are stored as they are, and git reads them',
  async (size) => {
    const path = join(store, '..', 'film.mp4')
    const content = randomBytes(size)
    await writeFile(path, content)
    const oid = await writeFileBlob(store, path, size)
    expect((await lstat(objectPath(store, oid))).size).toBeGreaterThan(size)
    const git = ['--git-dir', store, 'cat-file', 'blob', oid]
    // Output beyond the default `maxBuffer` would make `execFileSync` throw.
    expect(content.equals(execFileSync('git', git, { maxBuffer: Infinity }))).toBe(true)
    await verifyBlob(store, oid)
  },
)

test('trees stand in the order of their names, a folder as if it ended in a slash', async () => {
  expect(await writeTree(store, [])).toBe(EMPTY_TREE)
  const blob = await writeObject(store, 'blob', Buffer.from('x'))
  // Given out of order on purpose. Names compare by bytes, with the folder `a` taken as `a/`: `.`
  // is 0x2e, `/` is 0x2f and `0` is 0x30, hence `a.txt`, `a`, `a0`.
  const tree = await writeTree(store, [
    { mode: '100644', name: 'a0', oid: blob },
    { mode: '40000', name: 'a', oid: EMPTY_TREE },
    { mode: '100644', name: 'a.txt', oid: blob },
  ])
  expect((await readTree(store, tree)).map(({ name }) => name)).toEqual(['a.txt', 'a', 'a0'])
  // The tree is intact, so `readObject` names the wrong type, while the streaming check accepts
  // only a blob header and reports damage.
  await expect(readObject(store, tree, 'blob')).rejects.toThrow(`${tree} is not a blob`)
  await expect(verifyBlob(store, tree)).rejects.toThrow('is damaged')
  expect(await readObjectType(store, tree)).toBe('tree')
})

describe('a commit says what could not be read', () => {
  // The newline in the second path is escaped by JSON, which keeps the list on the single line
  // that the parser expects.
  test.each([[[]], [['a', 'b "quoted"\nline']]])('%j', async (unreadable) => {
    const commit = await writeCommit(store, EMPTY_TREE, undefined, unreadable)
    expect(await readCommit(store, commit)).toEqual({ tree: EMPTY_TREE, unreadable })
    await writeHead(store, commit)
    expect(await readHead(store)).toBe(commit)
  })

  // In turn: an empty list, which is canonically left out altogether; a wrong order; a duplicate,
  // as each path must be greater than the one before; a `..` segment; and a line that is no list.
  test.each([
    'unreadable: []',
    'unreadable: ["b","a"]',
    'unreadable: ["a","a"]',
    'unreadable: ["a/../b"]',
    'else',
  ])('or is refused: %s', async (line) => {
    const text = `tree ${EMPTY_TREE}\nauthor x\ncommitter x\n\ncheckpoint\n\n${line}\n`
    const commit = await writeObject(store, 'commit', Buffer.from(text))
    await expect(readCommit(store, commit)).rejects.toThrow('does not say what could not be read')
  })
})

test('a blob is read up to a limit', async () => {
  const oid = await writeObject(store, 'blob', Buffer.from('0123456789'))
  expect(String(await readBlobLimited(store, oid, 10))).toBe('0123456789')
  // Nine of the ten bytes fit, and the error carries them as its preview. A blob exactly as long
  // as the limit passes.
  await expect(readBlobLimited(store, oid, 9)).rejects.toMatchObject({ preview: Buffer.from('012345678') })
})

test('a damaged object is told, and stored again', async () => {
  const oid = await writeObject(store, 'blob', Buffer.from('x'.repeat(100)))
  await truncate(objectPath(store, oid), 10)
  await expect(readObject(store, oid, 'blob')).rejects.toMatchObject({
    oid,
    message: `Checkpoint object ${oid} is damaged`,
  })
  await expect(verifyBlob(store, oid)).rejects.toMatchObject({ oid })
  // Writing the same content must replace the damaged file, not settle for the fact that one
  // exists under that id.
  await writeObject(store, 'blob', Buffer.from('x'.repeat(100)))
  await verifyBlob(store, oid)
  // Capitals, 39 digits and a relative path each fail the id check in `objectPath`, before a file
  // is opened.
  for (const id of [oid.toUpperCase(), oid.slice(1), '../../HEAD']) {
    await expect(readObject(store, id, 'blob')).rejects.toThrow('Not a checkpoint id')
  }
})

test('an object that a virus scanner on Windows still reads is stored', async () => {
  vi.spyOn(fs, 'renameSync').mockImplementationOnce(() => {
    throw Object.assign(new Error('EPERM: operation not permitted, rename'), { code: 'EPERM' })
  })
  // Carries the spy over to modules that import `renameSync` by name; without it they would keep
  // calling the real function.
  syncBuiltinESMExports()
  await verifyBlob(store, await writeObjectAtOnce(store, 'blob', Buffer.from('x'), new ObjectVerifier()))
})

test('an object is trusted by its signature until the computer starts again', async () => {
  const oid = await writeObject(store, 'blob', Buffer.from('x'))
  const verifier = new ObjectVerifier()
  expect(await verifier.verified(store, oid, 'blob')).toEqual({ present: true }) // it may still be changing
  // Only `Date` is faked, so file operations run as usual while the object appears to have been
  // left alone for five seconds.
  vi.useFakeTimers({ now: Date.now() + 5_000, toFake: ['Date'] })
  const verified = await verifier.verified(store, oid, 'blob')
  vi.useRealTimers()
  const signature = verified.present ? verified.signature! : expect.unreachable()

  const length = (await readFile(objectPath(store, oid))).length
  // Zeros of the same length: the content is ruined, but the size stays the same.
  await writeFile(objectPath(store, oid), Buffer.alloc(length))
  expect(await new ObjectVerifier().has(store, oid, 'blob')).toBe(false)
  const { mtimeMs, ctimeMs } = await lstat(objectPath(store, oid))
  // With the new times the signature fits the ruined file. That `present` is then true shows that
  // a matching signature spares reading the content; a new verifier each time rules out remembered
  // results.
  const current = { ...signature, mtimeMs, ctimeMs }
  expect((await new ObjectVerifier().verified(store, oid, 'blob', current)).present).toBe(true)
  const earlier = { ...current, boot: current.boot - 20_000 }
  expect((await new ObjectVerifier().verified(store, oid, 'blob', earlier)).present).toBe(false)
})

test('listing removes what was cut off, and nothing else', async () => {
  const oid = await writeObject(store, 'blob', Buffer.from('x'))
  const folder = join(store, 'objects', oid.slice(0, 2))
  await mkdir(join(store, 'objects/zz'))
  // Only names of 38 hex digits count as objects, so the one of 39 is neither listed nor removed,
  // like `README`.
  for (const name of ['tmp_obj_x', 'README', 'a'.repeat(39)]) await writeFile(join(folder, name), '')
  await writeFile(join(store, 'tmp_copy'), '')
  await utimes(folder, 0, 0)
  // No file here changed before time 0, so this call lists the object and leaves the temporary
  // files.
  expect((await listObjects(store, 0)).map((object) => object.oid)).toEqual([oid])
  expect(await readdir(folder)).toContain('tmp_obj_x')
  await listObjects(store, Date.now() + 1_000)
  expect(await readdir(folder)).not.toContain('tmp_obj_x')
  expect(await readdir(store)).not.toContain('tmp_copy')
  await removeObject(store, oid)
  expect(hasObjectFile(store, oid)).toBe(false)
  // `README` and the name of 39 letters remain, so `removeObject` can't remove the folder and
  // ignores that failure.
  expect(await readdir(folder)).toHaveLength(2)
})
