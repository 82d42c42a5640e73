import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { startMemoryShell } from '../../tests/support/memory-shell.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { parseWindowsFileDrop } from '../files/clipboard-files.ts'
import { saveServiceDownload } from '../files/service-download.ts'

const refusal = (call: Promise<unknown>) =>
  call.then(
    () => 'accepted',
    (error: Error) => error.message,
  )

test('no channel answers another sender, and each refuses wrong arguments in its own words', async () => {
  const { shell, world } = await startMemoryShell('win32')
  for (const channel of shell.bridge.channels) {
    expect(await refusal(shell.bridge.call(channel, [], false))).toMatch(/^Invalid |^The Library/)
  }
  const area = { x: 0, y: 0, width: 10, height: 10 }
  const cases: [channel: string, args: unknown[], message: string][] = [
    ['set-appearance', ['blue'], 'Invalid appearance'],
    ['window-control', ['spin'], 'Invalid window control'],
    ['set-application-menu-labels', [{ file: 1 }], 'Invalid application menu labels'],
    ['library-embed', ['http://a.test/'], 'The Library can only embed an https page'],
    ['open-project-file', ['p', 'x'.repeat(1001), 'default'], 'Invalid project file'],
    ['open-project-file', ['..', 'a', 'default'], 'Invalid project file'],
    ['open-project-file', ['p', 'a', 'vim'], 'Invalid project file'],
    ['open-project-file', ['p', 'a', 'default'], 'Project file is not available'],
    ['browse-plugin-directory', ['a/b/c'], 'Invalid plugin'],
    ['browse-account-directory', ['opencode-cli', 'a'], 'Invalid account'],
    ['reveal-plugin-skill', ['a/b', ''], 'Invalid Plugin Skill'],
    ['reveal-skill', ['project', 'a', ''], 'Invalid Skill'],
    ['remove-project', [{}], 'Invalid project'],
    ['save-service-download', ['/projects/p/export?a', undefined, 'a.zip'], 'Invalid download request'],
    ['capture-page', [{ ...area, x: 1143 }], 'Invalid capture bounds'],
    ['capture-page', [{ ...area, x: -5 }], 'accepted'],
    ['update-usage-data', [true], 'Invalid usage data request'],
    ['notification-view', [undefined], 'Invalid conversation'],
    ['set-automatic-updates', [1], 'Invalid automatic update setting'],
    ['background-running', [null], 'Invalid background-running setting'],
    ['gpu-fallback', ['true'], 'Invalid GPU fallback setting'],
    ['open-auth-url', ['file:///etc/hosts'], 'Invalid OAuth authorization URL'],
  ]
  for (const [channel, args, message] of cases) {
    expect([channel, await refusal(shell.bridge.call(`brivalto:${channel}`, args, true))]).toEqual([
      channel,
      message,
    ])
  }
  expect(world.done).toEqual([])
})

test('the bridge is frozen, and has only what the system has', async () => {
  const { bridge } = await startMemoryShell('linux')
  expect(['backgroundRunning', 'windowControls', 'updates'].map((name) => name in bridge)).toEqual([
    false,
    false,
    true,
  ])
  expect([bridge, bridge.auth, bridge.runtime].every(Object.isFrozen)).toBe(true)
})

test('files open where the service says they are, and a removed project goes to the Trash', async () => {
  const { bridge, serve, world } = await startMemoryShell('linux')
  await serve({
    'GET /projects/p/files/location?path=a%20b': [200, { path: '/games/a b%#.txt' }],
    'GET /skills/project/jump/folder': [200, { path: '/skills/jump' }],
    'GET /plugins/a%2Fb/directory': [200, { path: 'relative' }],
    'DELETE /projects/p?keep=1': [200, { movedTo: '/removed/p/files' }],
    'DELETE /projects/own?keep=1': [200, {}],
    'DELETE /projects/busy?keep=1': [409, { error: 'Busy', editor: 'Scene editor' }],
  })
  await bridge.openProjectFile('p', 'a b')
  await bridge.openProjectFile('p', 'a b', 'vscode')
  await bridge.revealSkill('project', 'jump')
  await bridge.removeProject('p')
  await bridge.removeProject('own')
  expect(world.done).toEqual([
    'open /games/a b%#.txt',
    'link vscode://file/games/a%20b%25%23.txt',
    'reveal /skills/jump',
    'trash /removed/p/files',
  ])
  expect(await bridge.installedEditors()).toEqual(['zed'])
  expect(await refusal(bridge.browsePluginDirectory('a/b'))).toBe('Invalid plugin directory')
  expect(await refusal(bridge.removeProject('busy'))).toBe('Busy')
  await bridge.windowMenu.setLabels({ closeNativeEditor: 'Close it' })
  expect(await refusal(bridge.removeProject('busy'))).toBe('Scene editor — Close it')
})

test('copied folders are walked once, without following links', async () => {
  const { bridge, world } = await startMemoryShell('linux')
  const art = join(await temporaryFolder(), 'art')
  const copy = (...paths: string[]) => {
    const lines = paths.map((path) => pathToFileURL(path).href)
    world.clipboard.set('text/uri-list', Buffer.from(`\uFEFF${[...lines, 'https://a.test/'].join('\r\n')}\0`))
    return bridge.clipboard.files()
  }
  await mkdir(join(art, 'sky'), { recursive: true })
  await symlink('/etc/hosts', join(art, 'link'))
  expect(await refusal(copy(art))).toBe('The copied folder does not contain any files.')
  await Promise.all([writeFile(join(art, 'sky', 'sun.png'), 'sun'), writeFile(join(art, 'a b'), '')])
  const files = await copy(join(art, 'a b'), art)
  expect(files.map(({ relativePath, bytes }) => [relativePath, bytes.length])).toEqual([
    ['a b', 0],
    ['art/sky/sun.png', 3],
  ])

  const header = Buffer.alloc(20).fill(20, 0, 1).fill(1, 16, 17)
  expect(parseWindowsFileDrop(Buffer.concat([header, Buffer.from('C:\\游戏\0near\0\0', 'utf16le')]))).toEqual(
    ['C:\\游戏'],
  )
  expect(parseWindowsFileDrop(header.subarray(1))).toEqual([])
})

test('a download is saved whole or not at all, and touches no other file', async () => {
  const server = createServer(({ url }, response) => {
    if (url === '/refused') response.writeHead(409).end('{"error":"Busy"}')
    else if (url === '/whole') response.setHeader('x-left-out', 'db%2Fdata').end('archive')
    else response.write('half', () => response.destroy())
  })
  const runtime = { url: await listen(server, 0), token: '' }
  onTestFinished(() => closeServer(server))
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'a_b_.zip.download'), 'mine')
  const save = (
    path: string,
    chooseFile = async (name: string): Promise<string | undefined> => join(folder, name),
  ) => saveServiceDownload({ runtime, path, fileName: 'up\\a:b?.zip', chooseFile })

  expect(await save('/refused')).toEqual({ status: 'refused', code: 409, body: { error: 'Busy' } })
  expect(await save('/whole', async () => undefined)).toEqual({ status: 'canceled' })
  expect(await Promise.all([save('/whole'), save('/whole')])).toEqual([
    { status: 'saved', leftOut: 'db/data' },
    { status: 'saved', leftOut: 'db/data' },
  ])
  await expect(save('/broken')).rejects.toThrow()
  const contents = (await readdir(folder)).map(async (name) => [
    name,
    await readFile(join(folder, name), 'utf8'),
  ])
  expect(Object.fromEntries(await Promise.all(contents))).toEqual({
    'a_b_.zip': 'archive',
    'a_b_.zip.download': 'mine',
  })
})
