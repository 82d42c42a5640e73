/*
 * Runs `OpenCodeDriver` against a puppet process and an HTTP server inside the test. The puppet
 * prints the server's address, and from then on the driver talks to that server, whose answers
 * come from a route table that a test can override. Incoming requests go into a log, from which
 * tests take them by route, while events are pushed by hand into the open `GET /event` response. A
 * turn test therefore starts the turn, serves the address, waits for the prompt, emits events and
 * then awaits the outcome. The later tests also call the catalog, event stream and approval
 * helpers directly.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { catalogSignature, discoverOpenCodeModels } from '../../../daemon/agent-runtimes/opencode/catalog.ts'
import { readEvents } from '../../../daemon/agent-runtimes/opencode/event-stream.ts'
import { OpenCodeDriver } from '../../../daemon/agent-runtimes/opencode/index.ts'
import { approvalDetails } from '../../../daemon/agent-runtimes/opencode/permissions.ts'
import {
  NativeSessionExpiredError,
  PLANNING_DENIAL,
  type DriverContext,
  type NativeTurnInput,
} from '../../../daemon/agent-runtimes/session/driver.ts'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { recordingSink } from '../codex/driver-rig.ts'
import { IMAGE, JUNK, puppetRig, TOOL_RESULT, type Json } from './puppet.ts'

/**
 * An object is sent as JSON under `data` with status 200. A function writes the whole response
 * itself and gets the request body.
 */
type Answer = object | ((response: ServerResponse, body: string) => void)
/**
 * Without a text the request's own body is echoed. The bridge case below needs that: the refusal
 * then quotes the driver's config, and the expected error must hold no long token from it.
 */
const refuse =
  (status: number, text?: string): Answer =>
  (response, body) =>
    response.writeHead(status).end(text ?? body)
const BRIDGE = 'PUT /experimental/mcp/brivalto'

/** A driver whose process is a puppet, and whose HTTP server runs here. */
async function rigWith(own?: Partial<DriverContext>, ownAnswers: Record<string, Answer> = {}) {
  const rig = await puppetRig((context) => new OpenCodeDriver(context), own)
  const location = { directory: rig.context.workspacePath }
  const requests: { route: string; body: Json }[] = []
  // Set when the driver opens `GET /event`, and replaced on each new connection. Emitting before
  // that throws. Flushing the headers lets the client see an open stream that has no data yet.
  let events: ServerResponse
  // `child` has `main` as its parent and `loop` is its own parent, so a walk up the parents has to
  // stop by itself. Later entries win, which is how `ownAnswers` replaces a default.
  const answers: Record<string, Answer> = {
    'GET /event': (response) => (events = response).flushHeaders(),
    'GET /info': { version: '2.1.0' },
    'GET /location': { ...location, project: { id: 'game' } },
    'GET /agent': ['build', 'plan', 'brivalto-sealed'].map((id) => ({ id })),
    'GET /mcp': [{ name: 'brivalto', status: { status: 'connected' } }, { name: 'my docs' }],
    'POST /session': { id: 'main' },
    'GET /session/main': { location },
    'GET /session/child': { location, parentID: 'main' },
    'GET /session/loop': { location, parentID: 'loop' },
    ...ownAnswers,
  }
  async function respond(request: IncomingMessage, response: ServerResponse) {
    // Drops the query and the `/api` prefix, so `GET /api/event?x=1` is looked up as `GET /event`.
    const route = `${request.method} ${request.url!.split('?')[0]!.slice('/api'.length)}`
    const body = await readText(request)
    // An empty body stays an empty string, because `JSON.parse` would throw on it.
    requests.push({ route, body: body && JSON.parse(body) })
    const answer = answers[route]
    // A route without an answer gets status 200 and an empty body, as the session `elsewhere`
    // does.
    if (typeof answer === 'function') answer(response, body)
    else response.end(answer && JSON.stringify({ data: answer }))
  }
  const server = createServer((request, response) => void respond(request, response))
  const url = await listen(server, 0)
  onTestFinished(() => closeServer(server))

  async function serve() {
    const tool = await rig.launched()
    // Noise and a URL on another host come before the real address, so the driver has to pick the
    // right line and not just the first.
    tool.send(...JUNK, { url: 'http://example.com:1' }, { url })
    return tool
  }
  /** Takes the body of the next request to this route. */
  async function take(route: string): Promise<Json> {
    // The index is looked up again after the wait, and the entry is removed, so a second `take` of
    // the same route waits for a newer request.
    const index = () => requests.findIndex((each) => each.route === route)
    await vi.waitUntil(() => index() >= 0, { timeout: 30_000, interval: 5 })
    return requests.splice(index(), 1)[0]!.body
  }
  // The blank line ends the event. `data` is spread last, so a test can put another `sessionID` in
  // place of `main`.
  const emit = (type: string, data: object = {}) =>
    void events.write(`data: ${JSON.stringify({ type, data: { sessionID: 'main', ...data } })}\n\n`)
  return {
    ...rig,
    requests,
    serve,
    take,
    emit,
    // A function, because the variable is still unset when the rig is returned and changes when
    // the driver reconnects.
    events: () => events,
    /** A turn on a new server, once that has the prompt. */
    begin: async (input?: Partial<NativeTurnInput>) => {
      // The turn has to start first, since `serve` waits for the process that it launches. Once
      // the prompt has arrived, events count towards this turn.
      const turn = rig.run(input)
      return { ...turn, tool: await serve(), prompt: await take('POST /session/main/prompt') }
    },
    reply: (action: string, sessionID = 'main', rest: object = {}) => {
      // The id is fixed, so one request must be answered before the next is emitted for the same
      // session.
      emit('permission.asked', { id: 'asked', action, sessionID, ...rest })
      return take(`POST /session/${sessionID}/permission/asked/reply`)
    },
  }
}

test("reports a turn, with our tools' own results, and revokes its token", async () => {
  const { begin, take, emit, events, callOverHttp } = await rigWith({
    model: 'router/lab/big',
    reasoningLevel: 'high',
    contextWindow: 1000,
  })
  const { outcome, shown, sink, prompt } = await begin({ images: [IMAGE], skills: ['sprites'] })
  // Only the first slash of `router/lab/big` splits the provider from the model; the rest stays in
  // the id.
  expect(await take('POST /session/main/model')).toEqual({
    model: { providerID: 'router', id: 'lab/big', variant: 'high' },
  })
  expect(prompt).toEqual({
    text: 'Load and follow these Skills before you answer: sprites.\n\nHello',
    files: [{ name: 'image-1', uri: 'data:image/png;base64,AAAA' }],
  })
  const { Authorization } = (await take(BRIDGE)).config.headers
  // One real call through the bridge, before two tool events with the same input. The first event
  // shows this result although its keys come in another order; the second finds none left and
  // shows its own error, `Lost`.
  await callOverHttp(Authorization, 'generate_image', { a: 1, b: 2 })

  events().write(JUNK.map((data) => `data: ${data}\n\n`).join(''))
  const part = { assistantMessageID: 'm', ordinal: 0 }
  emit('session.retry.scheduled', { attempt: 0, at: 1, error: { data: { message: 'Busy' } } })
  // Text from a child session must not appear in the turn.
  emit('session.text.delta', { ...part, delta: 'Subagent', sessionID: 'child' })
  emit('session.text.delta', { ...part, delta: 'Red ' })
  // `Red ` was already shown, so the end adds only `fox`. The delta that follows belongs to a
  // finished part and is dropped.
  emit('session.text.ended', { ...part, text: 'Red fox' })
  emit('session.text.delta', { ...part, delta: 'Late' })
  for (const id of ['first', 'second']) {
    emit('session.tool.input.started', { id, name: 'brivalto_generate_image' })
    emit('session.tool.called', { id, input: { b: 2, a: 1 } })
    emit('session.tool.failed', { id, error: 'Lost' })
  }
  // A sink that throws must not stop the reading: the compaction event after it still has to be
  // shown.
  sink.usage.mockImplementation(() => {
    throw new Error('The stream goes on')
  })
  // Spent output is 20 + 5 reasoning = 25, while the usage report keeps 20. The context in use is
  // 100 + 300 read from cache = 400 of 1000.
  emit('session.step.ended', { tokens: { input: 100, output: 20, reasoning: 5, cache: { read: 300 } } })
  // This failure decides the outcome, even though the execution then reports success.
  emit('session.compaction.failed', { error: { message: 'No summary' } })
  emit('session.execution.succeeded')

  expect(await outcome).toEqual({ status: 'failed', error: 'No summary' })
  expect(shown).toEqual([
    ['retryStart', { delayMs: 0, errorMessage: 'Busy' }],
    ['text', 'm:text:0', 'Red '],
    ['text', 'm:text:0', 'fox'],
    ['textDone', 'm:text:0', 'Red fox'],
    ['toolCall', 'first', 'generate_image', { a: 1, b: 2 }],
    ['toolResult', 'first', TOOL_RESULT, false],
    ['toolCall', 'second', 'generate_image', { a: 1, b: 2 }],
    ['toolResult', 'second', { content: [{ type: 'text', text: 'Lost' }] }, true],
    ['compaction', 'end', { error: 'No summary' }],
  ])
  const usage = { input: 100, output: 20, cacheRead: 300, cacheWrite: 0 }
  expect(sink.spent).toHaveBeenCalledWith({ ...usage, output: 25 })
  expect(sink.usage).toHaveBeenCalledWith(usage, 1000, 400)
  // The same header worked during the turn, so the 401 shows that the token ended with it.
  expect(await callOverHttp(Authorization, 'generate_image', {})).toMatchObject({ status: 401 })
})

test('the person is asked only about the sessions of a working turn', async () => {
  const { begin, run, take, emit, reply } = await rigWith()
  const { sink, outcome } = await begin()
  // The person's `allow-always` becomes `always` only for the request that offers something to
  // `save`; without that it becomes `once`.
  sink.requestApproval.mockResolvedValue('allow-always')
  expect(await reply('shell', 'child', { save: ['npm *'] })).toEqual({ decision: 'always' })
  expect(await reply('shell')).toEqual({ decision: 'once' })
  // Neither session leads up to `main`: one has no description and the other is its own parent.
  // Both are rejected.
  for (const stranger of ['elsewhere', 'loop'])
    expect(await reply('shell', stranger)).toEqual({ decision: 'reject' })
  sink.requestApproval.mockRejectedValue(new Error('Gone'))
  expect(await reply('shell')).toEqual({
    decision: 'reject',
    message: expect.stringContaining('The person denied'),
  })
  emit('session.execution.succeeded')
  await outcome
  expect(await reply('shell')).toEqual({ decision: 'reject' })

  // Uses `run`, because the process of the first turn goes on serving and `begin` would wait for a
  // second launch.
  run({ readOnly: true })
  await take('POST /session/main/prompt')
  // A read-only turn refuses edits with the planning message but still lets our plan tool through.
  expect(await reply('edit')).toEqual({ decision: 'reject', message: PLANNING_DENIAL })
  expect(await reply('brivalto_update_plan')).toEqual({ decision: 'once' })
})

test("a sealed turn denies the person's MCP servers and every request, and leaves no session", async () => {
  const { begin, take, reply, driver } = await rigWith({ sealed: { ephemeral: true } })
  const { outcome } = await begin()
  // `my docs` is denied both as written and with an underscore for the space. Our own `brivalto`
  // server is left out.
  expect((await take('PATCH /session/main')).permissions).toEqual(
    ['my docs_*', 'my_docs_*', 'skill'].map((action) => ({ action, resource: '*', effect: 'deny' })),
  )
  expect(await reply('brivalto_update_plan')).toEqual({ decision: 'reject' })
  // Disposing ends the running turn as aborted, and the ephemeral session is then deleted on the
  // server.
  await driver.dispose()
  expect(await outcome).toEqual({ status: 'aborted' })
  await take('DELETE /session/main')
})

test('a lost server fails its turn without telling the password, and the next goes on in the session', async () => {
  const { begin, events, emit, requests } = await rigWith()
  const first = await begin()
  const password = first.tool.env.OPENCODE_SERVER_PASSWORD!
  // The last words go to standard error, which the driver quotes in its error, so the password
  // would show there if it weren't removed.
  first.tool.die(`Crashed with ${password}`)
  expect(await first.outcome).toEqual({
    status: 'failed',
    error: expect.stringMatching(/^OpenCode exited with code 3: Crashed/),
  })
  expect(JSON.stringify(await first.outcome)).not.toContain(password)

  const second = await begin()
  // Cuts only the stream while the process still lives. The driver must end that process itself,
  // which `exited` waits for.
  events().destroy()
  expect(await second.outcome).toEqual({ status: 'failed', error: 'OpenCode event stream disconnected' })
  await second.tool.exited

  const third = await begin()
  emit('session.execution.succeeded')
  expect(await third.outcome).toEqual({ status: 'completed' })
  // Three processes served the turns, yet the session was created once and resumed after each
  // loss.
  expect(requests.filter(({ route }) => route === 'POST /session')).toHaveLength(1)
})

// Each row breaks one step of the start and gives the error expected for it. The last pattern also
// refuses any run of 43 word characters or hyphens, so the echoed token can't slip through.
test.each<[string, Answer, RegExp]>([
  ['GET /event', refuse(401), /^Local CLI check failed: OpenCode event stream failed \(401\)$/],
  [
    'GET /info',
    { version: '3.0.0-beta.1' },
    /^Local CLI compatibility: OpenCode 3.0.0-beta.1 is unsupported/,
  ],
  ['GET /location', { directory: 'game' }, /^Local CLI compatibility: OpenCode did not report its location/],
  ['POST /session', {}, /^Local CLI check failed: OpenCode did not start a session$/],
  ['GET /session/main', refuse(500), /^Local CLI check failed: OpenCode refused \/session\/main: 500$/],
  ['GET /mcp', [], /^OpenCode could not connect Brivalto's tool bridge$/],
  [BRIDGE, refuse(400), /^OpenCode refused \/experimental\/mcp\/brivalto: (?!.*[\w-]{43}).*remote/],
])('a bad answer to %s fails the turn', async (route, answer, error) => {
  const { run, serve } = await rigWith({}, { [route]: answer })
  const { outcome } = run()
  await serve()
  expect(await outcome).toEqual({ status: 'failed', error: expect.stringMatching(error) })
})

test("a server whose plugins aren't ready yet is waited for", async () => {
  let isReady = false
  // The first request gets 503 and flips the flag, so the driver has to ask again. The list is
  // sent bare here, not under `data`.
  const listAgents: Answer = (response) => {
    response.writeHead(isReady ? 200 : 503).end('[{"id":"build"},{"id":"plan"}]')
    isReady = true
  }
  const { begin, emit } = await rigWith({}, { 'GET /agent': listAgents })
  const { outcome } = await begin()
  emit('session.execution.succeeded')
  expect(await outcome).toEqual({ status: 'completed' })
})

test('a process that ends before it has an address fails the turn at once', async () => {
  const { run, launched } = await rigWith()
  const { outcome } = run()
  ;(await launched()).die('')
  expect(await outcome).toEqual({
    status: 'failed',
    error: 'Local CLI check failed: OpenCode exited with code 3: did not start its server',
  })
})

// `main` exists on the server but lacks the `opencode-v2:` prefix, `elsewhere` gets an empty
// answer and `gone` a 404. Each must reject the turn instead of resolving it as failed.
test.each(['main', 'opencode-v2:elsewhere', 'opencode-v2:gone'])(
  'the stored session %s has expired',
  async (resume) => {
    const { run, serve } = await rigWith({ resume }, { 'GET /session/gone': refuse(404) })
    const { outcome } = run()
    await serve()
    await expect(outcome).rejects.toThrow(NativeSessionExpiredError)
  },
)

test('a refused compaction is reported and thrown', async () => {
  const { driver, serve } = await rigWith({}, { 'POST /session/main/compact': refuse(409, 'Busy') })
  const { sink, shown, signal } = recordingSink()
  const error = 'OpenCode refused /session/main/compact: Busy'
  // These run together because the compaction can't go on until the address is served. One `serve`
  // is enough only if `compact` and `warm` share a process.
  await Promise.all([expect(driver.compact(sink, signal)).rejects.toThrow(error), driver.warm(), serve()])
  expect(shown).toEqual([
    ['compaction', 'start'],
    ['compaction', 'end', { error }],
  ])
})

test.each([
  [200, "OpenCode's answer to /model is not JSON"],
  [500, 'OpenCode refused /model: 500'],
])('an unreadable catalog with status %i is never quoted', async (status, message) => {
  // The body is cut-off JSON with a key in it. Comparing the whole error proves that none of it is
  // repeated.
  const { context, serve } = await rigWith({}, { 'GET /model': refuse(status, '[{"made-up-key"') })
  await Promise.all([expect(discoverOpenCodeModels(context)).rejects.toEqual(new Error(message)), serve()])
})

test('a catalog counts once every provider of its models is listed', () => {
  const models = [{ providerID: 'lab', id: 'big' }]
  // An empty provider list doesn't cover `lab`, and no models at all count as nothing yet. With
  // providers undefined, their ids are taken from the models.
  expect([catalogSignature([], models), catalogSignature(undefined, [])]).toEqual([undefined, undefined])
  expect(catalogSignature([{ id: 'lab' }], models)).toBe('[["lab"],["lab/big"]]')
  expect(catalogSignature(undefined, models)).toBe('[["lab"],["lab/big"]]')
})

test('events are read wherever the stream is cut, and one without end is refused', async () => {
  // Covers a comment, an event without data, data over two lines, and U+2028, which is no line
  // break here. The final `3` lacks its blank line and is never delivered.
  const text = ': ping\n\nevent: a\ndata:[1,\ndata: 2]\n\n\ndata: "a\u2028b"\n\ndata: 3\n'
  for (let cut = 0; cut < text.length; cut++)
    expect(await Array.fromAsync(readEvents([text.slice(0, cut), text.slice(cut)]))).toEqual([
      [1, 2],
      'a\u2028b',
    ])
  // 257 pieces of 1 MiB without a line break go just past the limit.
  const endless = Array<string>(257).fill('x'.repeat(1024 * 1024))
  await expect(Array.fromAsync(readEvents(endless))).rejects.toThrow('larger than 256 MiB')
})

// A shell command from `input` wins over the joined resources. For `grep` the resource is a
// pattern, so the workspace is shown as the path, and relative edit paths are resolved against it.
test.each([
  { action: 'shell', resources: ['cd a', 'rm b'], shown: { kind: 'command', command: 'cd a\nrm b' } },
  {
    action: 'shell',
    resources: ['cd a', 'rm b'],
    input: { command: 'cd a; rm b' },
    shown: { kind: 'command', command: 'cd a; rm b' },
  },
  {
    action: 'grep',
    resources: ['fox'],
    shown: { kind: 'file', paths: [{ path: '/game', access: 'read' }] },
  },
  { action: 'external_directory', resources: ['/b', '/c'], shown: { kind: 'file', path: '/b, /c' } },
  {
    action: 'webfetch',
    resources: ['a', 'b'],
    shown: { kind: 'other', reason: 'Native webfetch request: a, b' },
  },
  {
    action: 'edit',
    resources: ['a.js', '/b.js'],
    shown: {
      kind: 'file',
      paths: ['/game/a.js', '/b.js'].map((path) => ({ path, access: 'write' })),
    },
  },
])('the approval of $action', ({ shown, input, ...request }) => {
  expect(approvalDetails(request, '/game', input)).toEqual({ tool: request.action, ...shown })
})
