/*
 * Checks the path rules, the listing and the file changes that plugin pages get, mostly against
 * real temporary folders. A workspace is built from a list of paths, the functions under test run
 * on it, and the outcome is compared with what is on disk. Refusals also pass through
 * `pluginFileReply`, so they are judged by the status and message a page would see.
 */
import { execFileSync } from 'node:child_process'
import { chmod, link, mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../../tests/support/temporary-folder.ts'
import { NOT_KEPT } from './change-checks.ts'
import {
  checkPluginChange,
  createPluginFolder,
  deletePluginFile,
  movePluginFile,
  writePluginFile,
} from './changing.ts'
import { pluginFileReply } from './file-error.ts'
import { readablePath, writablePath } from './paths.ts'
import { listPluginFiles, openPluginFile } from './reading.ts'

const posixTest = test.skipIf(process.platform === 'win32')
const BYTES = Buffer.from('new')

/** Each file holds its own path, but for the `.gitignore`. */
async function workspace(...paths: string[]) {
  const root = await temporaryFolder()
  for (const path of paths) {
    await mkdir(dirname(join(root, path)), { recursive: true })
    await writeFile(join(root, path), path)
  }
  // `*.log` matches at any depth, while the rules with a leading slash hold only from the root.
  // `/away/cache/` therefore ignores nothing until a folder with a `cache` inside is to be moved
  // to `away`.
  await writeFile(join(root, '.gitignore'), '*.log\n.DS_Store\n/playground/secret\n/away/cache/\n')
  return root
}

const tree = async (root: string) => (await readdir(root, { recursive: true })).sort()

// `.brivalto/media` itself is readable, as the tests below show, but a hidden name inside it or
// another casing isn't.
test.each([
  ...['/a', 'a//b', 'a/', 'a/./b', 'a/../b', 'AGENTS.md ', 'C:/a', 'a\0'].map((path) => [
    path,
    'Invalid file or folder name',
  ]),
  ...['.env', '.brivalto', '.brivalto/media/.x', '.Brivalto/media'].map((path) => [
    path,
    "Pages can't use hidden files and folders",
  ]),
  ['docs/CLAUDE~1.MD', "Pages can't use short file names"],
])('a page may not read %j', (path, message) => {
  expect(() => readablePath(path)).toThrow(message)
})

test.each([
  ['.brivalto/media/a.png', "Pages can't change hidden files and folders"],
  ['Canvas/board.json', 'Manage Canvas documents and boards in Design'],
  ['Brivalto.json', "Pages can't change the project file"],
  ['docs/claude.local.md', "Pages can't change an agent's instructions"],
])('a page may read %s, but not change it', (path, message) => {
  // Reading must succeed first, which shows that the refusal comes from the checks that
  // `writablePath` adds. Those compare in lower case, so `Canvas` and `Brivalto.json` are caught
  // too.
  expect(readablePath(path)).toBe(path)
  expect(() => writablePath(path)).toThrow(message)
})

test('names that only resemble protected ones may change', () => {
  // The project file is protected only at the root, `canvases` isn't exactly `canvas`, and
  // `agents..md` has an empty part between its dots, which the instructions pattern doesn't
  // accept.
  expect(['sub\\brivalto.json', 'canvases/x', 'agents..md'].map(writablePath)).toEqual([
    'sub/brivalto.json',
    'canvases/x',
    'agents..md',
  ])
})

posixTest(
  'a listing is depth first, and leaves out hidden entries, links and generated contents',
  async () => {
    const root = await workspace('b.png', 'a/dist/out.js', 'a/x.txt', '.brivalto/media/m.png')
    await symlink('a', join(root, 'linked'))
    const paths = async (options: object) =>
      (await listPluginFiles(root, options)).entries.map(({ path }) => path)
    expect(await paths({ recursive: true })).toEqual(['a', 'a/dist', 'a/x.txt', 'b.png'])
    // A generated folder is skipped only on the way down: as the starting folder, its contents are
    // listed. The backslash comes back as a slash.
    expect(await paths({ folder: 'a\\dist' })).toEqual(['a/dist/out.js'])
    // The size is 21 because the file holds its own path, `.brivalto/media/m.png`, which is 21
    // characters long.
    expect(await listPluginFiles(root, { folder: '.brivalto/media' })).toEqual({
      entries: [
        {
          path: '.brivalto/media/m.png',
          kind: 'file',
          size: 21,
          modified: expect.any(String),
          mediaType: 'image/png',
        },
      ],
      truncated: false,
    })
  },
)

posixTest('writes, moves and deletes keep permissions and leave nothing behind', async () => {
  const root = await workspace('run.sh', 'old/.DS_Store', 'old/.gitkeep', 'old/in/x.txt')
  await chmod(join(root, 'run.sh'), 0o777)
  await writePluginFile(root, 'run.sh', BYTES)
  expect(await movePluginFile(root, 'run.sh', 'bin\\run.sh')).toBe('bin/run.sh')
  expect((await stat(join(root, 'bin/run.sh'))).mode & 0o777).toBe(0o777)
  expect(await text((await openPluginFile(root, 'bin/run.sh')).stream())).toBe('new')

  // `bin` exists since the move, so creating a folder that is already there must succeed.
  await createPluginFolder(root, 'bin')
  // `a` doesn't exist yet, so the move has to create the parent. The hidden `.DS_Store` and
  // `.gitkeep` don't block it, unlike the `.env` in the next test.
  await movePluginFile(root, 'old', 'a/new')
  expect(await readFile(join(root, 'a/new/in/x.txt'), 'utf8')).toBe('old/in/x.txt')
  await deletePluginFile(root, 'a')
  expect(await tree(root)).toEqual(['.gitignore', 'bin', 'bin/run.sh'])
})

posixTest(
  'what Undo could not bring back, and what leads elsewhere, is refused and changes nothing',
  async () => {
    const root = await workspace(
      'a.txt',
      'twin',
      'env/.env',
      'docs/x/AGENTS.md',
      'logs/x.log',
      'art/cache/x',
      'links/x',
      'playground/x',
    )
    // A second hard link raises the file's link count to 2, which is what gives `twin` away.
    await link(join(root, 'twin'), join(root, '.twin'))
    await symlink(await temporaryFolder(), join(root, 'outside'))
    await symlink('nowhere', join(root, 'links/dangling'))
    // Opening a pipe that has no writer blocks, so this test would hang if the check for a plain
    // file came after the open.
    execFileSync('mkfifo', [join(root, 'pipe')])
    const before = await tree(root)
    const write = (path: string) => () => writePluginFile(root, path, BYTES)
    const remove = (path: string) => () => deletePluginFile(root, path)
    const move = (from: string, to: string) => () => movePluginFile(root, from, to)
    const notPlain = "is a link or not a plain file, so a page can't change it"

    // The operations are wrapped in functions so that each starts only when its turn comes.
    // ENOTDIR has no entry in the status table, so it falls back to 400.
    const refusals: [() => Promise<unknown>, number, string][] = [
      [() => openPluginFile(root, 'pipe'), 400, 'Path is not a file'],
      [() => openPluginFile(root, 'twin'), 403, "Pages can't read a file that has other names"],
      [() => openPluginFile(root, 'a.txt/x'), 400, 'The file system refused this (ENOTDIR)'],
      [() => listPluginFiles(root, { folder: 'outside' }), 400, 'Symbolic links cannot be opened'],
      [() => checkPluginChange(root, 'outside/a/b', 'write'), 400, 'Symbolic links cannot be opened'],
      [() => createPluginFolder(root, 'a.txt'), 400, 'Path is not a directory'],
      [() => createPluginFolder(root, 'node_modules'), 403, NOT_KEPT],
      [() => writePluginFile(join(root, 'playground'), 'secret', BYTES, root), 403, NOT_KEPT],
      [write('outside/a'), 400, 'Symbolic links cannot be opened'],
      [write('links/dangling'), 403, `links/dangling ${notPlain}`],
      [write('pipe'), 403, `pipe ${notPlain}`],
      [write('twin'), 403, "twin has other names, so a page can't change it"],
      [write('art'), 400, 'Path is not a file'],
      [write('new/x.log'), 403, NOT_KEPT],
      [remove('missing'), 404, 'File not found'],
      [remove('env'), 403, "env holds hidden files, so a page can't change it"],
      [remove('docs'), 403, "docs holds an agent's instructions, so a page can't change it"],
      [remove('logs'), 403, `logs/x.log: ${NOT_KEPT}`],
      [remove('links'), 403, `links/dangling ${notPlain}`],
      [move('art', 'art/in'), 400, "A folder can't move into itself"],
      [move('a.txt', 'art/cache/x'), 409, 'art/cache/x already exists'],
      [move('a.txt', 'a.log'), 403, `a.log: ${NOT_KEPT}`],
      [move('art', 'away'), 403, `away/cache: ${NOT_KEPT}`],
    ]
    for (const [operation, statusCode, message] of refusals)
      await expect(operation().catch(pluginFileReply)).rejects.toMatchObject({ statusCode, message })
    expect(await tree(root)).toEqual(before)
  },
)

test('listings and folder changes stop at 10,000 entries', async () => {
  const root = await workspace('many/x')
  // 100 batches of 100 files, plus `x`, make 10,001 entries, one above the limit. Batches keep the
  // number of simultaneous writes down.
  for (let batch = 0; batch < 100; batch++)
    await Promise.all(Array.from({ length: 100 }, (_, n) => writeFile(join(root, `many/${batch}-${n}`), '')))
  // The listing stops when entry 10,001 arrives, so `truncated` is true; with exactly 10,000 it
  // would be false.
  const { entries, truncated } = await listPluginFiles(root, { folder: 'many' })
  expect([entries.length, truncated]).toEqual([10_000, true])
  await expect(deletePluginFile(root, 'many')).rejects.toMatchObject({ statusCode: 413 })
})
