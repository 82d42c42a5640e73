import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import type { JitiOptions } from 'jiti'
import type { AdapterServer, McpConfig } from './adapter-config.ts'

// The adapter ships only TypeScript that Node can't strip and that fails our type check, so its types are repeated here.

export interface McpAdapter {
  createMcpAdapter(options: { config: McpConfig }): ExtensionFactory
  MCP_STATUS_EVENT: string
  MCP_TOOL_APPROVAL_REQUEST_EVENT: string
}

export interface McpServerStatus {
  name: string
  /** "connected", "needs-auth" and "failed", among others. */
  status: string
  toolCount: number
}

/** Raised before every call of a server's tool. */
export interface McpApprovalRequest {
  requestId: string
  serverName: string
  originalToolName: string
  args: Record<string, unknown>
  signal?: AbortSignal
  /** Must be called synchronously. A decision that throws refuses the call. */
  claim(decide: () => Promise<'abstain'>): boolean
}

/** What the host reads of the `details` in the answers of the adapter's tools. */
export interface McpDetails {
  error?: string
  authenticated?: boolean
  authorizationUrl?: string
  servers?: McpServerStatus[]
}

/** The adapter prints what failing servers say, secrets included, and the service's output goes to its log file. */
const NO_CONSOLE = 'const console = { log() {}, info() {}, debug() {}, warn() {}, error() {} };'

interface ConnectionFetch {
  fetch: typeof fetch
  close(): Promise<void>
}

interface FetchModule {
  validateCaFile: (server: AdapterServer) => void
  createCaFetch: (server: AdapterServer) => ConnectionFetch | undefined
}

/**
 * Compiles and loads the adapter. It has no option that confines a server's requests, so two of its modules are
 * replaced: the one that chooses a connection's `fetch`, and a diagnosis of failed connections that follows redirects.
 */
export async function loadMcpAdapter(cacheDirectory: string): Promise<McpAdapter> {
  const [{ createJiti }, { initTheme }] = await Promise.all([
    import('jiti'),
    import('@earendil-works/pi-coding-agent'),
  ])
  initTheme('dark') // the adapter fails at `session_start` without a theme once it has direct tools
  const compiler = createJiti(import.meta.url, { fsCache: false })
  const options: JitiOptions = {
    fsCache: cacheDirectory, // the default is a folder that every user of the computer can write code into
    transform: (file) => ({
      code: compiler.transform(file.ts ? { ...file, source: NO_CONSOLE + file.source } : file),
    }),
  }
  const plain = createJiti(import.meta.url, options)
  const entry = plain.esmResolve('pi-mcp-adapter')
  const original = await plain.import<FetchModule>(new URL('http-ca.ts', entry).href)
  const virtualModules = {
    './http-ca.ts': {
      validateCaFile: original.validateCaFile,
      createCaFetch: (server) => confinedFetch(server) ?? original.createCaFetch(server),
    } satisfies FetchModule,
    './mcp-probe.ts': { probeMcpEndpoint: () => Promise.reject(new Error('The diagnosis is turned off')) },
  }
  return createJiti(import.meta.url, { ...options, virtualModules }).import<McpAdapter>(entry)
}

function confinedFetch({ confined }: AdapterServer): ConnectionFetch | undefined {
  if (!confined) return undefined
  return {
    async fetch(input, init) {
      const { origin } = new URL(input instanceof Request ? input.url : input)
      if (!confined.origins.includes(origin)) throw new Error(`This server may not reach ${origin}`)
      const headers = new Headers(init?.headers)
      for (const [name, value] of Object.entries(confined.headers ?? {})) headers.set(name, value)
      // A redirect comes back as a failed response, whose status tells the person what happened.
      return fetch(input, { ...init, headers, redirect: 'manual' })
    },
    async close() {},
  }
}
