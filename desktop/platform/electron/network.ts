/*
 * Applies the application's proxy to Electron's sessions and answers that proxy's logins. The
 * proxy in use is kept in one variable, read at the moment a login or a new session needs it, so a
 * later `setUpdateProxy` affects both. `setProxy` has to come first, as it installs the listeners.
 */
import { app, session, type AuthInfo, type Session } from 'electron'
import type { Network, ShellProxy } from '../index.ts'

/** The partition in which `electron-updater` downloads. */
const UPDATER_PARTITION = 'electron-updater'

export interface ElectronNetwork extends Network {
  /** `undefined` for any challenge but that of the proxy in use. */
  credentialsFor(challenge: AuthInfo): ReturnType<ShellProxy['credentials']>
}

export function createNetwork(): ElectronNetwork {
  let active: ShellProxy
  let detector: Promise<Session> | undefined
  const updaterSession = () => session.fromPartition(UPDATER_PARTITION, { cache: false })
  // A partition of its own, so that detection doesn't depend on a proxy that the application sets.
  const systemSession = () =>
    (detector ??= (async () => {
      const detecting = session.fromPartition('brivalto-system-proxy', { cache: false })
      await detecting.setProxy({ mode: 'system' })
      return detecting
    })())
  const credentialsFor = ({ isProxy, host, port }: AuthInfo) =>
    isProxy ? active.credentials(host, port) : undefined
  return {
    credentialsFor,
    async resolveSystemProxy(address) {
      const detecting = await systemSession()
      // The detecting session is reused, so changed system settings have to be read again before
      // each answer.
      await detecting.forceReloadProxyConfig()
      return await detecting.resolveProxy(address)
    },
    async setProxy(proxy) {
      // Must exist before the `session-created` listener below, which would otherwise give it the
      // application's proxy.
      await systemSession()
      active = proxy
      // Also created ahead of the listener: these are awaited and their failure rejects, while for
      // later sessions it is just logged.
      const startupSessions = [session.defaultSession, updaterSession()]
      app.on('login', (event, _contents, _request, challenge, answer) => {
        const credentials = credentialsFor(challenge)
        if (!credentials) return
        event.preventDefault()
        answer(credentials.username, credentials.password)
      })
      app.on('session-created', (created) => {
        created
          .setProxy(active.config)
          .catch((error) => console.warn('Could not configure session proxy', error))
      })
      await Promise.all(startupSessions.map((startup) => startup.setProxy(proxy.config)))
    },
    async setUpdateProxy(proxy) {
      await updaterSession().setProxy(proxy.config)
      // Switched last, so a rejected configuration leaves the previous proxy active.
      active = proxy
    },
  }
}
