/*
 * Checks how a plugin's MCP servers behave once the service runs them, with the plugin from
 * `mcpPlugin` bundled and turned on in a new project. The first test scripts a model that calls
 * the server through the agent, changes the plugin's key in the middle of a turn, and then looks
 * at the environment that the restarted server got. The second uses the settings page's connection
 * test and searches everything that the service printed for the secret. Both depend on `start`,
 * which collects that output from the moment the service starts.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pluginMcpServerName } from '../../daemon/plugins/runtime/contributions/mcp-servers.ts'
import { itemsOf, joinConversation } from '../outside-agents/conversation.ts'
import { connectModel } from '../support/connected-model.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'
import { mcpPlugin } from './mcp-servers.ts'
import { writePlugin } from './plugin-folders.ts'

const KIT = { publisher: 'acme', name: 'kit' }
/**
 * The name that the agent must use for the server, built by the daemon's own function so that the
 * test follows its naming.
 */
const SERVER = pluginMcpServerName('acme/kit', 'everything')

/** The real service with the plugin on in a project. `output` is everything that the service has printed. */
async function start(dataDirectory?: string) {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), mcpPlugin())
  const output: Uint8Array[] = []
  const service = await startTestService({
    dataDirectory,
    environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled },
    log: { line() {}, stream: () => ({ write: (chunk) => void output.push(chunk), flush() {} }) },
  })
  const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
  await service.call('PUT /projects/:projectId/plugins/:publisher/:name', {
    params: { projectId: project.id, ...KIT },
    body: { on: true },
  })
  // Replaces the key of the installed plugin, not of one project, so it can be called before or
  // during a turn.
  const setKey = (key: string) =>
    service.call('PUT /plugin-store/:publisher/:name/configuration', { params: KIT, body: { key } })
  return { service, project, setKey, output }
}

test("the agent calls a plugin's server through the plugin's gate, until the server's settings change", async () => {
  const { service, project, setKey } = await start()
  await setKey('!first-key')
  const model = await connectModel(service, { aside: 'Fox' })
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const chat = await joinConversation(service, project, id)
  const calling = (tool: string, args = {}) => ({
    calls: [{ name: 'mcp', args: { server: SERVER, tool, args } }],
  })

  // The replies are used in order, one for each request to the model. The fourth is a function, so
  // the key changes after three calls have been answered and just before the model asks for the
  // last one.
  model.reply(
    calling('echo', { message: 'hi' }),
    calling('echo', { message: 'forbidden' }),
    calling('get-sum', { a: 1, b: 2 }),
    () => setKey('!second-key').then(() => calling('echo', { message: 'late' })),
    { text: 'Done.' },
  )
  expect(itemsOf(await chat.turn('/mcp is only text'), 'mcpToolCall')).toMatchObject([
    { status: 'completed', server: SERVER, tool: 'echo', output: 'Echo: hi' },
    { status: 'failed', output: 'acme/kit: Not that word.' },
    { status: 'failed', output: expect.stringContaining('not found') },
    { status: 'failed', output: expect.stringContaining("The project's plugins changed during this turn") },
  ])
  // Four calls were made but two gate lines are expected: the unknown tool and the call after the
  // key change fail before the gate runs.
  const log = await service.call('GET /plugin-store/:publisher/:name/log', { params: KIT })
  const lines = log.entries.map(({ text }) => text)
  expect(lines.filter((line) => line.startsWith('gate'))).toEqual(['gate mcp echo', 'gate mcp echo'])
  expect(lines).toContain('MCP tool echo failed: acme/kit: Not that word.')

  model.reply(calling('get-env'), { text: 'Done.' })
  await chat.turn('Again')
  // `findLast` with `tools` skips side requests that offer the model none. The last message of
  // that request is the result of `get-env`, which is the server's environment as JSON.
  const environment = JSON.parse(
    model.requests.findLast(({ body }) => body.tools)!.body.messages.at(-1).content,
  )
  // The server runs with the new key, and of the service's own variables it sees just its data
  // folder.
  expect(environment.KEY).toBe('!second-key')
  expect(Object.keys(environment).filter((name) => name.startsWith('BRIVALTO_'))).toEqual([
    'BRIVALTO_PLUGIN_DATA_DIR',
  ])
})

test('the settings test connects, and a server that repeats its secret gets it into no answer or log', async () => {
  const dataDirectory = await temporaryFolder()
  // Written before the service starts, so that loading the stored credentials fails and is logged.
  // The last assertions look for that message.
  await writeFile(join(dataDirectory, 'plugin-credentials.key'), 'damaged')
  const { service, setKey, output } = await start(dataDirectory)
  const testServer = (server: string) =>
    service.call('POST /plugin-store/:publisher/:name/mcp-servers/:server/test', {
      params: { ...KIT, server },
    })

  expect(await testServer('everything')).toMatchObject({ status: 'failed', missingSettings: ['Key'] })
  await setKey('hunter-two'.repeat(300)) // printed twice, it is longer than the message may be
  // The server prints the key twice with a space between. The key has 10 × 300 = 3000 characters,
  // so the output is over 6000; cutting it before redacting could leave part of a key that no
  // longer matches. Exactly two marks after the line break show that redaction came first.
  expect(await testServer('leaky')).toEqual({
    status: 'failed',
    toolCount: 0,
    message: expect.stringMatching(/^Failed to connect to "Leaky".*\n\[redacted\] \[redacted\]$/),
  })
  // Two is the length of the manifest's `tools` list, not the number of tools that the reference
  // server has.
  expect(await testServer('everything')).toMatchObject({ status: 'connected', toolCount: 2 })
  const unknown = await service.request('/plugin-store/acme/kit/mcp-servers/other/test', { method: 'POST' })
  expect([unknown.status, await unknown.json()]).toEqual([
    409,
    { error: 'This plugin has no such MCP server' },
  ])

  // Stopped first, so that the output is complete. The expected load error proves that output was
  // captured at all; without it, the check for the missing secret would also pass on an empty log.
  await service.stop()
  expect(Buffer.concat(output).toString()).toContain('Could not load the plugin configuration store')
  expect(Buffer.concat(output).toString()).not.toContain('hunter-two')
})
