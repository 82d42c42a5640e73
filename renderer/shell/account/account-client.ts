export type SignInProvider = 'google' | 'github'

export interface AccountSession {
  accessToken: string
  user: {
    id: string
    email?: string
    /** What the person's provider says of them. */
    metadata: Readonly<Record<string, unknown>>
  }
}

/** The maker's account service. It keeps the session between starts and refreshes it. */
export interface AccountClient {
  session(): Promise<AccountSession | undefined>
  /** Another session in the place of one that is no longer accepted. Rejects when the person must sign in again. */
  renew(): Promise<AccountSession | undefined>
  onSessionChange(listener: (session: AccountSession | undefined) => void): () => void
  /** Navigates to the provider's page, which redirects back to `returnTo`. */
  openProvider(provider: SignInProvider, returnTo: string): Promise<void>
  /** The provider's page, to be opened elsewhere. */
  providerUrl(provider: SignInProvider, returnTo: string): Promise<string>
  /** Turns what a provider sent back into a session. */
  exchangeCode(code: string): Promise<void>
  /** Creates the account if it doesn't exist. */
  sendEmailCode(email: string): Promise<void>
  verifyEmailCode(email: string, code: string): Promise<AccountSession | undefined>
  /** Signs out here alone, also when the account service can't be told. */
  signOut(): Promise<void>
}

/** The account service couldn't be reached. */
export class AccountNetworkError extends Error {}
