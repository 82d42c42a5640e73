import { stat, writeFile } from 'node:fs/promises'
import { createServer, get, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { listen } from '../daemon/core/http/loopback.ts'
import { keptKey, startWebHost } from '../scripts/web-host.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

/** The interface's host before a service that answers with what it was asked. */
async function startHost() {
  const service = createServer(({ url, headers }, response) => {
    response.end(JSON.stringify({ url, authorization: headers.authorization, cookie: headers.cookie }))
  })
  const url = await listen(service, 0)
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'index.html'), 'The interface')
  const host = await startWebHost({ folder, runtime: () => ({ url, token: 'secret', pluginUiUrl: '' }) })
  onTestFinished(() => {
    host.close()
    service.close()
  })

  const { port } = new URL(host.url)
  /** Sends the path as it is; `fetch` would tidy it. */
  const ask = (path: string, headers: Record<string, string> = {}) =>
    new Promise<IncomingMessage>((resolve, reject) => {
      get({ host: '127.0.0.1', port, path, headers }, resolve).on('error', reject)
    })
  // Gives the cookie as `name=value` without its attributes, or an empty string when the host sets
  // none, which is how a refused key shows.
  const enter = async (address = host.url) => {
    const response = await ask(address.slice(new URL(address).origin.length))
    return response.headers['set-cookie']?.[0]?.split(';')[0] ?? ''
  }
  return { host, ask, enter, origin: new URL(host.url).origin }
}

test('the printed key lets a browser in, to the interface and to the service behind it', async () => {
  const { host, ask, enter, origin } = await startHost()
  const cookie = await enter()
  const page = await ask('/', { cookie })
  expect(await text(page)).toBe('The interface')
  // Without it a game's endless loop freezes the interface as well.
  expect(page.headers['origin-agent-cluster']).toBe('?1')
  // The prefix `/api` is gone and the service's token is added. `JSON.stringify` drops an
  // undefined `cookie`, so the exact match also proves that the browser's cookie goes no further
  // than the host.
  const answer = await ask('/api/projects?a=1', { cookie, origin, 'sec-fetch-site': 'same-origin' })
  expect(JSON.parse(await text(answer))).toEqual({ url: '/projects?a=1', authorization: 'Bearer secret' })
  // A file of a project that is opened as a page must not act as the interface.
  expect(answer.headers['content-security-policy']).toBe('sandbox')

  const once = host.singleUseUrl()
  expect([await enter(once), await enter(once)]).toEqual([cookie, ''])
})

test('nobody else gets in, and no request ends the application', async () => {
  const { host, ask, enter } = await startHost()
  const cookie = await enter()
  const key = new URL(host.url).searchParams.get('key')!
  // An `é` is one character but two bytes in UTF-8, so the key and the cookie made with it have
  // the right length in characters and not in bytes; a comparison like `timingSafeEqual` throws on
  // that. The plain `/` comes last to show that the host still answers after all the others.
  const cases: [path: string, headers: Record<string, string>, status: number][] = [
    ['/api/projects', {}, 403],
    [`/?key=${'%C3%A9'.repeat(key.length)}`, {}, 403],
    ['/', { cookie: `${cookie.slice(0, -1)}é` }, 403],
    ['/api/projects', { cookie, host: 'rebound.test' }, 403],
    ['/api/projects', { cookie, 'sec-fetch-site': 'same-site' }, 403], // a game's page on another port
    ['/api/projects', { cookie, origin: 'http://127.0.0.1:5173' }, 403],
    ['/./api/projects', { cookie }, 200],
    ['/..%2f..%2fetc/hosts', { cookie }, 404],
    ['/%', { cookie }, 400],
    ['/', { cookie }, 200],
  ]
  for (const [path, headers, status] of cases) {
    // The body is discarded unread, and the path stands in the comparison so that a failure names
    // its case.
    const response = await ask(path, headers)
    expect([path, response.resume().statusCode]).toEqual([path, status])
  }
})

test('a data folder keeps its key, so that open tabs go on after a restart', async () => {
  const folder = await temporaryFolder()
  const key = await keptKey(folder)
  // The mask leaves the permission bits: a regular file's 0o100600 becomes 0o600, readable and
  // writable by its owner alone.
  expect([await keptKey(folder), (await stat(join(folder, 'browser-key'))).mode & 0o777]).toEqual([
    key,
    0o600,
  ])
})
