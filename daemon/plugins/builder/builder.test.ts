/*
 * Runs the builder's services against a test plugin runtime, with projects kept in a map and the
 * MCP probe mocked. `builder` wires workspaces, runs and drafts together, and its `begin` writes a
 * draft to disk and prepares it. The tests then change files or stored state behind the services'
 * backs and ask again, so they check what is read from disk as much as what is returned. Records,
 * busy ids and mocks belong to one `builder` call, so tests share none of them.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { skillText, writePlugin, type TestPlugin } from '../../../tests/plugins/plugin-folders.ts'
import { pluginRuntime } from '../../../tests/plugins/plugin-runtime.ts'
import { solidImage } from '../../../tests/support/media/sample-media.ts'
import type { McpProbe } from '../mcp/probes.ts'
import { agentInstaller } from './agent-installs.ts'
import { DraftRuns } from './draft-runs.ts'
import { PluginDrafts } from './plugin-drafts.ts'
import { PluginSetupManager, type BuilderProjects } from './plugin-setup.ts'

const ICON = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"/>'
const PANELS = [{ id: 'main', title: 'Main', area: 'right', entry: './ui/main.html' }]

async function builder() {
  const runtime = await pluginRuntime()
  const { dataDirectory, services: plugins } = runtime
  const records = new Map<string, ProjectRecord>()
  const busy = new Set<string>()
  // Stands in for the real projects. Tests reach into `records` and `busy` directly to see what
  // was created or to make a project look occupied.
  const projects: BuilderProjects = {
    async create(name, workspacePath) {
      const id = randomUUID()
      const storagePath = join(dataDirectory, 'projects', id)
      const record = { id, name, workspacePath, storagePath, updatedAt: new Date(0).toISOString() }
      records.set(id, record as ProjectRecord)
      return record as ProjectRecord
    },
    get: (id) => records.get(id),
    remove: async ({ id }) => records.delete(id),
    busy: (id) => busy.has(id),
    // Runs the operation at once without any lock, so these tests show nothing about two
    // operations excluding each other.
    exclusive: (_id, operation) => operation(),
  }
  const workspaces = new PluginSetupManager({ dataDirectory, plugins, projects })
  const changed = vi.fn<(projectId: string) => void>()
  const runs = new DraftRuns({ plugins, workspaces, changed })
  const probe = vi.fn<(probe: McpProbe) => Promise<PluginMcpTestResult>>()
  const needs = { agentDirectory: '', plugins, projects, workspaces, runs, changed, mcp: { probe } }
  const drafts = new PluginDrafts(needs)

  /** A new workspace with this draft in "kit". */
  async function begin({ manifest, ...plugin }: TestPlugin = {}) {
    const { id, projectId } = await workspaces.create()
    // The manifest's own `id` comes last and wins, so a test can rename the plugin while the
    // folder stays `kit`.
    const write = (next: TestPlugin) =>
      writePlugin(join(workspaces.workspace(id), 'kit'), {
        ...next,
        manifest: { id: 'personal/kit', ...next.manifest },
      })
    // The files must be there before `prepare`, which reads them for the view.
    await write({ manifest, ...plugin })
    return { id, projectId, write, view: await drafts.prepare(id, 'kit') }
  }
  // Reads the revision just before installing, so a test that rewrote the draft installs what is
  // on disk now and isn't turned away for an old revision.
  const install = async (id: string) => drafts.installDraft(id, (await drafts.draft(id)).revision!)
  return { ...runtime, plugins, records, busy, workspaces, runs, drafts, probe, begin, install }
}

test('a draft has no runtime where it could change its own files or get at others', async () => {
  const { workspaces, runs, drafts, begin } = await builder()
  const panel = { manifest: { icon: './icon.svg', contributes: { panels: PANELS } } }
  const files = { 'icon.svg': ICON, 'ui/main.html': '' }
  const { id, write } = await begin({ ...panel, files })
  const workspace = workspaces.workspace(id)
  expect(await runs.draftRuntimeOf(id)).toMatchObject({ playground: join(workspace, 'playground') })

  await rm(join(workspace, 'playground'), { recursive: true })
  // A playground that links to the root of the disk would hand the draft every folder. The runtime
  // found above may be reused for a second, so the draft is prepared again before the next check.
  await symlink('/', join(workspace, 'playground'))
  await drafts.prepare(id, 'kit')
  expect(await runs.draftRuntimeOf(id)).toBeUndefined()
  await rm(join(workspace, 'playground'))
  // With the link gone, the extra `colour` field is what has to fail the draft. An undefined
  // runtime isn't kept for reuse, so the next call reads the disk again without another `prepare`.
  await write({ manifest: { ...panel.manifest, colour: 'red' } })
  expect(await runs.draftRuntimeOf(id)).toBeUndefined()

  // Puts the plugin at the top of the workspace, where the playground would lie inside the
  // plugin's own files and its code could change them.
  await writePlugin(workspace, { ...panel, manifest: { ...panel.manifest, id: 'personal/kit' }, files })
  expect(await drafts.prepare(id, '.')).toMatchObject({
    path: '.',
    errors: [expect.stringContaining('a folder of its own, beside playground/')],
  })
  expect(await runs.draftRuntimeOf(id)).toBeUndefined()
  await drafts.prepare(id, 'kit')
  await rm(join(workspace, 'kit'), { recursive: true }) // as an undo does
  // A draft whose folder has vanished gives an empty view and doesn't throw, so the workspace can
  // still be opened.
  expect(await drafts.draft(id)).toEqual({ files: [], errors: [] })
  await expect(drafts.prepare(id, '../..')).rejects.toThrow(
    "Plugin draft must be inside this builder's workspace",
  )
})

test('code that hangs, kills its host or logs too much costs only its own run', async () => {
  const { runs, begin } = await builder()
  const tool = (name: string) => ({ name, description: 'x', input: './input.json', timeoutSeconds: 1 })
  const contributes = { tools: ['hang', 'die', 'chatter', 'count'].map(tool) }
  // `count` makes two versions of the code that differ in one returned number, while the manifest
  // stays the same.
  const native = (count: number) => `export function activate({ registerTool }) {
    registerTool('hang', () => new Promise(() => {}))
    registerTool('die', () => process.exit(3))
    registerTool('chatter', () => { for (let n = 0; n < 80; n++) console.log('line ' + n) })
    registerTool('count', () => ${count})
  }`
  const files = { 'input.json': { type: 'object' } }
  const { id, view, write } = await begin({ manifest: { contributes }, native: native(1), files })
  const run = (name: string) => runs.runDraft(id, { tool: name }, undefined)
  // The refusal is a rejection because the run never began. Code that fails once it runs gives an
  // outcome with `ok: false` instead.
  await expect(run('count')).rejects.toThrow("The person hasn't allowed this draft's code to run")
  // The key comes from the view that the person would have seen. `allowRun` compares it with the
  // key of the draft as it is now.
  await runs.allowRun(id, view.plugin!.native!.key)

  expect(await run('count')).toMatchObject({ ok: true, result: 1 })
  // Started together, but runs of one workspace queue up, so `chatter` comes after a run that
  // timed out after its second and one that ended its host. Its full log shows that the next run
  // gets a working host.
  const [hung, died, chatter] = await Promise.all([run('hang'), run('die'), run('chatter')])
  expect([hung.ok, died.ok]).toEqual([false, false])
  expect(chatter.log.map(({ text }) => text)).toEqual(Array.from({ length: 50 }, (_, n) => `line ${n + 30}`))
  // The permission depends on the manifest, which is unchanged, so it still holds. The package
  // digest differs, so the old host is stopped first; otherwise it would keep the imported module
  // and answer 1 again.
  await write({ manifest: { contributes }, native: native(2), files })
  expect(await run('count')).toMatchObject({ ok: true, result: 2 })
})

test('saved secrets go only to what the person installed', async () => {
  const { plugins, drafts, probe, begin, install } = await builder()
  // Both hosts are declared from the start, so moving the server from one to the other changes the
  // address and not the requested capabilities.
  const server = (url: string) => ({
    manifest: {
      capabilities: { secrets: true, network: ['a.test', 'b.test'] },
      configuration: { key: { type: 'secret', title: 'Key' } },
      contributes: {
        mcpServers: [
          { id: 'web', title: 'Web', url, headers: { 'X-Key': '${config.key}' }, tools: ['look'] },
        ],
      },
    },
  })
  const { id, write } = await begin(server('https://a.test/mcp'))
  const test = async () => drafts.testDraft(id, 'web', (await drafts.draft(id)).revision!)
  const NOT_YET =
    "Fill in Key in the plugin's settings. Install this draft and fill in its settings, then test this server"
  // Nothing is installed yet, so there is no saved value for the header, and the test ends before
  // the probe.
  expect(await test()).toEqual({ status: 'failed', toolCount: 0, message: NOT_YET })
  await install(id)
  await plugins.configure('personal/kit', { key: 'hunter22' })
  // The mock echoes the secret through the `redact` it is given, which shows that this function
  // knows the saved value.
  probe.mockImplementation(async ({ redact }) => ({
    status: 'connected',
    toolCount: 1,
    message: redact('Hello hunter22'),
  }))
  expect(await test()).toEqual({ status: 'connected', toolCount: 1, message: 'Hello [redacted]' })
  // An error thrown by the probe takes another path than a returned message, and the secret must
  // be masked there too.
  probe.mockRejectedValueOnce(new Error('No hunter22'))
  await expect(test()).rejects.toThrow('No [redacted]')

  // The plugin is still installed with its key, but the draft now names another address, so the
  // saved key isn't used for it.
  await write(server('https://b.test/mcp'))
  expect(await test()).toMatchObject({ message: NOT_YET })
  // A second workspace claims the same id without having been opened for that plugin. The id alone
  // must not get it the saved key, nor let it replace the installed plugin.
  const thief = await begin(server('https://b.test/mcp'))
  expect(await drafts.testForAgent(thief.id, 'web')).toMatchObject({ message: NOT_YET })
  // Counts the one good answer and the one rejection. The three tests that answered `NOT_YET`
  // never reached the probe.
  expect(probe).toHaveBeenCalledTimes(2)
  await expect(install(thief.id)).rejects.toThrow(
    'A plugin with this name is already installed. Choose another name',
  )
})

test('an agent installs no plugin that sends a saved key elsewhere', async () => {
  const { services, source } = await pluginRuntime()
  const installer = agentInstaller(services)
  const vendor = (baseUrl: string) => {
    const provider = { id: 'p', title: 'P', api: 'openai-completions', baseUrl, apiKey: 'key' }
    return source({
      manifest: {
        id: 'personal/vendor',
        capabilities: { secrets: true },
        configuration: { key: { type: 'secret', title: 'Key' } },
        contributes: { providers: [{ ...provider, models: [{ id: 'm' }] }] },
      },
    })
  }
  await installer.install(await vendor('https://a.test'))
  // The address differs already, but no value is saved yet, so there is nothing to send and
  // nothing to refuse.
  expect(await installer.problems(await vendor('https://b.test'))).toEqual([])
  await services.configure('personal/vendor', { key: 'hunter22' })
  // With the key saved, the same address still passes, so an agent can go on updating such a
  // plugin.
  expect(await installer.problems(await vendor('https://a.test'))).toEqual([])
  expect(await installer.problems(await vendor('https://b.test'))).toEqual([
    expect.stringContaining('send the saved key to another address'),
  ])
})

test('an install replaces only the version that the workspace knows, also after a kill', async () => {
  const { plugins, workspaces, drafts, begin, install, stored } = await builder()
  const { id, write } = await begin()
  await install(id)
  // This workspace starts from the installed plugin, so it may replace it, unlike a new one that
  // happens to use the same id.
  const other = await workspaces.create({ pluginId: 'personal/kit' })
  await writePlugin(join(workspaces.workspace(other.id), 'kit'), {
    manifest: { id: 'personal/kit', version: '2.0.0' },
  })
  expect((await install(other.id)).status).toBe('installed')
  // The first workspace last knew the version it installed itself. Version 2.0.0 has come from the
  // other one since, so installing 3.0.0 would silently drop that work.
  await write({ manifest: { version: '3.0.0' } })
  await expect(install(id)).rejects.toThrow('The installed plugin changed. Start a new editing workspace')
  expect(plugins.index.entries().map(({ version }) => version)).toEqual(['2.0.0'])

  // The test changes the loaded state object itself and saves nothing, so it relies on the manager
  // handing out the same object again.
  const state = await workspaces.load(other.id)
  delete state.pluginId // as it was when the service was killed right after the install
  // The installed package is this very draft, so the repeated install has to succeed and record
  // the id again, not report that the name is taken.
  expect(await install(other.id)).toMatchObject({ pluginId: 'personal/kit' })
  // The first workspace is bound to `personal/kit` since its install, so a new id is an error in
  // the draft and not a second plugin.
  await write({ manifest: { id: 'personal/kit2' } })
  const errors = ['This draft updates personal/kit, so it must keep that id']
  expect(await drafts.draft(id)).toMatchObject({ errors })
  // Names with a leading dot would be leftovers of unfinished installs. Neither the refused
  // install nor the repeated one may leave any.
  expect((await readdir(stored('packages'))).filter((name) => name.startsWith('.'))).toEqual([])
})

test('the person chooses another icon, once for each picture', async () => {
  const { workspaces, drafts, begin } = await builder()
  const { id } = await begin({ files: { 'own.svg': ICON } })
  // `icon` is spread last, so a caller can also replace the current revision with an outdated one,
  // as the last check does.
  const change = async (icon: object) =>
    drafts.updateIcon(id, { revision: (await drafts.draft(id)).revision!, ...icon } as never)
  const manifest = async () =>
    JSON.parse(await readFile(join(workspaces.workspace(id), 'kit/.brivalto-plugin/plugin.json'), 'utf8'))

  const image = { mediaType: 'image/png', data: (await solidImage(8, 8).png().toBuffer()).toString('base64') }
  const { plugin } = await change({ image })
  expect(plugin!.icon!.path).toMatch(/^\.\/assets\/plugin-icon-[0-9a-f]{64}\.png$/)
  expect((await workspaces.icon(id))!.mediaType).toBe('image/png')
  // Switches to another icon in between, so that the next change really has to bring the picture
  // back. It gets the same path because the name comes from the content.
  await change({ icon: { type: 'asset', path: './own.svg' } })
  expect((await change({ image })).plugin!.icon).toEqual(plugin!.icon)
  await change({ icon: null })
  // Removing an icon deletes the field; the manifest doesn't keep a null.
  expect(await manifest()).not.toHaveProperty('icon')

  // A single trailing line break already fails the check on the characters, before anything is
  // decoded.
  await expect(change({ image: { ...image, data: `${image.data}\n` } })).rejects.toThrow('Choose a PNG')
  // These characters are all allowed, but `AB==` decodes to one zero byte, which encodes back to
  // `AA==`. The mismatch rejects spellings that aren't canonical.
  await expect(change({ image: { ...image, data: 'AB==' } })).rejects.toThrow('Invalid plugin icon image')
  await expect(change({ icon: { type: 'asset', path: '../own.svg' } })).rejects.toThrow(
    'Choose a PNG/WebP/SVG path',
  )
  await expect(change({ revision: '0'.repeat(64), icon: null })).rejects.toThrow('The draft changed')
})

test('a plugin named like the playground is edited in another folder, where it runs', async () => {
  const { workspaces, runs, begin, install } = await builder()
  await install((await begin({ manifest: { id: 'personal/playground' } })).id)
  // Named after its plugin, the draft's folder would be `playground`, the same one that its code
  // and panels get to work in. A runtime is found only if the two are kept apart.
  const { id } = await workspaces.create({ pluginId: 'personal/playground' })
  expect(await runs.draftRuntimeOf(id)).toMatchObject({ entry: { id: 'personal/playground' } })
})

test("a project's own plugin becomes one for every project, under a free name", async () => {
  const { workspaces, drafts, begin, install, root } = await builder()
  await install((await begin({ manifest: { id: 'personal/tiles' } })).id)
  // This one is only a draft in another workspace, not installed, yet its name counts as taken.
  // With `tiles` and `tiles-2` gone, the first free name is `tiles-3`.
  await begin({ manifest: { id: 'personal/tiles-2' } })
  const source = await writePlugin(join(root, 'tiles'), {
    manifest: { id: 'project/tiles', contributes: { skills: './skills/' } },
    files: { 'skills/tiles/SKILL.md': skillText('tiles') },
  })
  // A link that leads out of the source must neither stop the copy nor show up as an error in the
  // new draft.
  await symlink('/', join(source, 'out'))
  const made = await drafts.createFromProjectPlugin({ id: 'project/tiles', root: source } as never)
  expect(made).toMatchObject({ status: 'ready', icon: { path: './assets/plugin-icon.svg' } })
  expect(made.prompt).toContain('"tiles-3/"')
  expect(await drafts.draft(made.id)).toMatchObject({
    errors: [],
    path: 'tiles-3',
    plugin: { id: 'personal/tiles-3' },
  })

  const before = (await workspaces.list()).length
  // Makes the copy fail. The workspace count afterwards shows that a failed start leaves no empty
  // workspace behind.
  await rm(source, { recursive: true })
  await expect(
    drafts.createFromProjectPlugin({ id: 'project/tiles', root: source } as never),
  ).rejects.toThrow()
  expect(await workspaces.list()).toHaveLength(before)
})

test('an early workspace gets a project with its conversations; what a removal left behind goes', async () => {
  const { dataDirectory, busy, records, workspaces } = await builder()
  const folder = join(dataDirectory, 'plugin-setup')
  const ids = { early: randomUUID(), configure: randomUUID() }
  // Writes the folders by hand, since a state without a project can't be made through `create`.
  const store = async (id: string, state: object) => {
    await mkdir(join(folder, id, 'sessions'), { recursive: true })
    await writeFile(join(folder, id, 'state.json'), JSON.stringify(state))
  }
  await store(ids.early, {})
  await writeFile(join(folder, ids.early, 'sessions/talk.jsonl'), 'talk')
  await store(ids.configure, { mode: 'configure' })
  // Looks like a folder that was renamed for removal and never deleted.
  await mkdir(join(folder, `${ids.early}.removed-1`))

  // Both calls find the workspace without a project at the same moment. They must agree on one,
  // and the `configure` workspace must stay out of the list.
  const [[listed, ...others], read] = await Promise.all([workspaces.list(), workspaces.read(ids.early)])
  expect([listed, others]).toEqual([read, []])
  expect(listed).toMatchObject({ title: 'Plugin workspace', mode: 'create', status: 'idle' })
  const project = records.get(listed!.projectId)!
  expect(await readFile(join(project.storagePath, 'session/talk.jsonl'), 'utf8')).toBe('talk')
  expect(await readFile(join(folder, ids.early, 'state.json'), 'utf8')).toContain(project.id)
  // The leftover folder may go only after `list` has answered, hence the polling. The two that
  // remain are the early workspace and the `configure` one.
  await expect.poll(() => readdir(folder)).toHaveLength(2)

  busy.add(project.id)
  await expect(workspaces.remove(ids.early)).rejects.toThrow('Wait for the builder to finish')
  busy.clear()
  await workspaces.remove(ids.early)
  // No record is left after one removal, so the two simultaneous calls above created a single
  // project.
  expect([await readdir(folder), records.size]).toEqual([[ids.configure], 0])
})
