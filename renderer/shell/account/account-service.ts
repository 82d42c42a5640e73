import { AuthClient, isAuthRetryableFetchError, type AuthError, type Session } from '@supabase/auth-js'
import { AccountNetworkError, type AccountClient, type AccountSession } from './account-client.ts'

/** The key is a public one, meant for browsers. */
export function createAccountBackendClient(address: string, key: string): AccountClient {
  const [url, apikey] = [address.trim(), key.trim()]
  const auth = new AuthClient({
    url: new URL('auth/v1', `${url.replace(/\/+$/, '')}/`).href,
    headers: { apikey, authorization: `Bearer ${apikey}` },
    storageKey: 'brivalto:account',
    flowType: 'pkce',
    fetch: sendRequest,
  })
  return {
    session: async () => accountSession(answer(await auth.getSession()).session),
    renew: async () => accountSession(answer(await auth.refreshSession()).session),
    onSessionChange(listener) {
      const { data } = auth.onAuthStateChange((_, session) => listener(accountSession(session)))
      return () => data.subscription.unsubscribe()
    },
    async openProvider(provider, redirectTo) {
      answer(await auth.signInWithOAuth({ provider, options: { redirectTo } }))
    },
    async providerUrl(provider, redirectTo) {
      const options = { redirectTo, skipBrowserRedirect: true }
      const { url: page } = answer(await auth.signInWithOAuth({ provider, options }))
      if (!page) throw new Error('The account service gave no authorization address')
      return page
    },
    async exchangeCode(code) {
      answer(await auth.exchangeCodeForSession(code))
    },
    async sendEmailCode(email) {
      answer(await auth.signInWithOtp({ email, options: { shouldCreateUser: true } }))
    },
    verifyEmailCode: async (email, token) =>
      accountSession(answer(await auth.verifyOtp({ email, token, type: 'email' })).session),
    async signOut() {
      const { error } = await auth.signOut({ scope: 'local' })
      if (error) throw error
    },
  }
}

/** The client keeps the session when the service can't be told of a sign-out, except after a 401. */
async function sendRequest(...request: Parameters<typeof fetch>): Promise<Response> {
  const { pathname } = new URL(new Request(...request).url)
  if (!pathname.endsWith('/logout')) return fetch(...request)
  const answered = await fetch(...request).catch(() => undefined)
  return answered?.ok ? answered : Response.json({}, { status: 401 })
}

function answer<Result extends { data: unknown; error: AuthError | null }>({
  data,
  error,
}: Result): Result['data'] {
  if (isAuthRetryableFetchError(error)) throw new AccountNetworkError(error.message, { cause: error })
  if (error) throw error
  return data
}

function accountSession(session: Session | null): AccountSession | undefined {
  if (!session) return undefined
  const { id, email, user_metadata: metadata } = session.user
  return { accessToken: session.access_token, user: { id, email, metadata } }
}
