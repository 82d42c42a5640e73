/*
 * Checks the web host from outside, over plain HTTP and raw sockets: which requests its key lets
 * through, what reaches the service behind it, how it copes with broken connections, and what a
 * restart keeps. `startHost` puts a host before a service that echoes requests. Calling it again
 * with the same state folder plays a further start of the application, beside the first or after
 * it.
 */
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer, get, type IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { availablePort, listen } from '../../../daemon/core/http/loopback.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { startLastingWebHost } from './web-host.ts'

/** The interface's host before a service that answers with what it was asked. */
async function startHost(keptState?: string) {
  const service = createServer(({ url, headers }, response) => {
    response.end(JSON.stringify({ url, authorization: headers.authorization }))
  })
  const url = await listen(service, 0)
  const state = keptState ?? (await temporaryFolder())
  // Only a fresh folder is given a port. Writing one into a kept folder would replace the very
  // value whose survival the restart test checks.
  if (!keptState) await writeFile(join(state, 'interface-port'), String(await availablePort()))
  const folder = join(state, 'pages')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'index.html'), 'The interface')
  const host = await startLastingWebHost(
    { folder, runtime: () => ({ url, token: 'secret', pluginUiUrl: '' }) },
    state,
  )
  onTestFinished(() => {
    host.close()
    service.close()
  })

  /** Sends the path as it is; `fetch` would tidy it. */
  const ask = (path: string, headers: Record<string, string> = {}) =>
    new Promise<IncomingMessage>((resolve, reject) => {
      get({ host: '127.0.0.1', port: new URL(host.url).port, path, headers }, resolve).on('error', reject)
    })
  return { host, ask, state, service, authorization: bearer(host.url) }
}

/**
 * An address ending in `#key=abc` becomes `Bearer abc`. HTTP requests carry no fragment, so the
 * key has to be moved into a header. This serves the lasting and the single-use address alike.
 */
const bearer = (address: string) => `Bearer ${address.split('#key=')[1]}`

test('the printed key lets a tab through to the service, and no cookie carries it', async () => {
  const { host, ask, authorization } = await startHost()
  const page = await ask('/')
  expect(await text(page)).toBe('The interface')
  // Without it a game's endless loop freezes the interface as well.
  expect(page.headers['origin-agent-cluster']).toBe('?1')
  // The echo shows two changes on the way: `/api` is cut from the path, and the tab's key is
  // replaced by the service's own token.
  const answer = await ask('/api/projects?a=1', {
    authorization,
    origin: host.origin,
    'sec-fetch-site': 'same-origin',
  })
  expect(JSON.parse(await text(answer))).toEqual({ url: '/projects?a=1', authorization: 'Bearer secret' })
  // A file of a project that is opened as a page must not act as the interface.
  expect(answer.headers['content-security-policy']).toBe('sandbox')

  const singleUse = { authorization: bearer(host.singleUseUrl()) }
  // A single-use key buys the lasting one, which comes in the body and equals the key in
  // `host.url`. The second attempt with the same key must fail.
  const traded = await ask('/browser-key', singleUse)
  expect([`Bearer ${await text(traded)}`, traded.headers['set-cookie']]).toEqual([authorization, undefined])
  expect((await ask('/browser-key', singleUse)).statusCode).toBe(403)
})

test('nobody else gets in, and no request ends the application', async () => {
  const { ask, authorization } = await startHost()
  // Most refusals differ from an allowed request in one detail. The key ending in `é` has the
  // right number of characters but more bytes in UTF-8, which would trip a comparison that demands
  // equal byte lengths. An encoded slash does not separate folders, so `/..%2fbrowser-key` is just
  // a file that isn't there, and `/%` is a malformed escape. The last case shows that the host
  // still answers after all the others.
  const cases: [path: string, headers: Record<string, string>, status: number][] = [
    ['/api/projects', {}, 403],
    ['/browser-key', {}, 403],
    ['/api/projects', { authorization: `${authorization.slice(0, -1)}é` }, 403],
    ['/api/projects', { authorization, host: 'rebound.test' }, 403],
    ['/api/projects', { authorization, 'sec-fetch-site': 'same-site' }, 403], // a game's page on another port
    ['/api/projects', { authorization, origin: 'http://127.0.0.1:5173' }, 403],
    ['/?code=7', { 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'document' }, 200], // back from a sign-in
    ['/', { 'sec-fetch-site': 'same-site', 'sec-fetch-dest': 'iframe' }, 403],
    ['/api/projects', { authorization, 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'document' }, 403],
    ['/./api/projects', { authorization }, 200],
    ['/..%2fbrowser-key', {}, 404],
    ['/%', {}, 400],
    ['/', {}, 200],
  ]
  for (const [path, headers, status] of cases) {
    // `resume` discards the body, which would otherwise stay unread and hold its connection. The
    // path stands on both sides so that a failure names its case.
    const response = await ask(path, headers)
    expect([path, response.resume().statusCode]).toEqual([path, status])
  }
})

test('a download that the end of the service cuts off never looks whole', async () => {
  const { ask, service, authorization } = await startHost()
  // The echoing listener has to go first, as it would end the response. This one sends a part and
  // leaves the answer open.
  service.removeAllListeners('request').on('request', (_, response) => response.write('half'))
  // Listening starts before the request is made, or the event would be missed. It yields the
  // service's side of the connection, which is then reset.
  const asked = once(service, 'request')
  const answer = await ask('/api/archive', { authorization })
  const [{ socket }] = await asked
  socket.resetAndDestroy()
  await expect(text(answer)).rejects.toThrow('aborted')
})

test('a page that reloads while its files are being sent ends nothing', async () => {
  const { host, ask } = await startHost()
  const leave = async () => {
    const socket = connect(Number(new URL(host.origin).port), '127.0.0.1')
    // The reset follows as soon as the request is written, so the host finds the connection gone
    // while it answers. Fifty attempts at once vary the moment at which that happens.
    socket.write('GET / HTTP/1.1\r\nhost: 127.0.0.1\r\n\r\n', () => socket.resetAndDestroy())
    await once(socket, 'close')
  }
  await Promise.all(Array.from({ length: 50 }, leave))
  expect(await text(await ask('/'))).toBe('The interface')
})

test('the port outlives a restart, and its key does not; a taken port is given up only while it is taken', async () => {
  const { host, state, authorization } = await startHost()
  // The first host still holds the port, so this one has to settle for another.
  const beside = await startHost(state)
  expect(beside.host.origin).not.toBe(host.origin)
  host.close()
  const next = await startHost(state)
  // Returning to the first port proves that the second host's substitute was not remembered as the
  // new choice.
  expect(next.host.origin).toBe(host.origin)
  expect((await next.ask('/api/projects', { authorization })).statusCode).toBe(403)
})
