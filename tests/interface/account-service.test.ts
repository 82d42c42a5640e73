/*
 * Tests the account client against a small HTTP server that imitates the account service.
 * startAccounts returns the client together with the requests the server saw and a way to shut it
 * down early. The tests follow a session from e-mail code to sign-out, including an unreachable
 * service, and check the address built for signing in through a provider.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { AccountNetworkError } from '../../renderer/shell/account/account-client.ts'
import { createAccountBackendClient } from '../../renderer/shell/account/account-service.ts'

const user = { id: 'u1', email: 'ada@example.com', user_metadata: { name: 'Ada' } }

/** An account service that knows one code. */
async function startAccounts() {
  const requests: string[] = []
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { method, url = '', headers } = request
    requests.push([method, url, headers.apikey].join(' '))
    const body = (await text(request)) || '{}'
    // Only a verification without the right code is refused. Everything else, sending a code
    // included, gets the session as its answer.
    const isWrong = url.startsWith('/auth/v1/verify') && !body.includes('123456')
    const session = { access_token: 'a1', refresh_token: 'r1', token_type: 'bearer', expires_in: 3600, user }
    response.writeHead(isWrong ? 403 : 200, { 'content-type': 'application/json' })
    response.end(JSON.stringify(isWrong ? { error_code: 'otp_expired', msg: 'Token has expired' } : session))
  }
  const server = createServer((request, response) => void answer(request, response))
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  // Connections that are kept alive would hold the server open, so they are cut first. The first
  // test closes early and the hook closes again, which is harmless: Node reports a server that
  // isn't running only to a callback.
  const close = () => {
    server.closeAllConnections()
    server.close()
  }
  onTestFinished(close)
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // The address ends in a slash and a space, and the key starts with a space. The client has to
  // tidy the address, or the recorded path would not begin with /auth/v1.
  return { client: createAccountBackendClient(`${url}/ `, ' public-key'), url, requests, close }
}

test('a code from an e-mail opens a session that lasts until the person signs out', async () => {
  const { client, requests, close } = await startAccounts()
  const changes: unknown[] = []
  // onSessionChange returns the function that unsubscribes, which runs when the test ends.
  onTestFinished(client.onSessionChange((session) => changes.push(session?.accessToken)))
  expect(await client.session()).toBeUndefined()
  await client.sendEmailCode('ada@example.com')
  await expect(client.verifyEmailCode('ada@example.com', '000000')).rejects.toThrow('Token has expired')
  const session = {
    accessToken: 'a1',
    user: { id: 'u1', email: 'ada@example.com', metadata: { name: 'Ada' } },
  }
  expect(await client.verifyEmailCode('ada@example.com', '123456')).toEqual(session)
  expect(await client.session()).toEqual(session)
  expect(requests[0]).toMatch(/^POST \/auth\/v1\/otp.* public-key$/)
  close()
  await client.signOut() // also when the service can't be told
  expect(await client.session()).toBeUndefined()
  // The listener hears of the missing session first, then of the sign-in and the sign-out. The
  // refused code adds no entry.
  expect(changes).toEqual([undefined, 'a1', undefined])
  await expect(client.sendEmailCode('ada@example.com')).rejects.toThrow(AccountNetworkError)
})

test('a provider’s page gets the way back, and a secret that only this window knows', async () => {
  const { client, url } = await startAccounts()
  const page = new URL(await client.providerUrl('github', 'http://127.0.0.1:9/auth/callback/x'))
  expect(page.href).toMatch(`${url}/auth/v1/authorize?provider=github`)
  expect(page.searchParams.get('redirect_to')).toBe('http://127.0.0.1:9/auth/callback/x')
  // The address carries only a challenge derived from the secret. The client keeps the secret
  // itself to prove later that it began this sign-in.
  expect(page.searchParams.get('code_challenge')).toMatch(/.{20}/)
})
