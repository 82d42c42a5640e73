import { GitHubError, readAnswer, reach, type GitHubOptions } from './github-api.ts'

const SCOPE = 'public_repo'
const REQUEST_TIMEOUT_MS = 30_000
/** These three are for when GitHub doesn't say. */
const CODE_LIFE_SECONDS = 900
const POLL_SECONDS = 5
const SLOW_DOWN_SECONDS = 5

export interface DeviceCode {
  deviceCode: string
  /** What the person enters at `verificationUri`. */
  userCode: string
  verificationUri: string
  expiresAt: number
  pollSeconds: number
}

/** Asks GitHub for a code (RFC 8628, the device authorization grant). */
export async function requestDeviceCode(github: GitHubOptions): Promise<DeviceCode> {
  if (!github.clientId) {
    throw new GitHubError(
      "This build of Brivalto can't sign in to GitHub: BRIVALTO_GITHUB_CLIENT_ID isn't set. Export the plugin instead.",
      409,
    )
  }
  const answer = await post(github, '/login/device/code', { client_id: github.clientId, scope: SCOPE })
  const { device_code: deviceCode, user_code: userCode, verification_uri: verificationUri } = answer
  if (typeof deviceCode !== 'string' || typeof userCode !== 'string' || typeof verificationUri !== 'string')
    throw new GitHubError(`GitHub didn't start the sign-in: ${detail(answer, 'no code')}`)
  const life = Number(answer.expires_in) || CODE_LIFE_SECONDS
  return {
    deviceCode,
    userCode,
    verificationUri,
    expiresAt: Date.now() + life * 1000,
    pollSeconds: Number(answer.interval) || POLL_SECONDS,
  }
}

/** The person's token, once they have entered the code. */
export async function waitForToken(
  github: GitHubOptions,
  { deviceCode, expiresAt, pollSeconds }: DeviceCode,
  signal: AbortSignal,
): Promise<string> {
  const question = {
    client_id: github.clientId!,
    device_code: deviceCode,
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
  }
  let seconds = pollSeconds
  while (true) {
    await github.wait(seconds * 1000, signal)
    const answer = await post(github, '/login/oauth/access_token', question).catch((error) => {
      if (Date.now() < expiresAt) return undefined
      throw error
    })
    if (typeof answer?.access_token === 'string') return answer.access_token
    if (answer?.error === 'slow_down') seconds = Number(answer.interval) || seconds + SLOW_DOWN_SECONDS
    else if (answer && answer.error !== 'authorization_pending') throw refusal(answer)
  }
}

function refusal(answer: Record<string, unknown>) {
  if (answer.error === 'expired_token')
    return new GitHubError('The code expired before it was entered on GitHub. Sign in again.')
  if (answer.error === 'access_denied') return new GitHubError('The sign-in was cancelled on GitHub.')
  return new GitHubError(`GitHub didn't sign you in: ${detail(answer, 'no token')}`)
}

function detail({ error_description: description, error }: Record<string, unknown>, otherwise: string) {
  return [description, error].find((text) => typeof text === 'string') ?? otherwise
}

async function post(github: GitHubOptions, path: string, fields: Record<string, string>) {
  const response = await reach(
    github.fetch(github.webAddress + path, {
      method: 'POST',
      headers: { accept: 'application/json' },
      body: new URLSearchParams(fields),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    }),
  )
  const answer = await readAnswer(response)
  if (!response.ok && answer.error === undefined)
    throw new GitHubError(`GitHub answered the sign-in with HTTP ${response.status}`)
  return answer
}
