import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { listen } from '../http/loopback.ts'
import { NetworkSettingsService, normalizeNetworkSettings } from './network-settings.ts'
import { createNetworkDispatcher, normalizeProxyUrl, resolveNetworkProxy, systemProxyUrl } from './proxy.ts'

const LOCAL = '127.0.0.1,localhost,.localhost,::1,[::1]'
const auto = { mode: 'auto', proxyUrl: '', noProxy: '' } as const

test.each([
  ['10.0.0.1:8080', 'http://10.0.0.1:8080'],
  [' HTTPS://Proxy.Test:443/ ', 'https://proxy.test'],
  ['proxy.test:8080', /without credentials/],
  ['http://user:pass@proxy.test', /without credentials/],
  [' ', 'Enter a valid HTTP or HTTPS proxy URL'],
])('the proxy address %j gives %s', (input, expected) => {
  if (typeof expected === 'string' && expected.startsWith('http'))
    expect(normalizeProxyUrl(input)).toBe(expected)
  else expect(() => normalizeProxyUrl(input)).toThrow(expected)
})

test.each([
  [
    { mode: 'direct', proxyUrl: 'ftp://x', noProxy: ' a , ,a,b' },
    { mode: 'direct', proxyUrl: '', noProxy: 'a,b' },
  ],
  [{ mode: 'manual', proxyUrl: ' ', noProxy: '' }, 'Enter a proxy URL for Manual proxy'],
  [{ mode: 'direct', proxyUrl: '', noProxy: 'a;b' }, 'Separate bypass hosts with commas'],
  [{ mode: 'other', proxyUrl: '', noProxy: '' }, 'Invalid network settings'],
])('%j is checked', (input, expected) => {
  if (typeof expected === 'string') expect(() => normalizeNetworkSettings(input)).toThrow(expected)
  else expect(normalizeNetworkSettings(input)).toEqual(expected)
})

test('the route follows the mode, then the environment, then the system', () => {
  expect(
    resolveNetworkProxy(auto, { HTTPS_PROXY: 'http://u:p@env:1', NO_PROXY: 'x' }, 'PROXY sys:2'),
  ).toEqual({
    source: 'environment',
    httpProxy: 'http://u:p@env:1',
    httpsProxy: 'http://u:p@env:1',
    noProxy: `x,${LOCAL}`,
  })
  expect(resolveNetworkProxy(auto, {}, 'SOCKS s:1; PROXY sys:2; DIRECT').httpProxy).toBe('http://sys:2')
  expect(systemProxyUrl('DIRECT; PROXY sys:2')).toBeUndefined()
  expect(resolveNetworkProxy({ ...auto, noProxy: 'a,*' }, {}, undefined)).toEqual({
    source: 'direct',
    noProxy: '*',
  })
  const warnings = ['UNAVAILABLE', 'SOCKS5 s:1', 'DIRECT'].map(
    (rules) => resolveNetworkProxy(auto, { ALL_PROXY: 'socks://s' }, rules).warning?.split(/[.:]/)[0],
  )
  expect(warnings).toEqual([
    'Could not detect the system proxy',
    'The system proxy uses SOCKS',
    'ALL_PROXY is not supported',
  ])
})

test('a new installation is direct, an older one automatic, and a change asks for a restart', async () => {
  const folder = await temporaryFolder()
  await mkdir(join(folder, 'agent')) // as the profile lock leaves it
  const network = new NetworkSettingsService(folder, { environment: { HTTP_PROXY: 'http://u:p@env:1' } })
  await network.load()
  expect(network.get()).toMatchObject({ settings: { mode: 'direct' }, requiresRestart: false })
  const state = await network.update(auto)
  expect(state).toMatchObject({
    detected: { httpProxy: 'http://env:1' },
    active: { source: 'direct' },
    requiresRestart: true,
  })

  const older = await temporaryFolder()
  await mkdir(join(older, 'projects'))
  const kept = new NetworkSettingsService(older, { environment: {} })
  await kept.load()
  expect(kept.get().settings.mode).toBe('auto')
})

test('a damaged file starts directly connected, is shown, and stays as it is', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'network-settings.json')
  await writeFile(file, '{"version":7}')
  const network = new NetworkSettingsService(folder, { environment: {} })
  await network.load()
  const problem =
    'Network settings cannot be read (Unsupported network settings version). Fix or remove network-settings.json before changing them.'
  expect(network.get()).toMatchObject({ active: { source: 'direct' }, problem })
  await expect(network.update(auto)).rejects.toThrow(problem)
  expect(await readFile(file, 'utf8')).toBe('{"version":7}')
})

test('requests go through the proxy, except to hosts that are reached directly', async () => {
  const seen: (string | undefined)[] = []
  const proxy = createServer((request, response) => {
    seen.push(request.url)
    response.end('through the proxy')
  })
  onTestFinished(() => void proxy.close())
  const address = await listen(proxy, 0)

  const { request } = await import('undici')
  const dispatcher = await createNetworkDispatcher(
    resolveNetworkProxy({ mode: 'manual', proxyUrl: address, noProxy: '' }, {}, undefined),
  )
  for (const url of ['http://example.test/a', `${address}/direct`]) {
    await (await request(url, { dispatcher })).body.dump()
  }
  await dispatcher.close()
  expect(seen).toEqual(['http://example.test/a', '/direct'])
})
