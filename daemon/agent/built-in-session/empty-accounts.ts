import { normalizeAgentError } from '../agent-errors/index.ts'

/**
 * Several providers answer 429 when an account is empty, which the framework tries again like any 429. With 402 the
 * person hears of it at once.
 */
export function tellingEmptyAccounts(send: typeof fetch): typeof fetch {
  return async (...request) => {
    const response = await send(...request)
    if (response.status !== 429) return response
    const body = await response.text()
    const isEmpty = normalizeAgentError(body, { statusCode: 429 }).code === 'quota_exceeded'
    return new Response(body, { status: isEmpty ? 402 : 429, headers: response.headers })
  }
}
