import { createHash } from 'node:crypto'
import type { WebSearchProvider } from '#shared/agent/turns.ts'
import { isRecord } from '#shared/core/record.ts'
import type { StoredWebSearch } from './web-search-settings.ts'

const DEFAULT_RESULTS = 8

export interface SearchInput {
  query: string
  numResults?: number
  livecrawl?: 'fallback' | 'preferred'
  type?: 'auto' | 'fast' | 'deep'
  contextMaxCharacters?: number
}

/** Where the hosted services answer. */
export interface HostedEndpoints {
  exa: string
  parallel: string
}

/** One way to ask one service. */
export interface ProviderDefinition {
  endpoint: string
  toolName: string
  /** For messages and results. */
  name: string
  hasApiKey: boolean
  headers?: Record<string, string>
  arguments: Record<string, unknown>
}

/** A conversation sticks to one hosted service; conversations are spread evenly over them. */
export function selectProvider(
  provider: StoredWebSearch['provider'],
  conversationId: string,
): WebSearchProvider {
  if (provider !== 'auto') return provider
  return createHash('sha256').update(conversationId).digest()[0]! % 2 === 0 ? 'exa' : 'parallel'
}

export function providerDefinition(
  provider: WebSearchProvider,
  settings: StoredWebSearch,
  conversationId: string,
  input: SearchInput,
  endpoints: HostedEndpoints,
): ProviderDefinition | undefined {
  const { exaApiKey, parallelApiKey, custom } = settings
  switch (provider) {
    case 'exa': {
      const endpoint = new URL(endpoints.exa)
      if (exaApiKey) endpoint.searchParams.set('exaApiKey', exaApiKey)
      const { query, type = 'auto', numResults = DEFAULT_RESULTS, livecrawl = 'fallback' } = input
      const { contextMaxCharacters } = input
      return {
        endpoint: endpoint.href,
        toolName: 'web_search_exa',
        name: 'Exa',
        hasApiKey: Boolean(exaApiKey),
        arguments: {
          query,
          type,
          numResults,
          livecrawl,
          ...(contextMaxCharacters !== undefined && { contextMaxCharacters }),
        },
      }
    }
    case 'parallel':
      return {
        endpoint: endpoints.parallel,
        toolName: 'web_search',
        name: 'Parallel',
        ...keyHeaders(parallelApiKey),
        arguments: {
          objective: input.query,
          search_queries: [input.query],
          session_id: createHash('sha256').update(conversationId).digest('hex').slice(0, 32),
        },
      }
    case 'custom':
      return (
        custom && {
          endpoint: custom.endpoint,
          toolName: custom.toolName,
          name: custom.name,
          ...keyHeaders(custom.apiKey),
          arguments: {}, // built from the tool's own schema
        }
      )
  }
}

function keyHeaders(key: string | undefined) {
  return { hasApiKey: Boolean(key), ...(key && { headers: { authorization: `Bearer ${key}` } }) }
}

/** Maps a search onto the arguments of a custom search tool, using the schema that it declares. */
export function customSearchArguments(schema: Record<string, unknown>, input: SearchInput) {
  const properties = isRecord(schema.properties) ? schema.properties : {}
  const { query } = properties
  if (!isRecord(query) || (query.type !== undefined && query.type !== 'string'))
    throw new Error('Custom MCP search tool must declare a string query parameter')

  const result: Record<string, unknown> = { query: input.query }
  const count = ['numResults', 'max_results'].find((name) => isCount(properties[name]))
  if (count) {
    const { minimum, maximum } = properties[count] as Record<string, unknown>
    const atLeast = typeof minimum === 'number' ? Math.ceil(minimum) : -Infinity
    const atMost = typeof maximum === 'number' ? Math.floor(maximum) : Infinity
    result[count] = Math.min(Math.max(input.numResults ?? DEFAULT_RESULTS, atLeast), atMost)
  }
  const required = Array.isArray(schema.required) ? schema.required : []
  const missing = required.filter((name) => typeof name === 'string' && !Object.hasOwn(result, name))
  if (missing.length > 0)
    throw new Error(`Custom MCP search tool requires unsupported parameters: ${missing.join(', ')}`)
  return result
}

function isCount(property: unknown) {
  return isRecord(property) && (property.type === 'integer' || property.type === 'number')
}
