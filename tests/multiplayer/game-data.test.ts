/*
 * Tests the SDK's saves, leaderboards and sign-in against a runtime that `setUp` starts for each
 * test. To sign in, `authorize` posts a name, `codeFor` takes the code from the redirect, and
 * `redeem` trades it with the verifier for an identity, which `device` hands to the game's
 * session. Some tests go through the SDK; others send requests straight to the service, to see its
 * own refusals. `outcome` turns a call into 'ok' or an error code that can be compared.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { request as httpRequest, type IncomingMessage } from 'node:http'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { init } from '../../packages/game-sdk/src/client.ts'
import { gameUrl, request, type Identity } from '../../packages/game-sdk/src/session.ts'
import { outcome, startRuntime } from './players.ts'

/**
 * Shared by all sign-ins: `authorize` sends its SHA-256 hash as the challenge, and `redeem` sends
 * the verifier itself, which has to match.
 */
const verifier = 'v'.repeat(32)

async function setUp() {
  const runtime = startRuntime()
  const manifest = await runtime.gameServices('game')
  const { issuer } = manifest.account
  const challenge = createHash('sha256').update(verifier).digest('hex')
  // The redirect is not followed, so callers can read the location header or a 403 status from the
  // answer itself.
  const authorize = (name: string, returnTo = 'http://localhost:5173/') => {
    const query = new URLSearchParams({
      gameId: 'game',
      returnTo,
      mode: 'redirect',
      state: verifier,
      challenge,
    })
    const body = new URLSearchParams({ name })
    return fetch(`${issuer}/v1/game-auth/authorize?${query.toString()}`, {
      method: 'POST',
      body,
      redirect: 'manual',
    })
  }
  // Takes what follows 'Code=' in the redirect address. A refused sign-in has no location header,
  // and this then throws.
  const codeFor = async (name: string) => (await authorize(name)).headers.get('location')!.split('Code=')[1]
  const redeem = (body: object) => request<Identity>(`${issuer}/v1/game-auth/token`, { body })
  const signIn = async (name: string) => redeem({ code: await codeFor(name), verifier })
  /** A browser of its own, signed in when a name is given. */
  const device = async (name?: string) => {
    const game = await init({ manifest, allowLocalhost: true })
    if (name) game.session.setAccount(await signIn(name))
    return game
  }
  return { runtime, manifest, issuer, authorize, codeFor, redeem, signIn, device }
}

test("saves land in the browser first, follow an account to another device, and a new account takes the guest's", async () => {
  const { device, signIn, runtime } = await setUp()
  const laptop = await device()
  // Every plain object inherits a 'constructor', so a store that looked keys up through the
  // prototype would find a function here even without a save.
  await laptop.saves.set('constructor', { level: 1 })
  await laptop.saves.set('old', 1)
  laptop.session.setAccount(await signIn('Ann'))
  expect(await laptop.saves.get('constructor')).toEqual({ level: 1 })

  // The lower-case name reaches Ann's saves, so case does not make a second account.
  const phone = await device('ann')
  expect(await phone.saves.keys()).toEqual(['constructor', 'old'])
  await phone.saves.set('constructor', { level: 2 })
  await phone.saves.remove('old')
  // The elements are awaited in order: the phone uploads its change and removal before the laptop
  // fetches them.
  expect([await phone.saves.sync(), await laptop.saves.sync()]).toEqual([true, true])
  expect([await laptop.saves.keys(), await laptop.saves.get('constructor')]).toEqual([
    ['constructor'],
    { level: 2 },
  ])
  expect(await (await device('Bob')).saves.keys()).toEqual([])

  // With the service gone, `sync` resolves to false instead of rejecting, and the new save can
  // still be read on the device.
  await runtime.close()
  await phone.saves.set('offline', true)
  expect([await phone.saves.sync(), await phone.saves.get('offline')]).toEqual([false, true])
})

test("huge saves are refused by the SDK and by the service, as are another game's tokens", async () => {
  const { device, signIn, manifest } = await setUp()
  const { saves } = await device()
  expect(await outcome(saves.set('big', 'x'.repeat(300_000)))).toBe('too_large')
  expect(await outcome(saves.set('../up', 1))).toBe('invalid_request')
  // An array that contains itself cannot be written as JSON.
  const circular: unknown[] = []
  circular.push(circular)
  expect(await outcome(saves.set('circular', circular))).toBe('invalid_request')

  const { token } = await signIn('Eve')
  // Calls the service without the SDK's `saves`, so the refusals are the service's own. Another
  // `gameId` changes only the address; the token still belongs to 'game'.
  const put = (key: string, length: number, gameId = 'game') => {
    const body = { value: 'x'.repeat(length), updatedAt: 1 }
    return outcome(
      request(gameUrl({ ...manifest.cloud, gameId }, `saves/${key}`), { method: 'PUT', body, token }),
    )
  }
  const answers = [await put('a', 300_000), await put('a', 900_000), await put('a', 1, 'other')]
  // Each value passes the limit for one save. Four make 1,000,000 characters and fit; the fifth
  // would bring the total to 1,250,000.
  for (const key of 'abcde') answers.push(await put(key, 250_000))
  expect(answers).toEqual(['too_large', 'too_large', 'unauthorized', 'ok', 'ok', 'ok', 'ok', 'storage_full'])
})

test('a leaderboard keeps best scores, and lists only signed-in players', async () => {
  const { device, issuer } = await setUp()
  // `map` also passes an index, which `device` ignores; the undefined name gives a guest.
  const [ann, bob, eve, guest] = await Promise.all(['Ann', 'Bob', '<img src=x>', undefined].map(device))
  const asc = { order: 'asc' } as const
  await ann!.leaderboards.submit('time', 20, asc)
  await bob!.leaderboards.submit('time', 30, asc)
  await eve!.leaderboards.submit('time', 20, asc)
  // In ascending order 25 is worse than 20, so the earlier score stays.
  expect(await ann!.leaderboards.submit('time', 25, asc)).toMatchObject({
    score: 20,
    rank: 1,
    improved: false,
  })
  // The guest's 25 ranks behind two scores of 20, so third. The list leaves the guest out: the
  // tied players share rank 1, and Bob with 30 takes rank 3.
  expect(await guest!.leaderboards.submit('time', 25, asc)).toMatchObject({ rank: 3, improved: true })
  const top = await guest!.leaderboards.top('time')
  expect(top.map(({ rank, name }) => `${rank} ${name}`)).toEqual(['1 Ann', '1 <img src=x>', '3 Bob'])

  const submit = (board: string, score: number) => outcome(bob!.leaderboards.submit(board, score))
  expect([await submit('time', 1), await submit('points', NaN), await submit('wins', 9)]).toEqual([
    'invalid_request',
    'invalid_request',
    'not_allowed',
  ])
  // Only one of the 60 simultaneous calls has to be limited, so the test does not fix the exact
  // allowance.
  expect(await Promise.all(Array.from({ length: 60 }, () => submit('points', 1)))).toContain('rate_limited')

  await eve!.saves.set('note', '</td><script>')
  // A save lands in the browser first, so it must be synced before the service's page can show it.
  await eve!.saves.sync()
  const page = await (await fetch(`${issuer}/dev/games/game`)).text()
  expect(page).toContain('&#60;img src=x&#62;')
  expect(page + (await (await fetch(`${issuer}/dev/games/%3Cimg%3E`)).text())).not.toMatch(/<img|<script/)
})

test('sign-in returns only to this computer, and a code works once, for the page that asked', async () => {
  const { authorize, codeFor, redeem } = await setUp()
  // The second host merely begins with localhost, and the third has the right host under a script
  // scheme.
  const foreign = [
    'https://example.com/',
    'http://localhost.example.com/',
    'javascript://localhost/%0aalert(1)',
  ]
  for (const returnTo of foreign) expect((await authorize('Ann', returnTo)).status).toBe(403)
  expect(await outcome(redeem({ code: await codeFor('Ann'), verifier: 'w'.repeat(32) }))).toBe(
    'sign_in_failed',
  )
  const body = { code: await codeFor('Ann'), verifier }
  expect([await outcome(redeem(body)), await outcome(redeem(body))]).toEqual(['ok', 'sign_in_failed'])
})

test.each([{ host: 'rebound.example:43139' }, { origin: 'https://example.com' }, { origin: 'null' }])(
  'a request with %o is refused',
  async (headers) => {
    const { issuer } = await setUp()
    // `node:http` sends the Host header as given.
    const [response] = await once(httpRequest(`${issuer}/dev/games/game`, { headers }).end(), 'response')
    expect((response as IncomingMessage).resume().statusCode).toBe(403)
    // The same headers must also stop a WebSocket upgrade. `once` rejects when the socket emits an
    // error before 'open'.
    await expect(once(new WebSocket(`${issuer}/a/b?sessionId=c`, { headers }), 'open')).rejects.toThrow(
      'hang up',
    )
  },
)
