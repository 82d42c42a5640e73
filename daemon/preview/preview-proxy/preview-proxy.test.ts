/*
 * Runs the preview proxy in front of small game servers on this computer, and checks what the
 * game, its pages and the proxy's listeners get to see. The tests start with `proxyTo`; a fetch of
 * HTML then stands for a page load, `say` posts a message as a page would, and `listenAs` opens
 * the event stream of a page. Pages are numbered from 1 as they load, anew for each proxy, so the
 * order of the fetches decides which number a later call must use.
 */
import { once } from 'node:events'
import { createServer, request as httpRequest, type RequestListener } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { closeServer, listen } from '../../core/http/loopback.ts'
import { createPreviewProxy, type PreviewProxyOptions } from './index.ts'

const HTML = { 'content-type': 'text/html' }
const NAVIGATE = { 'sec-fetch-mode': 'navigate' }
const BRIDGE = '/__brivalto_preview_bridge__.js'

async function proxyTo(game: RequestListener, options: PreviewProxyOptions = {}) {
  const server = createServer(game)
  const target = await listen(server, 0)
  const problems = vi.fn()
  const proxy = await createPreviewProxy(target, problems, options)
  // Some tests close the proxy or the server themselves, so both closings must bear a second call.
  onTestFinished(async () => {
    await proxy.close()
    await closeServer(server)
  })
  // The origin is the proxy's own unless a test passes another, which should get 403.
  const say = (page: number, message: object, origin = proxy.url) =>
    fetch(`${proxy.url}${BRIDGE}?document=${page}`, {
      method: 'POST',
      headers: { origin },
      body: JSON.stringify(message),
    })
  return { proxy, target, server, problems, say }
}

/** The frames that a page hears, one after the other. */
async function listenAs(url: string, page: number) {
  const response = await fetch(`${url}${BRIDGE}?document=${page}&events=1`)
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
  return {
    status: response.status,
    // Takes one read as one frame, and JSON.parse ignores the blank line at its end. Read a frame
    // before causing the next one, or two may arrive in a single read.
    next: async () => JSON.parse((await reader.read()).value!.slice('data: '.length)),
  }
}

const tag = `<script src="${BRIDGE}?document=1"></script>`
// The tag belongs right after the opening head tag, else after the doctype, else at the very
// start; a header element must not pass for a head. A quoted nonce is copied to the tag. Its `$&`
// would be expanded by a plain string replacement, which is why the expected value is built with a
// function. An unquoted nonce isn't copied.
test.each([
  { page: '<html><head lang="a"><title>', shown: `<html><head lang="a">${tag}<title>` },
  { page: '<header>Hi</header>', shown: `${tag}<header>Hi</header>` },
  { page: '<!doctype html>\n<h1>Hi', shown: `<!doctype html>${tag}\n<h1>Hi` },
  {
    page: `<head><script nonce='a$&b'></script>`,
    shown: `<head>${tag.replace('src', () => `nonce='a$&b' src`)}<script nonce='a$&b'></script>`,
  },
  { page: '<head><script nonce=ab></script>', shown: `<head>${tag}<script nonce=ab></script>` },
])('the bridge goes first in $page', async ({ page, shown }) => {
  const { proxy } = await proxyTo((_, response) => response.writeHead(200, HTML).end(page))
  const response = await fetch(proxy.url)
  expect(await response.text()).toBe(shown)
  expect(response.headers.get('cache-control')).toBe('no-store')
})

test('a page keeps its bytes, whatever its encoding, and a huge one passes as it is', async () => {
  const latin = Buffer.from('<head><p>\xe9t\xe9', 'latin1')
  // The head tag's 6 characters and 2 ** 21 - 5 more make 2 ** 21 + 1, one over 2 MiB, and the
  // page comes back without the bridge.
  const huge = `<head>${'x'.repeat(2 ** 21 - 5)}`
  const { proxy } = await proxyTo((request, response) =>
    response.writeHead(200, HTML).end(request.url === '/latin' ? latin : huge),
  )
  const bytes = Buffer.from(await (await fetch(`${proxy.url}/latin`)).arrayBuffer())
  // Skips the 6 bytes of the head tag, since the bridge is inserted after them. In latin1 each é
  // is the single byte e9, which decoding the page as UTF-8 would destroy.
  expect(bytes.includes(latin.subarray(6))).toBe(true)
  expect(await (await fetch(`${proxy.url}/huge`)).text()).toBe(huge)
  expect(await (await fetch(proxy.url, { headers: { 'sec-fetch-dest': 'empty' } })).text()).toBe(huge)
})

test('the game sees requests as its own, and redirects stay with the client', async () => {
  const { proxy, target } = await proxyTo((request, response) => {
    if (request.url === '/go') return response.writeHead(302, { location: '/next?a' }).end()
    if (request.url === '/away') return response.writeHead(302, { location: 'https://example.com/' }).end()
    const { host, origin, referer, cookie, 'accept-encoding': encoding } = request.headers
    response.setHeader('set-cookie', 'seat=2; Path=/')
    response.end(JSON.stringify({ url: request.url, host, origin, referer, cookie, encoding }))
  })
  // Browsers share cookies between the ports of a host, so the proxy's port in the name keeps
  // games apart. The cookie with port 1 must not reach this game, and the value `a=b` must survive
  // its own equals sign.
  const own = `brivalto-${new URL(proxy.url).port}-`
  const headers = {
    origin: proxy.url,
    referer: `${proxy.url}/a?b&__brivalto_client=c1`,
    cookie: `${own}level=3; brivalto-1-level=another game; ${own}lives=a=b`,
  }
  const seen = await fetch(`${proxy.url}/x?import&__brivalto_client=c1&__brivalto_view=editor`, { headers })
  expect(await seen.json()).toEqual({
    url: '/x?import',
    host: new URL(target).host,
    origin: target,
    referer: `${target}/a?b`,
    cookie: 'level=3; lives=a=b',
    encoding: 'identity',
  })
  expect(seen.headers.getSetCookie()).toEqual([`${own}seat=2; Path=/`])
  const location = async (path: string) =>
    (await fetch(proxy.url + path, { redirect: 'manual' })).headers.get('location')
  // The game's `?a` comes back as `a=`, followed by the client's parameters, so the next page
  // still belongs to c1. A redirect to another site stays untouched.
  expect(await location('/go?__brivalto_client=c1&__brivalto_view=player')).toBe(
    `${proxy.url}/next?a=&__brivalto_client=c1&__brivalto_view=player`,
  )
  expect(await location('/away?__brivalto_client=c1')).toBe('https://example.com/')
})

test('only this computer reaches a preview, also by a name of its own', async () => {
  const { proxy } = await proxyTo((_, response) => response.end('game'))
  // Connects to the loopback address but names a foreign host, as a browser does when such a
  // domain resolves to this computer.
  const request = httpRequest(proxy.url, { headers: { host: 'attacker.example' } }).end()
  expect((await once(request, 'response'))[0].statusCode).toBe(403)
  expect((await fetch(proxy.url.replace('127.0.0.1', 'localhost'))).status).toBe(200)
})

// Another port of the same host is same-site but not same-origin. Such a request for a script is
// refused, while a navigation with the same header passes, because the interface shows the game in
// a frame. Without that header, the origin decides.
test.each([
  { asks: 'another game', headers: { 'sec-fetch-site': 'same-site' }, status: 403 },
  { asks: 'another game in an old browser', headers: { origin: 'http://127.0.0.1:1' }, status: 403 },
  { asks: 'the interface’s frame', headers: { 'sec-fetch-site': 'same-site', ...NAVIGATE }, status: 200 },
  { asks: 'the game’s own page', headers: { 'sec-fetch-site': 'same-origin' }, status: 200 },
])('$asks gets $status', async ({ headers, status }) => {
  const { proxy } = await proxyTo((_, response) => response.end('const secret = 1'))
  const request = httpRequest(`${proxy.url}/game.js`, { headers }).end()
  expect((await once(request, 'response'))[0].statusCode).toBe(status)
})

test('other players leave the editor its page, also those with a copy of its address', async () => {
  const { proxy } = await proxyTo((_, response) => response.writeHead(200, HTML).end('<head>'))
  const editor = `${proxy.url}/?__brivalto_client=c1&__brivalto_view=editor`
  await fetch(editor)
  await fetch(proxy.url)
  const tab = { 'sec-fetch-dest': 'document' }
  await fetch(`${editor}&room=ABC`, { headers: tab })
  await fetch(editor)
  await fetch(proxy.url, { headers: { ...tab, 'sec-fetch-site': 'same-origin' } }) // opened before the game's restart
  // Page 1 is the editor's first load, and page 4, its second, supersedes it. Page 3 has the
  // editor's address but was opened as a tab of its own; if it counted as c1, page 4 would have
  // ended it too and its stream would be refused.
  const pages = await Promise.all([2, 3, 4, 5].map((page) => listenAs(proxy.url, page)))
  for (const page of pages) expect(await page.next()).toMatchObject({ reload: 0 })
  proxy.reload()
  for (const page of pages) expect(await page.next()).toEqual({ reload: 1 })
})

test('failures of the game become problems of their page, until it works again', async () => {
  let status = 500
  const { proxy, server, problems } = await proxyTo((request, response) => {
    if (request.url === '/') return response.writeHead(200, HTML).end('<head>')
    response.writeHead(status).end(JSON.stringify({ message: 'Unexpected token', frame: '1 | {' }))
  })
  await fetch(`${proxy.url}/?__brivalto_client=c1&__brivalto_view=editor`)
  // The request names no page, yet its failure is expected under c1, the only page loaded so far.
  const module = () => fetch(`${proxy.url}/game.js`)
  await module()
  const problem = {
    kind: 'compile',
    message: 'Unexpected token\n\n1 | {',
    client: 'c1',
    source: 'editor',
    path: '/',
  }
  expect(problems).toHaveBeenLastCalledWith(problem, [problem])
  status = 200
  await module()
  // With no problem left the listener gets a single undefined and no list; the list comes only
  // while a problem belongs to a named client.
  expect(problems).toHaveBeenLastCalledWith(undefined)

  await closeServer(server)
  const unreachable = await fetch(`${proxy.url}/game.js`)
  expect([unreachable.status, await unreachable.text()]).toEqual([
    502,
    'The preview server could not be reached.',
  ])
  // The page gets just the short sentence, while the diagnostic adds the cause of the failed
  // connection.
  expect(problems.mock.lastCall?.[0]).toMatchObject({
    kind: 'load',
    message: expect.stringContaining('The preview server could not be reached: connect ECONNREFUSED'),
  })
})

test('a file that a crash of the game cuts off never looks whole', async () => {
  const { proxy, server } = await proxyTo((_, response) => response.write('let score'))
  // Set up before the fetch, since `once` would miss a request that had already arrived.
  const asked = once(server, 'request')
  const response = await fetch(`${proxy.url}/game.js`)
  const [{ socket }] = await asked
  // The game has sent its headers and a first chunk but never ends the response. After the reset,
  // the proxy must break its own answer off as well; ending it normally would make `let score`
  // look like the complete file.
  socket.resetAndDestroy()
  await expect(response.text()).rejects.toThrow('terminated')
})

test('an answer that no page could get ends its connection alone', async () => {
  const { proxy, server } = await proxyTo((_, response) => response.end('game'))
  // Runs ahead of the game's handler and writes a raw answer, because Node's `writeHead` rejects a
  // status below 100. It applies to one request, so the next fetch shows that the proxy still
  // works.
  server.prependOnceListener('request', ({ socket }) =>
    socket.end('HTTP/1.1 042 Odd\r\ncontent-length: 0\r\n\r\n'),
  )
  await expect(fetch(`${proxy.url}/odd`)).rejects.toThrow('fetch failed')
  expect((await fetch(proxy.url)).status).toBe(200)
})

test('a page hears of changes, and says what happens in it', async () => {
  const events = { onActivity: vi.fn(), onPick: vi.fn(), onNavigation: vi.fn(), onTuningConnected: vi.fn() }
  const { proxy, problems, say } = await proxyTo(
    (_, response) => response.writeHead(200, HTML).end('<head>'),
    events,
  )
  proxy.setTuning({ speed: 3 })
  await fetch(`${proxy.url}/?__brivalto_client=c1&__brivalto_view=editor`)
  const page = await listenAs(proxy.url, 1)
  // The first frame carries the whole state, including tuning values set before the page loaded.
  // Later frames hold the revision and only what changed.
  expect(await page.next()).toEqual({ reload: 0, pick: false, tuning: { speed: 3 }, inputMap: null })

  await say(1, { type: 'pick', pick: null })
  expect(events.onPick).not.toHaveBeenCalled() // nobody asked
  proxy.setPicking('c1', true)
  expect(await page.next()).toEqual({ reload: 0, pick: true })
  const box = { x: 1.5, y: 2, width: 3, height: 4 }
  await say(1, { type: 'pick', path: '/a', pick: { tag: 'p', selector: 'p', text: ' A  b ', box } })
  // The pick is tidied on its way: ` A  b ` becomes `A b`, x 1.5 is rounded to 2, and the path
  // sent with the message is added.
  expect(events.onPick).toHaveBeenCalledWith('c1', {
    tag: 'p',
    text: 'A b',
    selector: 'p',
    box: { ...box, x: 2 },
    path: '/a',
  })

  // Counts only because the page's stream is already open; without one, the message would be
  // ignored.
  await say(1, { type: 'tuning' })
  expect(events.onTuningConnected).toHaveBeenLastCalledWith(true)
  await say(1, { type: 'navigation', path: '/level?__brivalto_client=c1#2' })
  expect(events.onNavigation).toHaveBeenLastCalledWith('c1', 'editor', '/level#2')
  await say(1, { type: 'diagnostic', path: '//x', diagnostic: { kind: 'runtime', message: 'First' } })
  await say(1, { type: 'diagnostic', diagnostic: { kind: 'runtime', message: 'Second' } })
  // `//x` isn't accepted as a page path, so the page stays at `/level#2`. Both diagnostics are
  // kept under the same client and bridge path, so the second replaces the first and the list has
  // one entry.
  expect(problems.mock.lastCall?.[1]).toMatchObject([{ message: 'Second', path: '/level#2' }])

  proxy.reload()
  expect(await page.next()).toEqual({ reload: 1 })
  expect(await (await say(1, { type: 'heartbeat' })).json()).toEqual({ reload: 1 })

  // The client's next page ends the first one, until the browser brings it back.
  await fetch(`${proxy.url}/next?__brivalto_client=c1&__brivalto_view=editor`)
  expect(events.onActivity).toHaveBeenCalledWith('1', false)
  expect(events.onTuningConnected).toHaveBeenLastCalledWith(false)
  // A superseded page is refused its stream. The `resume` message makes page 1 the client's
  // current page again, so the same request then succeeds.
  expect((await listenAs(proxy.url, 1)).status).toBe(404)
  await say(1, { type: 'resume' })
  expect((await listenAs(proxy.url, 1)).status).toBe(200)
})

test.each([
  { sent: { type: 'source', source: 'playtest' }, status: 400 },
  { sent: { type: 'pick', pick: { tag: 'p', selector: 'p', box: {} } }, status: 400 },
  { sent: { type: 'heartbeat', diagnostic: {} }, status: 400 },
  { sent: { type: 'anything' }, status: 400 },
  { sent: { type: 'heartbeat', more: 'x'.repeat(60_000) }, status: 400 },
  { sent: { type: 'heartbeat' }, origin: 'https://example.com', status: 403 },
  { sent: { type: 'heartbeat', path: '/\t/x' }, status: 200 },
])('a message like $sent.type is answered $status', async ({ sent, origin, status }) => {
  // No page has been loaded, so the answer depends on the message and its origin, not on whether
  // page 1 exists.
  const { say } = await proxyTo((_, response) => response.writeHead(200, HTML).end())
  expect((await say(1, sent, origin)).status).toBe(status)
})

test('only the last 64 pages count', async () => {
  const onActivity = vi.fn()
  const { proxy } = await proxyTo((_, response) => response.writeHead(200, HTML).end(), { onActivity })
  for (let page = 1; page <= 65; page++) await fetch(`${proxy.url}/?__brivalto_client=c${page}`)
  // Each load has a client of its own, so none supersedes another. The 65th exceeds the limit of
  // 64 and evicts page 1, the oldest.
  expect(onActivity.mock.calls.filter(([, active]) => !active)).toEqual([['1', false]])
  await proxy.close()
  // Closing reports the 64 remaining pages as inactive, which makes 65 with the evicted one.
  expect(onActivity.mock.calls.filter(([, active]) => !active)).toHaveLength(65)
})

test('WebSockets pass through, and end with the proxy', async () => {
  const { proxy, server } = await proxyTo(() => {})
  const game = new WebSocketServer({ server })
  game.on('connection', (socket) => socket.on('message', (data) => socket.send(data)))
  // The `ws` client fails if the server doesn't confirm the subprotocol it asked for, so `open`
  // also shows that `vite-hmr` passes in both directions.
  const page = new WebSocket(proxy.url.replace('http', 'ws'), 'vite-hmr')
  await once(page, 'open')
  page.send('hello')
  expect(String((await once(page, 'message'))[0])).toBe('hello')
  // Waiting starts before the proxy closes, or the event could be missed.
  const closed = once(page, 'close')
  await proxy.close()
  await closed
})
