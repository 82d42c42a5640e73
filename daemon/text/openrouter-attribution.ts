import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import { CLIENT_IDENTITY } from '../models/runtime/client-identity.ts'

const OPENROUTER_HOST = 'openrouter.ai'

const { name: title, url, categories } = CLIENT_IDENTITY.attribution
const OPENROUTER_ATTRIBUTION_HEADERS = {
  'HTTP-Referer': url,
  'X-OpenRouter-Title': title,
  'X-OpenRouter-Categories': categories.join(','),
}

/** What the agent framework calls itself: a header with one of these wasn't set by the person. */
const PI_DEFAULT_ATTRIBUTION: Record<string, string> = {
  'http-referer': 'https://pi.dev',
  'x-openrouter-title': 'pi',
  'x-openrouter-categories': 'cli-agent',
}

type Headers = Record<string, string | null>

export function isOpenRouterModel(model: { provider: string; baseUrl?: string } | undefined): boolean {
  return model?.provider === 'openrouter' || URL.parse(model?.baseUrl ?? '')?.hostname === OPENROUTER_HOST
}

/** Names the application in a request to OpenRouter, except where the person set a header themselves. */
export function withOpenRouterAttribution<Given extends Headers>(headers: Given): Given {
  const named = { ...headers }
  attribute(named)
  return named
}

/** Does the same for every request of the built-in agent. */
export const openRouterAttributionExtension: ExtensionFactory = (agent) => {
  agent.on('before_provider_headers', ({ headers }, { model }) => {
    if (isOpenRouterModel(model)) attribute(headers)
  })
}

function attribute(headers: Headers) {
  for (const [name, value] of Object.entries(OPENROUTER_ATTRIBUTION_HEADERS)) {
    const spellings = Object.keys(headers).filter((key) => key.toLowerCase() === name.toLowerCase())
    const isConfigured = spellings.some((key) => {
      const text = headers[key]
      return typeof text === 'string' && text !== PI_DEFAULT_ATTRIBUTION[name.toLowerCase()]
    })
    if (isConfigured) continue
    for (const key of spellings) delete headers[key]
    headers[name] = value
  }
}
