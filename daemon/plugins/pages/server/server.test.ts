/*
 * Tests the page server with real HTTP requests against a temporary folder. That one folder acts
 * as installed package, project copy, draft and module root at once, so answers differ because of
 * the address and not the files. The tests cover which paths are served and to which origin, what
 * a page's policy allows, and how methods and hosts are treated. The setup runs mkfifo, so it
 * needs a system that has this command.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { request } from 'undici'
import { expect, onTestFinished, test } from 'vitest'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { startPluginUiServer } from './index.ts'

/**
 * The first entry opens its whole folder "panel/". The second lies at the root, where it opens
 * nothing but itself, so "top.js" beside it must stay unreachable.
 */
const panels = [
  { id: 'main', entry: './panel/my page.html' },
  { id: 'top', entry: './top.html' },
]
const manifest = { contributes: { panels } } as PluginManifest
/**
 * The files that must be refused exist as well, so their 404 comes from a rule and not from
 * absence.
 */
const FILES = ['panel/my page.html', 'panel/.env', 'top.html', 'top.js', 'assets/a.png', 'native/index.mjs']
/**
 * With "lib" as the granted folder, these try an upper-case extension, a file that is no script,
 * and a folder that merely begins with the same letters.
 */
const MODULES = ['lib/a.MJS', 'lib/data.json', 'library/b.js']

async function start() {
  const root = await temporaryFolder()
  for (const file of [...FILES, ...MODULES]) {
    await mkdir(dirname(join(root, file)), { recursive: true })
    await writeFile(join(root, file), file)
  }
  // The address "panel/link/index.mjs" lies in a served folder, so only the link check can refuse
  // it.
  await symlink('../native', join(root, 'panel/link'))
  // A pipe passes the path rules and the link check, which leaves its refusal to the step that
  // opens and sends the file.
  execFileSync('mkfifo', [join(root, 'panel/pipe')])
  const server = await startPluginUiServer({
    index: { get: (id, version) => (`${id}@${version}` === 'a/b@1.0.0' ? { root, manifest } : undefined) },
    projectCopy: (projectId, id) => (projectId === 'p' && id === 'a/b' ? { root, manifest } : undefined),
    draftPackage: (id) => (id === 'w' ? { root, manifest } : undefined),
    frameAncestors: ['http://127.0.0.1:1'],
  })
  onTestFinished(() => server.close())
  // The grant belongs to "a/b", the same id as the package, so that this package's pages may use
  // the token.
  const token = server.modulesToken('key', 'a/b', async () => ({ root, folders: ['lib'] }))
  return { server, token }
}

test('serves pages, assets, modules and the SDK to their readers, and nothing else', async () => {
  const { server, token } = await start()
  // A value is the allowed origin of a successful answer, or else the status. "..%2Fnative"
  // decodes to a ".." segment, which is refused for its leading dot, and "%ff" fails to decode.
  // The "7" in module addresses can be anything.
  const expected = {
    '/a/b/1.0.0/panel/my%20page.html': '*',
    '/a/b/1.0.0/top.html': '*',
    '/a/b/1.0.0/assets/a.png': '*',
    '/_copy/p/a/b/top.html': 'null',
    '/_draft/w/top.html': 'null',
    [`/_modules/${token}/7/lib/a.MJS`]: 'null',
    '/_brivalto/plugin-ui.js': '*',
    '/': 404,
    '/a/b/1.0.0/top.js': 404,
    '/a/b/1.0.0/native/index.mjs': 404,
    '/a/b/1.0.0/panel/.env': 404,
    '/a/b/1.0.0/panel/..%2Fnative/index.mjs': 404,
    '/a/b/1.0.0/panel/link/index.mjs': 404,
    '/a/b/1.0.0/panel/pipe': 404,
    '/a/b/1.0.0/panel/%ff': 404,
    '/a/b/2.0.0/top.html': 404,
    '/_copy/other/a/b/top.html': 404,
    [`/_modules/${token}/7/lib/data.json`]: 404,
    [`/_modules/${token}/7/library/b.js`]: 404,
    '/_modules/guess/7/lib/a.MJS': 404,
    '/_brivalto/build.ts': 404,
    '/_brivalto/constructor': 404,
    '/_brivalto/ui/2/index.js': 404,
  }
  const answers = Object.keys(expected).map(async (path) => {
    const { ok, status, headers } = await fetch(server.url + path)
    return [path, ok ? headers.get('access-control-allow-origin') : status]
  })
  expect(Object.fromEntries(await Promise.all(answers))).toEqual(expected)
})

test('a page’s policy allows project modules only with its own plugin’s token', async () => {
  const { server, token } = await start()
  const { url } = server
  const policy = async (modules: string) => {
    // The port differs between runs, so the server's origin is replaced by "~" before comparing.
    const { headers } = await fetch(`${server.panelUrl('a/b', '1.0.0', 'main')}?modules=${modules}`)
    return headers.get('content-security-policy')?.replaceAll(url, '~').split('; ')
  }
  expect(await policy(token)).toEqual([
    "default-src 'none'",
    `script-src ~/a/b/1.0.0/ ~/_modules/${token}/ ~/_brivalto/plugin-ui.js ~/_brivalto/ui/1/`,
    "style-src ~/a/b/1.0.0/ ~/_brivalto/plugin-ui.css 'unsafe-inline'",
    'img-src ~/a/b/1.0.0/ data: blob:',
    'media-src ~/a/b/1.0.0/ blob:',
    'font-src ~/a/b/1.0.0/',
    'connect-src ~/a/b/1.0.0/',
    "form-action 'none'",
    "base-uri 'none'",
    'frame-ancestors http://127.0.0.1:1',
  ])
  // This token is valid but belongs to "c/d", so the policy for a page of "a/b" must leave it out.
  expect(String(await policy(server.modulesToken('other', 'c/d', async () => undefined)))).not.toContain(
    '_modules',
  )

  // The same key keeps its token but gets the new resolver, and any cached check goes with the old
  // grant. The rejection then counts as no location, so the module that the first test could load
  // is now a 404.
  expect(server.modulesToken('key', 'a/b', () => Promise.reject(new Error('gone')))).toBe(token)
  expect((await fetch(`${url}/_modules/${token}/1/lib/a.MJS`)).status).toBe(404)
})

// A preflight that asks for POST is treated as a plain OPTIONS request, hence 405 and not 204.
test.each([
  ['OPTIONS', { origin: 'null', 'access-control-request-method': 'GET' }, 204],
  ['OPTIONS', { origin: 'null', 'access-control-request-method': 'POST' }, 405],
  ['POST', {}, 405],
  ['HEAD', {}, 200],
  ['GET', { host: 'rebound.example' }, 404],
])('%s with %j is answered %i', async (method, headers, status) => {
  const { server } = await start()
  const { statusCode, body } = await request(`${server.url}/a/b/1.0.0/top.html`, { method, headers })
  // The file isn't empty, so the empty body in the HEAD case shows that only headers were sent.
  expect([statusCode, await body.text()]).toEqual([status, ''])
})
