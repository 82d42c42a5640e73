import type { RESPONSES_TRANSPORT_MODES } from '#shared/core/contracts.ts'
import { OPENAI_ORIGIN } from '../openai-session-files.ts'

export type TransportMode = (typeof RESPONSES_TRANSPORT_MODES)[number]

export interface TransportChoice {
  /** The person's setting for the provider. */
  mode?: TransportMode
  /** What the agent framework asks for. */
  transport?: string
}

export function isResponsesEndpoint(url: string): boolean {
  const parsed = plainUrl(url)
  return parsed !== undefined && parsed.pathname.endsWith('/responses')
}

export function isOfficialOpenAIResponses(url: string): boolean {
  const parsed = plainUrl(url)
  return parsed?.origin === OPENAI_ORIGIN && parsed.pathname === '/v1/responses'
}

/** Other endpoints than OpenAI's own must be known to take a WebSocket. */
export function prefersResponsesWebSocket(url: string, { mode, transport }: TransportChoice): boolean {
  if (!isResponsesEndpoint(url) || mode === 'sse' || transport === 'sse') return false
  return mode === 'websocket' || transport?.startsWith('websocket') === true || isOfficialOpenAIResponses(url)
}

function plainUrl(text: string): URL | undefined {
  const url = URL.parse(text)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return undefined
  return url.username || url.password || url.search || url.hash ? undefined : url
}
