import { existsSync } from 'node:fs'
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import type { PluginPanelEntry } from '#shared/plugins/pages/api.ts'
import { joinConversation } from '../outside-agents/conversation.ts'
import { connectModel } from '../support/connected-model.ts'
import { startTestService, type TestService } from '../support/test-service.ts'
import { EVERYTHING_SERVER } from './mcp-servers.ts'
import { panelPlugin } from './panel-plugin.ts'
import { writePlugin } from './plugin-folders.ts'

const DICE = { id: 'personal/dice', displayName: 'Dice' }
const COMMANDS = [
  { id: 'roll', title: 'Roll', run: { native: 'roll' } },
  { id: 'look', title: 'Look', run: { native: 'look', changesFiles: false } },
  { id: 'ask', title: 'Ask', run: { prompt: 'Ask' } },
]
/** A panel, a tool that writes "paint.txt", and commands of every kind. */
const dice = (manifest: object = {}) =>
  panelPlugin(
    { ...DICE, ...manifest, contributes: { commands: COMMANDS } },
    `context.registerCommand('roll', () => { console.log('rolled'); throw new Error('No dice') })
     context.registerCommand('look', () => process.pid)`,
  )
const NOT_ALLOWED =
  "The person hasn't allowed this draft's code to run, as it asks now. They can allow it under Try its code in the Overview"

async function newWorkspace(service: TestService) {
  const summary = await service.call('POST /plugins/setup-sessions', { body: undefined })
  const project = await service.call('GET /projects/:projectId', { params: { projectId: summary.projectId } })
  return workspaceOf(service, summary, project.workspacePath)
}

function workspaceOf(service: TestService, { id, projectId }: PluginSetupSummary, folder: string) {
  /** The status and the body of a request to a route of the workspace. */
  async function send(path: string, body?: unknown, method?: string) {
    const response = await service.request(`/plugins/setup-sessions/${id}${path}`, { body, method })
    const isJson = response.headers.get('content-type')?.includes('json')
    return [response.status, isJson ? await response.json() : await response.text()]
  }
  const params = { id }

  /** The workspace's agent, on a scripted model. */
  async function openAgent() {
    const model = await connectModel(service, { aside: 'Dice', supportsImages: true })
    const project = await service.call('GET /projects/:projectId', { params: { projectId } })
    const conversation = await service.ask<{ id: string }>(`/projects/${projectId}/conversations`, {})
    const chat = await joinConversation(service, project, conversation.id)
    /** Calls `plugin_manage` once, and returns what the model was told. */
    async function manage(args: object, meanwhile?: () => Promise<unknown>) {
      model.reply({ calls: [{ name: 'plugin_manage', args }] }, { text: 'Done.' })
      await chat.send('Go on')
      await meanwhile?.()
      await chat.finished()
      const told = model.requests.findLast(({ body }) => body.tools)!.body.messages
      return told.findLast(({ role }: { role: string }) => role === 'tool').content
    }
    return { model, chat, manage }
  }

  return {
    id,
    projectId,
    folder,
    send,
    openAgent,
    summary: () => service.call('GET /plugins/setup-sessions/:id', { params }),
    draft: () => service.call('GET /plugins/setup-sessions/:id/draft', { params }),
    panels: () => service.ask<PluginPanelEntry[]>(`/projects/${projectId}/plugin-panels`),
    changes: () => service.call('GET /projects/:projectId/plugin-changes', { params: { projectId } }),
  }
}

test('a plugin from the first draft, which the agent mends, to the installed version', async () => {
  const service = await startTestService()
  const workspace = await newWorkspace(service)
  const { id, folder, projectId, send, draft, panels, changes } = workspace
  expect(await workspace.summary()).toMatchObject({ title: 'New plugin', mode: 'create', status: 'idle' })
  expect([await draft(), await panels()]).toEqual([{ files: [], errors: [] }, []])

  const agent = await workspace.openAgent()
  await writePlugin(join(folder, 'dice'), dice({ colour: 'red' }))
  const told = await agent.manage({ action: 'prepare', input: { path: 'dice' } })
  expect(JSON.parse(told)).toMatchObject({ errors: [expect.stringContaining('/colour ')], path: 'dice' })
  expect(await panels()).toEqual([])
  await writePlugin(join(folder, 'dice'), dice())
  await agent.manage({ action: 'prepare', input: { path: 'dice' } })
  expect(await workspace.summary()).toMatchObject({ title: 'Dice', status: 'ready' })

  const { plugin, revision, runAllowed } = await draft()
  expect(runAllowed).toBe(false)
  const [panel] = await panels()
  expect(panel).toMatchObject({ plugin: `_draft/${id}`, draft: true, title: 'Main' })
  expect(panel!.draftCommands!.map((command) => command.id)).toContain(`_draft/${id}:roll`)
  expect(await (await fetch(panel!.url!)).text()).toContain('<title>Main</title>')

  const tool = { tool: 'paint', input: { colour: 'red' } }
  expect(await send('/run', tool)).toEqual([409, { error: NOT_ALLOWED }])
  expect(await send('/allow-run', { key: '0'.repeat(32) })).toEqual([
    409,
    { error: 'The draft asks for something else now. Review it again' },
  ])
  expect(await send('/allow-run', { key: plugin!.native!.key })).toMatchObject([200, { runAllowed: true }])
  expect((await panels())[0]!.url).toBe(`${panel!.url}-run`)
  expect(await send('/run', tool)).toEqual([200, { ok: true, result: 'Painted red', log: [] }])
  const painted = join(folder, 'playground/paint.txt')
  expect(await readFile(painted, 'utf8')).toBe('red')
  const [change] = await changes()
  expect(change).toMatchObject({
    title: 'Try paint',
    plugin: `_draft/${id}`,
    changed: ['playground/paint.txt'],
  })
  await service.ask(`/projects/${projectId}/plugin-changes/${change!.id}/undo`, {})
  expect(existsSync(painted)).toBe(false)

  const failed = {
    ok: false,
    error: 'No dice',
    log: [expect.objectContaining({ text: 'rolled' }), expect.anything()],
  }
  expect(await send('/run', { command: 'roll' })).toEqual([200, failed])
  const command = (name: string) => send('/page-commands', { command: name })
  expect(await command('roll')).toEqual([409, { error: 'No dice' }])
  expect(await command('look')).toEqual([200, { result: expect.any(Number) }])
  expect(await command('ask')).toEqual([409, { error: "ask runs in the app, not in the draft's code" }])
  expect(await command('fly')).toEqual([404, { error: 'The draft has no command fly' }])
  expect(await send('/run', { ...tool, command: 'roll' })).toMatchObject([400, {}])

  const picture = await agent.manage({ action: 'preview' }, async () => {
    const { data } = await agent.chat.next('plugin.draft.capture')
    expect(panel!.url).toContain(`revision=${data.revision}`)
    const image = { panel: 'main', mediaType: 'image/png', data: 'AAAA', width: 1, height: 1, theme: 'dark' }
    const answer = () => send(`/captures/${data.request}`, { image })
    expect(await answer()).toEqual([204, ''])
    expect((await answer())[0]).toBe(404)
  })
  expect(JSON.stringify(picture)).toContain('\\"theme\\":\\"dark\\"')

  expect(await send('/install', { revision: '0'.repeat(64) })).toEqual([
    409,
    { error: 'Error: The draft changed. Review it again before installing' },
  ])
  expect(await send('/install', { revision })).toMatchObject([
    200,
    { status: 'installed', pluginId: DICE.id },
  ])
  const [installed] = (await service.call('GET /plugin-store/plugins')).filter((each) => each.id === DICE.id)
  expect(installed).toMatchObject({ version: '1.0.0', grants: { allowed: ['native'] } })

  await writePlugin(join(folder, 'dice'), dice({ version: '1.1.0', capabilities: { models: true } }))
  expect((await draft()).update).toEqual({
    version: { from: '1.0.0', to: '1.1.0' },
    asks: { added: ['models'], removed: [] },
    files: { added: [], removed: [], changed: ['.brivalto-plugin/plugin.json'] },
  })
  expect(await send('/run', tool)).toEqual([409, { error: NOT_ALLOWED }])

  expect(await send('', undefined, 'DELETE')).toEqual([204, ''])
  expect(await send('')).toEqual([404, { error: 'Plugin assistant session not found' }])
  expect((await service.request(`/projects/${projectId}`)).status).toBe(404)
  expect(await readdir(join(service.dataDirectory, 'plugin-setup'))).toEqual([])
})

test('workspaces outlive their project, a damaged neighbour and the plugin that they installed', async () => {
  const service = await startTestService()
  const [first, damaged] = [await newWorkspace(service), await newWorkspace(service)]
  const server = { id: 'all', title: 'All', command: 'node', args: [EVERYTHING_SERVER], tools: ['echo'] }
  await writePlugin(join(first.folder, 'kit'), {
    manifest: { ...DICE, capabilities: { processes: ['node'] }, contributes: { mcpServers: [server] } },
  })
  const agent = await first.openAgent()
  await agent.manage({ action: 'prepare', input: { path: 'kit' } })
  const { revision } = await first.draft()
  expect(await first.send('/test/all', { revision })).toMatchObject([200, { status: 'connected' }])
  expect((await first.draft()).checks).toMatchObject({ all: { revision, result: { toolCount: 1 } } })
  await first.send('/install', { revision })
  const edited = await service.call('POST /plugins/setup-sessions', { body: { pluginId: DICE.id } })
  expect(edited).toMatchObject({ title: 'Dice', mode: 'edit', status: 'installed' })
  await service.ask(`/plugin-store/${DICE.id}/1.0.0`, undefined, 'DELETE')
  expect(await first.summary()).not.toHaveProperty('pluginId')
  expect(await first.summary()).toMatchObject({ status: 'ready' })

  await service.stop()
  const stateFile = join(service.dataDirectory, 'plugin-setup', damaged.id, 'state.json')
  await writeFile(stateFile, '{"id":')
  await rm(join(service.dataDirectory, 'projects', first.projectId), { recursive: true })
  const again = await startTestService({ dataDirectory: service.dataDirectory })
  const listed = await Promise.all([
    again.call('GET /plugins/setup-sessions'),
    again.call('GET /plugins/setup-sessions'),
  ])
  expect(listed[0]!.map(({ id }) => id).sort()).toEqual([first.id, edited.id].sort())
  expect(listed[0]).toEqual(listed[1])
  const adopted = listed[0]!.find(({ id }) => id === first.id)!
  expect(adopted.projectId).not.toBe(first.projectId)
  expect(await again.ask(`/projects/${adopted.projectId}`)).toMatchObject({ name: 'Dice', type: 'plugin' })
  expect(await readFile(stateFile, 'utf8')).toBe('{"id":')
})
