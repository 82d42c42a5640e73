/*
 * Runs the example store against temporary folders and real loopback servers, with no mocks.
 * `open` writes a catalog, loads a store from it and adds a project manager on the same data
 * folder; `release` serves a manifest and a zip that a test can spoil, and records the requests. A
 * version 1 catalog takes its files from the catalog's own folder, while a version 2 catalog has
 * to download them. Servers and stores are closed by hooks when a test finishes, whether it passes
 * or not.
 */
import { createHash } from 'node:crypto'
import { closeSync, openSync } from 'node:fs'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ZipWriter } from '../../core/files/zip-writer.ts'
import { closeServer, listen } from '../../core/http/loopback.ts'
import { LoopbackFileServer } from '../../publish/loopback-file-server.ts'
import { ExampleStore } from './index.ts'

/**
 * Forty hexadecimal digits, the form that the cleanup of old revisions recognizes.
 */
const COMMIT = 'a'.repeat(40)
/**
 * Only the header of a WebP file. Every character is ASCII, so the text written as UTF-8 reads
 * back the same as Latin-1.
 */
const WEBP = 'RIFF\0\0\0\0WEBP'
const summary = { id: 'space-cat', type: 'web-game', name: 'Space Cat', description: 'A cat in space' }
/**
 * The two added fields are for the store alone; `list()` must give back just `summary`.
 */
const example = { ...summary, directory: 'files/space-cat', cover: 'cat.webp' }
/**
 * The project file has a key, `later`, and a type that differs from the catalog's, so a rewritten
 * file would not equal this text.
 */
const game = {
  'index.html': '<h1>Cat',
  'src/game.js': 'play()',
  'brivalto.json': '{"type":"general","later":1}',
}

async function write(folder: string, files: Record<string, string>) {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), text)
  }
  return folder
}

async function open(catalog: object | string, files: Record<string, string> = {}, downloadAddress?: string) {
  // A catalog given as a string is written as it is, which allows broken JSON.
  const folder = await write(await temporaryFolder(), {
    'catalog.json': typeof catalog === 'string' ? catalog : JSON.stringify(catalog),
    'cat.webp': WEBP,
    ...files,
  })
  const dataDirectory = await temporaryFolder()
  const examples = new ExampleStore({
    folder,
    dataDirectory,
    pages: new LoopbackFileServer(),
    downloadAddress,
  })
  // Registered before `load`, so the store is closed even if loading throws.
  onTestFinished(() => examples.close())
  const warnings: string[] = []
  await examples.load((message) => warnings.push(message))
  const projects = projectManager(dataDirectory)
  return { examples, projects, warnings, dataDirectory }
}

const prepared = { version: 1, source: { repository: 'local', commit: 'dev' }, examples: [example] }
const inCatalog = Object.fromEntries(
  Object.entries(game).map(([path, text]) => [`files/space-cat/${path}`, text]),
)

test('an example can be seen, played and made one’s own', async () => {
  const { examples, projects } = await open(prepared, inCatalog)
  expect(examples.list()).toEqual([summary])
  expect((await examples.cover('space-cat'))?.toString('latin1')).toBe(WEBP)
  const url = await examples.playUrl('space-cat')
  // The second call must return the address that the first one made.
  expect(await examples.playUrl('space-cat')).toBe(url)
  expect(await (await fetch(url)).text()).toBe('<h1>Cat')

  const project = await examples.createProject(projects, 'space-cat', {})
  expect(project).toMatchObject({ name: 'Space Cat', type: 'web-game', preview: { status: 'stopped' } })
  expect(await readFile(join(project.workspacePath, 'src/game.js'), 'utf8')).toBe('play()')
  expect(await readFile(join(project.workspacePath, 'brivalto.json'), 'utf8')).toBe(game['brivalto.json'])
  expect(await projects.coverState(project.id)).toBe('auto')
  expect((await projects.cover(project.id))?.toString('latin1')).toBe(WEBP)

  // Files that file managers leave behind don't make a folder count as filled.
  const workspacePath = await write(await temporaryFolder(), { '.DS_Store': '', 'Thumbs.db': '' })
  const named = await examples.createProject(projects, 'space-cat', { name: ' Mine ', workspacePath })
  expect(named).toMatchObject({ name: 'Mine', workspacePath })

  // One empty file of any other name is enough for a refusal.
  const filled = { workspacePath: await write(await temporaryFolder(), { README: '' }) }
  const refused = (options: object, id = 'space-cat') => examples.createProject(projects, id, options)
  await expect(refused(filled)).rejects.toThrow('Choose an empty folder to start from an example')
  await expect(refused({ type: 'general' })).rejects.toMatchObject({ statusCode: 400 })
  await expect(refused({}, 'none')).rejects.toMatchObject({ statusCode: 404 })
  // The unnamed project and `Mine`; none of the three refusals has left a project.
  expect(projects.list()).toHaveLength(2)
})

// The first catalog fails in `JSON.parse`, the second is valid JSON that fails the check of its
// shape.
test.each([
  ['{', 'Examples catalog could not be read: '],
  [{ ...prepared, version: 3 }, 'Examples catalog is invalid'],
])('a damaged catalog costs the examples and a warning', async (catalog, warning) => {
  const { examples, warnings } = await open(catalog)
  expect(examples.list()).toEqual([])
  expect(warnings).toEqual([expect.stringContaining(warning)])
})

async function zipped(files: Record<string, string>) {
  const path = join(await temporaryFolder(), 'a.zip')
  const file = openSync(path, 'wx')
  const zip = new ZipWriter(file)
  for (const [name, text] of Object.entries(files))
    zip.addText({ path: name, mode: 0o100644, compress: true }, text)
  // The archive must be ended before the file is read back, or the bytes would be incomplete.
  zip.end()
  closeSync(file)
  return readFile(path)
}

/** A release of the example's files; `change` spoils it. */
async function release(change: {
  files?: Record<string, string>
  bytes?: number
  commit?: string
  sha256?: string
}) {
  const archive = await zipped(change.files ?? game)
  // A changed hash goes into both the record and the address served below. The download itself
  // then succeeds, and it is the comparison of hashes that fails.
  const sha256 = change.sha256 ?? createHash('sha256').update(archive).digest('hex')
  const record = { sha256, bytes: change.bytes ?? archive.length }
  // A changed commit alters only what the manifest says; it is still served at the address for
  // `COMMIT`.
  const manifest = { version: 1, commit: change.commit ?? COMMIT, archives: { 'space-cat/files': record } }
  const requests: string[] = []
  const server = createServer((request, response) => {
    requests.push(request.url!)
    if (request.url === `/${COMMIT}/manifest.json`) return response.end(JSON.stringify(manifest))
    response.writeHead(request.url === `/${COMMIT}/${sha256}.zip` ? 200 : 404).end(archive)
  })
  const address = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  return { address: `${address}/`, requests }
}

const released = { version: 2, source: { repository: 'owner/name', commit: COMMIT }, examples: [example] }

test('released examples are downloaded once, and earlier releases go', async () => {
  const { address, requests } = await release({})
  const { examples, projects, dataDirectory } = await open(released, {}, address)
  const cache = join(dataDirectory, 'examples-cache-v1')
  // The first name looks like a revision and must go; `other` doesn't and must stay.
  await write(cache, { [`${'b'.repeat(40)}/old`]: '', 'other/file': '' })
  // Loaded again because the first load, in `open`, ran before these folders existed.
  await examples.load(() => {})
  const [url] = await Promise.all([
    examples.playUrl('space-cat'),
    examples.createProject(projects, 'space-cat', {}),
  ])
  expect(await (await fetch(url)).text()).toBe('<h1>Cat')
  // One manifest and one archive, although playing and creating both needed the files.
  expect(requests).toHaveLength(2)
  // The `.download` folder beside `files` must be gone.
  expect(await readdir(join(cache, COMMIT, 'space-cat'))).toEqual(['files'])
  // Closing waits for the cleanup that `load` started, so the folder can be listed without a race.
  await examples.close()
  expect((await readdir(cache)).toSorted()).toEqual([COMMIT, 'other'])
})

// In order: too long for its record, too short, wrong hash, manifest of another commit, a path
// that leaves the folder, and no entry file.
test.each([
  [{ bytes: 10 }, 'Example archive exceeds its declared size'],
  [{ bytes: 10_000 }, 'Example archive does not match its release record'],
  [{ sha256: 'f'.repeat(64) }, 'Example archive does not match its release record'],
  [{ commit: 'b'.repeat(40) }, `No valid download for space-cat/files at ${COMMIT}`],
  [{ files: { '../evil': '' } }, 'Invalid example archive (invalid-path)'],
  [{ files: { 'readme.md': '' } }, 'Example archive is missing index.html'],
])('a release with %j is refused and tried again', async (change, message) => {
  const { address, requests } = await release(change)
  const { examples, projects, dataDirectory } = await open(released, {}, address)
  const failure = { statusCode: 502, code: 'example-download-unavailable', cause: { message } }
  await expect(examples.playUrl('space-cat')).rejects.toMatchObject(failure)
  // One request where the manifest is refused, two where the archive is. The doubled count below
  // shows that a failure isn't remembered.
  const asked = requests.length
  await expect(examples.createProject(projects, 'space-cat', {})).rejects.toMatchObject(failure)
  expect(requests).toHaveLength(asked * 2)
  expect(await readdir(join(dataDirectory, 'examples-cache-v1', COMMIT, 'space-cat'))).toEqual([])
  // The files are fetched before a project is created, so a failed download leaves none.
  expect(projects.list()).toEqual([])
})
