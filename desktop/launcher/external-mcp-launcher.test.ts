/*
 * Drives the launcher through `receive`, with real files in a temporary folder and a local HTTP
 * server in the service's place. A test queues scripted answers, publishes an endpoint and calls a
 * tool; what the client got is then in `written`, and what the service got in `received`. Until a
 * test publishes, there is no endpoint file, which is how the tests without a service work.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { ExternalMcpFiles } from './external-mcp-files.ts'
import { ExternalMcpLauncher } from './external-mcp-launcher.ts'
import { appStartCommand } from './start-app.ts'

interface Received {
  method: string
  tool?: string
  roots: unknown
}

/** A launcher with its files, and a service that answers each tool call by the next entry of `answers`. */
async function start(options: { startApp?: () => void; startTimeoutMs?: number } = {}) {
  const dataDirectory = await temporaryFolder()
  const folder = join(dataDirectory, 'external-mcp')
  const write = (name: string, content: object) => writeFile(join(folder, name), JSON.stringify(content))
  await mkdir(folder)
  // With the switch off, a launcher that finds no endpoint would give up at once instead of
  // waiting for one.
  await write('settings.json', { version: 1, enabled: true })

  const received: Received[] = []
  const answers: ((response: ServerResponse) => void)[] = []
  const reply = async (request: IncomingMessage, response: ServerResponse) => {
    const { id, method, params } = (await json(request)) as {
      id: number
      method: string
      params: { name?: string; arguments?: { project?: string } }
    }
    const roots = JSON.parse(String(request.headers['x-brivalto-roots']))
    received.push({ method, tool: params?.name, roots })
    // Only tool calls use up an entry, so the `initialize` that opens a session is answered
    // normally. An `open_project` that the launcher sends by itself does take one.
    const scripted = method === 'tools/call' ? answers.shift() : undefined
    if (scripted) return scripted(response)
    // For `open_project` the launcher reads this id as the project now open; for calls without a
    // project it is just a recognisable text.
    const text = JSON.stringify({ id: params?.arguments?.project ?? 'done' })
    // The launcher treats a reply to `initialize` without a session as a refusal.
    response.setHeader('mcp-session-id', 's')
    response.end(JSON.stringify({ jsonrpc: '2.0', id, result: { content: [{ type: 'text', text }] } }))
  }
  const publish = async (token = 't') => {
    const server = createServer((request, response) => void reply(request, response))
    onTestFinished(() => closeServer(server))
    // This process's own pid makes the endpoint count as alive. The launcher tells endpoints apart
    // by token and URL, so a second one with another token is new even if it gets the same port.
    await write('endpoint.json', { version: 1, url: await listen(server, 0), token, pid: process.pid })
    return server
  }

  const written: Record<string, unknown>[] = []
  const launcher = new ExternalMcpLauncher({
    files: new ExternalMcpFiles(dataDirectory),
    write: (message) => void written.push(message as Record<string, unknown>),
    ...options,
    environment: {},
    cwd: '/work',
  })
  const ask = async (method: string, params?: object, id: unknown = 1) => {
    await launcher.receive({ jsonrpc: '2.0', id, method, params })
    // `receive` resolves after the answer has been written. Most calls reuse id 1, so the latest
    // match is the one that belongs to this request.
    return written.findLast((message) => message.id === id)!
  }
  const call = async (name: string, args = {}) => {
    const { result } = await ask('tools/call', { name, arguments: args })
    return (result as { content: [{ text: string }] }).content[0].text
  }
  return { launcher, written, received, answers, write, publish, ask, call }
}

/**
 * The service has read the request by now, so the launcher can't know whether the tool ran.
 */
const lost = (response: ServerResponse) => void response.destroy()
/**
 * A 404 means that the session was refused before any tool ran, so even a paid call may be sent
 * again.
 */
const expired = (response: ServerResponse) => void response.writeHead(404).end()

// `constructor` is a name that plain objects inherit; it must count as an unknown tool, not as one
// that may be repeated.
test.each([
  { tool: 'generate_image', answer: lost, sent: 1, text: /^Brivalto's response to generate_image was lost/ },
  { tool: 'constructor', answer: lost, sent: 1, text: /Execution status is unknown/ },
  { tool: 'canvas_read', answer: lost, sent: 2, text: /done/ },
  { tool: 'generate_image', answer: expired, sent: 2, text: /done/ },
])('$tool is sent $sent times when its answer is lost or refused', async ({ tool, answer, sent, text }) => {
  const { received, answers, publish, call } = await start()
  await publish()
  answers.push(answer)
  expect(await call(tool)).toMatch(text)
  expect(received.filter((each) => each.tool === tool)).toHaveLength(sent)
})

test('a paid call reaches a service that has moved, after its project is opened again', async () => {
  const { received, answers, publish, call } = await start()
  const first = await publish()
  await call('open_project', { project: 'owl' })
  await closeServer(first)
  await publish('next')
  expect(await call('generate_image')).toContain('done')
  // The entries without a tool are the `initialize` requests, one for each session. The attempt at
  // the closed server leaves no entry, and the new session opens the project before the paid call.
  expect(received.map(({ tool }) => tool)).toEqual([
    undefined,
    'open_project',
    undefined,
    'open_project',
    'generate_image',
  ])

  // A project that is gone must not give way to the folder's.
  const gone = { content: [{ type: 'text', text: 'No such project' }], isError: true }
  // The first entry refuses `generate_image`; the second answers the `open_project` that follows
  // in the new session. Its failure becomes the answer, and the paid call isn't sent again.
  answers.push(expired, (response) => response.end(JSON.stringify({ result: gone })))
  expect(await call('generate_image')).toBe('No such project')
})

test('a read whose service dies is answered by the next one', async () => {
  const { answers, publish, write, call } = await start()
  // The application counts as running, so the launcher waits for a new endpoint instead of needing
  // `startApp`, which isn't given here.
  await write('app.json', { version: 1, pid: process.pid })
  const first = await publish()
  answers.push((response) => {
    // With the port closed as well, the second attempt is refused. The launcher then ignores the
    // old endpoint, although its file remains and its pid is alive, until the next one is
    // published.
    first.close().closeAllConnections()
    lost(response)
    setTimeout(() => void publish('next'), 200)
  })
  expect(await call('canvas_read')).toContain('done')
})

test('the list comes from the file, and a call tells what the person can do', async () => {
  const startApp = vi.fn()
  // The timeout equals the launcher's pause between two looks, so it gives up after about half a
  // second.
  const { ask, call, write } = await start({ startApp, startTimeoutMs: 500 })
  // Neither a catalogue nor a service exists yet. Listing tools must then give an empty list
  // without starting the application.
  expect(await ask('tools/list')).toMatchObject({ result: { tools: [] } })
  await write('tools.json', { version: 1, instructions: 'Use them.', tools: [{ name: 'a' }] })
  expect(await ask('initialize')).toMatchObject({ result: { instructions: 'Use them.' } })
  expect(await ask('tools/list')).toMatchObject({ result: { tools: [{ name: 'a' }] } })
  expect(startApp).not.toHaveBeenCalled()

  await write('app.json', { version: 1, pid: process.pid })
  expect(await call('canvas_read')).toBe(
    'Brivalto could not be started. Open the Brivalto app and try again.',
  )
  expect(startApp).not.toHaveBeenCalled() // it runs, and only its service is missing
  // The files are read anew for each call, so the same launcher notices the switch.
  await write('settings.json', { version: 1, enabled: false })
  expect(await call('canvas_read')).toContain('turn on the MCP Server switch')
})

test("the client's folders reach the service as they are, and a cancelled call is answered", async () => {
  const { launcher, written, received, answers, publish, ask } = await start()
  await publish()
  // The launcher asks for folders only if the client declared `roots` here.
  await ask('initialize', { capabilities: { roots: {} } })
  await launcher.receive({ method: 'notifications/initialized' })
  expect(written.at(-1)).toEqual({ jsonrpc: '2.0', id: 'brivalto-roots-1', method: 'roots/list' })
  // This call comes before the client has named its folders, so it carries the working directory.
  await ask('tools/call', { name: 'get_project' })
  await launcher.receive({
    id: 'brivalto-roots-1',
    result: { roots: [{ uri: 'file:///游戏 é\u2028' }, null] },
  })

  // This answer never comes, so the call stays open until it is cancelled.
  answers.push(() => {})
  const cancelled = ask('tools/call', { name: 'generate_image' }, 'x')
  // Cancelling before the request has arrived would leave nothing in `received` to compare below.
  await expect.poll(() => received.at(-1)?.tool).toBe('generate_image')
  await launcher.receive({ method: 'notifications/cancelled', params: { requestId: 'x' } })
  expect(await cancelled).toMatchObject({ id: 'x', result: { isError: true } })
  // The first two are the session's `initialize` and `get_project`; only the last came after the
  // folders. Its characters beyond ASCII were escaped in the header and return intact, and the
  // null root is gone.
  expect(received.map(({ roots }) => roots)).toEqual([['/work'], ['/work'], ['file:///游戏 é\u2028']])
})

test.each([
  [
    'darwin',
    '/Applications/Brivalto.app/Contents/MacOS/Brivalto',
    undefined,
    '/usr/bin/open',
    '/Applications/Brivalto.app',
  ],
  ['darwin', '/usr/local/bin/node', '/repo/start.mjs', '/usr/local/bin/node', '/repo/start.mjs'],
  ['linux', '/opt/brivalto', undefined, '/opt/brivalto', undefined],
] as const)('on %s, %s opens the application', (platform, executable, appPath, command, argument) => {
  // An executable inside a macOS bundle is opened through its `.app` folder; one outside a bundle
  // is run directly, with the script if there is one.
  expect(appStartCommand(executable, appPath, platform)).toEqual({
    command,
    args: argument ? [argument] : [],
  })
})
