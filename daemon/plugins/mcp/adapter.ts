import { AsyncLocalStorage } from 'node:async_hooks'
import { spawnSync } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import { errorMessageWithCause } from '#shared/core/network-errors.ts'
import { WITHOUT_TIMEOUTS } from '../../core/network/without-timeouts.ts'
import { Threads } from '../../core/threads.ts'
import type { AdapterServer, McpConfig } from './adapter-config.ts'
import { boundedClient, boundedResponse, type ClientClass } from './answer-limits.ts'
import type { CompileWork } from './compile-thread.ts'
import { patientClient } from './patient-client.ts'
import { withoutRepetition, type CallResult } from './repeated-content.ts'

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

/** What a call of a tool met on the way. The adapter still calls a server "connected" that no longer takes its token. */
export const calls = new AsyncLocalStorage<CallTrace>()

export interface CallTrace {
  /** The address that wants another sign-in, unless it has taken a renewed token since. */
  refusedBy?: string
}

/** What the host reads of the `details` in the answers of the adapter's tools. */
export interface McpDetails {
  server?: string
  error?: string
  authenticated?: boolean
  authorizationUrl?: string
  servers?: McpServerStatus[]
}

interface ConnectionFetch {
  fetch: typeof fetch
  close(): Promise<void>
}

interface FetchModule {
  validateCaFile: (server: AdapterServer) => void
  createCaFetch: (server: AdapterServer) => ConnectionFetch | undefined
}

interface ContentModule {
  resolveMcpResultContent: (result: CallResult, ...rest: unknown[]) => unknown
}

interface ClientModule {
  Client: ClientClass
  SseError: new (...args: never[]) => Error
}

interface NpxModule {
  /** `null` leaves the start to `npx` itself. */
  resolveNpxBinary: (...request: unknown[]) => Promise<{ binPath: string } | null>
}

/**
 * Compiles and loads the adapter. It has no option that confines a server's requests and answers, so four of its
 * modules are replaced: the one that chooses a connection's `fetch`, a diagnosis of failed connections that follows
 * redirects, the SDK's client, and the one that turns a result into the model's content. Two more would tell the person of
 * another application, and of a page that opened. The last starts the packages of `npx` without it.
 */
export async function loadMcpAdapter(cacheDirectory: string): Promise<McpAdapter> {
  const [{ adapterCompiler }, { initTheme }] = await Promise.all([
    import('./adapter-compiler.ts'),
    import('@earendil-works/pi-coding-agent'),
    // Compiling would block the event loop for seconds. Should the thread fail, the loader compiles by itself.
    new Threads<CompileWork>(new URL('compile-thread.ts', import.meta.url))
      .run('compile', cacheDirectory)
      .catch(() => {}),
  ])
  initTheme('dark') // the adapter fails at `session_start` without a theme once it has direct tools
  const plain = adapterCompiler(cacheDirectory)
  const entry = plain.esmResolve('pi-mcp-adapter')
  const [original, folders, contents, sdk, npx] = await Promise.all([
    plain.import<FetchModule>(new URL('http-ca.ts', entry).href),
    plain.import<object>(new URL('agent-dir.ts', entry).href),
    plain.import<ContentModule>(new URL('tool-registrar.ts', entry).href),
    plain.import<ClientModule>('@modelcontextprotocol/client'),
    adapterCompiler(cacheDirectory, { 'cross-spawn': WITHOUT_DOWNLOADS }).import<NpxModule>(
      new URL('npx-resolver.ts', entry).href,
    ),
  ])
  const virtualModules = {
    './http-ca.ts': {
      validateCaFile: original.validateCaFile,
      createCaFetch: (server) => boundedFetch(confinedFetch(server) ?? original.createCaFetch(server)),
    } satisfies FetchModule,
    '@modelcontextprotocol/client': {
      ...sdk,
      Client: patientClient(boundedClient(sdk.Client), sdk.SseError),
    },
    './agent-dir.ts': { ...folders, getAppName: () => 'Brivalto' },
    './tool-registrar.ts': {
      ...contents,
      resolveMcpResultContent: (result, ...rest) =>
        contents.resolveMcpResultContent(withoutRepetition(result), ...rest),
    } satisfies ContentModule,
    './ui-session.ts': {
      maybeStartUiSession: () => Promise.resolve(null),
      summarizeUiSessionResult: () => ({
        message: "The tool's interactive page can't open here.",
        uiOpen: false,
      }),
    },
    './npx-resolver.ts': withWholePackages(npx),
    './mcp-probe.ts': { probeMcpEndpoint: () => Promise.reject(new Error('The diagnosis is turned off')) },
  }
  return adapterCompiler(cacheDirectory, virtualModules).import<McpAdapter>(entry)
}

/**
 * For the module that looks for a package of `npx`: it would download a missing one itself, and kill npm after half a
 * minute. `npx` may take as long as a start.
 */
const WITHOUT_DOWNLOADS = Object.assign(
  () => {
    const npm = new EventEmitter()
    setImmediate(() => npm.emit('close'))
    return npm
  },
  {
    // For npm's own folder. On Windows npm is a script, which only a shell starts.
    sync: (command: string, args: string[], options: object) =>
      spawnSync(command, args, { ...options, shell: process.platform === 'win32' }),
  },
)

/** Without those that npm is still installing, or never finished. */
function withWholePackages({ resolveNpxBinary }: NpxModule): NpxModule {
  return {
    async resolveNpxBinary(...request) {
      const found = await resolveNpxBinary(...request)
      const [installed] = /^.*[\\/]_npx[\\/][^\\/]+[\\/]node_modules[\\/]/.exec(found?.binPath ?? '') ?? []
      // npm writes it last.
      return installed && existsSync(join(installed, '.package-lock.json')) ? found : null
    },
  }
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

/** Bounds the answers. The adapter repeats only a failure's message, and `fetch` itself just says "fetch failed". */
function boundedFetch(connection: ConnectionFetch = { fetch, async close() {} }): ConnectionFetch {
  return {
    ...connection,
    async fetch(input, init) {
      try {
        // The SDK times its requests itself, and their answers may come on a stream that is silent until then.
        const response = await connection.fetch(input, { ...init, ...WITHOUT_TIMEOUTS })
        const call = calls.getStore()
        const address = input instanceof Request ? input.url : String(input)
        if (call && needsSignIn(response)) call.refusedBy = address
        else if (call?.refusedBy === address && response.ok) call.refusedBy = undefined
        return boundedResponse(response)
      } catch (error) {
        if (error instanceof TypeError) error.message = errorMessageWithCause(error)
        throw error
      }
    },
  }
}

function needsSignIn({ status, headers }: Response) {
  return status === 401 || (status === 403 && headers.get('www-authenticate')?.includes('insufficient_scope'))
}
