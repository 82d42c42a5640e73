import { lazy, Suspense, useEffect, useMemo, useState, useSyncExternalStore, type ReactNode } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { useReadyGeneration } from '../../client/use-runtime-state.ts'
import { setAnalyticsUser } from '../usage-data/analytics.ts'
import type { AccountClient } from './account-client.ts'
import { AccountStore, type AccountSnapshot } from './account-store.ts'
import { AuthContext, type Auth, type AuthState } from './auth-context.ts'

const SignInDialog = lazy(async () => ({ default: (await import('./sign-in-dialog.tsx')).SignInDialog }))

interface AuthProviderProps {
  /** Absent where no account service is configured. */
  client: AccountClient | undefined
  children: ReactNode
}

/** The one place that knows the person's account, and the dialog in which they sign in. */
export function AuthProvider({ client, children }: AuthProviderProps) {
  const [store] = useState(() => new AccountStore(client, desktopBridge()?.auth))
  const snapshot = useSyncExternalStore(store.subscribe, store.getSnapshot)
  const generation = useReadyGeneration()
  const { auth, profile, dialog } = snapshot
  const userId = auth.status === 'signed-in' ? auth.user.id : undefined

  useEffect(() => store.follow(), [store, generation])
  useEffect(() => {
    if (auth.status !== 'loading') setAnalyticsUser(userId ?? null)
  }, [auth.status, userId])
  useEffect(() => {
    if (userId) void store.readProfile(userId).catch(() => {}) // the account's own name and picture stay
  }, [store, userId, generation])
  useEffect(() => {
    void store.takeCallback()
    return desktopBridge()?.auth?.onCallback(() => void store.takeCallback())
  }, [store])

  const state = useMemo(() => withProfile({ auth, profile }), [auth, profile])
  const canRename = profile !== undefined && profile.id === userId
  const value = useMemo<Auth>(
    () => ({
      state,
      available: store.available,
      openSignIn: () => store.openSignIn(),
      requestAccessToken: () => store.requestAccessToken(),
      currentAccessToken: () => store.currentAccessToken(),
      signOut: () => store.signOut(),
      rename: canRename ? (displayName) => store.rename(displayName) : undefined,
    }),
    [store, state, canRename],
  )
  return (
    <AuthContext value={value}>
      {children}
      {dialog && (
        <Suspense>
          <SignInDialog
            {...dialog}
            configured={store.available}
            onClose={() => store.closeSignIn()}
            onSignInWith={(provider) => void store.signInWith(provider)}
            onSendCode={(email) => store.sendEmailCode(email)}
            onVerifyCode={(email, code) => store.verifyEmailCode(email, code)}
          />
        </Suspense>
      )}
    </AuthContext>
  )
}

function withProfile({ auth, profile }: Pick<AccountSnapshot, 'auth' | 'profile'>): AuthState {
  if (auth.status !== 'signed-in' || profile?.id !== auth.user.id) return auth
  const { displayName: name, avatarUrl } = profile
  return { status: 'signed-in', user: { ...auth.user, name, avatarUrl } }
}
