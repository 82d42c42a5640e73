import type { NetworkProxy } from '#shared/core/network-settings.ts'
import { SYSTEM_PROXY_TARGET } from '../../daemon/core/network/network-settings.ts'
import { createNetworkDispatcher, SYSTEM_PROXY_UNAVAILABLE } from '../../daemon/core/network/proxy.ts'
import type { Platform, ShellProxy } from '../platform/index.ts'
import { prepareDesktopNetwork, proxyCredentials, sessionProxyConfig } from './desktop-network.ts'
import { packagedEnvironment } from './packaged.ts'

/** Gives the shell's own requests and web sessions the proxy that the service uses. */
export class ShellNetwork {
  /** Answers the service's question. */
  readonly resolveSystemProxy: () => Promise<string>
  #lookUpSystemProxy: (address: string) => Promise<string>
  #platform: Platform

  constructor(platform: Platform) {
    this.#platform = platform
    this.#lookUpSystemProxy = platform.network.resolveSystemProxy ?? (async () => SYSTEM_PROXY_UNAVAILABLE)
    this.resolveSystemProxy = () => this.#lookUpSystemProxy(SYSTEM_PROXY_TARGET)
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
    const { application } = this.#platform
    const { data, resources } = application.folders
    const environment = resources
      ? packagedEnvironment(application.environment, resources)
      : application.environment
    return prepareDesktopNetwork(data, environment, this.#lookUpSystemProxy)
  }
}

function shellProxy(proxy: NetworkProxy): ShellProxy {
  return {
    config: sessionProxyConfig(proxy),
    credentials: (host, port) => proxyCredentials(proxy, host, port),
  }
}
