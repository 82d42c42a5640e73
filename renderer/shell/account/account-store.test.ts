import { expect, onTestFinished, test, vi } from 'vitest'
import { deleteCommunityComment, listMyCommunityGames } from '../../client/requests/community.ts'
import type { AccountClient, AccountSession } from './account-client.ts'
import { AccountStore, oauthCode } from './account-store.ts'

const session = (accessToken: string): AccountSession => ({
  accessToken,
  user: { id: 'u1', email: 'ada@example.com', metadata: { full_name: ' ', user_name: 'ada' } },
})

/** An account service in memory, and what the local service hears of its sessions. */
function openAccount(first?: AccountSession) {
  const pushed: unknown[] = []
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
    pushed.push(JSON.parse(body))
    return Response.json({})
  })
  vi.stubGlobal('window', new EventTarget())
  onTestFinished(() => void vi.unstubAllGlobals())
  let current = first
  let changed: ((session: AccountSession | undefined) => void) | undefined
  const enter = async (next: AccountSession) => {
    current = next
    changed?.(next)
    return next
  }
  const client: AccountClient = {
    session: async () => current,
    renew: () => enter(session('renewed')),
    onSessionChange(listener) {
      changed = listener
      return () => {}
    },
    openProvider: async () => {},
    providerUrl: async (provider, returnTo) => `https://accounts.example/${provider}?to=${returnTo}`,
    exchangeCode: (code) => enter(session(code)).then(() => {}),
    sendEmailCode: async () => {},
    verifyEmailCode: async (_, code) => (code === '123456' ? enter(session(code)) : undefined),
    signOut: async () => {},
  }
  const opened: string[] = []
  let callback: string | undefined
  const desktop = {
    callbackUrl: async () => 'http://127.0.0.1:9/auth/callback/x',
    takeCallback: async () => callback,
    onCallback: () => () => {},
    openUrl: async (url: string) => void opened.push(url),
    cancel: async () => {},
  }
  const store = new AccountStore(client, desktop)
  onTestFinished(store.follow())
  return { store, pushed, opened, comeBack: (url: string) => ((callback = url), store.takeCallback()) }
}

test('a kept session signs in, and the local service gets it', async () => {
  const { store, pushed } = openAccount(session('kept'))
  expect(store.getSnapshot().auth.status).toBe('loading')
  await vi.waitFor(() => expect(pushed).toEqual([{ accessToken: 'kept', userId: 'u1' }]))
  expect(store.getSnapshot().auth).toMatchObject({ status: 'signed-in', user: { id: 'u1', name: 'ada' } })
  expect(await store.requestAccessToken()).toBe('kept')
})

test('whoever needs a token waits for the person to sign in', async () => {
  const { store } = openAccount()
  const [first, second] = [store.requestAccessToken(), store.requestAccessToken()]
  expect(await first).toBeUndefined()
  expect(await store.verifyEmailCode('ada@example.com', '000000')).toBe(false)
  expect(store.getSnapshot().dialog?.error).toBe('Sign-in did not create a session')
  await store.verifyEmailCode('ada@example.com', '123456')
  expect(await second).toBe('123456')
  expect(store.getSnapshot()).toMatchObject({ auth: { status: 'signed-in' }, dialog: undefined })
})

test('a provider signs in through the browser and back', async () => {
  const { store, opened, comeBack } = openAccount()
  await store.signInWith('github')
  expect(opened).toEqual(['https://accounts.example/github?to=http://127.0.0.1:9/auth/callback/x'])
  expect(store.getSnapshot().dialog).toEqual({ provider: 'github', canClose: true })
  await comeBack('http://127.0.0.1:9/auth/callback/x?error_description=Denied')
  expect(store.getSnapshot().dialog).toEqual({ error: 'Denied', canClose: true })
  await comeBack('http://127.0.0.1:9/auth/callback/x?error=access_denied&error_description=No')
  expect(store.getSnapshot().dialog?.error).toBe('The provider didn’t sign you in. Try again.')
  await comeBack('http://127.0.0.1:9/auth/callback/x?code=c1')
  expect(store.getSnapshot()).toMatchObject({ auth: { status: 'signed-in' }, dialog: undefined })
})

test.each(['https://127.0.0.1/auth/callback/x?code=1', 'http://example.com/auth/callback/x?code=1'])(
  '%s is no way back',
  (url) => expect(() => oauthCode(url)).toThrow('Invalid OAuth callback'),
)

test('a refused token is renewed once, and the request is sent again', async () => {
  const { store } = openAccount(session('late'))
  await vi.waitFor(() => expect(store.getSnapshot().auth.status).toBe('signed-in'))
  const sent: unknown[] = []
  vi.stubGlobal('fetch', async (path: string, { headers, body }: RequestInit) => {
    if (!path.includes('/community/')) return Response.json({})
    sent.push(new Headers(headers).get('x-publish-access-token') ?? JSON.parse(body as string).accessToken)
    return sent.at(-1) === 'late' ? Response.json({}, { status: 401 }) : Response.json([])
  })
  await listMyCommunityGames('late')
  await deleteCommunityComment('c', 'late')
  expect(sent).toEqual(['late', 'renewed', 'late', 'renewed'])
})
