import Type from 'typebox'
import { expect, test } from 'vitest'
import { checkAccess } from './access.ts'
import { acceptBodyTypes } from './body-types.ts'
import { createHttpServer } from './http-server.ts'

function startFrame(accessToken?: string) {
  const server = createHttpServer()
  checkAccess(server, { accessToken, allowedOrigins: new Set(['http://allowed.test']) })
  acceptBodyTypes(server)
  server.get('/health', async () => ({ status: 'ok' }))
  server.get('/things/:id', async ({ params }) => (params as { id: string }).id.length)
  server.post('/external-mcp', async () => 'own token')
  server.post('/cover', async ({ body }) => (body as Buffer).length)
  const body = Type.Object({ name: Type.String() }, { additionalProperties: false })
  server.post('/thing', { schema: { body } }, async (request) => request.body)
  return server
}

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
  expect([other.statusCode, other.headers['access-control-allow-origin']]).toEqual([204, undefined])
  expect((await server.inject({ method: 'POST', url: '/external-mcp' })).body).toBe('own token')
})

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
    post('/thing', 'application/json', '{'),
    post('/thing', 'application/json', '{"name":1}'),
    post('/thing', 'application/json', `{"name":"${'x'.repeat(1024 * 1024)}"}`),
  ])
  expect(replies.map(({ statusCode }) => statusCode)).toEqual([200, 404, 200, 413, 415, 400, 400, 413])
  expect((await post('/thing', 'application/json', '{"name":"a","other":1}')).json()).toEqual({ name: 'a' })
})
