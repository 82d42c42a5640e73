import { createContext, use } from 'react'

export interface AccountUser {
  id: string
  name: string
  email?: string
  avatarUrl?: string
}

export type AuthState = { status: 'loading' | 'signed-out' } | { status: 'signed-in'; user: AccountUser }

export interface Auth {
  state: AuthState
  /** There is an account service to sign in to. */
  available: boolean
  openSignIn: () => void
  /** Asks the person to sign in if needed. `undefined` when they decline. */
  requestAccessToken: () => Promise<string | undefined>
  /** Never asks the person to sign in. */
  currentAccessToken: () => Promise<string | undefined>
  signOut: () => Promise<void>
  /** Only while the account's profile is known. */
  rename?: (displayName: string) => Promise<void>
}

export const AuthContext = createContext<Auth | undefined>(undefined)

export function useOptionalAuth(): Auth | undefined {
  return use(AuthContext)
}

export function useAuth(): Auth {
  const auth = useOptionalAuth()
  if (!auth) throw new Error('useAuth must be used inside AuthProvider')
  return auth
}
