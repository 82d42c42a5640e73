import type { NetworkProxy } from '#shared/core/network-settings.ts'
import { SYSTEM_PROXY_TARGET } from '../../daemon/core/network/network-settings.ts'
import { createNetworkDispatcher } from '../../daemon/core/network/proxy.ts'
import type { Platform, ShellProxy } from '../platform/index.ts'
import { prepareDesktopNetwork, proxyCredentials, sessionProxyConfig } from './desktop-network.ts'
import { packagedEnvironment } from './packaged.ts'

/** Gives the shell's own requests and web sessions the proxy that the service uses. */
export class ShellNetwork {
  /** Answers the service's question; `undefined` where the platform can't tell. */
  readonly resolveSystemProxy: (() => Promise<string>) | undefined
  #platform: Platform

  constructor(platform: Platform) {
    const { resolveSystemProxy } = platform.network
    this.#platform = platform
    this.resolveSystemProxy = resolveSystemProxy && (() => resolveSystemProxy(SYSTEM_PROXY_TARGET))
  }

  /** Resolves to the service's environment. */
  async start() {
    const { environment, active } = await this.#prepare()
    // Node connects directly by itself, so the HTTP library is loaded only for a proxy.
    if (active.httpProxy) (await import('undici')).setGlobalDispatcher(await createNetworkDispatcher(active))
    await this.#platform.network.setProxy(shellProxy(active))
    return environment
  }

  /** The proxy may have changed since the start, long before an update downloads. */
  async refreshUpdaterProxy() {
    const { active } = await this.#prepare()
    await this.#platform.network.setUpdateProxy?.(shellProxy(active))
  }

  #prepare() {
    const { application, network } = this.#platform
    const { data, resources } = application.folders
    const environment = resources
      ? packagedEnvironment(application.environment, resources)
      : application.environment
    return prepareDesktopNetwork(data, environment, network.resolveSystemProxy ?? (async () => 'DIRECT'))
  }
}

function shellProxy(proxy: NetworkProxy): ShellProxy {
  return {
    config: sessionProxyConfig(proxy),
    credentials: (host, port) => proxyCredentials(proxy, host, port),
  }
}
