import { isIP } from 'node:net'
import type { NetworkProxy } from '#shared/core/network-settings.ts'
import { NetworkSettingsStore, SYSTEM_PROXY_TARGET } from '../../daemon/core/network/network-settings.ts'
import {
  proxyUrlsFromEnvironment,
  publicNetworkProxy,
  resolveNetworkProxy,
  SYSTEM_PROXY_UNAVAILABLE,
} from '../../daemon/core/network/proxy.ts'

export interface DesktopNetwork {
  /** For the service, which derives the same proxy from the same inputs. */
  environment: Record<string, string | undefined>
  /** For the shell's own requests and its web sessions. */
  active: NetworkProxy
}

/** How a desktop shell reaches the internet. It asks for the system's proxy only where the settings need it. */
export async function prepareDesktopNetwork(
  dataDirectory: string,
  environment: Record<string, string | undefined>,
  lookUpSystemProxy: (address: string) => Promise<string>,
): Promise<DesktopNetwork> {
  const store = new NetworkSettingsStore(dataDirectory)
  await store.load()
  const settings = store.get()
  const needsSystemProxy = settings.mode === 'auto' && !proxyUrlsFromEnvironment(environment)
  const systemProxy = needsSystemProxy
    ? await lookUpSystemProxy(SYSTEM_PROXY_TARGET).catch(() => SYSTEM_PROXY_UNAVAILABLE)
    : 'DIRECT'
  return {
    environment: { ...environment, BRIVALTO_SYSTEM_PROXY: systemProxy },
    active: resolveNetworkProxy(settings, environment, systemProxy),
  }
}

export type SessionProxyConfig =
  | { mode: 'direct' }
  | { mode: 'fixed_servers'; proxyRules: string; proxyBypassRules: string }

/** A web session's proxy rules. Credentials are left out; they are supplied at the login challenge. */
export function sessionProxyConfig(proxy: NetworkProxy): SessionProxyConfig {
  const { httpProxy, httpsProxy, noProxy } = publicNetworkProxy(proxy)
  if (!httpProxy || !httpsProxy) return { mode: 'direct' }
  const rules = noProxy.split(',').flatMap(bypassRules)
  return {
    mode: 'fixed_servers',
    proxyRules: `http=${httpProxy};https=${httpsProxy}`,
    proxyBypassRules: [...new Set(rules)].join(';'),
  }
}

/** undici also bypasses a host's subdomains; a web session needs an explicit rule for them. */
function bypassRules(entry: string): string[] {
  if (entry === '::1') return []
  const [, name = entry, port = ''] = /^(.*)(:\d+)$/.exec(entry) ?? []
  const host = name.replace(/^\*?\./, '')
  if (host === '*' || isIP(host.replace(/^\[|\]$/g, ''))) return [entry]
  return [host + port, `*.${host}${port}`]
}

/** The name and password for a proxy that asks to log in, if it is the one in use. */
export function proxyCredentials(
  { httpProxy, httpsProxy }: NetworkProxy,
  host: string,
  port: number,
): { username: string; password: string } | undefined {
  for (const address of [httpProxy, httpsProxy]) {
    if (!address) continue
    const url = new URL(address)
    const isAsking =
      url.hostname === host && Number(url.port || (url.protocol === 'https:' ? 443 : 80)) === port
    if (!isAsking || (!url.username && !url.password)) continue
    return { username: decodeURIComponent(url.username), password: decodeURIComponent(url.password) }
  }
  return undefined
}
