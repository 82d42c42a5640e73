import { LOCAL_DEBUG_ACCESS_TOKEN, LOCAL_DEBUG_USER } from '#shared/core/local-debug.ts'
import type { AccountClient, AccountSession } from './account-client.ts'

/** The account of local debug mode. It is signed in at every load, and after a sign-out any way of signing in works. */
export function createLocalDebugAccount(accessToken = LOCAL_DEBUG_ACCESS_TOKEN): AccountClient {
  const { id, name, email } = LOCAL_DEBUG_USER
  const debugSession: AccountSession = { accessToken, user: { id, email, metadata: { name } } }
  const listeners = new Set<(session: AccountSession | undefined) => void>()
  let session: AccountSession | undefined = debugSession
  const change = (next: AccountSession | undefined) => {
    session = next
    for (const listener of listeners) listener(next)
    return next
  }
  return {
    session: async () => session,
    renew: async () => session,
    onSessionChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    openProvider: async () => window.location.reload(),
    providerUrl: async (_provider, returnTo) => `${returnTo}?code=local-debug`,
    exchangeCode: async () => void change(debugSession),
    sendEmailCode: async () => {},
    verifyEmailCode: async () => change(debugSession),
    signOut: async () => void change(undefined),
  }
}
