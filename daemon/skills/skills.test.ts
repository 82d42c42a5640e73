/*
 * Drives the Skill routes over a real library in a temporary folder and checks the replies as well
 * as the files left on disk. `openLibrary` builds a fresh server, library and project for each
 * test, and its `ask` sends requests straight into the server without a network port. GitHub is
 * answered by a local object that packs the `repository` folder with tar, so a test must fill that
 * folder before it installs from an address. The listeners collect into `changes` and `left`,
 * which tests compare in order. Some tests also run bash, tar or python3 from the machine.
 */
import { execFileSync } from 'node:child_process'
import { cp, mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { InstalledSkill, ProjectSkillList, SkillInstallation } from '#shared/skills/api.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { acceptBodyTypes } from '../core/http/body-types.ts'
import { createHttpServer } from '../core/http/http-server.ts'
import { SkillLibrary } from './library/index.ts'
import { SkillMarket } from './market/skill-market.ts'
import { registerSkillRoutes } from './skill-routes.ts'

/**
 * As long as a full SHA-1 commit name. One value serves as the resolved commit, the top folder's
 * suffix in the tar, and the commit expected in a Skill's source.
 */
const COMMIT = 'c'.repeat(40)
/**
 * The body comes last in the file, so a test can tell two versions apart by how the text ends, as
 * with /New$/ and /Old$/.
 */
const skill = (name: string, body = '') => `---\nname: ${name}\ndescription: The ${name}.\n---\n${body}`

/** Writes files into a folder. */
async function write(folder: string, files: Record<string, string | Buffer>) {
  for (const [path, content] of Object.entries(files)) {
    // Parent folders are made on the way, so a test can name nested paths directly. Writing to the
    // same path again replaces its content, which the tests use to make a second version.
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), content)
  }
  return folder
}

/** The routes over a real library, with one project; `refs` are the branches and tags of "acme/kit" on GitHub. */
async function openLibrary(refs: string[] = []) {
  const root = await temporaryFolder()
  const project = join(root, 'project')
  await mkdir(project)
  const repository = join(root, 'repository')
  const gitHub = {
    // Without a ref this resolves "main". An unlisted ref or another repository gives undefined,
    // which the routes turn into a 404. A branch with a slash matches only as a whole: "feature/x"
    // is found, "feature" isn't.
    gitHubCommit: async (name: string, ref = 'main') =>
      name === 'acme/kit' && [...refs, 'main'].includes(ref) ? COMMIT : undefined,
    // The transform turns the leading dot of each path into one top folder, so "./skills/art" is
    // packed as "kit-<commit>/skills/art", the layout of GitHub's own archives. The call is
    // synchronous, so the file is complete once the promise resolves.
    downloadGitHub: async (_: string, commit: string, { file }: { file: string }) =>
      void execFileSync('tar', ['-czf', file, `--transform=s,^\\.,kit-${commit},`, '-C', repository, '.']),
  }
  // Another call gives a second library over the same directory, as after a restart of the
  // service.
  const open = () => new SkillLibrary({ directory: join(root, 'library'), gitHub })
  const library = open()
  // Holds what the library tells its listeners: undefined for a change to the global Skills, or
  // the project's folder for a change there.
  const changes: (string | undefined)[] = []
  library.onChange((folder) => void changes.push(folder))
  const left: string[] = []
  const record = { id: 'p', type: 'general', workspacePath: project } as ProjectRecord
  const server = createHttpServer()
  acceptBodyTypes(server)
  registerSkillRoutes(server, {
    library,
    market: new SkillMarket({ url: '', directory: root, keys: () => ({}), fetch }),
    projects: { get: (id) => (id === 'p' ? record : undefined), list: () => [record] },
    leavingEveryProject: async (name) => void left.push(name),
  })
  // Takes "METHOD /path" in one string, so the path itself can't hold a space. A Buffer goes out
  // as a ZIP and other bodies as JSON; without a body, neither payload nor content type is sent.
  const ask = async (route: string, body?: object | Buffer) => {
    const [method, url] = route.split(' ') as ['GET', string]
    const isZip = Buffer.isBuffer(body)
    const headers = { 'content-type': isZip ? 'application/zip' : 'application/json' }
    const reply = await server.inject({ method, url, ...(body && { payload: body, headers }) })
    // Only JSON replies are parsed. Others, such as an empty 204 or a file's text, stay strings.
    const isJson = String(reply.headers['content-type']).startsWith('application/json')
    return { status: reply.statusCode, body: isJson ? reply.json() : reply.body, headers: reply.headers }
  }
  // The options are spread last, so a test can override the global scope.
  const install = (path: string, options: object = {}) =>
    ask('POST /skills', { source: { type: 'directory', path }, scope: 'global', ...options })
  // Names what a session in the project would get. The name is the folder that holds SKILL.md:
  // ".../skills/art/SKILL.md" gives "art".
  const names = async () =>
    (await library.sessionSkills({ folder: project, includeProject: true })).map(({ path }) =>
      path.split('/').at(-2),
    )
  const sources = join(root, 'library/sources.json')
  return { root, project, repository, library, open, changes, left, ask, install, names, sources }
}

/**
 * Keeps the fields that tell where a Skill came from. `toEqual` treats an undefined field as a
 * missing one, so cases without a collection, ref or path need no special handling.
 */
const brief = ({ installed }: SkillInstallation) =>
  installed.map(({ name, source, collection }) => ({ name, source, collection }))

test.each([
  { url: 'https://github.com/acme/kit', path: undefined, found: ['art', 'sound', 'kit'], collection: 'kit' },
  {
    url: 'github.com/acme/kit.git/tree/feature%2Fx/skills/art?a#b',
    ref: 'feature/x',
    path: 'skills/art',
    found: ['art'],
  },
  {
    url: 'https://www.github.com/acme/kit/blob/main/skills/art/SKILL.md',
    ref: 'main',
    path: 'skills/art',
    found: ['art'],
  },
  {
    url: 'https://github.com/acme/kit/blob/main/SKILL.md',
    ref: 'main',
    found: ['art', 'sound', 'kit'],
    collection: 'kit',
  },
])('installs from $url', async ({ url, ref, path, found, collection }) => {
  // Each case gets the extra branch, though only the second address uses it; the others resolve to
  // main.
  const { repository, ask } = await openLibrary(['feature/x'])
  await write(repository, {
    'SKILL.md': skill('kit'),
    'skills/art/SKILL.md': skill('art'),
    'skills/sound/SKILL.md': skill('sound'),
    '.claude/skills/release/SKILL.md': skill('release'), // what its authors work with
  })
  const { status, body } = await ask('POST /skills', { source: { type: 'github', url }, scope: 'global' })
  const source = { type: 'github', repository: 'acme/kit', commit: COMMIT, ref, path }
  expect(status).toBe(201)
  // Installed Skills come back in name order, while `found` is written in the order of the
  // folders, so it is sorted first.
  expect(brief(body)).toEqual(found.toSorted().map((name) => ({ name, source, collection })))
})

test('a large repository gives its hidden Skills, and names the links that it leaves out', async () => {
  const { root, repository, ask, install } = await openLibrary()
  // Here the only Skills lie in folders that start with a dot. In the test above, such a folder
  // was passed over because visible Skills existed.
  const curated = join(repository, 'skills/.curated')
  await write(repository, { 'AGENTS.md': '', 'docs/1': '' })
  await write(curated, { 'art/SKILL.md': skill('art', '[More](../notes.md)'), 'notes.md': 'Notes' })
  // A second art in another hidden folder. The result below still holds art once.
  await write(join(repository, 'skills/.cursor'), { 'art/SKILL.md': skill('art') })
  // The braces need bash, since a plain sh may take them literally. The folder ends up with 5001
  // files, because "1" already exists and is merely touched.
  execFileSync('bash', ['-c', 'touch {1..5001}'], { cwd: join(repository, 'docs') })
  // One link stays inside the repository and the next leads out of it. Both are left out and named
  // in the notes.
  await symlink('AGENTS.md', join(repository, 'CLAUDE.md'))
  await symlink('/etc/passwd', join(curated, 'art/secret'))

  const source = { type: 'github', url: 'https://github.com/acme/kit' }
  const whole = await ask('POST /skills', { source, scope: 'global' })
  // Art is already installed by the request before, so without `replace` this would answer 409.
  const named = await install(curated, { replace: true })
  // Only the last note is compared. Its paths are relative to the chosen source, so the same link
  // reads "skills/.curated/art/secret" from the repository and "art/secret" from the inner folder.
  const notes = [whole, named].map(({ body }) => [...brief(body).map(({ name }) => name), body.notes.at(-1)])
  expect(notes).toEqual([
    ['art', "Left out, since links aren't followed: CLAUDE.md, skills/.curated/art/secret"],
    ['art', "Left out, since links aren't followed: art/secret"],
  ])
  // SKILL.md links to ../notes.md, outside its own folder, so that file is brought along under
  // _shared. The symbolic link leaves nothing behind.
  const files = await readdir(join(root, 'library/skills/art'), { recursive: true })
  expect(files.toSorted()).toEqual(['SKILL.md', '_shared', '_shared/notes.md'])
})

test('hundreds of Skills are added from a folder or a ZIP, and removed, at once', async () => {
  const { root, ask, install, names, left } = await openLibrary()
  // Sorted as text, so "skill-10" comes before "skill-2". The order matters below, where the
  // removed names are compared one by one.
  const all = Array.from({ length: 1200 }, (_, at) => `skill-${at}`).toSorted()
  await write(join(root, 'kit'), Object.fromEntries(all.map((name) => [`kit/${name}/SKILL.md`, skill(name)])))
  const target = { scope: 'global' as const, names: all }
  expect((await install(join(root, 'kit'), target)).body.installed).toHaveLength(1200)
  // One unknown name refuses the whole request: the 1200 others are still there afterwards.
  expect(await ask('POST /skills/remove', { ...target, names: [...all, 'none'] })).toMatchObject({
    status: 404,
  })
  expect(await names()).toHaveLength(1200)
  expect((await ask('POST /skills/remove', target)).status).toBe(204)
  expect(await names()).toEqual([])
  // Looks at the last 1200 entries only, so names noted earlier wouldn't disturb the comparison.
  expect(left.slice(-all.length)).toEqual(all) // or what came with the application would be back

  execFileSync('python3', ['-m', 'zipfile', '-c', 'kit.zip', 'kit'], { cwd: join(root, 'kit') })
  // Each name is a parameter of its own, which makes a query of about 19,300 characters. The route
  // must read them all, not just the first or last.
  const query = `scope=global${all.map((name) => `&names=${name}`).join('')}`
  const { body } = await ask(`POST /skills/archive?${query}`, await readFile(join(root, 'kit/kit.zip')))
  expect(body.installed).toHaveLength(1200)
})

// The rows with 400 fail on the address alone; those with 404 are readable but name a branch or
// repository that `gitHubCommit` doesn't know. "a%2F..%2Fb" decodes to "a/../b" and "%5C" to a
// backslash, so the path has to be checked after decoding.
test.each([
  ['acme/kit', 400, 'Enter a GitHub address, like https://github.com/publisher/skills, not "acme/kit".'],
  ['https://github.com/acme/kit/tree/a/../b', 400, "This GitHub address isn't readable."],
  ['https://github.com/acme/kit/tree/main/a%2F..%2Fb', 400, "This GitHub address isn't readable."],
  ['https://github.com/acme/kit/tree/a%5Cb', 400, "This GitHub address isn't readable."],
  ['https://github.com/acme/kit/tree/next/art', 404, 'acme/kit has no branch or tag named next.'],
  ['https://github.com/acme/none', 404, 'Could not find acme/none on GitHub.'],
])('refuses %s', async (url, status, error) => {
  const { ask } = await openLibrary()
  const source = { type: 'github', url }
  expect(await ask('POST /skills/inspect', { source, scope: 'global' })).toMatchObject({
    status,
    body: { error },
  })
})

test('a Skill is listed, turned off for a project, moved there, read and removed', async () => {
  const { root, project, ask, install, names, changes, left } = await openLibrary()
  // Art mentions ../sound/SKILL.md, which makes sound a part of its installation. "constructor" is
  // a name that plain JavaScript objects inherit, so a lookup by Skill name must not mistake the
  // inherited member for an entry. Of the README's three pictures, one is on the web and one lies
  // outside the folder; the third, decoded and without its query, becomes the cover.
  await write(join(root, 'kit'), {
    'art/SKILL.md': skill('art', 'See ../sound/SKILL.md'),
    'art/README.md': '![x](https://a.test/x.png) ![y](../y.png) <img alt="" src="./preview/a%20b.png?1">',
    'art/preview/a b.png': 'png',
    'art/scripts/run.py': 'print()',
    'sound/SKILL.md': skill('sound'),
    'constructor/SKILL.md': skill('constructor'),
  })
  const inspected = await ask('POST /skills/inspect', {
    source: { type: 'directory', path: join(root, 'kit') },
    scope: 'project',
    project: 'p',
  })
  expect(inspected.body).toMatchObject({
    taken: [],
    skills: [{ name: 'art' }, { name: 'constructor' }, { name: 'sound' }],
  })

  // Asks for art alone and gets sound too, because art refers to it.
  const { body } = await install(join(root, 'kit'), { names: ['art'] })
  expect(body.installed).toMatchObject([
    {
      name: 'art',
      description: 'The art.',
      collection: 'kit',
      scripts: true,
      readme: true,
      cover: 'preview/a b.png',
    },
    { name: 'sound' },
  ])
  expect(await install(join(root, 'kit'), { names: ['art'] })).toMatchObject({
    status: 409,
    body: { code: 'skill-taken' },
  })
  expect((await install(join(root, 'kit'), { names: ['constructor'] })).status).toBe(201)
  expect(await names()).toEqual(['art', 'constructor', 'sound'])

  // The list is in name order, art, constructor, sound, so the false in the middle belongs to
  // constructor.
  const off = await ask('PUT /projects/p/skills/constructor', { on: false })
  expect((off.body as ProjectSkillList).global.map(({ on }) => on)).toEqual([true, false, true])
  expect(JSON.parse(await readFile(join(project, 'brivalto.json'), 'utf8'))).toMatchObject({
    type: 'general',
    skills: { constructor: false },
  })
  expect(await names()).toEqual(['art', 'sound'])
  await ask('PUT /projects/p/skills/constructor', { on: true })
  // Turning the last Skill on again removes the whole `skills` entry instead of storing true: on
  // is the default.
  expect(JSON.parse(await readFile(join(project, 'brivalto.json'), 'utf8')).skills).toBeUndefined()

  const moved = await ask('POST /skills/global/art/move', { project: 'p' })
  expect(moved.body).toMatchObject({ name: 'art', scope: 'project', collection: 'kit' })
  expect((await ask('GET /skills?projects=all')).body).toMatchObject({
    global: [{ name: 'constructor' }, { name: 'sound' }],
    projects: [{ project: 'p', skills: [{ name: 'art' }] }],
  })
  const files = await ask('GET /skills/project/art/files?project=p')
  // Folders are listed along with files, and case is ignored in the order: "README.md" stands
  // between "preview" and "scripts".
  expect(files.body.entries.map(({ path }: { path: string }) => path)).toEqual([
    'preview',
    'preview/a b.png',
    'README.md',
    'scripts',
    'scripts/run.py',
    'SKILL.md',
  ])
  expect((await ask('DELETE /skills/project/art?project=p')).status).toBe(204)
  expect((await ask('DELETE /skills/global/sound')).status).toBe(204)
  expect(await names()).toEqual(['constructor'])
  // Art is noted once although it was first moved and then removed. Turning constructor off for a
  // project notes nothing.
  expect(left).toEqual(['art', 'sound'])
  expect(await readdir(join(project, '.agents/skills'))).toEqual([])
  // Two installs, off and on, the move, then two removals. The move tells both sides, first
  // undefined for the global Skills and then the project. The inspection and the refused install
  // tell nobody.
  expect(changes).toEqual([undefined, undefined, project, project, undefined, project, project, undefined])
})

test('a project’s own Skill takes the place of one with the same name for every project', async () => {
  const { root, project, library, install } = await openLibrary()
  await write(join(root, 'art'), { 'SKILL.md': skill('art') })
  await install(join(root, 'art'))
  await install(join(root, 'art'), { scope: 'project', project: 'p' })
  // Both copies are installed, yet a session gets a single art, with the path inside the project.
  const used = await library.sessionSkills({ folder: project, includeProject: true })
  expect(used.map(({ path }) => path)).toEqual([join(project, '.agents/skills/art/SKILL.md')])
})

test.each([
  ['GET /skills?project=x', undefined, 404, 'There is no such project.'],
  [
    'POST /skills/inspect',
    { source: { type: 'directory', path: '/a' }, scope: 'project' },
    400,
    'Name the project.',
  ],
  [
    'POST /skills/inspect',
    { source: { type: 'directory', path: 'a' }, scope: 'global' },
    400,
    'Choose a folder by its full path.',
  ],
  [
    'POST /skills/inspect',
    { source: { type: 'directory', path: '/no/a' }, scope: 'global' },
    400,
    'There is no folder at /no/a.',
  ],
  ['POST /skills/archive?scope=global', {}, 415, 'Send the Skills as a ZIP.'],
  [
    'POST /skills/archive?scope=global',
    Buffer.from('x'),
    400,
    "This archive is damaged, or isn't of a supported kind. Download or pack it again.",
  ],
  ['DELETE /skills/global/art', undefined, 404, 'There is no Skill named art here.'],
  ['GET /skills/global/art/file', undefined, 400, 'File path is required'],
  ['POST /skills/market/install', { name: 'art', scope: 'global' }, 409, 'The Skills market is off.'],
  ['GET /skills/market/asset?path=assets/a.png', undefined, 404, 'There is no such picture.'],
])('%s with %j answers %i', async (route, body, status, error) => {
  // Nothing is installed here, so the removal finds no art. Reading a file without a path still
  // answers 400 rather than 404, so the path is checked before the Skill. The `{}` row goes out as
  // JSON and gets 415, while the Buffer counts as a ZIP and fails on its content.
  const { ask } = await openLibrary()
  expect(await ask(route, body)).toMatchObject({ status, body: { error } })
})

test('a ZIP is installed from inside its top folder, and replaces only when asked', async () => {
  const { root, ask } = await openLibrary()
  const zip = async (text: string) => {
    // The __MACOSX folder is what macOS adds to its archives. It must not count as a second top
    // folder, or Kit would no longer be the only one to step into.
    await write(join(root, 'zip'), { 'Kit/art/SKILL.md': text, '__MACOSX/Kit/._art': 'x' })
    execFileSync('python3', ['-m', 'zipfile', '-c', join(root, 'kit.zip'), 'Kit', '__MACOSX'], {
      cwd: join(root, 'zip'),
    })
    return readFile(join(root, 'kit.zip'))
  }
  const address = 'POST /skills/archive?scope=global&name=Kit.ZIP&names=art'
  const first = await ask(address, await zip(skill('art')))
  expect(brief(first.body)).toEqual([{ name: 'art', source: { type: 'archive', name: 'Kit' } }])
  const second = await zip(skill('art', 'New'))
  // "false" arrives as text, and a non-empty string is truthy in JavaScript, so the query has to
  // be parsed for this to answer 409.
  expect((await ask(`${address}&replace=false`, second)).status).toBe(409)
  expect((await ask(`${address}&replace=true`, second)).status).toBe(201)
  const file = await ask('GET /skills/global/art/files')
  expect(file.body.truncated).toBe(false)
  expect(await readFile(join(root, 'library/skills/art/SKILL.md'), 'utf8')).toMatch(/New$/)
})

test('what a Skill holds never runs as a page', async () => {
  const { root, ask, install } = await openLibrary()
  await write(join(root, 'art'), {
    'SKILL.md': skill('art'),
    'a.html': '<script>',
    'b.svg': '<svg/>',
    'c.exe': 'x',
  })
  await install(join(root, 'art'))
  // HTML is sent as plain text and an unknown kind as bytes. SVG keeps its type so that it can be
  // shown as a picture; the sandbox policy stops its scripts when it is opened by itself.
  for (const [path, type] of [
    ['a.html', 'text/plain; charset=utf-8'],
    ['b.svg', 'image/svg+xml'],
    ['c.exe', 'application/octet-stream'],
  ]) {
    const { headers } = await ask(`GET /skills/global/art/file?path=${path}`)
    expect(headers).toMatchObject({
      'content-type': type,
      'x-content-type-options': 'nosniff',
      'content-security-policy': "default-src 'none'; sandbox",
    })
  }
})

test("a newer version's sources file is never written over, and doesn't hide the Skills", async () => {
  const { root, ask, install, sources } = await openLibrary()
  await write(join(root, 'art'), { 'SKILL.md': skill('art') })
  await install(join(root, 'art'))
  await writeFile(sources, '{"version":2}')
  // The Skill's folder is enough to list it; only its source is unknown. The matcher accepts an
  // entry whose source is missing or undefined.
  expect((await ask('GET /skills')).body.global).toEqual([
    expect.not.objectContaining({ source: expect.anything() }),
  ])
  // A removal would have to update the sources, so it is refused before that file is touched.
  expect(await ask('DELETE /skills/global/art')).toMatchObject({
    status: 409,
    body: { error: "The Skills' sources were written by a newer Brivalto." },
  })
  expect(await readFile(sources, 'utf8')).toBe('{"version":2}')
})

test('a failed change is undone', async () => {
  const { root, project, install } = await openLibrary()
  const options = { scope: 'project', project: 'p', replace: true }
  await write(join(root, 'art'), { 'SKILL.md': skill('art', 'Old') })
  await install(join(root, 'art'), options)
  await write(join(root, 'art'), { 'SKILL.md': skill('art', 'New') })
  // A plain file where the library folder belongs makes writing the sources fail. The Skill itself
  // lives in the project, so its own folder can still be replaced, and the failure comes midway.
  await rm(join(root, 'library'), { recursive: true })
  await writeFile(join(root, 'library'), "The sources can't be written here.")
  expect((await install(join(root, 'art'), options)).status).toBe(500)
  const skills = join(project, '.agents/skills')
  // Only art may remain: neither the new text nor a temporary folder stays behind.
  expect(await readdir(skills)).toEqual(['art'])
  expect(await readFile(join(skills, 'art/SKILL.md'), 'utf8')).toMatch(/Old$/)
})

test('a Skill that a killed service had put aside comes back', async () => {
  const { root, install, open, library } = await openLibrary()
  const skills = join(root, 'library/skills')
  await write(join(root, 'art'), { 'SKILL.md': skill('art') })
  await install(join(root, 'art'))
  await mkdir(join(skills, '.skill-staging-a/old'), { recursive: true })
  // The copy still says "name: art" inside, yet it returns as sound: the folder's name decides.
  // Art is put aside as well while it also exists in its place, and must appear just once.
  await cp(join(skills, 'art'), join(skills, '.skill-staging-a/old/sound'), { recursive: true })
  await cp(join(skills, 'art'), join(skills, '.skill-staging-a/old/art'), { recursive: true })
  await mkdir(join(skills, '.skill-staging-b'))
  await write(join(root, 'private'), { 'mine/SKILL.md': 'x' })
  // This "old" is a link to a folder outside the library. Clearing up may remove the link, but
  // must not move or delete what it points to.
  await symlink(join(root, 'private'), join(skills, '.skill-staging-b/old'))
  // The library that is already open leaves the staging folders alone. A newly opened one brings
  // back sound and clears them.
  expect(await library.names({ scope: 'global' })).toEqual(['art'])
  expect(await open().names({ scope: 'global' })).toEqual(['art', 'sound'])
  expect(await readdir(skills)).toEqual(['art', 'sound'])
  expect(await readdir(join(root, 'private'))).toEqual(['mine'])
})

test('a project from elsewhere can hold anything', async () => {
  const { root, project, ask } = await openLibrary()
  const skills = join(project, '.agents/skills')
  // Huge has 16 MiB of text after its header and a README of 32,768 unclosed picture openings of
  // each kind, which a pattern that backtracks would take very long to search. Broken has a header
  // that isn't valid YAML and a picture name longer than the 255 bytes common file systems allow.
  // Capital's folder differs in case from its name, and empty has no SKILL.md.
  await write(skills, {
    'huge/SKILL.md': `${skill('huge')}${'x'.repeat(2 ** 24)}`,
    'huge/README.md': `${'![](a '.repeat(2 ** 15)}${'<img '.repeat(2 ** 15)}`,
    'broken/SKILL.md': '---\nname: [\n---\n',
    'broken/README.md': `![](${'n'.repeat(300)}.png)`,
    'Capital/SKILL.md': skill('capital'),
    'empty/README.md': '',
  })
  await mkdir(join(skills, 'linked'))
  await symlink(join(skills, 'huge/SKILL.md'), join(skills, 'linked/SKILL.md'))
  await symlink(join(skills, 'huge'), join(skills, 'alias'))
  const { body } = await ask('GET /skills?project=p')
  // A broken header costs only the description. Capital, empty and both links are left out,
  // without failing the list.
  expect(body.project.map(({ name, description }: InstalledSkill) => [name, description])).toEqual([
    ['broken', ''],
    ['huge', 'The huge.'],
  ])

  await rm(skills, { recursive: true })
  // Now the Skills folder itself is a link to the temporary root, where "library" is a real
  // folder. Following the link would delete the global library.
  await symlink(root, skills)
  expect(await ask('DELETE /skills/project/library?project=p')).toMatchObject({
    status: 409,
    body: { error: ".agents/skills in this project isn't a plain folder." },
  })
})
