import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { prepareDesktopNetwork, proxyCredentials, sessionProxyConfig } from './desktop-network.ts'

test.each([
  ['direct', {}, 'DIRECT', 'direct'],
  ['auto', { HTTP_PROXY: 'http://env:1' }, 'DIRECT', 'environment'],
  ['auto', {}, 'PROXY sys:2', 'system'],
])('in %s mode with %j the service is told %s', async (mode, environment, systemProxy, source) => {
  const folder = await temporaryFolder()
  const settings = { version: 1, mode, proxyUrl: '', noProxy: '' }
  await writeFile(join(folder, 'network-settings.json'), JSON.stringify(settings))
  const network = await prepareDesktopNetwork(folder, environment, async () => 'PROXY sys:2')
  expect(network.environment).toEqual({ ...environment, BRIVALTO_SYSTEM_PROXY: systemProxy })
  expect(network.active.source).toBe(source)
})

test('a web session gets the rules, and the proxy its login', () => {
  const url = 'http://ann:p%40ss@proxy.test:8080'
  const proxy = {
    source: 'environment',
    httpProxy: url,
    httpsProxy: url,
    noProxy: 'a.test:81,.b,127.0.0.1,::1,[::1]',
  } as const
  expect(sessionProxyConfig(proxy)).toEqual({
    mode: 'fixed_servers',
    proxyRules: 'http=http://proxy.test:8080;https=http://proxy.test:8080',
    proxyBypassRules: 'a.test:81;*.a.test:81;b;*.b;127.0.0.1;[::1]',
  })
  expect(proxyCredentials(proxy, 'proxy.test', 8080)).toEqual({ username: 'ann', password: 'p@ss' })
  expect(proxyCredentials(proxy, 'proxy.test', 80)).toBeUndefined()
})
