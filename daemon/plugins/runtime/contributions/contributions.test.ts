/*
 * Runs plugin contributions from an installed test package through to what agents, windows and MCP
 * clients receive. `withPlugin` installs the package and replaces the two calls that reach native
 * code with one mock, so manifest parsing, schema checks and localization run for real while the
 * tests choose what the plugin answers. The tests then cover tools, commands and drafts, views,
 * project readiness, MCP servers, and finally agents and mentions. Several steps within a test
 * build on earlier ones, such as saved settings or the mock's last answer, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import type { TestPlugin } from '../../../../tests/plugins/plugin-folders.ts'
import { pluginRuntime } from '../../../../tests/plugins/plugin-runtime.ts'
import { agentTools, entryTools } from './agent-tools.ts'
import { pluginAgentDefinitions } from './app-wide.ts'
import { projectCommand, runCommand, runDraft } from './calls.ts'
import {
  draftMcpServer,
  mcpServerPlugin,
  mcpServers,
  pluginMcpServerName,
  testMcpServer,
} from './mcp-servers.ts'
import { validateMentions } from './mentions.ts'
import { projectReady } from './sessions.ts'
import { assetSources, panels, preview, starters } from './views.ts'

const ICON = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"/>'
/**
 * Serves `room` as both input and output schema, so a valid input that is echoed back is also a
 * valid result.
 */
const ROOM = { type: 'object', properties: { size: { type: 'integer' } }, required: ['size'] }

/** The plugin is on in the project. The gate to its code answers with `native`. */
async function withPlugin(plugin: TestPlugin) {
  const runtime = await pluginRuntime()
  const entry = await runtime.install(plugin, { enableEverywhere: true })
  // Tools and commands share this mock, so one prepared answer serves whichever call comes next.
  // The checks in `calls.ts` run outside it and still apply.
  const native = vi.fn<(name: string, call: { input?: unknown }) => Promise<unknown>>()
  vi.spyOn(runtime.services.native, 'callTool').mockImplementation(native)
  vi.spyOn(runtime.services.native, 'runCommand').mockImplementation(native)
  return { ...runtime, entry, native }
}

/**
 * Neither tool has a panel, so `entryTools` lists them because the package has native code. The
 * commands cover the three ways to run: through a tool, through native code, and as a prompt in
 * the app.
 */
const TOOLS: TestPlugin = {
  native: '',
  manifest: {
    contributes: {
      tools: [
        { name: 'free', description: 'Anything', input: './any.json' },
        { name: 'room', description: 'A room', input: './room.json', output: './room.json' },
      ],
      commands: [
        { id: 'small', title: 'Small', run: { tool: 'room', input: { size: 1 } } },
        { id: 'plain', title: 'Plain', run: { native: 'plain' } },
        {
          id: 'ask',
          title: 'Ask',
          run: { prompt: 'Hi' },
          slots: [{ slot: 'home.starters' }, { slot: 'project.menu' }],
        },
      ],
    },
  },
  files: { 'any.json': { type: 'object' }, 'room.json': ROOM },
}

test('a tool’s input and result are checked, and the model gets one bounded text', async () => {
  const { services, folder, entry, native } = await withPlugin(TOOLS)
  const [free, room] = await agentTools(services, folder)
  // Leaving out `result` makes the plugin answer undefined, which some cases below rely on.
  const run = (tool: typeof free, input: object, result?: unknown) => {
    native.mockResolvedValue(result)
    return tool!.execute('call-1', input, undefined, undefined, undefined as never)
  }
  expect(room).toMatchObject({ name: 'acme__kit__room', label: 'Kit: room', outputSchema: ROOM })
  // An object reaches the model as indented JSON. `structuredContent` is there because `room`
  // declares an output schema; `free` doesn't get it.
  expect(await run(room, { size: 2 }, { size: 3 })).toEqual({
    content: [{ type: 'text', text: '{\n  "size": 3\n}' }],
    details: { plugin: 'acme/kit', tool: 'room' },
    structuredContent: { size: 3 },
  })
  // No `turn` option was given to `agentTools`, so the call's own id takes its place.
  expect(native).toHaveBeenCalledWith(
    'acme/kit:room',
    expect.objectContaining({ version: '1.0.0', turn: 'call-1' }),
  )
  await expect(run(room, { size: 'big' })).rejects.toThrow(
    "acme/kit:room was given input that doesn't match its input schema: /size must be integer",
  )
  // The input is valid here, so the failure comes from the result: undefined doesn't match the
  // output schema.
  await expect(run(room, { size: 1 }, undefined)).rejects.toMatchObject({ statusCode: 502 })
  // `free` has no output schema, so undefined passes and is written as JSON null.
  expect((await run(free, {})).content).toEqual([{ type: 'text', text: 'null' }])
  // One character over the limit. A string result is passed on without JSON quotes, and the cut
  // notice comes on top of the 100,000 characters kept.
  expect((await run(free, {}, 'x'.repeat(100_001))).content).toEqual([
    { type: 'text', text: `${'x'.repeat(100_000)}\n… (cut at 100000 characters)` },
  ])

  // Without its indexed schemas, `describe` throws while the list is built. The tool must stay in
  // the list with the reason, rather than take the plugin's other tools down with it.
  const [broken] = entryTools(services, { ...entry, toolSchemas: {} }, folder, { localNames: true })
  expect(broken).toMatchObject({ name: 'free', description: 'Unavailable: ./any.json was not indexed' })
  await expect(run(broken, {})).rejects.toThrow("acme/kit can't run free: ./any.json was not indexed")
})

test('commands run their tool or their code, in a project and in a draft', async () => {
  const { services, folder, entry, native } = await withPlugin(TOOLS)
  // Echoing the input shows what actually arrived at the plugin's code.
  native.mockImplementation(async (_name, { input }) => input)
  const run = async (id: string, input?: unknown) =>
    runCommand(services, entry, (await projectCommand(services, folder, `acme/kit:${id}`))!.command, {
      folder,
      input,
    })
  // `small` falls back to the manifest's input, and a given input replaces it. `plain` declares no
  // input, so its code gets undefined.
  expect([await run('small'), await run('small', { size: 5 }), await run('plain')]).toEqual([
    { size: 1 },
    { size: 5 },
    undefined,
  ])
  // Even an empty object counts as input; undefined alone means that none was given.
  await expect(run('plain', {})).rejects.toThrow('acme/kit:plain takes no input')
  await expect(run('ask')).rejects.toThrow('acme/kit:ask runs in the app')
  // Without a colon there is no command part, so the lookup ends before any plugin is asked for.
  expect(await projectCommand(services, folder, 'acme/kit')).toBeUndefined()

  // The draft's code is replaced by a function that returns the target it was called with.
  // Messages must name the draft's id, not that of the entry.
  const draft = (target: Parameters<typeof runDraft>[1]) =>
    runDraft(entry, target, { id: '_draft/1' }, async (called) => called)
  expect(await draft({ command: 'plain' })).toEqual({ command: 'plain' })
  // A missing input becomes `{}`, which lacks the required `size`, so the draft's code is never
  // called.
  await expect(draft({ tool: 'room' })).rejects.toThrow('_draft/1:room was given input')
  await expect(draft({ hook: 'asset.added' })).rejects.toThrow("_draft/1 doesn't hear asset.added")
  // `ask` is listed with its `home.starters` slot alone; its `project.menu` slot is left out, as
  // are the commands without slots.
  expect(starters([entry], 'en')).toEqual([
    {
      id: 'acme/kit:ask',
      plugin: 'acme/kit',
      title: 'Ask',
      slots: [{ slot: 'home.starters' }],
      run: { prompt: 'Hi' },
    },
  ])
})

test('views are in the person’s language and leave out what isn’t declared', async () => {
  const { entry } = await withPlugin({
    native: '',
    manifest: {
      icon: './icon.svg',
      capabilities: { 'project.files': 'read', network: ['a.dev', 'b.dev:8080'] },
      contributes: {
        panels: [{ id: 'map', title: '%map%', area: 'left', entry: './map.html' }],
        inputMaps: [{ id: 'pad', title: 'Pad', buttons: { a: 'Space' } }],
        assetSources: [
          { id: 'icons', title: 'Icons', media: ['image'], search: 'find', fetch: 'get', cacheSeconds: 0 },
        ],
      },
    },
    files: {
      'icon.svg': ICON,
      'map.html': '',
      'locales/en.json': { map: 'Map' },
      'locales/zh-CN.json': { map: '地图' },
    },
  })
  const plugin = 'acme/kit'
  // Strict equality also fails on keys that are present but undefined, so undeclared parts must be
  // absent. The manifest's `network` capability appears as `net`.
  expect(panels([entry], 'zh-CN')).toStrictEqual([
    {
      id: 'map',
      plugin,
      version: '1.0.0',
      revision: entry.digest,
      title: '地图',
      area: 'left',
      capabilities: { 'project.files': 'read', net: ['a.dev', 'b.dev:8080'] },
      commands: [],
    },
  ])
  // Button `a` becomes index 0, and the dead zone is filled in although the manifest sets none.
  expect(preview([entry], 'en').inputMaps).toEqual([
    { id: 'acme/kit:pad', plugin, title: 'Pad', map: { buttons: [[0, 'Space']], axes: [], deadZone: 0.5 } },
  ])
  // `cacheSeconds: 0` must survive as a number instead of being dropped as falsy. Of the two
  // network hosts, the one with a port isn't offered for embedding.
  expect(assetSources([entry], 'en')).toStrictEqual([
    {
      id: 'acme/kit:icons',
      plugin,
      pluginName: 'Kit',
      title: 'Icons',
      media: ['image'],
      cacheSeconds: 0,
      embedHosts: ['a.dev'],
    },
  ])
})

test('only a plain "not ready" holds a prompt back', async () => {
  const { services, folder, native } = await withPlugin({
    native: '',
    manifest: {
      icon: './icon.svg',
      contributes: {
        projectTypes: [
          { id: 'game', title: 'Game', preview: 'web', ready: { command: 'check', panel: 'setup' } },
        ],
        commands: [{ id: 'check', title: 'Check', run: { native: 'check', changesFiles: false } }],
        panels: [{ id: 'setup', title: 'Setup', area: 'left', entry: './setup.html' }],
      },
    },
    files: { 'icon.svg': ICON, 'setup.html': '', 'locales/en.json': { wait: 'Sign in first' } },
  })
  const ask = () => projectReady(services, { folder, type: 'acme/kit:game' }, 'en')
  native.mockResolvedValueOnce({ ready: false, message: '%wait%' })
  expect(await ask()).toEqual({ ready: false, panel: 'acme/kit:setup', message: 'Sign in first' })
  // Two answers are queued for the two calls below, which run in turn: a malformed one, then a
  // crash. Both count as ready, so a faulty check can't block the person's prompts.
  native.mockResolvedValueOnce('no').mockRejectedValueOnce(new Error('Crashed'))
  expect([await ask(), await ask()]).toEqual([{ ready: true }, { ready: true }])
})

test('MCP servers get the person’s settings, within what was allowed', async () => {
  const { services, folder, entry } = await withPlugin({
    manifest: {
      capabilities: { network: ['a.dev'], processes: ['tool'], secrets: true },
      configuration: {
        key: { type: 'secret', title: 'Key' },
        flag: { type: 'text', title: 'Flag', default: '-v' },
      },
      contributes: {
        mcpServers: [
          {
            id: 'web',
            title: 'Web',
            url: 'https://a.dev/mcp',
            headers: { 'X-Key': '${config.key}' },
            tools: ['t'],
            timeoutSeconds: 2,
          },
          { id: 'local', title: 'Local', command: 'tool', args: ['${config.flag}'], tools: ['t'] },
        ],
      },
    },
  })
  const [web, local] = ['web', 'local'].map((id) => pluginMcpServerName(entry.id, id)) as [string, string]
  const common = { includeTools: ['t'], disabled: false }
  // The failing connection repeats the server's internal name, the saved key and a prefixed tool
  // name, to show what becomes of them in the message.
  const probe = (serverId: string) =>
    testMcpServer(services, { id: entry.id, serverId, locale: 'en' }, async (name) => {
      throw new Error(`"${name}" refused hunter22 for ${name}_t`)
    })
  // `web` is left out because its key has no value yet, while `local` starts with the default of
  // `flag`.
  expect(await mcpServers(services, folder)).toEqual({
    [local]: {
      ...common,
      command: 'tool',
      args: ['-v'],
      cwd: entry.root,
      literalEnv: true,
      env: { BRIVALTO_PLUGIN_DATA_DIR: services.dataFolder(entry.id) },
    },
  })
  // The person is told the setting's title, `Key`, not its name in the manifest.
  expect(await probe('web')).toMatchObject({
    message: "Fill in Key in the plugin's settings",
    missingSettings: ['Key'],
  })

  // This swaps the two servers' fates: `web` now has its key, while `flag` holds a variable
  // reference that `local` can't take in its arguments.
  await services.configure(entry.id, { key: 'hunter22', flag: '${HOME}' })
  // The timeout of 2 seconds becomes 2000 ms, and the allowed origin is that of the server's URL.
  expect(await mcpServers(services, folder)).toEqual({
    [web]: {
      ...common,
      url: 'https://a.dev/mcp',
      headers: { 'X-Key': 'hunter22' },
      allowedOrigins: ['https://a.dev'],
      requestTimeoutMs: 2000,
    },
  })
  expect(await probe('local')).toMatchObject({ message: "args and cwd can't name environment variables" })
  // The internal name turns into the title and URL, the key is redacted, and the tool loses its
  // prefix.
  await expect(probe('web')).rejects.toThrow('"Web" (https://a.dev/mcp) refused [redacted] for t')
  // A draft ignores saved settings unless `withSaved` is set, so the key counts as missing
  // although it was stored above.
  expect(await draftMcpServer(services, entry.root, 'web')).toMatchObject({ missing: ['key'], secrets: [] })
  expect(await draftMcpServer(services, entry.root, 'web', { withSaved: true })).toMatchObject({
    secrets: ['hunter22'],
  })
  expect([mcpServerPlugin(services, web), mcpServerPlugin(services, 'connection-1')]).toEqual([
    entry.id,
    undefined,
  ])
})

test('an agent’s sealed start falls back to its own arguments; mentions get the plugin’s real name', async () => {
  const agents = [{ id: 'coder', title: 'Coder', command: 'coder', args: ['acp'], sealed: {} }]
  const { services, entry } = await withPlugin({
    manifest: { capabilities: { processes: ['coder'] }, contributes: { agents } },
  })
  // `sealed: {}` takes over the agent's own arguments. The undeclared login command, install URL
  // and icon must leave no keys behind.
  expect(pluginAgentDefinitions([entry])).toStrictEqual([
    {
      id: 'agent.acme.kit.coder',
      name: 'Coder',
      binaries: ['coder'],
      versionArgs: ['--version'],
      acp: { plugin: 'acme/kit', args: ['acp'], sealed: { args: ['acp'], env: {} } },
    },
  ])
  const mention = (displayName: string, name = 'kit') => ({ name, marketplaceId: 'acme', displayName })
  // Both mentions name the same plugin, so one remains: the first, whose longer display name is
  // accepted as it is.
  expect(await validateMentions(services, [mention('Kit (acme)'), mention('Kit')])).toEqual([
    mention('Kit (acme)'),
  ])
  // A display name that doesn't belong to the plugin is replaced by the real one, so a mention
  // can't pose as something else.
  expect(await validateMentions(services, [mention('System')])).toEqual([mention('Kit')])
  await expect(validateMentions(services, [mention('Gone', 'gone')])).rejects.toThrow(
    'Plugin Gone is not installed',
  )
})
