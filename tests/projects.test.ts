/*
 * Exercises the project routes of a running service over HTTP, from making and changing projects
 * to their files, archives, settings and bundled examples. Each test starts its own service, so no
 * state passes between tests, but within a test the steps build on one another and deletions come
 * late for that reason. Most requests go through `client`, which turns a reply into a pair of
 * status and body, so one comparison can check both. `write` fills folders on disk directly, which
 * lets the tests set up what the service then has to find.
 */
import { execFileSync } from 'node:child_process'
import { chmod, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { startTestService, type TestService } from './support/test-service.ts'

/**
 * Twelve bytes: the RIFF tag, four bytes for the size and the WEBP tag. There is no picture data,
 * so the cover and logo routes must accept an image on its header alone.
 */
const WEBP = Buffer.from('RIFF\0\0\0\0WEBP')
const webp = { 'content-type': 'image/webp' }

/** The status with what was answered: text, or JSON as it reads. */
function client(service: TestService) {
  // The content type decides how the body is read, so an empty 204 reply comes back as `''`
  // instead of failing in `JSON.parse`. `as const` makes the result a tuple, which lets callers
  // destructure it with the right types.
  return async (method: string, path: string, body?: unknown, headers?: Record<string, string>) => {
    const reply = await service.request(path, { method, body, headers })
    const text = await reply.text()
    const isJson = reply.headers.get('content-type')?.includes('json')
    return [reply.status, isJson ? (JSON.parse(text) as unknown) : text] as const
  }
}

/**
 * Makes missing parent folders and overwrites files that exist. It returns the folder so that a
 * call can wrap `temporaryFolder()` and still yield the path.
 */
async function write(folder: string, files: Record<string, string | Buffer>) {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), content)
  }
  return folder
}

test('projects are made, shown, changed and removed', async () => {
  const service = await startTestService()
  const ask = client(service)
  // The field `unknown` is there to show that an extra field does not make the request fail.
  const [status, made] = await ask('POST', '/projects', { name: 'Moon', unknown: 1 })
  const project = made as ProjectRecord
  const one = `/projects/${project.id}`
  expect([status, project.name, project.type]).toEqual([201, 'Moon', 'web-game'])

  const folder = await write(await temporaryFolder(), { 'index.html': '<h1>' })
  const opened = (await ask('POST', '/projects', { workspacePath: folder }))[1] as ProjectRecord
  // Opening the same folder again answers 200 with the record it already has, not 201 with a new
  // one, and the `type` sent this time changes nothing.
  expect(await ask('POST', '/projects', { workspacePath: folder, type: 'general' })).toEqual([200, opened])
  expect(((await ask('GET', '/projects'))[1] as ProjectRecord[]).map(({ id }) => id)).toEqual([
    opened.id,
    project.id,
  ])
  // Matching an array also checks its length, so the two empty objects stand for exactly two
  // projects of whatever content.
  expect((await ask('GET', '/projects/activity'))[1]).toMatchObject({ activity: [], names: [{}, {}] })
  expect(await ask('POST', '/projects/folder-type', { workspacePath: folder })).toEqual([
    200,
    { type: 'web-game' },
  ])

  expect((await service.request(one)).headers.get('x-workspace-version')).toBe('0')
  expect((await ask('PATCH', one, { name: 'Mars' }))[1]).toMatchObject({ name: 'Mars' })
  const look = { icon: 'cat', tone: 3 }
  const stale = { 'x-workspace-version': 'old' }
  // The same body is sent twice: with a version that does not match the workspace it is refused
  // with 409, and without the header it goes through.
  expect((await ask('PUT', `${one}/appearance`, look, stale))[0]).toBe(409)
  expect((await ask('PUT', `${one}/appearance`, look))[1]).toMatchObject({ appearance: look })
  expect((await ask('POST', `${one}/duplicate`))[1]).toMatchObject({ name: 'Mars copy' })
  const run = { startupDirectory: '.', startupScript: 'start', previewPath: '', previewViewport: 'mobile' }
  expect((await ask('PUT', `${one}/settings/run`, run))[1]).toMatchObject({
    startupScript: 'start',
    previewViewport: 'mobile',
  })
  expect((await ask('PUT', `${one}/settings/generation-models`, { image: 'off' }))[1]).toMatchObject({
    mediaGenerationOff: ['image'],
  })

  expect(
    await ask('PUT', `${one}/settings/generation-models`, { image: { provider: 'a', id: 'b' } }),
  ).toEqual([400, { error: 'The selected image model is not available' }])
  expect((await ask('PUT', `${one}/settings/generation-models`, { sound: 'off' }))[0]).toBe(400)

  expect(await ask('PUT', `${one}/cover`, WEBP, webp)).toEqual([204, ''])
  // An automatic cover sent after a custom one is answered with 204 as well, yet the state read
  // next is still `custom`: it must not take the place of the user's choice.
  expect(await ask('PUT', `${one}/cover?source=auto`, WEBP, webp)).toEqual([204, ''])
  expect(await ask('GET', `${one}/cover/state`)).toEqual([200, { mode: 'custom' }])
  expect((await ask('GET', `${one}/cover`))[0]).toBe(200)
  // Zeros fill the 12-byte header up to exactly 1,048,576 bytes, so this checks that a logo of a
  // full 1 MiB is still accepted.
  const logo = Buffer.concat([WEBP, Buffer.alloc(1024 * 1024 - WEBP.length)])
  expect((await ask('PUT', `${one}/logo`, logo, webp))[1]).toMatchObject({ appearance: { logo: true } })

  // With `keep=1`, a folder that the user opened stays where it is and the answer is empty. The
  // project that the service made itself is moved instead, and `movedTo` says where its files are
  // now.
  expect(await ask('DELETE', `/projects/${opened.id}?keep=1`)).toEqual([200, {}])
  expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe('<h1>')
  const [, { movedTo }] = (await ask('DELETE', `${one}?keep=1`)) as [number, { movedTo: string }]
  expect(await readFile(join(movedTo, 'brivalto.json'), 'utf8')).toContain('general')

  // The first two rows rely on the deletion above: `one` now names a project that no longer
  // exists.
  const refused: [method: string, path: string, status: number, error: string, body?: unknown][] = [
    ['GET', one, 404, 'Project not found'],
    ['DELETE', one, 404, 'Project not found'],
    [
      'POST',
      '/projects',
      400,
      'brivalto/godot:godot-game is not an available plugin project type',
      { type: 'godot-game' },
    ],
    ['POST', '/projects', 404, 'Example not found: none', { exampleId: 'none' }],
    ['POST', '/projects/folder-type', 400, 'Workspace path must be absolute', { workspacePath: 'a' }],
    ['POST', '/projects/import', 400, 'Choose a project archive to import.', {}],
  ]
  // Only the message is compared, which leaves room for further fields such as an error code.
  for (const [method, path, code, error, body] of refused)
    expect(await ask(method, path, body)).toEqual([code, expect.objectContaining({ error })])
  expect((await ask('POST', '/projects', { type: 'plugin' }))[0]).toBe(400)
})

/** Root may read everything, so CI runs this file a second time without its rights. */
test.skipIf(process.getuid?.() === 0 || process.platform === 'win32')(
  'copies lack what the account may not read, and say so',
  async () => {
    const service = await startTestService()
    const { id, workspacePath } = await service.call('POST /projects', { body: { name: 'Fox' } })
    // Two entries under `db` will be closed, one folder and one file, while `notes.txt` stays
    // readable. This shows that a closed neighbour does not cost the rest of the folder.
    await write(workspacePath, {
      'index.html': '',
      'db/data/table': '',
      'db/dump.js': '',
      'db/notes.txt': 'open',
    })
    execFileSync('git', ['init', '-q', workspacePath])
    // Git has to read the file to stage it, so this must come before the rights are taken away.
    // The write after it makes the file differ from what was staged.
    execFileSync('git', ['-C', workspacePath, 'add', 'db/dump.js'])
    await write(workspacePath, { 'db/dump.js': 'changed' })
    const closed = ['db/data', 'db/dump.js']
    for (const path of closed) await chmod(join(workspacePath, path), 0)
    // The closed file needs no such step, since removing a file takes rights on its folder, not on
    // the file itself.
    onTestFinished(() => chmod(join(workspacePath, 'db/data'), 0o700)) // so that it can be removed

    // A header cannot carry every character of a path, so the list is percent-encoded as a whole:
    // `db/data, db/dump.js` has its slashes, comma and space replaced.
    const exported = await service.request(`/projects/${id}/export`, { method: 'POST' })
    expect([exported.status, exported.headers.get('x-left-out')]).toEqual([
      200,
      'db%2Fdata%2C%20db%2Fdump.js',
    ])
    const copy = await service.call('POST /projects/:projectId/duplicate', { params: { projectId: id } })
    // Sorted first, so that the test does not depend on the order in which the folder was walked.
    expect(copy.leftOut?.split(', ').sort()).toEqual(closed)
    // Neither closed entry leaves an empty file or folder behind in the copy.
    expect(await readdir(join(copy.workspacePath, 'db'))).toEqual(['notes.txt'])

    const params = { projectId: id }
    const game = await service.call('GET /projects/:projectId/publish/contents', { params })
    expect(game).toMatchObject({ files: 2, leftOut: closed })
    expect((await service.request(`/projects/${id}/build`, { method: 'POST' })).status).toBe(200)
    // Nothing was ever committed, so the staged file counts as added, and it must be listed even
    // though its content cannot be read.
    const { changes } = await service.call('GET /projects/:projectId/git/changes', { params })
    expect(changes).toContainEqual({ path: 'db/dump.js', kind: 'added' })
  },
)

test('a project says that its folder is gone, and that it is back', async () => {
  const ask = client(await startTestService())
  const folder = join(await temporaryFolder(), 'game')
  await mkdir(folder)
  const { id } = (await ask('POST', '/projects', { workspacePath: folder }))[1] as ProjectRecord
  // Moving the folder away and back, rather than deleting it, shows that availability is worked
  // out anew and that the project keeps its id throughout.
  await rename(folder, `${folder} elsewhere`)
  expect((await ask('GET', `/projects/${id}`))[1]).toMatchObject({ workspaceAvailable: false })
  await rename(`${folder} elsewhere`, folder)
  expect((await ask('GET', `/projects/${id}`))[1]).toMatchObject({ workspaceAvailable: true })
})

test('files are browsed and changed, and git says what is new', async () => {
  const service = await startTestService()
  const ask = client(service)
  // The picture is just the eight bytes of the PNG signature, so there is nothing in it that could
  // be decoded or scaled.
  const folder = await write(await temporaryFolder(), {
    'a.txt': 'a\n',
    'cat.png': Buffer.from('89504e470d0a1a0a', 'hex'),
  })
  execFileSync('git', ['init', '-q', folder])
  const { id } = (
    await ask('POST', '/projects', { workspacePath: folder, type: 'general' })
  )[1] as ProjectRecord
  const files = `/projects/${id}/files`

  expect((await ask('GET', files))[1]).toContainEqual(
    expect.objectContaining({ path: 'cat.png', origin: 'workspace', purpose: 'asset' }),
  )
  expect(await ask('POST', files, { name: 'src', kind: 'folder' })).toEqual([201, { path: 'src' }])
  expect(await ask('POST', files, { parent: 'src', name: 'b.txt', kind: 'file' })).toEqual([
    201,
    { path: 'src/b.txt' },
  ])
  expect(await ask('PATCH', `${files}?path=src/b.txt`, { name: 'c.txt' })).toEqual([
    200,
    { path: 'src/c.txt' },
  ])
  // The folder still holds `c.txt` at this point, so deleting a folder takes its contents along.
  expect(await ask('DELETE', `${files}?path=src`)).toEqual([204, ''])
  // The new name has no extension and the file keeps its own: `cat.png` becomes `hero.png`.
  expect(await ask('PATCH', `/projects/${id}/assets?path=cat.png`, { name: 'hero' })).toEqual([
    200,
    { path: 'hero.png' },
  ])
  expect((await ask('GET', `${files}/content?path=a.txt`))[1]).toMatchObject({ content: 'a\n' })
  // A thumbnail is asked for, but the length of 8 shows that the original bytes are sent when no
  // smaller picture can be made.
  const image = await service.request(`${files}/raw?path=hero.png&thumbnail=tile`)
  expect([image.headers.get('content-type'), image.headers.get('content-length')]).toEqual(['image/png', '8'])
  expect(await ask('GET', `${files}/location?path=.`)).toEqual([200, { path: folder }])
  expect((await ask('GET', `/projects/${id}/git/changes`))[1]).toMatchObject({ available: true })
  // The repository has no commit, so there is no earlier content to show and `before` is null.
  expect((await ask('GET', `/projects/${id}/git/file?path=a.txt`))[1]).toMatchObject({ before: null })

  // The test makes neither `none` nor `dist`, yet the first is not found and the second is refused
  // as excluded, so the exclusion does not depend on the folder being there.
  const refused: [path: string, status: number, error: string][] = [
    [`${files}?directory=none`, 404, 'File not found'],
    [`${files}?directory=dist`, 400, 'Directory is excluded from the file browser'],
    [`${files}/content?path=none`, 400, 'File not found'],
    [`${files}/content`, 400, 'File path is required'],
    [`${files}/raw?path=../x.png`, 400, 'Invalid workspace path'],
    [`${files}/raw?path=a.txt`, 400, 'File is not a supported media asset'],
    [`/projects/${id}/git/file?path=none`, 404, 'Changed file not found'],
  ]
  for (const [path, status, error] of refused)
    expect(await ask('GET', path)).toEqual([status, expect.objectContaining({ error })])

  // This has to come last, because the file and git routes answer 409 once the folder is gone. The
  // project's record remains, which is why the answer is not 404.
  await rm(folder, { recursive: true })
  for (const path of [files, `/projects/${id}/git/changes`]) {
    expect(await ask('GET', path)).toEqual([
      409,
      { error: 'The project folder is not available.', code: 'project_folder_missing' },
    ])
  }
})

test('a project leaves as a file and comes in as one', async () => {
  const service = await startTestService()
  const ask = client(service)
  const project = (await ask('POST', '/projects', { name: 'Möwe' }))[1] as ProjectRecord
  await write(project.workspacePath, { 'index.html': '<h1>' })
  const archive = await service.request(`/projects/${project.id}/export`, { method: 'POST' })
  // A header value is limited to plain characters, so the name is percent-encoded as UTF-8, where
  // `ö` becomes `%C3%B6`.
  expect(archive.headers.get('content-disposition')).toBe('attachment; filename="M%C3%B6we.zip"')
  const bytes = Buffer.from(await archive.arrayBuffer())
  const upload = (body: Buffer) =>
    ask('POST', '/projects/import?name=upload', body, { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE })

  // The request says `name=upload`, but the name that counts is the one carried inside the
  // archive.
  const [status, imported] = (await upload(bytes)) as [number, ProjectRecord]
  expect([status, imported.name]).toEqual([201, 'Möwe'])
  expect(await readFile(join(imported.workspacePath, 'index.html'), 'utf8')).toBe('<h1>')
  // The marker begins an entry in the ZIP's central directory, and the four bytes at offset 24
  // hold that entry's uncompressed size, lowest byte first. This changes `bytes` in place, so the
  // good upload has to come before it.
  bytes.writeUInt32LE(1, bytes.indexOf('PK\x01\x02') + 24) // its first file states a wrong size
  expect(await upload(bytes)).toEqual([
    400,
    { error: 'The project archive could not be read.', code: 'archive_unreadable' },
  ])

  await rm(project.workspacePath, { recursive: true })
  expect((await ask('POST', `/projects/${project.id}/export`))[0]).toBe(409)
})

test('settings for all projects are kept and checked', async () => {
  const ask = client(await startTestService())
  const location = await temporaryFolder()
  expect((await ask('PUT', '/settings/project-location', { location }))[1]).toMatchObject({ location })
  // Sending null clears the chosen location. The exact comparison on the next read shows that just
  // `storage` is left, with no `location` field.
  const [, { storage }] = (await ask('PUT', '/settings/project-location', { location: null })) as [
    number,
    { storage: string },
  ]
  expect(await ask('GET', '/settings/project-location')).toEqual([200, { storage }])
  expect(await ask('PUT', '/settings/questions', { delaySeconds: 60 })).toEqual([200, { delaySeconds: 60 }])
  expect((await ask('PUT', '/settings/questions', { delaySeconds: 45 }))[0]).toBe(400)
  expect(await ask('PUT', '/settings/file-history', { autoClearDays: 30 })).toEqual([
    200,
    { autoClearDays: 30 },
  ])
  // Manual mode needs an address, so an empty `proxyUrl` is refused here.
  const network = { mode: 'manual', proxyUrl: '', noProxy: '' }
  expect(await ask('PUT', '/settings/network', network)).toEqual([
    400,
    { error: 'Enter a proxy URL for Manual proxy' },
  ])
  // Spaces around the text are trimmed before it is kept. The built-in instructions must cover
  // exactly these four project types, in this order.
  expect((await ask('PUT', '/settings/agent-instructions', { custom: ' Be brief ' }))[1]).toMatchObject({
    custom: 'Be brief',
    builtIn: ['web-game', 'general', 'asset-canvas', 'plugin'].map((type) => ({ type })),
  })
  const long = { custom: 'x'.repeat(9000) }
  expect(await ask('PUT', '/settings/agent-instructions', long)).toEqual([
    400,
    { error: 'Instructions can be at most 8000 characters.' },
  ])
  expect((await ask('GET', '/composer/capabilities'))[1]).toMatchObject({ plugins: [] })
  // The title follows the `locale` in the query, while the id stays the same in every language.
  expect(await ask('GET', '/project-types?locale=zh-CN')).toEqual([
    200,
    [{ id: 'general', title: '通用', creates: 'template' }],
  ])
})

test('every example that comes with the application can be seen, played and made one’s own', async () => {
  const ask = client(await startTestService())
  const examples = (await ask('GET', '/examples'))[1] as { id: string; name: string }[]
  // With an empty list the loop below would check nothing and the test would still pass.
  expect(examples).not.toHaveLength(0)
  for (const { id, name } of examples) {
    expect((await ask('GET', `/examples/${id}/cover`))[0]).toBe(200)
    const { url } = (await ask('POST', `/examples/${id}/play`))[1] as { url: string }
    // The answer holds a complete address, so it is fetched directly instead of through `ask`. The
    // page's title must equal the name in the list.
    expect(await (await fetch(url)).text()).toContain(`<title>${name}</title>`)
    const [status, project] = await ask('POST', '/projects', { exampleId: id })
    // Only the example's id was sent, so the name comes from the example, and making the project
    // must not start its preview.
    expect([status, project]).toEqual([
      201,
      expect.objectContaining({ name, preview: expect.objectContaining({ status: 'stopped' }) }),
    ])
  }
})
