import { t } from '../i18n/translate.ts'
import { browserKey } from './browser-key.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { getRuntimeState } from './runtime-state.ts'
import './texts.ts'

// A restart gives the service a new address, so read these at the moment of each request.

/** `undefined` in a plain browser, where the page's own server proxies "/api" to the service. */
export function serviceConnection(): { daemonUrl: string; token: string } | undefined {
  const bridge = desktopBridge()
  if (!bridge) return undefined

  const { status, runtime } = getRuntimeState()
  if (status !== 'ready') throw new Error(t('api.serviceUnavailableLong'))
  return runtime ? { daemonUrl: runtime.url, token: runtime.token } : bridge.runtime
}

export function serviceUrl(path: string): string {
  return `${serviceConnection()?.daemonUrl ?? '/api'}${path}`
}

export function authHeaders(): Record<string, string> {
  const token = serviceConnection()?.token ?? browserKey()
  return token ? { authorization: `Bearer ${token}` } : {}
}
