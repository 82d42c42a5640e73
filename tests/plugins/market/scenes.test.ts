/*
 * Plays whole stories through the HTTP API of a running service: a market made by the script, a
 * restart with updates, and a package from npm that is later developed from a folder. `startHosts`
 * gives the first two their hosts and a `start` that can be called again on the same data
 * directory; the third needs no hosts. Plugins go in by `add`, which inspects first and passes the
 * digest on to the install. Work that the service does in the background, such as updates and
 * reloads, is awaited by polling the API.
 */
import { execFile } from 'node:child_process'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import type { PluginSource, PluginSourcePreview } from '#shared/plugins/market/sources.ts'
import { joinConversation } from '../../outside-agents/conversation.ts'
import { connectModel } from '../../support/connected-model.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService, type TestService } from '../../support/test-service.ts'
import { EXAMPLE_PLUGIN, writePlugin, type TestPlugin } from '../plugin-folders.ts'
import { fromMarket, inDevelopment } from './market-runtime.ts'
import { INDEX_URL, npmPack, startPluginHosts } from './plugin-hosts.ts'

const SCRIPT = fileURLToPath(new URL('../../../scripts/plugin-market.ts', import.meta.url))
const SETTINGS = { index: INDEX_URL, extra: [], download: 'auto' as const, proxy: '' }

/**
 * The options are made once, so a second `start` finds the data of the first. The hosts are closed
 * when the test ends, whether it passes or fails.
 */
async function startHosts() {
  const [folder, dataDirectory] = [await temporaryFolder(), await temporaryFolder()]
  const hosts = await startPluginHosts(folder)
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  const options = await hosts.serviceOptions(dataDirectory)
  return { folder, dataDirectory, hosts, start: () => startTestService(options) }
}

/**
 * The digest ties the install to what the inspection saw; contents that change in between are
 * refused.
 */
async function add(service: TestService, source: PluginSource) {
  const { digest } = await service.call('POST /plugin-sources/inspect', { body: { source } })
  return service.call('POST /plugin-sources/install', { body: { source, digest } })
}

/**
 * Puts the HTTP status and the JSON body into one object, so that a single comparison covers both.
 * The body is spread last, so a `status` field of its own would hide the HTTP one.
 */
async function answer(request: Promise<Response>) {
  const response = await request
  return { status: response.status, ...((await response.json()) as object) }
}

const uninstall = (service: TestService, name: string, version: string) =>
  service.call('DELETE /plugin-store/:publisher/:name/:version', {
    params: { publisher: 'acme', name, version },
  })

test('a plugin from a market made by the script is reviewed, added and called by the agent', async () => {
  const { folder, dataDirectory, hosts, start } = await startHosts()
  const script = (...args: string[]) => promisify(execFile)(process.execPath, [SCRIPT, ...args])
  const [key, out] = [`--key=${join(folder, 'own.pem')}`, `--out=${hosts.out('main')}`]
  // The service is to trust the key in `own.pem`, whose public part the script prints. That isn't
  // the key that the hosts sign with, which matters further down.
  await writeFile(join(dataDirectory, 'plugin-market-keys.json'), (await script('key', key)).stdout)
  await script(
    'add',
    key,
    out,
    '--url=https://market.test/main/',
    '--repository=example/kits',
    EXAMPLE_PLUGIN,
  )

  const service = await start()
  // Without a configured index the market is off, and neither the listing nor the check for
  // updates sends a single request.
  expect(await service.call('GET /plugin-market')).toEqual({ status: 'off', plugins: [], blocked: [] })
  expect(await service.call('GET /plugin-store/updates')).toEqual([])
  expect(hosts.requests).toEqual([])
  await service.call('PUT /settings/plugin-market', { body: SETTINGS })
  expect(await service.call('GET /settings/plugin-market')).toEqual({ ...SETTINGS, defaultIndex: '' })

  const [card] = (await service.call('GET /plugin-market')).plugins
  expect(card).toMatchObject({ id: 'example/level-kit', asks: ['native'], adds: { tools: 1 } })
  const icon = await service.request(`/plugin-market/images?role=icon&path=${card!.icon}`)
  expect([icon.headers.get('content-type'), icon.headers.get('cache-control'), await icon.text()]).toEqual([
    'image/svg+xml',
    'private, max-age=86400, immutable',
    await readFile(join(EXAMPLE_PLUGIN, 'icon.svg'), 'utf8'),
  ])
  // The icon's path isn't accepted in another role: asked for as a screenshot, the same path gives
  // 404.
  const missing = [`images?role=screenshot&path=${card!.icon}`, 'avatars/7']
  expect(await Promise.all(missing.map((path) => answer(service.request(`/plugin-market/${path}`))))).toEqual(
    [
      { status: 404, error: 'Image not found' },
      { status: 404, error: 'Avatar not found' },
    ],
  )

  await add(service, fromMarket('1.0.0', card!.id))
  expect(await service.call('GET /plugin-store/plugins')).toMatchObject([
    { everyProject: true, origin: { type: 'github', repository: 'example/kits', release: 'v1.0.0' } },
  ])
  // The hosts sign with their own key, and this service knows only the script's key, so the
  // release is refused although it is correctly signed.
  const { release } = await hosts.publish({})
  expect(await answer(service.request('/plugin-store/releases', { body: { release } }))).toEqual({
    status: 400,
    error: "acme/kit is signed with a key this app doesn't know",
  })

  const model = await connectModel(service, { aside: 'Fox' })
  const project = await service.call('POST /projects', { body: { name: 'Fox' } })
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const conversation = await joinConversation(service, project, id)
  // The tool's name is the plugin's id with `__` for the slash, then the tool: example/level-kit
  // and `make_room` become `example__level-kit__make_room`. The first reply calls it, the second
  // ends the turn.
  model.reply(
    { calls: [{ name: 'example__level-kit__make_room', args: { width: 3, height: 3 } }] },
    { text: 'Done.' },
  )
  await conversation.send('Make a room')
  await conversation.finished()
  // The last request that offers tools ends with the tool's result. A room of 3 by 3 is all wall
  // with one free cell in the middle.
  expect(model.requests.findLast(({ body }) => body.tools)!.body.messages.at(-1).content).toBe(
    '###\n#.#\n###',
  )
})

test('a restart brings the harmless update only, and without a network the last listing shows', async () => {
  const { dataDirectory, hosts, start } = await startHosts()
  const publish = (name: string, version: string, capabilities = {}) =>
    hosts.publish({ manifest: { id: `acme/${name}`, version, capabilities } })
  const names = ['greedy', 'removed', 'tame']
  await hosts.trust(dataDirectory)
  // 1.1.0 of "removed" is published early, because the person has to install and remove it before
  // going back to 1.0.0. That removal is what later holds the update back.
  for (const name of names) await publish(name, '1.0.0')
  await publish('removed', '1.1.0')
  let service = await start()
  await service.call('PUT /settings/plugin-market', { body: SETTINGS })
  await add(service, fromMarket('1.1.0', 'acme/removed'))
  await uninstall(service, 'removed', '1.1.0')
  for (const name of names) await add(service, fromMarket('1.0.0', `acme/${name}`))
  await service.stop()

  // Both updates appear while the service is stopped. The one for "greedy" asks for network access
  // that 1.0.0 didn't have; the one for "tame" asks for nothing.
  await publish('greedy', '1.1.0', { network: ['api.example.com'] })
  await publish('tame', '1.1.0')
  service = await start()
  const installed = async () =>
    (await service.call('GET /plugin-store/plugins')).map(({ version }) => version)
  // In order of id: "greedy" and "removed" keep 1.0.0, only "tame" moves to 1.1.0. The update runs
  // after the start, so the list is polled.
  await expect.poll(installed).toEqual(['1.0.0', '1.0.0', '1.1.0'])
  const waiting = async () => (await service.call('GET /plugin-store/updates')).map(({ id }) => id)
  // An update that isn't installed by itself is still offered, both the one that asks for more and
  // the one that was removed before.
  await expect.poll(waiting).toEqual(['acme/greedy', 'acme/removed'])
  await service.stop()

  const held = Promise.withResolvers<{ destroy(): void }>()
  // `resolve` serves as the answer itself: it receives the response and never ends it, so the
  // request hangs. The listing with its three plugins has to come from the last visit.
  hosts.answers.set('*', held.resolve)
  service = await start()
  expect((await service.call('GET /plugin-market')).plugins).toHaveLength(3)
  const request = await held.promise
  // The new answer is set before the held request is cut, so a repeated request gets 503 at once
  // and doesn't hang as well.
  hosts.answers.set('*', 503)
  request.destroy()
  await service.call('GET /plugin-store/updates')
  expect(await service.call('GET /plugin-market')).toMatchObject({ status: 'stale', plugins: { length: 3 } })
})

test('a package of the real npm pack is added; after it, the same version from a folder runs its own code', async () => {
  // The copies differ in one word and share the id and version 1.0.0, so a result kept by version
  // alone would give the wrong word.
  const plugin = (word: string): TestPlugin => ({
    manifest: {
      contributes: { commands: [{ id: 'say', title: 'Say', run: { native: 'say', changesFiles: false } }] },
    },
    native: `export function activate(context) { context.registerCommand('say', () => '${word}') }`,
    files: { 'package.json': { name: 'kit', version: '1.0.0', type: 'module' } },
  })
  const [folder, home] = [
    await writePlugin(await temporaryFolder(), plugin('packed')),
    await temporaryFolder(),
  ]
  // The tarball goes to `home`, which keeps it out of the plugin's folder, since that folder is
  // installed itself later on.
  const [service, { filename }] = await Promise.all([
    startTestService(),
    npmPack(folder, home, `--pack-destination=${home}`),
  ])
  const project = await service.call('POST /projects', { body: { name: 'Fox' } })
  const say = async () =>
    (
      await service.ask<{ result: string }>(`/projects/${project.id}/plugin-commands`, {
        command: 'acme/kit:say',
      })
    ).result
  const upload = {
    body: await readFile(join(home, filename)),
    headers: { 'content-type': 'application/gzip' },
  }

  const { digest } = (await (
    await service.request('/plugin-sources/file/inspect', upload)
  ).json()) as PluginSourcePreview
  // The upload is sent a second time in full, with the digest of the inspected bytes beside it.
  const added = await answer(service.request(`/plugin-sources/file/install?digest=${digest}`, upload))
  expect([added, await say()]).toEqual([{ status: 201, id: 'acme/kit', version: '1.0.0' }, 'packed'])

  await writePlugin(folder, plugin('developed'))
  // A folder can't take the place of an installed package, even with the same id and version; the
  // person has to uninstall that first.
  await expect(add(service, inDevelopment(folder))).rejects.toThrow('uninstall it first')
  await uninstall(service, 'kit', '1.0.0')
  await add(service, inDevelopment(folder))
  expect(await say()).toBe('developed')
  // Saving the folder is enough for the new code to run, without another install. The watch
  // notices it with a delay, hence the poll.
  await writePlugin(folder, plugin('saved'))
  await expect.poll(say).toBe('saved')

  // The folder now holds another plugin, under a publisher reserved for official ones. A new
  // inspection refuses it, and the plugin in development stays listed with an error that names
  // both ids.
  await writePlugin(folder, { manifest: { id: 'brivalto/kit' } })
  const body = { source: { type: 'directory', path: folder } }
  expect(await answer(service.request('/plugin-sources/inspect', { body }))).toMatchObject({
    status: 400,
    code: 'official-publisher',
  })
  const developmentError =
    'The folder now holds brivalto/kit, not acme/kit. Uninstall acme/kit to develop another plugin.'
  await expect.poll(() => service.call('GET /plugin-store/plugins')).toMatchObject([{ developmentError }])
})
