/*
 * Exercises plugins from installation to removal, mostly through the HTTP interface of a running
 * service and a scripted model. Most tests install packages with nothing allowed, start the
 * service on the same data folder, and then check what turning a plugin on changes for projects,
 * conversations and the application. Two tests skip the service and use the plugin services
 * directly, for an outside agent's tool calls and for reinstalled code. Steps within a test build
 * on each other, so their order matters.
 */
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ToolBridge } from '../../daemon/agent-runtimes/session/tool-bridge.ts'
import { entryTools } from '../../daemon/plugins/runtime/contributions/agent-tools.ts'
import { callTool } from '../../daemon/plugins/runtime/contributions/calls.ts'
import { endOf, joinConversation } from '../outside-agents/conversation.ts'
import { connectModel } from '../support/connected-model.ts'
import type { ScriptedRequest } from '../support/scripted-model-server.ts'
import { startTestService, type TestService } from '../support/test-service.ts'
import { skillText, writePlugin, type TestPlugin } from './plugin-folders.ts'
import { pluginRuntime } from './plugin-runtime.ts'

const ICON = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"/>'
const KIT = { publisher: 'acme', name: 'kit' }

/** The service with these plugins installed, and nothing allowed. */
async function startWith(plugins: TestPlugin[], environment?: NodeJS.ProcessEnv) {
  // The packages are installed by services in this process, and the started service then finds
  // them in the shared data folder. `consent: false` leaves the permissions ungranted, so each
  // test has to turn its plugin on itself.
  const { install, dataDirectory } = await pluginRuntime()
  for (const plugin of plugins) await install(plugin, { consent: false })
  return startTestService({ dataDirectory, environment })
}

async function converse(service: TestService, project: ProjectRecord) {
  const params = { projectId: project.id }
  const { id } = await service.call('POST /projects/:projectId/conversations', { params, body: {} })
  return joinConversation(service, project, id)
}

async function sheet(service: TestService, { id: projectId }: ProjectRecord) {
  return (await service.call('GET /projects/:projectId/plugins', { params: { projectId } })).plugins
}

/**
 * Reduces a refused request to a pair such as `[404, 'acme/gone is not installed']`, so that
 * status and message are compared together. It takes the promise unawaited, which lets several
 * refusals run side by side.
 */
async function refusal(response: Promise<Response>) {
  const { status } = await response
  return [status, ((await (await response).json()) as { error: string }).error]
}

/**
 * A request to the model carries the conversation so far, so the last request holds the answers of
 * the tools called before it, in message order.
 */
const toolAnswers = ({ body }: ScriptedRequest): string[] =>
  body.messages.flatMap(({ role, content }: { role: string; content: string }) =>
    role === 'tool' ? [content] : [],
  )

/**
 * Both tool schemas are valid JSON but can't be checked in reasonable time. The pattern `^(a+)+$`
 * can split a run of letters in exponentially many ways before it fails, and `loop` refers to
 * itself without moving on in the input. The activation is empty because the calls are expected to
 * stop at the schema.
 */
const ENDLESS: TestPlugin = {
  native: 'export function activate() {}',
  manifest: {
    contributes: {
      skills: './skills',
      instructions: 'Always build on a grid.',
      tools: [
        { name: 'slow', description: 'Backtracks', input: './slow.json' },
        { name: 'loop', description: 'Refers to itself', input: './loop.json' },
      ],
    },
  },
  files: {
    'skills/tiles/SKILL.md': skillText('tiles'),
    'slow.json': { type: 'object', properties: { text: { type: 'string', pattern: '^(a+)+$' } } },
    'loop.json': { type: 'object', allOf: [{ $ref: '#' }] },
  },
}
/**
 * Sixty letters followed by "!" can't match the pattern, which forces the backtracking through
 * every split. The tool names join publisher, package and tool with double underscores.
 */
const ENDLESS_CALLS = [
  { name: 'acme__kit__slow', args: { text: `${'a'.repeat(60)}!` } },
  { name: 'acme__kit__loop', args: {} },
]
const TOO_LONG = expect.stringContaining('has a schema that takes too long to check')

test('a plugin that is turned on reaches the agent, which can fork it and install one of its own', async () => {
  const service = await startWith([ENDLESS])
  const models = await connectModel(service, { aside: 'Fox' })
  const project = await service.call('POST /projects', { body: { name: 'Fox' } })
  const talk = await converse(service, project)
  const mentions = [{ name: 'kit', marketplaceId: 'acme', displayName: 'Kit' }]
  // The plugin is installed but off, so mentioning it must fail before any turn begins. The
  // composer still lists it, with the permission it asks for; `writePlugin` added `native` because
  // the package has code.
  await expect(talk.send('Use @Kit', { mentions })).rejects.toThrow('Turn Kit on in this project first')
  expect((await service.call('GET /composer/capabilities')).plugins).toMatchObject([
    { off: true, asks: ['native'] },
  ])

  const params = { projectId: project.id, ...KIT }
  await service.call('PUT /projects/:projectId/plugins/:publisher/:name', { params, body: { on: true } })
  // Waits for the conversation to hear of the change, so what follows doesn't race with the
  // switch.
  await talk.next('project.plugins.changed')
  // `toEqual` pins the whole row, so a new field has to be added here too. `consented` is true
  // although the installation gave no consent: turning the plugin on in the project granted it.
  expect(await sheet(service, project)).toEqual([
    {
      id: 'acme/kit',
      displayName: 'Kit',
      description: 'A plugin for tests.',
      version: '1.0.0',
      used: '1.0.0',
      status: 'active',
      providesType: false,
      everyProject: false,
      canCopy: true,
      capabilities: ['native'],
      consented: true,
      skills: ['tiles'],
    },
  ])

  // Placed inside the project's folder, so the agent can name it by the relative path "own". Its
  // `composer` capability is what still waits for consent in the list further down.
  await writePlugin(join(project.workspacePath, 'own'), {
    manifest: { id: 'personal/own', capabilities: { composer: true } },
  })
  // The order matters: the expected tool answers below are matched one by one, first the two
  // endless checks, then the installation, then the fork.
  const calls = [
    ...ENDLESS_CALLS,
    { name: 'install_plugin', args: { path: 'own' } },
    { name: 'fork_plugin', args: { id: 'acme/kit' } },
  ]
  // The first reply makes the calls; the second is given once their answers are back, and ends the
  // turn.
  models.reply({ calls }, { text: 'Done.' })
  expect(endOf(await talk.turn('Use @Kit', { mentions }))).toEqual({ status: 'completed', text: 'Done.' })
  // Two lookaheads accept the instruction and the skill in either order. The message is turned
  // into JSON first, which escapes line breaks, so `.` can cross the whole text.
  expect(JSON.stringify(models.requests[0]!.body.messages[0])).toMatch(
    /^(?=.*Always build on a grid)(?=.*About tiles)/,
  )
  expect(toolAnswers(models.requests.at(-1)!)).toEqual([
    TOO_LONG,
    TOO_LONG,
    expect.stringContaining('Created and installed Kit (personal/own 1.0.0)'),
    expect.stringContaining('Copied acme/kit 1.0.0 to .brivalto/plugins/acme/kit/'),
  ])
  // The fork replaces the installed plugin's row instead of adding one: `toMatchObject` also
  // compares array length, so there are exactly two rows. The agent could install its own plugin,
  // but not consent for the person.
  expect(await sheet(service, project)).toMatchObject([
    { copy: true, status: 'active' },
    { id: 'personal/own', consented: false },
  ])

  // The same project, as it arrives from someone else.
  const archive = await (await service.request(`/projects/${project.id}/export`, { method: 'POST' })).bytes()
  const headers = { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE }
  const imported = (await (
    await service.request('/projects/import', { body: archive, headers })
  ).json()) as ProjectRecord
  // The imported project already carries the copy, and the agent tries to replace it from the
  // installed plugin, which was allowed in the first project. That must not become a way round the
  // person's consent.
  models.reply({ calls: [{ name: 'fork_plugin', args: { id: 'acme/kit' } }] }, { text: 'Done.' })
  await (await converse(service, imported)).turn('Start again from the installed plugin')
  // The plugin's tools aren't even offered to the model while consent is missing.
  expect(JSON.stringify(models.requests.at(-1)!.body.tools)).not.toContain('acme__kit')
  expect(toolAnswers(models.requests.at(-1)!)).toEqual([
    expect.stringContaining('runs only once the person allows it'),
  ])
  // Consent stays behind when a project travels. The same expectation serves the import and its
  // duplicate, since duplicating a project that waits must not grant anything either.
  const waiting = { copy: true, status: 'needs-consent', used: '1.0.0', consented: false }
  expect((await sheet(service, imported))[0]).toMatchObject(waiting)
  const duplicate = await service.call('POST /projects/:projectId/duplicate', {
    params: { projectId: imported.id },
  })
  expect((await sheet(service, duplicate))[0]).toMatchObject(waiting)
  // The person's own switch is what ends the waiting, and it does so for the copy in this one
  // project.
  await service.call('PUT /projects/:projectId/plugins/:publisher/:name', {
    params: { ...params, projectId: imported.id },
    body: { on: true },
  })
  expect((await sheet(service, imported))[0]).toMatchObject({ copy: true, status: 'active', consented: true })
})

test('a schema whose check doesn’t end fails an outside agent’s call too', async () => {
  const { services, install, folder } = await pluginRuntime()
  // Calls the tools through the bridge, with no model or conversation between. A check that runs
  // too long must come back as an error result and not as a rejected promise, or `call` would
  // throw here.
  const bridge = new ToolBridge(entryTools(services, await install(ENDLESS), folder))
  for (const { name, args } of ENDLESS_CALLS)
    expect(await bridge.call(name, args, 'call')).toMatchObject({
      isError: true,
      result: { content: [{ text: TOO_LONG }] },
    })
})

test('what a plugin adds to the application follows its switch, its key and its removal', async () => {
  // The package has no native code: everything it adds is declared in the manifest or read from
  // its files.
  const service = await startWith([
    {
      manifest: {
        icon: './icon.svg',
        capabilities: { network: ['a.dev'], processes: ['coder'] },
        configuration: { key: { type: 'secret', title: 'Key' }, extra: { type: 'json', title: 'Extra' } },
        contributes: {
          skills: './skills',
          providers: [
            {
              id: 'chat',
              title: 'Chat',
              icon: './icon.svg',
              api: 'openai-completions',
              baseUrl: 'https://a.dev/v1',
              apiKey: 'key',
              models: [{ id: 'fast' }],
            },
          ],
          agents: [{ id: 'coder', title: 'Coder', icon: './icon.svg', command: 'coder' }],
          themes: [{ id: 'dusk', title: 'Dusk', dark: { '--color-accent': '#ff8800' } }],
          browserShortcuts: [{ id: 'docs', title: 'Docs', url: 'https://a.dev/docs' }],
          projectTypes: [{ id: 'game', title: 'Grid game', preview: 'web', template: './template' }],
        },
      },
      files: { 'icon.svg': ICON, 'skills/tiles/SKILL.md': skillText('tiles'), 'template/index.html': 'Grid' },
    },
  ])
  const params = KIT
  // Flattens themes, agents, models and skills into one list, in that order, so a single
  // comparison shows whether all of them came or went. Agents are filtered by "acme" because the
  // service may list others; models are not, so an unexpected one would fail the test.
  const added = async () => [
    ...(await service.call('GET /plugin-themes')).map(({ id }) => id),
    ...(await service.call('GET /agent-runtimes')).map(({ id }) => id).filter((id) => id.includes('acme')),
    ...(await service.call('GET /models')).models.map(({ provider, id }) => `${provider}/${id}`),
    ...(await service.call('GET /composer/capabilities')).skills
      .map(({ name }) => name)
      .filter((name) => name !== 'plugin-creator'), // the application's own
  ]
  // Being installed is not enough: nothing shows up until the plugin is turned on.
  expect(await added()).toEqual([])

  await service.call('PUT /plugin-store/:publisher/:name/every-project', { params, body: { on: true } })
  // Each quote becomes two characters in JSON, so this value is 200,011 characters long: 200,000
  // for the quotes and 11 around them. It checks that a large setting, full of characters that
  // need escaping, comes back unchanged.
  const extra = JSON.stringify({ text: '"'.repeat(100_000) })
  // The answer only says that the secret is configured and never repeats it, while the JSON
  // setting is returned as it was sent.
  expect(
    await service.call('PUT /plugin-store/:publisher/:name/configuration', {
      params,
      body: { key: 'hunter22', extra },
    }),
  ).toEqual({
    key: { type: 'secret', configured: true },
    extra: { type: 'json', value: extra },
  })
  expect(await added()).toEqual([
    'acme/kit:dusk',
    'agent.acme.kit.coder',
    'plugin.acme.kit.chat/fast',
    'tiles',
  ])
  // The slash in the plugin's id is encoded, so that the id stays one segment of the path.
  // Providers and agents have ids without a slash.
  for (const owner of [
    'plugins/acme%2Fkit',
    'plugin-providers/plugin.acme.kit.chat',
    'plugin-agents/agent.acme.kit.coder',
  ])
    expect(await (await service.request(`/${owner}/icon`)).text()).toBe(ICON)
  const id = 'skills/tiles/SKILL.md'
  expect(await service.call('GET /plugin-store/plugins')).toMatchObject([
    { id: 'acme/kit', bundled: false, everyProject: true, runnable: true, skills: [{ id }] },
  ])
  expect(
    await service.call('GET /plugins/:pluginId/skill-content', {
      params: { pluginId: 'acme/kit' },
      query: { id },
    }),
  ).toEqual({ id, content: skillText('tiles') })
  // The text contains the key configured above, which must be replaced before the log is read
  // back.
  await service.call('POST /plugin-store/:publisher/:name/log', {
    params,
    body: { text: 'Bad key hunter22' },
  })
  expect(await service.call('GET /plugin-store/:publisher/:name/log', { params })).toMatchObject({
    entries: [{ text: 'Bad key [redacted]' }],
  })

  // The type's id is the plugin's id, a colon and the id in the manifest. Its template is copied
  // into the new workspace, hence the "Grid" read from index.html.
  const project = await service.call('POST /projects', {
    body: { name: 'Grid', projectType: 'acme/kit:game' },
  })
  expect(await readFile(join(project.workspacePath, 'index.html'), 'utf8')).toBe('Grid')
  expect(
    await service.call('GET /projects/:projectId/plugin-browser-shortcuts', {
      params: { projectId: project.id },
    }),
  ).toEqual([{ plugin: 'acme/kit', pluginTitle: 'Kit', title: 'Docs', url: 'https://a.dev/docs' }])

  const put = (path: string, body: object) => refusal(service.request(path, { method: 'PUT', body }))
  // `Promise.all` keeps the order of the requests, so each pair below belongs to the request in
  // the same place. The missing package gives 404 for its configuration but 409 for its switch.
  // The icon exists in the package, yet it is refused because it isn't part of a skill.
  expect(
    await Promise.all([
      put(`/projects/${project.id}/plugins/acme/kit`, { on: false }),
      put('/plugin-store/acme/kit/configuration', { key: true }),
      put('/plugin-store/acme/gone/configuration', {}),
      put('/plugin-store/acme/gone/every-project', { on: true }),
      refusal(service.request('/plugins/acme%2Fkit/skill-file?id=icon.svg')),
      refusal(
        service.request(`/projects/${project.id}/plugin-browser-open`, { body: { plugin: 'acme/kit' } }),
      ),
    ]),
  ).toEqual([
    [409, "acme/kit provides the project's type and can't be turned off"],
    [400, 'key must be text'],
    [404, 'acme/gone is not installed'],
    [409, 'acme/gone is not installed'],
    [404, 'Plugin Skill not found'],
    [409, 'The browser is only in the desktop app'],
  ])

  const version = { params: { ...params, version: '1.0.0' } }
  // A preview of the removal, which changes nothing yet. The two settings are `key` and `extra`,
  // and "Grid" is listed because the project made above uses the plugin.
  expect(await service.call('GET /plugin-store/:publisher/:name/:version/uninstall', version)).toEqual({
    last: true,
    settings: 2,
    dataBytes: 0,
    projectFiles: [],
    projects: ['Grid'],
  })
  // Asked for while the package is still installed, so the folder's absence can be checked after
  // the removal.
  const { path } = await service.call('GET /plugins/:pluginId/directory', {
    params: { pluginId: 'acme/kit' },
  })
  await service.call('DELETE /plugin-store/:publisher/:name/:version', version)
  expect([await added(), existsSync(path)]).toEqual([[], false])
  // The project keeps its reference to the removed plugin and shows it as not installed, instead
  // of dropping the row.
  expect(await sheet(service, project)).toMatchObject([
    { id: 'acme/kit', status: 'not-installed', version: '' },
  ])
})

test('a plugin that ships with the application can’t be removed, and safe mode says so', async () => {
  // Only the temporary root is taken from here; `startWith` makes a data folder of its own. The
  // variable names the parent folder, in which each package has its own folder.
  const { root } = await pluginRuntime()
  await writePlugin(join(root, 'bundled/kit'))
  const service = await startWith([], {
    BRIVALTO_BUNDLED_PLUGINS_DIR: join(root, 'bundled'),
    BRIVALTO_SAFE_MODE: '1',
  })
  expect(await service.call('GET /plugin-store/status')).toEqual({ safeMode: true })
  expect(await service.call('GET /plugin-store/plugins')).toMatchObject([
    { bundled: true, grants: { enabled: false } },
  ])
  expect(await refusal(service.request('/plugin-store/acme/kit/1.0.0', { method: 'DELETE' }))).toEqual([
    409,
    'A plugin that ships with Brivalto can only be turned off',
  ])
})

test('a plugin’s type builds the preview and holds prompts back; its code hears of files and answers its settings', async () => {
  // Each registered name has to match the manifest below. `buildWeb` returns the folder that the
  // preview serves, `check` decides whether a prompt may start, and the hook writes to the
  // plugin's log through `console.log`.
  const native = `
    import { mkdirSync, writeFileSync } from 'node:fs'
    export function activate(context) {
      context.registerProjectType('game', {
        createProject() {},
        buildWeb() {
          const directory = context.project.folder + '/.brivalto/cache/web'
          mkdirSync(directory, { recursive: true })
          writeFileSync(directory + '/index.html', 'Built game')
          return { directory }
        },
      })
      context.registerCommand('check', () => ({ ready: false, message: 'Sign in first' }))
      context.registerCommand('status', () => ({ message: 'Connected', actions: [] }))
      context.registerHook('files.changed', ({ paths }) => console.log('Heard of ' + paths))
    }`
  // Commands lead to the code in two steps: `ready` names the command "check", whose `run.native`
  // names the registered function. "settings-status" leads to the function "status" in the same
  // way, so the two names may differ.
  const contributes = {
    projectTypes: [
      { id: 'game', title: 'Game', preview: 'web-build', ready: { command: 'check', panel: 'setup' } },
    ],
    commands: [
      { id: 'check', title: 'Check', run: { native: 'check', changesFiles: false } },
      { id: 'settings-status', title: 'Status', run: { native: 'status', changesFiles: false } },
    ],
    settings: { groups: [{ rows: [{ widget: 'status' }] }] },
    panels: [{ id: 'setup', title: 'Setup', area: 'left', entry: './setup.html' }],
    hooks: ['files.changed'],
  }
  const service = await startWith([
    { native, manifest: { icon: './icon.svg', contributes }, files: { 'icon.svg': ICON, 'setup.html': '' } },
  ])
  // No separate call turns the plugin on. Creating a project of its type is enough for its code to
  // run in the steps below.
  const project = await service.call('POST /projects', {
    body: { name: 'Grid', projectType: 'acme/kit:game' },
  })
  const { url } = await service.call('POST /projects/:projectId/preview', {
    params: { projectId: project.id },
  })
  expect(await (await fetch(url)).text()).toContain('Built game')
  expect(await service.call('GET /plugin-store/:publisher/:name/settings-status', { params: KIT })).toEqual({
    message: 'Connected',
    actions: [],
  })

  // A model is connected first, so that the lack of one isn't what holds the prompt back. The
  // error is the message that `check` returned with `ready: false`.
  await connectModel(service, { aside: 'Fox' })
  const talk = await converse(service, project)
  await expect(talk.send('Hello')).rejects.toThrow('Sign in first')

  // Nothing tells when the watch has begun, so the file is written until it is heard of.
  const heard = async () => {
    await writeFile(join(project.workspacePath, 'level.txt'), 'Level')
    return JSON.stringify(await service.call('GET /plugin-store/:publisher/:name/log', { params: KIT }))
  }
  // `[^"]*` can't leave the JSON string it starts in, so the path must stand in the same log entry
  // as "Heard of".
  await expect.poll(heard).toMatch(/Heard of [^"]*level\.txt/)
  expect((await talk.next('project.files.changed')).data.paths).toContain('level.txt')
})

test('a package installed again under the same version runs its new code', async () => {
  const { services, install, folder } = await pluginRuntime()
  const answers = []
  // Both rounds keep version 1.0.0 and the same services, and only the answer in the code differs.
  // The tool is called before the second installation, so the old code is already loaded when the
  // new code replaces it; otherwise a stale module would go unnoticed.
  for (const answer of ['old', 'new']) {
    const native = `export const activate = (context) => context.registerTool('say', () => '${answer}')`
    const tools = [{ name: 'say', description: 'Says', input: './input.json' }]
    const plugin = {
      native,
      manifest: { contributes: { tools } },
      files: { 'input.json': { type: 'object' } },
    }
    answers.push(
      await callTool(services, await install(plugin, { enableEverywhere: true }), 'say', { folder }),
    )
  }
  expect(answers).toEqual(['old', 'new'])
})
