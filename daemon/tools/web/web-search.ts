import type { WebSearchProvider, WebSearchSource } from '#shared/agent/turns.ts'
import { isRecord } from '#shared/core/record.ts'
import { readLimited } from '../../core/network/read-limited.ts'
import { contentText, parseMcpResult } from './mcp-answer.ts'
import {
  customSearchArguments,
  providerDefinition,
  selectProvider,
  type HostedEndpoints,
  type ProviderDefinition,
  type SearchInput,
} from './search-providers.ts'
import type { StoredWebSearch, WebSearchSettingsStore } from './web-search-settings.ts'

/** For one try on one service. */
const REQUEST_TIMEOUT_MS = 25_000
const CUSTOM_SCHEMA_TTL_MS = 5 * 60_000
const MAX_ANSWER_BYTES = 4 * 1024 * 1024
/** A local server accepts any word as a key, and redacting a short word would garble its results. */
const MIN_KEY_LENGTH = 8
/** Exa says so with status 200: as a tool's error, or even as its only result. */
const FREE_LIMIT_NOTICE = "You've hit Exa's free MCP rate limit"
const HOSTED_ENDPOINTS: HostedEndpoints = {
  exa: 'https://mcp.exa.ai/mcp',
  parallel: 'https://search.parallel.ai/mcp',
}

export type SearchResult = WebSearchSource & { content: string }

/** A service that didn't answer a search. */
export class WebSearchError extends Error {
  /** Another service may do better. */
  readonly retryable: boolean

  constructor(message: string, retryable: boolean, options?: ErrorOptions) {
    super(message, options)
    this.retryable = retryable
  }
}

interface WebSearchOptions {
  request?: typeof fetch
  endpoints?: HostedEndpoints
}

/** Searches the web through the service that the person chose. */
export class WebSearchService {
  #settings: Pick<WebSearchSettingsStore, 'enabled' | 'runtime'>
  #request: typeof fetch
  #endpoints: HostedEndpoints
  #customSchema: { key: string; schema: Record<string, unknown>; expires: number } | undefined

  constructor(
    settings: Pick<WebSearchSettingsStore, 'enabled' | 'runtime'>,
    { request = fetch, endpoints = HOSTED_ENDPOINTS }: WebSearchOptions = {},
  ) {
    this.#settings = settings
    this.#request = request
    this.#endpoints = endpoints
  }

  get enabled(): boolean {
    return this.#settings.enabled
  }

  async search(conversationId: string, input: SearchInput, signal?: AbortSignal): Promise<SearchResult> {
    if (!this.enabled) throw new Error('Web search is disabled in Settings')
    const settings = await this.#settings.runtime()
    const ask = (provider: WebSearchProvider) =>
      this.#ask(provider, { settings, conversationId, input, signal })
    const provider = selectProvider(settings.provider, conversationId)
    try {
      return await ask(provider)
    } catch (error) {
      const mayFallBack = settings.provider === 'auto' && settings.fallback && !signal?.aborted
      if (!mayFallBack || !(error instanceof WebSearchError && error.retryable)) throw error
      return { ...(await ask(provider === 'exa' ? 'parallel' : 'exa')), fallbackFrom: provider }
    }
  }

  async #ask(provider: WebSearchProvider, { settings, conversationId, input, signal }: Search) {
    const definition = providerDefinition(provider, settings, conversationId, input, this.#endpoints)
    if (!definition) throw new Error('Custom web search provider is not configured')
    const { exaApiKey, parallelApiKey, custom } = settings
    const apiKey = { exa: exaApiKey, parallel: parallelApiKey, custom: custom?.apiKey }[provider]
    const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    const attempt: Attempt = { definition, apiKey, caller: signal, timeout }
    const args =
      provider === 'custom'
        ? customSearchArguments(await this.#customToolSchema(attempt), input)
        : definition.arguments
    const result = await this.#call(attempt, 'tools/call', { name: definition.toolName, arguments: args })
    const content = result && contentText(result)
    if (content?.startsWith(FREE_LIMIT_NOTICE)) throw new WebSearchError(content, true)
    if (!content) throw new Error(`${definition.name} search returned no content`)
    return { content, provider, providerName: definition.name }
  }

  /** One MCP request, without a session. */
  async #call(
    { definition, apiKey = '', caller, timeout }: Attempt,
    method: string,
    params: object,
  ): Promise<Record<string, unknown> | undefined> {
    const { name, endpoint, headers, hasApiKey } = definition
    const signal = caller ? AbortSignal.any([caller, timeout]) : timeout
    const unavailable = (message: string) => (cause: unknown) => {
      caller?.throwIfAborted()
      throw new WebSearchError(timeout.aborted ? `${name} search timed out` : message, true, { cause })
    }
    const response = await this.#request(endpoint, {
      method: 'POST',
      headers: {
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        ...headers,
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
      signal,
    }).catch(unavailable(`${name} search failed`))

    const { status } = response
    if (!response.ok) {
      void response.body?.cancel().catch(() => {})
      const isRefusedGuest = !hasApiKey && (status === 401 || status === 403)
      const retryable = status === 429 || status >= 500 || isRefusedGuest
      throw new WebSearchError(`${name} search returned HTTP ${status}`, retryable)
    }
    const answer = await readLimited(response, MAX_ANSWER_BYTES)
      .then((bytes) => bytes.toString())
      .catch(unavailable(`${name} search response could not be read`))
    // Some services repeat the key that they refuse, and what they say reaches the conversation and its model.
    const safeAnswer = apiKey.length < MIN_KEY_LENGTH ? answer : answer.replaceAll(apiKey, '[redacted]')
    try {
      return parseMcpResult(safeAnswer)
    } catch (error) {
      const { message } = error as Error
      throw /rate.?limit|too many requests/i.test(message) ? new WebSearchError(message, true) : error
    }
  }

  async #customToolSchema(attempt: Attempt): Promise<Record<string, unknown>> {
    const { endpoint, toolName, headers } = attempt.definition
    const key = JSON.stringify([endpoint, toolName, headers])
    if (this.#customSchema?.key === key && this.#customSchema.expires > Date.now())
      return this.#customSchema.schema

    this.#customSchema = undefined
    const schema = await this.#findToolSchema(attempt)
    this.#customSchema = { key, schema, expires: Date.now() + CUSTOM_SCHEMA_TTL_MS }
    return schema
  }

  async #findToolSchema(attempt: Attempt): Promise<Record<string, unknown>> {
    const { name, toolName } = attempt.definition
    const cursors = new Set<string>()
    let params = {}
    for (;;) {
      const page = await this.#call(attempt, 'tools/list', params)
      if (!Array.isArray(page?.tools)) throw new Error(`${name} returned an invalid MCP tool list`)
      const tool = page.tools.filter(isRecord).find((listed) => listed.name === toolName)
      if (tool) {
        if (isRecord(tool.inputSchema)) return tool.inputSchema
        throw new Error(`Custom MCP tool ${toolName} has no input schema`)
      }
      const cursor = page.nextCursor
      if (typeof cursor !== 'string' || !cursor) throw new Error(`Custom MCP tool ${toolName} was not found`)
      if (cursors.has(cursor)) throw new Error(`${name} returned a repeated MCP tool list cursor`)
      cursors.add(cursor)
      params = { cursor }
    }
  }
}

interface Search {
  settings: StoredWebSearch
  conversationId: string
  input: SearchInput
  signal?: AbortSignal
}

interface Attempt {
  definition: ProviderDefinition
  apiKey: string | undefined
  caller?: AbortSignal
  timeout: AbortSignal
}
