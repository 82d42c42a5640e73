import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { lstat, mkdir, readdir, readFile, readlink, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { basename, join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ProjectSettingsUnknownError } from '../errors.ts'
import type { ProjectManager, ProjectManagerOptions } from './index.ts'

async function start(dataDirectory: string, options?: Partial<ProjectManagerOptions>) {
  const projects = projectManager(dataDirectory, options)
  const problems: { path: string; message: string }[] = []
  await projects.load((path, _, message) => problems.push({ path, message }))
  return { projects, problems }
}

async function folderWith(files: Record<string, string>) {
  const folder = await temporaryFolder()
  for (const [path, text] of Object.entries(files)) {
    await mkdir(join(folder, path, '..'), { recursive: true })
    await writeFile(join(folder, path), text)
  }
  return folder
}

async function readJson(...path: string[]) {
  return JSON.parse(await readFile(join(...path), 'utf8'))
}

function projectFile(type: string) {
  return JSON.stringify({ type })
}

const engineFile = JSON.stringify({ type: 'acme/engine:game', plugins: { 'acme/engine': true } })

describe('creating', () => {
  test('a project without a folder is kept in the data directory and survives a restart', async () => {
    const data = await temporaryFolder()
    const onListChange = vi.fn()
    const { projects } = await start(data, { onListChange })
    const project = await projects.create('  Space run ')

    expect(project).toMatchObject({
      name: 'Space run',
      nameSource: 'manual',
      type: 'web-game',
      workspaceLocation: 'managed',
      workspacePath: join(data, 'projects', project.id, 'workspace'),
      preview: { status: 'waiting' },
    })
    expect(onListChange).toHaveBeenCalledOnce()
    expect(await readdir(project.workspacePath)).toEqual(['brivalto.json'])

    await projects.storeSettings(project.id)
    expect(await readJson(project.workspacePath, '.brivalto/settings.json')).toEqual({
      version: 1,
      name: 'Space run',
      kind: 'web-game',
    })
    const { projects: again } = await start(data)
    expect(again.get(project.id)).toEqual(project)
  })

  test('a folder with files keeps its saved name and counts as opened from elsewhere', async () => {
    const folder = await folderWith({
      'index.html': '<p>',
      '.brivalto/settings.json': JSON.stringify({
        version: 1,
        later: 5,
        name: 'Old game',
        previewPath: 'play',
      }),
    })
    const { projects } = await start(await temporaryFolder())
    const project = await projects.create(undefined, 'general', folder)
    expect(project).toMatchObject({
      name: 'Old game',
      nameSource: 'manual',
      origin: 'opened',
      previewPath: '/play',
      workspacePath: folder,
      webPreviewEnabled: true,
      preview: { status: 'stopped' },
    })
    expect(Object.keys(await readJson(folder, '.brivalto/settings.json'))).toEqual([
      'version',
      'later',
      'name',
      'webPreviewEnabled',
      'previewPath',
    ])
    await expect(projects.create('Twice', 'general', folder)).rejects.toThrow(
      'This folder is already the workspace of “Old game”',
    )
    expect(await projects.findByWorkspace(folder)).toBe(project)
  })

  test('a folder without a saved name gives the project its own, for good', async () => {
    const folder = await temporaryFolder()
    const { projects } = await start(await temporaryFolder())
    const project = await projects.create(undefined, 'web-game', folder)
    expect(project.name).toBe(basename(folder))
    expect(await projects.nameAutomatically(project.id, 'Star Miner')).toBeUndefined()
  })

  test('a folder opened twice at once becomes one project', async () => {
    const folder = await temporaryFolder()
    const { projects } = await start(await temporaryFolder())
    const results = await Promise.allSettled([1, 2].map(() => projects.create('Game', 'web-game', folder)))
    expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
    expect(await readdir(folder)).toEqual(['brivalto.json'])
  })

  test('an engine project opened as a general game has no web preview', async () => {
    const { projects } = await start(await temporaryFolder(), { recognizesEngine: async () => true })
    const engine = await projects.create('A', 'general', await folderWith({ 'project.godot': '' }))
    const page = await projects.create('B', 'general', await folderWith({ 'index.html': '' }))
    expect([engine.webPreviewEnabled, page.webPreviewEnabled]).toEqual([false, true])
  })

  test('folders that can not be a workspace are refused and leave nothing behind', async () => {
    const data = await temporaryFolder()
    const { projects } = await start(data)
    const folder = await folderWith({ 'brivalto.json': engineFile })
    await symlink(folder, join(data, 'link'))
    const refusals = [
      ['relative', 'Workspace path must be absolute'],
      [join(data, 'missing'), 'Selected workspace folder is not available'],
      [join(data, 'link'), 'Selected workspace must be a directory, not a symbolic link'],
      ['/', 'The filesystem root cannot be used as a workspace'],
      [data, "Brivalto's project storage cannot be used as a workspace"],
      [projects.storage, "Brivalto's project storage cannot be used as a workspace"],
      [folder, "The folder's brivalto.json says it is acme/engine:game"],
    ] as const
    for (const [path, message] of refusals)
      await expect(projects.create('X', 'web-game', path)).rejects.toThrow(message)
    expect(await readdir(projects.storage)).toEqual([])
    expect(await readdir(folder)).toEqual(['brivalto.json'])
  })
})

describe('the project location', () => {
  test('receives each new project in a folder of its own', async () => {
    const [data, location] = await Promise.all([temporaryFolder(), temporaryFolder()])
    const { projects } = await start(data)
    await projects.setLocation(location)
    const made = [
      await projects.create('Hero: 2'),
      await projects.create('Hero: 2'),
      await projects.create(' .. '),
    ]
    expect(made.map(({ workspacePath }) => basename(workspacePath))).toEqual([
      'Hero- 2',
      'Hero- 2 2',
      'Untitled',
    ])
    expect((await start(data)).projects.location).toBe(location)

    await rm(location, { recursive: true })
    await expect(projects.create('More')).rejects.toThrow(
      'is not available; choose another in Settings → General',
    )
  })

  test('refuses places that can not hold projects', async () => {
    const { projects } = await start(await temporaryFolder())
    await expect(projects.setLocation('games')).rejects.toThrow('must be an absolute path')
    await expect(projects.setLocation('/')).rejects.toThrow('filesystem root')
    await expect(projects.setLocation(projects.storage)).rejects.toThrow('project storage')
    await expect(projects.setLocation(join(projects.storage, 'x'))).rejects.toThrow('not an available folder')
  })

  test('a damaged file costs the setting, not the start', async () => {
    const data = await folderWith({ 'project-location.json': '{"version":1,"loc' })
    const { projects, problems } = await start(data)
    expect(problems).toEqual([
      {
        path: join(data, 'project-location.json'),
        message: 'Could not read the project location; new projects go to the data folder',
      },
    ])
    expect(projects.location).toBeUndefined()
  })
})

describe('loading', () => {
  const id = '3f2b1c58-6a44-4c7e-9d0e-8b7a6c5d4e3f'

  test('reads only projects, and removes what an interrupted import left', async () => {
    const data = await folderWith({
      'projects/.import-abc/x': '',
      'projects/file': '',
      'projects/notes/x': '',
    })
    const { projects, problems } = await start(data)
    expect([projects.list(), problems]).toEqual([[], []])
    await expect.poll(() => existsSync(join(data, 'projects/.import-abc'))).toBe(false)
  })

  test.each([
    {
      name: 'a first-version record',
      stored: {
        version: 1,
        id,
        name: 'Old',
        previewPath: 'a',
        later: 1,
        updatedAt: '2025-01-01T00:00:00.000Z',
      },
      project: { name: 'Old', previewPath: '/a', type: 'web-game' },
      named: 'Old',
      rewritten: { later: 1, version: 2, id, updatedAt: '2025-01-01T00:00:00.000Z', type: 'web-game' },
    },
    {
      name: 'a former interactive story',
      stored: { version: 2, id, type: 'interactive-story', updatedAt: '2025-01-01T00:00:00.000Z' },
      project: { name: 'Untitled project', type: 'web-game' },
      named: 'Untitled project',
      rewritten: { version: 2, id, updatedAt: '2025-01-01T00:00:00.000Z', type: 'web-game' },
    },
    {
      name: 'values of a later version',
      stored: {
        version: 2,
        id,
        type: 'general',
        updatedAt: '2025-01-01T00:00:00.000Z',
        origin: 'cloud',
        engagedAt: 'soon',
      },
      project: { type: 'general', origin: 'opened', webPreviewEnabled: false },
      named: undefined, // a folder without settings gets them with the first change
      rewritten: {
        version: 2,
        id,
        updatedAt: '2025-01-01T00:00:00.000Z',
        type: 'general',
        origin: 'cloud',
        engagedAt: 'soon',
      },
    },
  ])('brings $name forward', async ({ stored, project, named, rewritten }) => {
    const data = await folderWith({
      [`projects/${id}/project.json`]: JSON.stringify(stored),
      [`projects/${id}/workspace/index.html`]: '',
    })
    const { projects } = await start(data)
    expect(projects.get(id)).toMatchObject(project)
    expect(projects.get(id)?.engagedAt).toBeUndefined()
    expect(await readJson(data, 'projects', id, 'project.json')).toEqual(rewritten)
    const settings = await readJson(data, 'projects', id, 'workspace/.brivalto/settings.json').catch(() => {})
    expect(settings?.name).toBe(named)
  })

  test.each([
    ['text that is no JSON', '{'],
    ['a later version', JSON.stringify({ version: 3, id })],
    ['another id', JSON.stringify({ version: 2, id: 'x' })],
  ])('skips and reports %s, and leaves it as it is', async (_, text) => {
    const data = await folderWith({ [`projects/${id}/project.json`]: text })
    const { projects, problems } = await start(data)
    expect(projects.list()).toEqual([])
    expect(problems).toEqual([
      { path: join(data, 'projects', id), message: 'Could not load project; skipped during startup' },
    ])
    expect(await readFile(join(data, 'projects', id, 'project.json'), 'utf8')).toBe(text)
  })

  test.each([
    {
      name: 'a story whose graph has a stray comma',
      files: {
        'project.json': JSON.stringify({ version: 2, id, type: 'interactive-story' }),
        'workspace/brivalto.json': projectFile('interactive-story'),
        'workspace/graph.json': '{"assets":{},}',
      },
      preview: { status: 'error', error: expect.stringContaining('graph.json is not valid JSON') },
    },
    { name: 'an empty record', files: { 'project.json': '' }, preview: { status: 'stopped' } },
  ])('keeps $name in the list', async ({ files, preview }) => {
    const data = await folderWith({
      [`projects/${id}/workspace/index.html`]: '',
      ...Object.fromEntries(Object.entries(files).map(([path, text]) => [`projects/${id}/${path}`, text])),
    })
    const { projects } = await start(data)
    expect(projects.get(id)).toMatchObject({ type: 'web-game', preview })
    await projects.rename(id, 'Mine')
    const { projects: again } = await start(data)
    expect(again.get(id)).toMatchObject({ name: 'Mine', preview })
  })

  test('the folder tells the type', async () => {
    const { projects } = await start(await temporaryFolder())
    const canvas = await folderWith({
      'brivalto.json': projectFile('general'),
      '.brivalto/settings.json': JSON.stringify({ version: 1, name: 'Art', kind: 'asset-canvas' }),
    })
    const { id: canvasId } = await projects.create(undefined, 'asset-canvas', canvas)
    await writeFile(join(canvas, 'brivalto.json'), engineFile)
    const { projects: again } = await start(join(projects.storage, '..'))
    expect(again.get(canvasId)).toMatchObject({
      type: 'general',
      pluginType: { id: 'acme/engine:game', plugin: 'acme/engine', preview: 'native' },
    })
    await writeFile(join(canvas, 'brivalto.json'), projectFile('general'))
    const { projects: last } = await start(join(projects.storage, '..'))
    expect(last.get(canvasId)?.pluginType).toBeUndefined()
  })

  test('an old story becomes a web game with its Library files in the project', async () => {
    const graph = {
      assets: {
        a: { source: { kind: 'library', assetId: 'hero' } },
        b: { source: { kind: 'library', assetId: 'hero' } },
        gone: { source: { kind: 'library', assetId: 'villain' } },
      },
    }
    const data = await folderWith({
      'library/assets.json': JSON.stringify({ assets: [{ id: 'hero', name: 'Hero.PNG' }] }),
      'library/files/hero.png': 'pixels',
    })
    const story = await folderWith({
      'brivalto.json': projectFile('interactive-story'),
      'graph.json': JSON.stringify(graph),
    })
    const { projects } = await start(data)
    const project = await projects.create(undefined, 'web-game', story)
    expect(project).toMatchObject({ type: 'web-game', name: basename(story) })
    expect(await readJson(story, 'brivalto.json')).toEqual({ type: 'general' })

    const { assets } = await readJson(story, 'graph.json')
    expect(assets.a.source).toEqual({
      kind: 'workspace',
      path: expect.stringMatching(/^assets\/library\/[0-9a-f]{64}\.png$/),
    })
    expect(assets.b).toEqual(assets.a)
    expect(assets.gone).toEqual(graph.assets.gone)
    expect(await readFile(join(story, assets.a.source.path), 'utf8')).toBe('pixels')
  })
})

describe('settings in the folder', () => {
  async function opened() {
    const folder = await folderWith({ 'index.html': '' })
    const data = await temporaryFolder()
    const { projects } = await start(data)
    const project = await projects.create('Game', 'web-game', folder)
    return { data, folder, projects, project, settings: join(folder, '.brivalto/settings.json') }
  }

  test("come with the rule that keeps this computer's files out of the repository", async () => {
    const { folder } = await opened()
    expect(await readFile(join(folder, '.brivalto/.gitignore'), 'utf8')).toBe('local/\nbuild/\n')
  })

  test('are not written on a git branch that has none, where local files stay hidden', async () => {
    const { data, folder } = await opened()
    const git = (...words: string[]) => execFileSync('git', words, { cwd: folder, encoding: 'utf8' })
    git('init', '-q')
    git('add', 'index.html')
    await rm(join(folder, 'brivalto.json'))
    await rm(join(folder, '.brivalto'), { recursive: true })
    await mkdir(join(folder, '.brivalto/local'), { recursive: true })
    await writeFile(join(folder, '.brivalto/local/cover-auto.webp'), '')
    await start(data)
    expect(git('status', '--short')).toBe('A  index.html\n')
  })

  test('are the truth: a change made there counts at the next save', async () => {
    const { projects, project, settings } = await opened()
    await writeFile(settings, JSON.stringify({ version: 1, name: 'From git', kind: 'web-game' }))
    await projects.readySettings(project.id)
    expect(project.name).toBe('From git')

    await rm(settings)
    await projects.rename(project.id, 'New')
    expect(await readJson(settings)).toMatchObject({ name: 'New' })
  })

  test('are never overwritten while they can not be read', async () => {
    const { projects, project, settings } = await opened()
    const good = await readFile(settings, 'utf8')
    await writeFile(settings, '{ broken')
    await expect(projects.rename(project.id, 'New')).rejects.toThrow(ProjectSettingsUnknownError)
    await expect(projects.duplicate(project.id)).rejects.toMatchObject({ statusCode: 409 })
    await projects.touch(project.id)
    expect([project.name, await readFile(settings, 'utf8')]).toEqual(['Game', '{ broken'])

    await writeFile(settings, good)
    await projects.rename(project.id, 'New')
    expect(project.name).toBe('New')
  })

  test('wait in the record while the folder is gone', async () => {
    const { data, folder, projects, project } = await opened()
    await rename(folder, `${folder}-away`)
    for (const refused of [projects.rename(project.id, 'New'), projects.duplicate(project.id)])
      await expect(refused).rejects.toThrow(`can't be found at ${folder}`)
    const { projects: again } = await start(data)
    expect(again.get(project.id)).toMatchObject({ workspaceAvailable: false, name: basename(folder) })
    await rename(`${folder}-away`, folder)
    await again.rename(project.id, 'Back')
    expect(again.get(project.id)?.name).toBe('Back')
    await projects.readySettings(project.id)
    expect(project.name).toBe('Back')
  })

  test('are read once the folder is back', async () => {
    const { data, folder, project } = await opened()
    await rename(folder, `${folder}-away`)
    const { projects } = await start(data)
    await rename(`${folder}-away`, folder)
    expect(await projects.refreshAvailability(project.id)).toMatchObject({
      workspaceAvailable: true,
      name: 'Game',
      preview: { status: 'stopped' },
    })
  })

  test('a record that is a link is never written through', async () => {
    const { data, projects, project } = await opened()
    const record = join(project.storagePath, 'project.json')
    await rename(record, join(data, 'elsewhere.json'))
    await symlink(join(data, 'elsewhere.json'), record)
    await expect(projects.touch(project.id)).rejects.toThrow(ProjectSettingsUnknownError)
    expect((await lstat(record)).isSymbolicLink()).toBe(true)
  })
})

describe('changes', () => {
  async function created(...args: Parameters<ProjectManager['create']>) {
    const { projects } = await start(await temporaryFolder())
    return { projects, project: await projects.create(...args) }
  }

  test('an automatic name replaces only a default one and does not move the project', async () => {
    const { projects, project } = await created()
    const { updatedAt } = project
    expect(await projects.nameAutomatically(project.id, 'Star Miner')).toBe(project)
    expect(project).toMatchObject({ name: 'Star Miner', nameSource: 'ai', updatedAt })
    expect(await projects.nameAutomatically(project.id, 'Other')).toBeUndefined()
    await expect(projects.rename(project.id, '  ')).rejects.toThrow('Project name must not be empty')
    await expect(projects.rename('nobody', 'x')).rejects.toThrow('Project not found: nobody')
  })

  test('generation models are set, off or unset for each usage', async () => {
    const { projects, project } = await created()
    const model = { provider: 'acme', id: 'paint' }
    await projects.setMediaModelDefaults(project.id, { image: model }, ['music', 'video'])
    expect(project).toMatchObject({
      mediaModelDefaults: { image: model },
      mediaGenerationOff: ['video', 'music'],
    })
    await expect(projects.setMediaModelDefaults(project.id, { image: model }, ['image'])).rejects.toThrow(
      'Invalid generation model defaults',
    )
    await projects.setMediaModelDefaults(project.id, {})
    expect(project).not.toHaveProperty('mediaModelDefaults')
    expect(project).not.toHaveProperty('mediaGenerationOff')
  })

  test('the first run of a project from elsewhere is recorded once', async () => {
    const { projects, project } = await created('X', 'web-game', await folderWith({ 'a.txt': '' }))
    expect(await Promise.all([projects.engage(project.id), projects.engage(project.id)])).toEqual([
      true,
      false,
    ])
    expect(project.engagedAt).toBeDefined()
    expect(await projects.engage((await projects.create()).id)).toBe(false)
  })

  test('the logo and the look are changed apart', async () => {
    const { projects, project } = await created()
    await Promise.all([
      projects.setLogo(project.id, Buffer.from('logo')),
      projects.setAppearance(project.id, { icon: 'rocket', tone: 2 }),
    ])
    expect(project.appearance).toEqual({ icon: 'rocket', tone: 2, logo: true })
    expect(await projects.logo(project.id)).toEqual(Buffer.from('logo'))
    await projects.setLogo(project.id, undefined)
    await projects.setAppearance(project.id, {})
    expect(project).not.toHaveProperty('appearance')
  })

  test("a page's new name reaches only its own publication", async () => {
    const { projects, project } = await created()
    const publication = { gameId: 'g1', deploymentId: 'd', playUrl: 'https://p', publishedAt: '2026-01-01' }
    await projects.setPublication(project.id, publication)
    await projects.renamePublication(project.id, { gameId: 'g2', name: 'other' })
    expect(project.publication).toEqual(publication)
    const page = { name: 'run', pageUrl: 'https://x/g/run' }
    await projects.fillPublicationPage(project.id, { gameId: 'g1', ...page })
    await projects.fillPublicationPage(project.id, {
      gameId: 'g1',
      name: 'late',
      pageUrl: 'https://x/g/late',
    })
    expect(project.publication).toEqual({ ...publication, ...page })
  })

  test('models of a vendor that became a plugin are replaced on loading', async () => {
    const data = await temporaryFolder()
    const { projects } = await start(data)
    const { id } = await projects.create()
    await projects.setMediaModelDefaults(id, { video: { provider: 'old', id: 'clip' } })
    const migrateMediaModel = (model: { provider: string; id: string }) =>
      model.provider === 'old' ? { ...model, provider: 'plugin:new' } : model
    const { projects: again } = await start(data, { migrateMediaModel })
    const migrated = { video: { provider: 'plugin:new', id: 'clip' } }
    expect(again.get(id)?.mediaModelDefaults).toEqual(migrated)
    expect((await start(data)).projects.get(id)?.mediaModelDefaults).toEqual(migrated)
  })
})

describe('leaving', () => {
  test('a duplicate never commits to the repository of the original', async () => {
    const folder = await folderWith({
      '.git': 'gitdir: /games/fox/.git/worktrees/fox',
      'engine/.git': 'gitdir: ../modules/engine',
      'linked/game.js': '',
      'branches/snow/.git': '',
    })
    await symlink('/games/fox/.git', join(folder, 'linked/.git'))
    await writeFile(join(folder, 'branches/snow/.git'), `gitdir: ${folder}/.git/worktrees/snow`)
    const { projects } = await start(await temporaryFolder())
    const source = await projects.create('Game', 'web-game', folder)
    const { workspacePath } = await projects.duplicate(source.id)
    const files = await readdir(workspacePath, { recursive: true })
    expect(files.filter((file) => basename(file) === '.git')).toEqual(['engine/.git'])
  })

  test('a duplicate has its own files, and no publication', async () => {
    const folder = await folderWith({
      'src/game.js': 'play()',
      'node_modules/x/index.js': '',
      'src/.astro/dev.json': '{}',
      '.expo/settings.json': '{}',
      '.brivalto/local/attachments/note.txt': '',
    })
    await symlink('src/game.js', join(folder, 'link'))
    const socket = createServer().listen(join(folder, 'dev.sock'))
    onTestFinished(() => void socket.close())
    const { projects } = await start(await temporaryFolder())
    const source = await projects.create('Game', 'web-game', folder)
    await projects.setPublication(source.id, {
      gameId: 'g',
      deploymentId: 'd',
      playUrl: 'u',
      publishedAt: 't',
    })
    const copy = await projects.duplicate(source.id)
    expect(copy).toMatchObject({ name: 'Game copy', workspaceLocation: 'managed', origin: 'opened' })
    expect(copy.publication).toBeUndefined()
    const files = await readdir(copy.workspacePath, { recursive: true })
    expect(files.sort()).toEqual([
      '.brivalto',
      '.brivalto/.gitignore',
      '.brivalto/local',
      '.brivalto/settings.json',
      '.expo',
      '.expo/settings.json',
      'brivalto.json',
      'link',
      'src',
      'src/game.js',
    ])
    expect(await readlink(join(copy.workspacePath, 'link'))).toBe('src/game.js')
  })

  test('an import takes the staged folder over, or leaves no project', async () => {
    const data = await temporaryFolder()
    const { projects } = await start(data)
    const staged = join(await projects.createImportStaging(), 'files')
    await mkdir(staged)
    await writeFile(join(staged, 'index.html'), '')
    await expect(projects.import(staged, { kind: 'web-game' })).rejects.toThrow(
      'The project settings are invalid',
    )
    const project = await projects.import(staged, { name: 'Shared', kind: 'web-game' })
    expect(project).toMatchObject({
      name: 'Shared',
      type: 'web-game',
      origin: 'imported',
      preview: { status: 'stopped' },
    })
    expect(projects.list()).toEqual([project])
  })

  test('removing keeps the workspace, also when an earlier try failed half-way', async () => {
    const data = await temporaryFolder()
    const { projects } = await start(data)
    const project = await projects.create('My: game')
    await writeFile(join(project.workspacePath, 'only-copy.txt'), 'work')
    const aside = join(data, 'removed-projects', project.id, 'My- game')
    await mkdir(join(aside, '..'), { recursive: true })
    await rename(project.workspacePath, aside)

    expect(await projects.remove(project.id)).toBe(aside)
    expect(await readFile(join(aside, 'only-copy.txt'), 'utf8')).toBe('work')
    expect(projects.list()).toEqual([])

    const again = await projects.create('Again')
    const folder = join(data, 'removed-projects', again.id)
    await mkdir(join(folder, 'Again'), { recursive: true }) // and then the agent made new files
    expect(await projects.remove(again.id)).toBe(folder)
    expect((await readdir(folder)).sort()).toEqual(['Again', 'Again 2'])

    const lost = await projects.create('Lost')
    await rm(lost.workspacePath, { recursive: true })
    expect(await projects.remove(lost.id)).toBeUndefined()
    expect((await readdir(join(data, 'removed-projects'))).sort()).toEqual([project.id, again.id].sort())
  })

  test.each(['🎮'.repeat(80), '龍'.repeat(200)])('a project named %s can be removed', async (name) => {
    const { projects } = await start(await temporaryFolder())
    const { id } = await projects.create(name)
    expect(await readdir((await projects.remove(id))!)).toEqual(['brivalto.json'])
  })

  test('deleting an opened project leaves the folder but for what belongs to this computer', async () => {
    const folder = await folderWith({ 'game.js': '', '.brivalto/local/references/a.png': '' })
    const { projects } = await start(await temporaryFolder())
    const project = await projects.create('Game', 'web-game', folder)
    const late = projects.rename(project.id, 'Late')
    await projects.delete(project.id)
    await late
    expect(await readdir(folder)).toEqual(['.brivalto', 'brivalto.json', 'game.js'])
    expect(await readdir(join(folder, '.brivalto'))).toEqual(['.gitignore', 'settings.json'])
    expect(await readdir(projects.storage)).toEqual([])
  })
})
