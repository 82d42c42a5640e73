import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'
import type { Dispatcher } from 'undici'
import { withCode } from '#shared/core/known-errors.ts'
import type { NetworkSettings, NetworkProxy } from '#shared/core/network-settings.ts'

type Environment = Record<string, string | undefined>

/** Stands in place of the system's proxy rules when the shell couldn't look them up. */
export const SYSTEM_PROXY_UNAVAILABLE = 'UNAVAILABLE'
const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'].flatMap((name) => [
  name,
  name.toLowerCase(),
])
const LOCAL_BYPASS = ['127.0.0.1', 'localhost', '.localhost', '::1', '[::1]']

export function normalizeProxyUrl(input: string, allowCredentials = false): string {
  const text = input.trim()
  const url = URL.parse(text) ?? URL.parse(`http://${text}`)
  if (!url) throw withCode('proxy_invalid', new Error('Enter a valid HTTP or HTTPS proxy URL'))
  const isPlain =
    (url.protocol === 'http:' || url.protocol === 'https:') &&
    url.hostname !== '' &&
    (allowCredentials || (url.username === '' && url.password === '')) &&
    url.pathname === '/' &&
    url.search === '' &&
    url.hash === ''
  if (!isPlain) {
    throw withCode(
      'proxy_invalid',
      new Error('Use an HTTP or HTTPS proxy URL without credentials, a path, or query parameters'),
    )
  }
  return url.href.replace(/\/$/, '')
}

/** The hosts that are reached directly: the given ones and this computer. */
export function networkBypassList(input: string): string {
  const entries = input
    .split(',')
    .map((entry) => entry.trim())
    .filter(Boolean)
  // undici accepts the wildcard only as the whole list.
  if (entries.includes('*')) return '*'
  return [...new Set([...entries, ...LOCAL_BYPASS])].join(',')
}

export function proxyUrlsFromEnvironment(environment: Environment) {
  const first = (...names: string[]) => names.map((name) => environment[name]?.trim()).find(Boolean)
  const httpProxy = first('HTTP_PROXY', 'http_proxy', 'HTTPS_PROXY', 'https_proxy')
  const httpsProxy = first('HTTPS_PROXY', 'https_proxy') ?? httpProxy
  return httpProxy && httpsProxy ? { httpProxy, httpsProxy } : undefined
}

export function resolveNetworkProxy(
  settings: NetworkSettings,
  environment: Environment,
  systemProxy: string | undefined,
): NetworkProxy {
  if (settings.mode === 'direct') return { source: 'direct', noProxy: networkBypassList(settings.noProxy) }
  if (settings.mode === 'manual') {
    const url = normalizeProxyUrl(settings.proxyUrl)
    return { source: 'manual', httpProxy: url, httpsProxy: url, noProxy: networkBypassList(settings.noProxy) }
  }

  const inherited = environment.NO_PROXY ?? environment.no_proxy ?? ''
  const noProxy = networkBypassList(`${inherited},${settings.noProxy}`)
  const fromEnvironment = proxyUrlsFromEnvironment(environment)
  if (fromEnvironment) {
    const httpProxy = normalizeProxyUrl(fromEnvironment.httpProxy, true)
    const httpsProxy = normalizeProxyUrl(fromEnvironment.httpsProxy, true)
    return { source: 'environment', httpProxy, httpsProxy, noProxy }
  }
  const fromSystem = systemProxy === undefined ? undefined : systemProxyUrl(systemProxy)
  if (fromSystem) return { source: 'system', httpProxy: fromSystem, httpsProxy: fromSystem, noProxy }
  return { source: 'direct', noProxy, ...directWarning(environment, systemProxy) }
}

function directWarning(
  environment: Environment,
  systemProxy = '',
): Pick<NetworkProxy, 'warning' | 'warningCode'> | undefined {
  if (systemProxy === SYSTEM_PROXY_UNAVAILABLE) {
    const warning = 'Could not detect the system proxy. Choose Manual proxy to set an HTTP or Mixed port.'
    return { warning, warningCode: 'system_proxy_unknown' }
  }
  if (/socks/i.test(systemProxy) && !systemProxy.startsWith('DIRECT')) {
    const warning =
      'The system proxy uses SOCKS. Choose the HTTP or Mixed port in Manual proxy, or use Clash TUN.'
    return { warning, warningCode: 'system_proxy_socks' }
  }
  if (environment.ALL_PROXY || environment.all_proxy) {
    const warning = 'ALL_PROXY is not supported. Set HTTP_PROXY / HTTPS_PROXY, or choose Manual proxy.'
    return { warning, warningCode: 'all_proxy_unsupported' }
  }
  return undefined
}

/** The first usable proxy of the system's rules, such as "PROXY 10.0.0.1:8080; DIRECT". */
export function systemProxyUrl(rules: string): string | undefined {
  for (const rule of rules.split(';')) {
    const [type = '', address] = rule.trim().split(/\s+/)
    if (type.toUpperCase() === 'DIRECT') return undefined
    const scheme = { PROXY: 'http', HTTPS: 'https' }[type.toUpperCase()]
    if (!scheme || !address) continue
    try {
      return normalizeProxyUrl(`${scheme}://${address}`)
    } catch {
      continue
    }
  }
  return undefined
}

/** The proxy without user names and passwords, safe to send or log. */
export function publicNetworkProxy(proxy: NetworkProxy): NetworkProxy {
  const { httpProxy, httpsProxy } = proxy
  if (!httpProxy || !httpsProxy) return { ...proxy }
  return { ...proxy, httpProxy: withoutCredentials(httpProxy), httpsProxy: withoutCredentials(httpsProxy) }
}

function withoutCredentials(proxyUrl: string) {
  const url = new URL(proxyUrl)
  url.username = ''
  url.password = ''
  return url.href.replace(/\/$/, '')
}

export async function createNetworkDispatcher(proxy: NetworkProxy): Promise<Dispatcher> {
  const { Agent, EnvHttpProxyAgent } = await import('undici')
  const { httpProxy, httpsProxy, noProxy } = proxy
  return httpProxy && httpsProxy ? new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy }) : new Agent()
}

/** Hands the proxy to the processes that are started with this environment. */
export function applyNetworkProxyEnvironment(environment: Environment, proxy: NetworkProxy) {
  for (const name of PROXY_VARIABLES) delete environment[name]
  environment.NO_PROXY = environment.no_proxy = proxy.noProxy
  if (proxy.httpProxy) environment.HTTP_PROXY = environment.http_proxy = proxy.httpProxy
  if (proxy.httpsProxy) environment.HTTPS_PROXY = environment.https_proxy = proxy.httpsProxy
}

/** Sends every request of this process, and of those it starts from now on, through the proxy. */
export async function activateNetworkProxy(proxy: NetworkProxy, environment: Environment = process.env) {
  applyNetworkProxyEnvironment(environment, proxy)
  // Node leaves an address of a host with several after 250 ms. A distant provider takes longer to accept.
  setDefaultAutoSelectFamilyAttemptTimeout(2000)
  // Node connects directly by default, so undici is loaded only for a proxy.
  if (!proxy.httpProxy) return undefined
  const { setGlobalDispatcher } = await import('undici')
  const dispatcher = await createNetworkDispatcher(proxy)
  setGlobalDispatcher(dispatcher)
  return dispatcher
}
