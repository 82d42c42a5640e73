import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { ExampleStore } from '../examples/index.ts'
import { startProject, suggestedType } from '../requests/new-project.ts'
import { projectGameHooks, projectGameUse } from './game-hooks.ts'
import { availableProjectTypes } from './index.ts'
import { InstalledProjectTypes } from './plugin-types.ts'
import type { TypeContribution, TypePlugin, TypePlugins } from './plugins.ts'
import { buildWebPreview, checkedWebBuild } from './web-build.ts'

/**
 * Never aborted; it just fills the parameter that the calls require.
 */
const { signal } = new AbortController()
let root: string
let plugins: TypePlugin[]
let calls: unknown[]
let services: TypePlugins
let types: InstalledProjectTypes

/**
 * Builds an index entry with one type called "game" unless the given fields override that. Passing
 * undefined leaves the plugin without types. It reads the shared package folder, so that must be
 * written before this is called.
 */
function plugin(id: string, version: string, type: Partial<TypeContribution> | undefined, native?: string) {
  const projectTypes = type && [{ id: 'game', title: '%title%', preview: 'web' as const, ...type }]
  const manifest = { contributes: { projectTypes }, entrypoints: { native } }
  return { id, version, root, digest: `${id}@${version}`, manifest }
}

/**
 * Creates parent folders as needed and returns the folder, so a call can wrap the creation of a
 * temporary folder.
 */
async function write(folder: string, files: Record<string, string>) {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), text)
  }
  return folder
}

beforeEach(async () => {
  // One template serves the tests. Its nested project file and its "gitignore" are there to show
  // what copying skips and renames.
  root = await write(await temporaryFolder(), {
    'template/src/main.js': '1',
    'template/src/brivalto.json': '{}',
    'template/src/gitignore': 'dist/',
  })
  // The newest version of an id must come first, since the lookup below returns the first match.
  // Tests reach entries by position: 0 is the hooked plugin, 2 the newer tiles and 4 the godot
  // one.
  plugins = [
    plugin('acme/hooked', '1.0.0', { preview: 'native', gameUse: { operations: ['inspect'] } }, 'main.js'),
    plugin('acme/off', '1.0.0', {}),
    plugin('acme/tiles', '2.0.0', { template: 'template', recognize: { files: ['tiles.json', 'maps/a'] } }),
    plugin('acme/tiles', '1.0.0', { title: 'Old' }),
    plugin('brivalto/godot', '1.0.0', {
      id: 'godot-game',
      preview: 'web-build',
      recognize: { files: ['project.godot'] },
    }),
  ]
  calls = []
  services = {
    ready: Promise.resolve(),
    index: {
      entries: () => plugins,
      get: (id, version) =>
        plugins.find((entry) => entry.id === id && (!version || entry.version === version)),
    },
    isEnabled: (id) => id !== 'acme/off',
    missingGrants: ({ id }) => (id === 'acme/hooked' ? ['network'] : []),
    localize: ({ id }, text, locale) => text.replace('%title%', `${id} ${locale}`),
    // Writes a real file, because resolve below reads the type back from disk.
    createProjectPlugins: ({ folder, type, plugins: versions }) =>
      writeFile(join(folder, 'brivalto.json'), JSON.stringify({ type, plugins: versions })),
    carried: async () => undefined,
    // Version 0.0.0 is the signal for a type that isn't ready; the web build test sets it to
    // provoke the refusal.
    async resolve(folder) {
      const { type } = JSON.parse(await readFile(join(folder, 'brivalto.json'), 'utf8')) as { type: string }
      const entry = plugins.find(({ id }) => type.startsWith(`${id}:`))!
      return {
        ok: true,
        file: { type },
        typeReady: entry.version !== '0.0.0',
        plugins: [{ id: entry.id, providesType: true, status: 'needs-consent', entry }],
      }
    },
    changed: (folder) => calls.push(['changed', folder]),
    native: {
      // Logs the timeout as the fourth element, which later expectations pick out with index 3.
      // The returned folder doubles as the result of a web build.
      async projectTypeHook(type, hook, { input, timeoutMs }) {
        calls.push([type, hook, input, timeoutMs])
        return { directory: 'web' }
      },
      hostGeneration: async () => 1,
      holdHost: async () => undefined,
    },
  }
  types = new InstalledProjectTypes(services)
})

// The disabled plugin and the older tiles version with the title "Old" must both be absent, while
// the application's own general type comes first.
test('every plugin that is on adds the types of its newest version', async () => {
  expect(
    (await availableProjectTypes(types, 'zh-CN')).map(({ id, title, creates }) => [id, title, creates]),
  ).toEqual([
    ['general', '通用', 'template'],
    ['acme/hooked:game', 'acme/hooked zh-CN', 'hook'],
    ['acme/tiles:game', 'acme/tiles zh-CN', 'template'],
    ['brivalto/godot:godot-game', 'brivalto/godot zh-CN', 'template'],
  ])
  expect((await types.available('en'))[0]).toEqual({
    id: 'acme/hooked:game',
    title: 'acme/hooked en',
    preview: 'native',
    plugin: { id: 'acme/hooked', version: '1.0.0', revision: 'acme/hooked@1.0.0' },
    creates: 'hook',
    asks: ['network'],
  })
})

test('a folder is recognised by its files, and taken on with a project file of its own', async () => {
  const folder = await write(await temporaryFolder(), { 'tiles.json': '{}' })
  await mkdir(join(folder, 'maps'))
  // The link leads to a regular file, yet the type isn't recognized: a listed name has to be a
  // file itself, not a link to one.
  await symlink('../tiles.json', join(folder, 'maps/a'))
  const type = 'acme/tiles:game'
  await expect(types.adopt({ folder, type })).rejects.toThrow(
    "The folder doesn't look like a acme/tiles:game project",
  )
  await write(folder, { 'maps/b': '' })
  // Replaces the linked name with the plain file written above, so both names now match and
  // adoption can succeed.
  plugins[2]!.manifest.contributes!.projectTypes![0]!.recognize!.files = ['tiles.json', 'maps/b']
  expect(await suggestedType(folder, types)).toBe(type)

  await types.adopt({ folder, type })
  const text = await readFile(join(folder, 'brivalto.json'), 'utf8')
  expect(JSON.parse(text)).toMatchObject({ type, plugins: { 'acme/tiles': '2.0.0' } })
  // Adopting a second time takes the branch for an existing file, which must leave its text
  // unchanged.
  await types.adopt({ folder, type })
  expect(await readFile(join(folder, 'brivalto.json'), 'utf8')).toBe(text)
  await expect(types.adopt({ folder, type: 'acme/hooked:game' })).rejects.toThrow(
    'says it is acme/tiles:game',
  )

  // The folder now holds the files of two types. The project file naming one of them doesn't
  // narrow the recognition.
  await write(folder, { 'project.godot': '' })
  expect(await types.recognize(folder)).toHaveLength(2)
})

test('a new project begins with its type’s template, or with what its plugin makes', async () => {
  const projects = projectManager(await temporaryFolder())
  const start = async (projectType: string) => {
    const request = { projectType, name: 'Mine' }
    return (
      await startProject({ projects, examples: {} as ExampleStore, pluginTypes: types }, request, signal)
    ).project
  }
  const tiles = await start('acme/tiles:game')
  expect(tiles).toMatchObject({
    type: 'general',
    pluginType: { id: 'acme/tiles:game', plugin: 'acme/tiles', preview: 'web' },
  })
  // "gitignore" got its dot, and the project file nested in the template's src folder was left
  // out, so skipping applies at every depth.
  expect(await readdir(join(tiles.workspacePath, 'src'))).toEqual(['.gitignore', 'main.js'])
  await start('acme/hooked:game')
  // The limit is 10 * 60_000 milliseconds, and the project's name reaches the hook as its input.
  expect(calls).toContainEqual(['acme/hooked:game', 'createProject', { name: 'Mine' }, 600_000])

  // A link in the template stops the copy with an error instead of being followed or dropped.
  await symlink('src', join(root, 'template/link'))
  await expect(start('acme/tiles:game')).rejects.toThrow('template/link is not a file or folder')
  await expect(start('general')).rejects.toThrow('general is not an available plugin project type')
  // Two starts succeeded and two failed, so a failed start must leave no project behind.
  expect(projects.list()).toHaveLength(2)
})

test('a web build must lie in the project', async () => {
  // Pages exist both in "web" and at the top, since the project folder itself is accepted as a
  // build folder too.
  const folder = await write(await temporaryFolder(), { 'web/index.html': '', 'index.html': '' })
  await write(folder, {
    'brivalto.json': JSON.stringify({
      type: 'brivalto/godot:godot-game',
      plugins: { 'brivalto/godot': true },
    }),
  })
  // Lies in the project by name but leads to the package folder elsewhere, which the "out" case
  // below must refuse.
  await symlink(root, join(folder, 'out'))
  const request = { folder, services, types, signal, onProgress: () => {} }
  expect(await buildWebPreview(request)).toEqual({ directory: join(folder, 'web'), entry: 'index.html' })
  expect(await checkedWebBuild(folder, { directory: '.' })).toEqual({
    directory: folder,
    entry: 'index.html',
  })
  for (const [result, fault] of [
    [undefined, 'did not say where it is'],
    [{ directory: 'web', entry: '../index.html' }, 'named a page outside its folder'],
    [{ directory: 'web', entry: '/index.html' }, 'named a page outside its folder'],
    [{ directory: '..' }, 'is not in the project folder'],
    [{ directory: 'out' }, 'is not in the project folder'],
    [{ directory: 'web', entry: 'game.html' }, 'has no game.html'],
  ] as const)
    await expect(checkedWebBuild(folder, result)).rejects.toThrow(`The web build ${fault}`)

  // Entry 4 is the godot plugin. It has no display name, so the error falls back to the id taken
  // from the type.
  plugins[4]!.version = '0.0.0'
  await expect(buildWebPreview(request)).rejects.toMatchObject({
    code: 'type_plugin_off',
    values: { name: 'brivalto/godot' },
  })
})

test('a game outside the application is played through its plugin while that stays the same', async () => {
  const folder = await write(await temporaryFolder(), { 'brivalto.json': '{"type":"acme/hooked:game"}' })
  const use = (await projectGameUse(folder, services))!
  expect(use).toEqual({ provider: 'acme/hooked:game', version: '1.0.0', spec: { operations: ['inspect'] } })
  const game = projectGameHooks(folder, services, use)
  await game.call({ operation: 'captureFrame' }, signal)
  await game.call({ operation: 'press' }, signal)
  // Capturing a frame gets the ten-minute limit, whereas a press is passed on without one.
  expect(calls.map((call) => (call as unknown[])[3])).toEqual([600_000, undefined])
  expect(await game.current()).toEqual({ operations: ['inspect'] })
  // The host generation stays 1 throughout, so the changed version alone must end the use.
  plugins[0]!.version = '1.1.0'
  expect(await game.current()).toBeUndefined()
})
