/*
 * Tests `PluginMcpHost` against running servers: child processes, and local HTTP servers, some of
 * which misbehave on purpose. `startHost` gives a test its own folder and host, and closes the
 * host at the end. Its `probe` tries out one definition, while `open` keeps a session and returns
 * `call` for using its tool. Both name the server `kit`, which is also the name that tests ask the
 * status of. The cache folder is shared by the tests and removed after the last one.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { json } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { EVERYTHING_SERVER, startHttpMcpServer } from '../../../tests/plugins/mcp-servers.ts'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { ToolHooks } from '../../agent/tool-hooks.ts'
import { closeServer, listen } from '../../core/http/loopback.ts'
import type { McpServer } from './adapter-config.ts'
import type { McpGates } from './gated-extension.ts'
import { PluginMcpHost } from './plugin-mcp-host.ts'
import type { McpProbe } from './probes.ts'
import { withoutRepetition } from './repeated-content.ts'

const EVERYTHING = { command: process.execPath, args: [EVERYTHING_SERVER] }
const ECHO = { server: 'kit', tool: 'echo', args: { message: 'hi' } }

// The adapter is loaded once for the process, and goes on writing to its first cache.
const cacheDirectory = await mkdtemp(join(tmpdir(), 'brivalto-test-'))
afterAll(() => rm(cacheDirectory, { recursive: true }))

/**
 * The two variables of the environment serve the test of a process's values: `INHERITED` must
 * reach a server unchanged, and `BRIVALTO_DATA_DIR` must not reach it.
 */
async function startHost() {
  const agentDir = await temporaryFolder()
  vi.stubEnv('PI_CODING_AGENT_DIR', agentDir)
  vi.stubEnv('PI_MCP_ADAPTER_TEST_AUTH_STORE', 'memory')
  const host = new PluginMcpHost({
    cacheDirectory,
    environment: { INHERITED: '!yes', BRIVALTO_DATA_DIR: agentDir },
  })
  onTestFinished(async () => {
    await host.close()
    vi.unstubAllEnvs()
  })
  return {
    host,
    agentDir,
    // `redact` returns its text unchanged, so tests see messages as the host makes them. The fixed
    // key matters for a sign-in, which joins two probes by it.
    probe: (definition: McpServer, action: McpProbe['action'] = 'test', input?: string) =>
      host.probe({ key: 'kit', name: 'kit', definition, agentDir, action, input, redact: (text) => text }),
    open: async (kit: McpServer, gates?: McpGates) => {
      const { tool, close } = await host.tool({ mcpServers: { kit } }, agentDir, gates)
      async function call(input: object, signal?: AbortSignal) {
        const { content, isError } = await tool.execute('1', input, signal, undefined, undefined as never)
        return { text: (content[0] as { text: string }).text, isError }
      }
      // Connects before the test's first call. A server that fails to start doesn't make this
      // throw, so a test can open a broken one and then read its status.
      await call({ connect: 'kit' })
      return { call, close }
    },
  }
}

test('a call passes the guard and the hooks once, and each of them can refuse it', async () => {
  const { open } = await startHost()
  const guard = vi.fn<() => string | undefined>()
  const toolHooks = { before: vi.fn<ToolHooks['before']>(), after: vi.fn<ToolHooks['after']>() }
  const { call } = await open(EVERYTHING, { guard, toolHooks })

  expect(await call(ECHO)).toEqual({ text: 'Echo: hi' })
  const record = { ...ECHO, callId: toolHooks.before.mock.calls[0]![0].callId, source: 'mcp' }
  expect(toolHooks.before).toHaveBeenCalledExactlyOnceWith(record, expect.any(AbortSignal))
  expect(toolHooks.after).toHaveBeenCalledExactlyOnceWith({
    ...record,
    status: 'succeeded',
    text: 'Echo: hi',
  })
  // An error that the tool itself answers comes back as a result, not as a rejection, and still
  // reaches `after`.
  const failing = { server: 'kit', tool: 'get-resource-reference', args: { resourceId: -1 } }
  expect(await call(failing)).toMatchObject({ isError: true })
  expect(toolHooks.after).toHaveBeenLastCalledWith(expect.objectContaining({ status: 'failed' }))

  toolHooks.before.mockRejectedValueOnce(new Error('Not this one'))
  await expect(call(ECHO)).rejects.toThrow('Not this one')
  // The refusal is set up while the hook runs, so it can only come from a guard check made after
  // the hook.
  toolHooks.before.mockImplementationOnce(async () => void guard.mockReturnValueOnce('Changed meanwhile'))
  await expect(call(ECHO)).rejects.toThrow('Changed meanwhile')
  const stop = new AbortController()
  toolHooks.before.mockImplementationOnce(async () => stop.abort())
  await expect(call(ECHO, stop.signal)).rejects.toThrow()
  // The empty input names no tool, and the guard is consulted even so.
  guard.mockImplementationOnce(() => {
    throw new Error('The guard broke')
  })
  await expect(call({})).rejects.toThrow('The guard broke')
  // These are the success and the failure from above. None of the refused or stopped calls reached
  // `after`.
  expect(toolHooks.after).toHaveBeenCalledTimes(2)
})

// Key order and spacing don't count, and `result` may wrap one text or a list of them. Data that
// says more than the text is kept, as with `Sunny` and its wind, and so is data beside a further
// text such as `1 found`. An empty list repeats nothing.
test.each<{ texts: string[]; data: unknown; isRepeated: boolean }>([
  { texts: ['{ "a": 1, "b": [] }'], data: { b: [], a: 1 }, isRepeated: true },
  { texts: ['5'], data: { result: '5' }, isRepeated: true },
  { texts: ['x', '{"y":1}'], data: { result: ['x', { y: 1 }] }, isRepeated: true },
  { texts: ['x'], data: { result: ['x'] }, isRepeated: true },
  { texts: ['Sunny'], data: { weather: 'Sunny', wind: 3 }, isRepeated: false },
  { texts: ['1 found', '{"a":1}'], data: { a: 1 }, isRepeated: false },
  { texts: [], data: { result: [] }, isRepeated: false },
])('what a server says as text isn’t repeated as data: $texts, $data', ({ texts, data, isRepeated }) => {
  const content = texts.map((text) => ({ type: 'text', text }))
  const answer = { content, structuredContent: data }
  expect(withoutRepetition(answer)).toEqual(isRepeated ? { content } : answer)
})

test('a call that waits for a server that never answers can be stopped', async () => {
  const { host, agentDir } = await startHost()
  // Reads its input and answers nothing. `open` would wait for this server to connect, so the test
  // takes the tool from the host directly.
  const silent = { command: process.execPath, args: ['-e', 'process.stdin.resume()'] }
  const { tool } = await host.tool({ mcpServers: { silent } }, agentDir)
  const stop = new AbortController()
  const call = tool.execute('1', { connect: 'silent' }, stop.signal, undefined, undefined as never)
  stop.abort(new Error('Stopped'))
  await expect(call).rejects.toThrow('Stopped')
})

test.each([{ literalEnv: true }, { literalEnv: false }])(
  "a process gets its values as typed, and none of the service's own variables: %o",
  async (options) => {
    const { open, agentDir } = await startHost()
    // If the leading `!` were taken as a command, `touch` would create the file `ran`, which is
    // looked for below. `!!x` must keep both marks.
    const env = { PASSWORD: `!touch ${join(agentDir, 'ran')}`, TWICE: '!!x' }
    const { call } = await open({ ...EVERYTHING, ...options, env })
    const seen = JSON.parse((await call({ server: 'kit', tool: 'get-env' })).text)
    expect(seen).toMatchObject({ ...env, INHERITED: '!yes' })
    expect(Object.keys(seen)).not.toContain('BRIVALTO_DATA_DIR')
    expect(existsSync(join(agentDir, 'ran'))).toBe(false)
  },
)

test('`npx` downloads a server by itself, what it has installed starts without it, and a failure is told whole', async () => {
  const { probe, agentDir } = await startHost()
  const write = async (path: string, text: string) => {
    await mkdir(dirname(join(agentDir, path)), { recursive: true })
    await writeFile(join(agentDir, path), text, { mode: 0o755 })
  }
  // The folder comes first, so the `npm` and `npx` scripts written below are found before the
  // installed ones. It's also npm's cache, where `npx` keeps packages under `_npx`.
  const PATH = `${agentDir}:${process.env.PATH}`
  vi.stubEnv('PATH', PATH)
  vi.stubEnv('NPM_CONFIG_CACHE', agentDir)
  const start = () => probe({ command: 'npx', args: ['-y', 'kit-server'], env: { PATH } })
  await write('npm', '#!/bin/sh\ntouch "$(dirname "$0")/asked"')
  await write('npx', `#!/bin/sh\nexec ${process.execPath} ${EVERYTHING_SERVER}`)
  expect((await start()).status).toBe('connected')
  expect(existsSync(join(agentDir, 'asked'))).toBe(false)

  // This package exits with an error, so the outcome tells which way was taken. Without
  // `.package-lock.json` the host still goes through `npx` and connects; once that file exists, it
  // starts `kit.js` directly and fails.
  const installed = '_npx/1/node_modules'
  await write(`${installed}/kit-server/package.json`, '{"bin":"kit.js"}')
  await write(`${installed}/kit-server/kit.js`, 'console.error("E1\\n".repeat(9) + "E2"); process.exit(1)')
  expect((await start()).status).toBe('connected')
  await write(`${installed}/.package-lock.json`, '{}')
  const { status, message } = await start()
  expect([status, message]).toEqual(['failed', expect.stringMatching(/\n(E1\n){9}E2$/)])
})

test('headers and tokens arrive as typed, and a confined server gets no variable, redirect or sign-in', async () => {
  const { probe } = await startHost()
  const { url, requests } = await startHttpMcpServer()
  const connection = {
    url: `${url}/mcp`,
    headers: { key: '!echo ran' },
    auth: 'bearer',
    bearerToken: '!echo ran',
  }
  expect(await probe(connection)).toMatchObject({ status: 'connected', toolCount: 1 })
  expect(requests[0]!.headers).toMatchObject({ key: '!echo ran', authorization: 'Bearer !echo ran' })

  const headers = { key: '!echo ran', home: '${PI_CODING_AGENT_DIR} $env:PI_CODING_AGENT_DIR' }
  const confined = async (path: string) => {
    requests.length = 0
    const { status } = await probe({ url: url + path, headers, allowedOrigins: [url] })
    // Decoded because braces may arrive escaped, and without repeats because a path may be asked
    // for more than once.
    return { status, asked: [...new Set(requests.map((request) => decodeURIComponent(request.url)))] }
  }
  const withVariable = '/mcp?a=${PI_CODING_AGENT_DIR}'
  expect(await confined(withVariable)).toEqual({ status: 'connected', asked: [withVariable] })
  expect(requests[0]!.headers).toMatchObject(headers)
  expect(await confined('/moved')).toEqual({ status: 'failed', asked: ['/moved'] })
  // Unconfined, this path leads to `needs-auth`, as the sign-in test shows. Here it fails, and no
  // other path is asked for, so no sign-in is looked up.
  expect(await confined('/private')).toEqual({ status: 'failed', asked: ['/private'] })
})

// `fetch` refuses port 9 by itself, so this needs no server and fails before any connection. `bad
// port` is the cause beneath the general `fetch failed`, and the message must carry both.
test.each([{}, { allowedOrigins: ['http://localhost:9'] }])(
  'a server that can’t be reached says why: %j',
  async (confinement) => {
    const { probe } = await startHost()
    const { message } = await probe({ url: 'http://localhost:9/mcp', ...confinement })
    expect(message).toContain('fetch failed (bad port)')
  },
)

test('a server is given up that lists too much, never ends a message or breaks off its answer', async () => {
  // The path picks the fault: `/many` lists 2001 tools, one over the limit, `/endless` doesn't
  // finish its tool list, and `/lost` lists one tool but breaks off when it's called.
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    if (request.method !== 'POST') return response.writeHead(405).end()
    const { id, method, params } = (await json(request)) as { id?: number; method: string; params: object }
    if (method === 'tools/call') {
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      return response.write(':\n\n', () => response.destroy())
    }
    const tools = Array.from({ length: request.url === '/lost' ? 1 : 2001 }, (_, at) => ({
      name: `${at}`,
      inputSchema: { type: 'object' },
    }))
    // One result serves both the handshake and the tool list. Giving `params` back returns the
    // protocol version that the client asked for.
    const result = { ...params, capabilities: { tools: {} }, serverInfo: { name: '', version: '' }, tools }
    response.writeHead(id === undefined ? 202 : 200, { 'content-type': 'application/json' })
    if (method !== 'tools/list' || request.url !== '/endless')
      return response.end(id === undefined ? undefined : JSON.stringify({ jsonrpc: '2.0', id, result }))
    // Writes until the buffer is full and goes on at each `drain`. At 100,000 bytes a piece, the
    // 105th passes 10 MiB, which is 10,485,760 bytes.
    const fill = () => {
      while (response.write('x'.repeat(100_000)));
    }
    fill()
    response.on('drain', fill)
  }
  const server = createServer((...call) => void answer(...call))
  const url = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  const { probe, open } = await startHost()
  const message = async (path: string) => (await probe({ url: url + path })).message
  expect(await message('/many')).toContain('The MCP server lists more than 2000 tools')
  expect(await message('/endless')).toContain('The MCP server sent a message of over 10 MiB')

  // Watches from before the server is opened, so that timers of the start are counted with those
  // of the call. Just one may last ten minutes, or 600,000 ms.
  const timers = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => timers.mockRestore())
  const { call } = await open({ url: `${url}/lost` })
  const { text } = await call({ server: 'kit', tool: '0' })
  expect(text).toContain('broke off before it answered')
  const patience = timers.mock.calls.filter(([, timeout]) => timeout === 600_000)
  expect(patience).toHaveLength(1) // a start that hangs holds up the other servers
})

/**
 * Set below as the time after which `fetch` gives up on a silent body. The answer takes five times
 * as long, 2,500 ms, so it arrives only if the host doesn't keep to that limit.
 */
const LONGEST_SILENCE = 500

test('a call’s answer arrives after a long silence and without the data it promised, and a lost one is told', async () => {
  let stream: ServerResponse | undefined
  let isLost = false
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    // With this transport, answers travel on the stream that GET opens, and a POST gets an empty
    // 202. The `endpoint` event tells the client where to post.
    if (request.method === 'GET') {
      stream = response.writeHead(200, { 'content-type': 'text/event-stream' })
      // Opens the stream but withholds the `endpoint` event, so connecting can't finish.
      if (request.url === '/silent') return stream.flushHeaders()
      return stream.write('event: endpoint\ndata: /\n\n')
    }
    const { id, method, params } = (await json(request)) as { id?: number; method: string; params: object }
    response.writeHead(202).end()
    if (id === undefined) return
    // The call was accepted with 202 before its answer is lost, so the client can't know whether
    // the tool ran.
    if (method === 'tools/call' && isLost) return stream!.destroy()
    if (method === 'tools/call') await delay(LONGEST_SILENCE * 5)
    // The output schema promises structured data, but the result brings just `content`. The call
    // must return the text nonetheless.
    const tools = [{ name: 'film', inputSchema: { type: 'object' }, outputSchema: { type: 'object' } }]
    const content = [{ type: 'text', text: 'Done' }]
    const server = { capabilities: { tools: {} }, serverInfo: { name: '', version: '' } }
    stream!.write(
      `data: ${JSON.stringify({ jsonrpc: '2.0', id, result: { ...params, ...server, tools, content } })}\n\n`,
    )
  }
  const server = createServer((...call) => void answer(...call))
  const url = await listen(server, 0)
  onTestFinished(() => closeServer(server))
  const usual = getGlobalDispatcher()
  setGlobalDispatcher(new Agent({ bodyTimeout: LONGEST_SILENCE }))
  onTestFinished(() => setGlobalDispatcher(usual))

  const { open } = await startHost()
  const { call } = await open({ url, httpTransport: 'sse' })
  expect(await call({ server: 'kit', tool: 'film' })).toEqual({ text: 'Done' })
  isLost = true
  expect((await call({ server: 'kit', tool: 'film' })).text).toContain('look before you call it again')

  const silent = await open({ url: `${url}/silent`, httpTransport: 'sse', requestTimeoutMs: 100 })
  expect((await silent.call({ connect: 'kit' })).text).toContain("didn't answer in time")
})

test('a sign-in takes two probes of one key and an unchanged definition, within ten minutes', async () => {
  const { host, probe, open } = await startHost()
  const { url, ping, expire, revoke } = await startHttpMcpServer({ refresh_token: 'renew' })
  const server = { url: `${url}/private` }
  const expired = 'Authorization expired. Start authorization again.'
  expect(await probe(server)).toMatchObject({ status: 'needs-auth', toolCount: 0 })

  await probe(server, 'auth-start')
  // The refused attempt also uses up the sign-in: even the unchanged definition can't complete it
  // afterwards.
  await expect(probe({ ...server, idleTimeout: 1 }, 'auth-complete', 'code')).rejects.toThrow(
    'MCP configuration changed. Start authorization again.',
  )
  await expect(probe(server, 'auth-complete', 'code')).rejects.toThrow(expired)

  const timers = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => timers.mockRestore())
  await probe(server, 'auth-start')
  // Runs the callback of the ten-minute timer at once instead of waiting for it.
  timers.mock.calls.findLast(([, delay]) => delay === 600_000)![0]()
  await expect(probe(server, 'auth-complete', 'code')).rejects.toThrow(expired)

  const started = await probe(server, 'auth-start')
  expect(started).toEqual({ status: 'needs-auth', toolCount: 0, authorizationUrl: expect.any(String) })
  // The redirect isn't followed, because its target, which carries the answer to the
  // authorization, is what `auth-complete` takes as input.
  const answer = (await fetch(started.authorizationUrl!, { redirect: 'manual' })).headers.get('location')!
  expect(await probe(server, 'auth-complete', answer)).toMatchObject({ status: 'connected', toolCount: 1 })
  expect(await probe(server)).toMatchObject({ status: 'connected', toolCount: 1 })

  const { call } = await open(server)
  // After `expire`, the tool's own error still gets through, so the call reached the server and
  // the session counts as connected. After `revoke`, the same call fails and the status asks for a
  // new sign-in.
  expire()
  ping.mockImplementationOnce(() => {
    throw new Error('Out of order')
  })
  expect(await call({ server: 'kit', tool: 'ping' })).toEqual({ text: 'Error: Out of order', isError: true })
  expect(host.status('kit')).toMatchObject({ status: 'connected' })
  revoke()
  expect(await call({ server: 'kit', tool: 'ping' })).toMatchObject({ isError: true })
  expect(host.status('kit')).toMatchObject({ status: 'needs-auth' })
})

test('the status is the best of the live sessions, and closing ends every server', async () => {
  const { host, agentDir, open, probe } = await startHost()
  const broken = { command: process.execPath, args: ['-e', 'console.error("x".repeat(9000))'] }
  const failed = await probe(broken)
  expect(failed).toMatchObject({ status: 'failed', toolCount: 0 })
  expect(failed.message!.length).toBeLessThanOrEqual(4000)
  expect(host.status('kit')).toBeUndefined()

  const working = await open(EVERYTHING)
  await open(broken)
  expect(host.status('kit')).toMatchObject({ status: 'connected' })
  await working.close()
  expect(host.status('kit')).toMatchObject({ status: 'failed' })

  // This server never answers, and doesn't end with its input.
  const pidFile = join(agentDir, 'pid')
  // The interval keeps the process alive after its input closes, so closing that alone wouldn't
  // end it. With `-e`, the first extra argument is `process.argv[1]`.
  const hang = 'fs.writeFileSync(process.argv[1], `${process.pid}`); setInterval(() => {}, 1000)'
  // The `catch` is attached right away because closing the host may reject the probe before it's
  // awaited.
  const hanging = probe({ command: process.execPath, args: ['-e', hang, pidFile] }).catch(() => {})
  // The file can exist before its text does. `Number('')` is 0, which is falsy, so the wait goes
  // on until there's a process id.
  const pid = await vi.waitUntil(
    async () => existsSync(pidFile) && Number(await readFile(pidFile, 'utf8')),
    30_000,
  )
  await host.close()
  await hanging
  expect(isProcessRunning(pid)).toBe(false)
  expect(host.status('kit')).toBeUndefined()
  await expect(open(EVERYTHING)).rejects.toThrow('MCP host is closed')
  await expect(probe(EVERYTHING)).rejects.toThrow('MCP host is closed')
})
