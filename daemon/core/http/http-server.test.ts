/*
 * Checks the HTTP server together with its access, body, error and logging helpers, by the
 * statuses, bodies and log calls that result. `startFrame` builds a fresh server for each case, to
 * which a test may add the failing or slow route it needs. Requests normally go through `inject`,
 * which needs no port. The tests of unread bodies and of a departed client listen on a free port
 * instead, because they depend on a real connection.
 */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setImmediate } from 'node:timers/promises'
import { promisify } from 'node:util'
import Type from 'typebox'
import { onTestFinished, vi, expect, test } from 'vitest'
import { collectGarbage } from '../../../tests/support/collect-garbage.ts'
import { checkAccess } from './access.ts'
import { acceptBodyTypes } from './body-types.ts'
import { clientSignal } from './client-signal.ts'
import { NormalStateError, RequestError } from './error-reply.ts'
import { logFailedRequests, createHttpServer } from './http-server.ts'
import { refusedAs } from './refused-as.ts'

/**
 * Marks a route whose body is a file: `/cover` has it and gets a webp as a `Buffer`, while
 * `/thing` lacks it and answers the same type with 415.
 */
const takesFile = { config: { takesFile: true } } as const

function startFrame(accessToken?: string) {
  const server = createHttpServer()
  checkAccess(server, { accessToken, allowedOrigins: new Set(['http://allowed.test']) })
  acceptBodyTypes(server)
  server.get('/health', async () => ({ status: 'ok' }))
  server.get('/things/:id', async ({ params }) => (params as { id: string }).id.length)
  server.post('/external-mcp', async () => 'own token')
  server.post('/cover', takesFile, async ({ body }) => (body as Buffer).length)
  const body = Type.Object({ name: Type.String() }, { additionalProperties: false })
  server.post('/thing', { schema: { body } }, async (request) => request.body)
  return server
}

// The scheme's case doesn't matter, but a second space before the token does. The last case shows
// that `/external-mcp`, which passes without this token, loses that exemption once a query follows
// it.
test.each([
  [{ url: '/health' }, 401, { error: 'Unauthorized' }],
  [{ url: '/health', headers: { authorization: 'bearer secret' } }, 200, { status: 'ok' }],
  [{ url: '/health', headers: { authorization: 'Bearer  secret' } }, 401, { error: 'Unauthorized' }],
  [{ url: '/external-mcp?x', method: 'POST' as const }, 401, { error: 'Unauthorized' }],
])('with a token, %j gets %s', async (request, status, body) => {
  const reply = await startFrame('secret').inject(request)
  expect([reply.statusCode, reply.json()]).toEqual([status, body])
})

test('allowed origins get their headers, and a preflight is never refused', async () => {
  const server = startFrame('secret')
  const preflight = (origin: string) => server.inject({ method: 'OPTIONS', url: '/x', headers: { origin } })
  const [allowed, other] = await Promise.all([
    preflight('http://allowed.test'),
    preflight('http://allowed.test/'),
  ])
  expect([allowed.statusCode, allowed.headers['access-control-allow-origin']]).toEqual([
    204,
    'http://allowed.test',
  ])
  // An origin must match exactly: the trailing slash makes this one foreign. Its preflight still
  // gets 204, and the browser refuses the real request because the header is missing.
  expect([other.statusCode, other.headers['access-control-allow-origin']]).toEqual([204, undefined])
  expect((await server.inject({ method: 'POST', url: '/external-mcp' })).body).toBe('own token')
})

// A page whose domain was pointed at this computer shows in `host`, and a foreign page in
// `origin`. A same-origin request passes although its origin isn't in the allowed set, whereas
// `same-site` isn't enough, since another port of the same host counts as that too.
test.each([
  [{}, 200],
  [{ host: 'localhost:43110' }, 200],
  [{ host: 'rebound.test' }, 403],
  [{ origin: 'http://foreign.test' }, 403],
  [{ origin: 'null' }, 403],
  [{ origin: 'http://allowed.test' }, 200],
  [{ 'sec-fetch-site': 'same-origin', origin: 'http://127.0.0.1:43120' }, 200],
  [{ 'sec-fetch-site': 'same-site' }, 403],
])('without a token, a request with %j gets %s', async (headers, status) => {
  expect((await startFrame().inject({ url: '/health', headers })).statusCode).toBe(status)
})

test.each([
  ['10.0.0.7', undefined, 403],
  ['10.0.0.7', 'secret', 200],
  ['::ffff:127.0.0.1', undefined, 200],
])('from %s, with the token %s, a request gets %s', async (remoteAddress, token, status) => {
  const headers = token && { authorization: `Bearer ${token}` }
  const reply = await startFrame(token).inject({ url: '/health', remoteAddress, ...(headers && { headers }) })
  expect(reply.statusCode).toBe(status)
})

test('bodies and parameters are bounded, and unlisted properties dropped', async () => {
  const server = startFrame()
  const post = (url: string, type: string, payload: string | Buffer) =>
    server.inject({ method: 'POST', url, payload, headers: { 'content-type': type } })
  const limit = 5 * 1024 * 1024
  const replies = await Promise.all([
    server.inject(`/things/${'x'.repeat(300)}`),
    server.inject(`/things/${'x'.repeat(301)}`),
    post('/cover', 'image/webp', Buffer.alloc(limit)),
    post('/cover', 'image/webp', Buffer.alloc(limit + 1)),
    post('/cover', 'image/gif', 'x'),
    post('/thing', 'image/webp', Buffer.alloc(limit)),
    post('/thing', 'application/json', '{'),
    post('/thing', 'application/json', '{"name":1}'),
    post('/thing', 'application/json', `{"name":"${'x'.repeat(1024 * 1024)}"}`),
  ])
  // In the order of the requests: 300 characters fit a parameter and 301 are an unknown path; 5
  // MiB fit a cover and one byte more doesn't. A gif is refused by its type, as is a webp on a
  // route that takes no file. Broken JSON and a number for `name`, which isn't coerced, are 400.
  // The last body is 11 bytes over 1 MiB.
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([200, 404, 200, 413, 415, 415, 400, 400, 413])
  // `additionalProperties: false` makes Ajv remove `other` here instead of refusing the body,
  // because the server sets `removeAdditional`.
  expect((await post('/thing', 'application/json', '{"name":"a","other":1}')).json()).toEqual({ name: 'a' })
})

test.each([
  { what: 'a body over its limit', type: 'image/webp', connection: 'keep-alive' },
  { what: 'a body over its limit', type: 'image/webp', connection: 'close' },
  {
    what: 'a stream that its route gives up',
    type: 'application/vnd.brivalto.attachment',
    connection: 'keep-alive',
  },
])(
  '$what is read to its end, so that its sender gets the 413 ($connection)',
  async ({ type, connection }) => {
    const server = startFrame()
    // For the attachment type the body arrives as a stream, and the loop throws at its first
    // chunk, leaving the rest unread by the route. The webp is refused for its size before this
    // handler runs.
    server.post('/upload', takesFile, async ({ body }) => {
      for await (const _chunk of body as Readable) throw new RequestError(413, 'Too large')
    })
    onTestFinished(() => server.close())
    const { port } = new URL(await server.listen({ host: '127.0.0.1', port: 0 }))
    const body = Buffer.alloc(32 * 1024 * 1024)
    const socket = connect(Number(port), '127.0.0.1')
    onTestFinished(() => void socket.destroy())

    // Like a browser, this client reads nothing until it has sent everything.
    const headers = `host: localhost\r\nconnection: ${connection}\r\ncontent-type: ${type}\r\ncontent-length: ${body.length}`
    socket.write(`POST /upload HTTP/1.1\r\n${headers}\r\n\r\n`)
    // Resolves once the whole 32 MiB have been handed over. If the server stopped reading after
    // its refusal, the buffers between the two would fill up and the test would hang here.
    await promisify<Buffer, void>(socket.write.bind(socket))(body)
    expect(String(await once(socket, 'data'))).toMatch(/^HTTP\/1.1 413/)
  },
)

// The first failure takes the given 409 and the second keeps its own 404. Both others are a
// `TypeError`, which counts as a bug only without a `cause`: "fetch failed" has one and becomes
// 409, while the last is rethrown and ends as a 500.
test.each([
  { failure: new Error('Not now'), status: 409 },
  { failure: new RequestError(404, 'Not here'), status: 404 },
  { failure: new TypeError('fetch failed', { cause: new Error('refused') }), status: 409 },
  { failure: new TypeError('x is not a function'), status: 500 },
])('refusedAs(409) answers "$failure.message" with $status', async ({ failure, status }) => {
  const server = startFrame()
  server.get('/failing', () => Promise.reject(failure).catch(refusedAs(409)))
  const reply = await server.inject('/failing')
  expect(reply.statusCode).toBe(status)
  // A 500 keeps Fastify's default body, where `error` holds the status text and `message` the
  // sentence. A refusal has its sentence in `error`.
  expect(reply.json()).toMatchObject(
    status === 500 ? { message: failure.message } : { error: failure.message },
  )
})

test('a route learns that its client has gone although garbage was collected meanwhile', async () => {
  const server = startFrame()
  onTestFinished(() => server.close())
  const begun = Promise.withResolvers<void>()
  const told = Promise.withResolvers<boolean>()
  server.get('/slow', async (_, reply) => {
    // The handler keeps only the combined signal, so nothing here holds on to the one from
    // `clientSignal` when garbage is collected.
    const signal = AbortSignal.any([clientSignal(reply), new AbortController().signal])
    begun.resolve()
    await once(reply.raw, 'close')
    await setImmediate() // what a task has touched stays until its end
    collectGarbage()
    told.resolve(signal.aborted)
  })
  const client = new AbortController()
  const url = await server.listen({ host: '127.0.0.1', port: 0 })
  const answer = fetch(`${url}/slow`, { signal: client.signal }).catch(() => {})
  // Aborting sooner could end the request before it reaches the route, and `told` would never
  // resolve.
  await begun.promise
  client.abort()
  await answer
  expect(await told.promise).toBe(true)
})

// The error has no `statusCode`, so the reply keeps the default 500 body and adds `code` and
// `values`. The folder is the parent of the path that couldn't be read, here the missing `gone`.
test('a file that the system refuses is told with its folder', async () => {
  const server = startFrame()
  server.get('/failing', () => readFile(join(import.meta.dirname, 'gone', 'a')))
  expect((await server.inject('/failing')).json()).toEqual({
    statusCode: 500,
    error: 'Internal Server Error',
    message: expect.stringContaining('ENOENT'),
    code: 'ENOENT',
    values: { folder: join(import.meta.dirname, 'gone') },
  })
})

test('a server that can’t be reached has a code, whatever `fetch` says of it', async () => {
  const server = startFrame()
  // `refusedAs` wraps the failure once more, so the telling `ENOTFOUND` lies two causes below the
  // error that is answered.
  const cause = Object.assign(new Error('getaddrinfo ENOTFOUND api.test'), { code: 'ENOTFOUND' })
  const failure = new TypeError('fetch failed', { cause })
  server.get('/failing', () => Promise.reject(failure).catch(refusedAs(409)))
  expect((await server.inject('/failing')).json()).toMatchObject({ code: 'network_unreachable' })
})

test('a normal state is answered with its status, and not logged', async () => {
  const server = startFrame()
  const logged = [vi.spyOn(server.log, 'warn'), vi.spyOn(server.log, 'error')]
  // `startFrame` creates its server without a logger, so `createHttpServer` hasn't registered this
  // itself.
  logFailedRequests(server)
  server.get('/cover-of-none', () => Promise.reject(new NormalStateError(404, 'No cover')))
  expect((await server.inject('/cover-of-none')).statusCode).toBe(404)
  for (const log of logged) expect(log).not.toHaveBeenCalled()
})

test('a refusal is logged with its cause', async () => {
  const server = startFrame()
  const warn = vi.spyOn(server.log, 'warn')
  logFailedRequests(server)
  const failure = new Error('Not now')
  server.get('/failing', () => Promise.reject(failure).catch(refusedAs(409)))
  await server.inject('/failing')
  // The original failure is the `cause` of the 409, and only its stack is logged, as a string.
  // Below 500 the line is a warning.
  expect(warn).toHaveBeenCalledWith(
    expect.objectContaining({ statusCode: 409, cause: failure.stack }),
    'Request returned an error',
  )
})
