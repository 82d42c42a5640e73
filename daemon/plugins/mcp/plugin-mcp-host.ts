import type { AgentSession, ExtensionFactory } from '@earendil-works/pi-coding-agent'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { disposeOnce } from '../../agent/built-in-session/dispose-once.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'
import { adapterConfig, type McpConfig } from './adapter-config.ts'
import { loadMcpAdapter, type McpAdapter, type McpServerStatus } from './adapter.ts'
import { enforce, gatedExtension, type McpGates } from './gated-extension.ts'
import { McpProbeManager, type McpProbe } from './probes.ts'
import { openProxySession, type ProxySession } from './proxy-session.ts'

interface Options {
  /** Server processes inherit it, without the service's own variables. */
  environment: NodeJS.ProcessEnv
  /** For the compiled adapter. */
  cacheDirectory: string
}

/** Runs every MCP server that the service gives its agents. The adapter loads when a server is added, or at the first use. */
export class PluginMcpHost {
  readonly #options: Options
  /** The latest snapshot of each live session that publishes its statuses. */
  readonly #statuses = new Set<{ servers: McpServerStatus[]; at: number }>()
  readonly #sessions = new Set<() => Promise<void>>()
  readonly #probes = new McpProbeManager(async (config, agentDir, onSignInEnd) => {
    const extension = await this.extension(config, { publishStatus: false })
    const probe: ExtensionFactory = (agent) => extension({ ...agent, sendMessage: onSignInEnd })
    return this.#open(probe, agentDir, 'plugin-probe')
  })
  #adapter: Promise<McpAdapter> | undefined
  #isClosed = false

  constructor(options: Options) {
    this.#options = options
  }

  /** Loads the adapter before a session waits for it: the first time it is compiled, which takes seconds. */
  prepare() {
    this.#loadAdapter().catch(() => {}) // the first session tries again, and says why it fails
  }

  /** An extension that gives a framework session exactly these servers. Pass the session to `manage`. */
  async extension(
    config: McpConfig,
    { publishStatus = true, ...gates }: McpGates & { publishStatus?: boolean } = {},
  ): Promise<ExtensionFactory> {
    const adapter = await this.#loadAdapter()
    const connect = adapter.createMcpAdapter({ config: adapterConfig(config, this.#options.environment) })
    const onSignInNeeded = (server: string) => this.#needsSignIn(server)
    const gated = gatedExtension(adapter, connect, { ...gates, onSignInNeeded })
    return async (agent) => {
      this.#assertOpen()
      const latest = { servers: [] as McpServerStatus[], at: 0 }
      if (publishStatus) this.#statuses.add(latest)
      const stopListening = agent.events.on(adapter.MCP_STATUS_EVENT, (snapshot) => {
        latest.servers = (snapshot as Partial<typeof latest>).servers ?? latest.servers
        latest.at = performance.now()
      })
      const stop = () => {
        stopListening()
        this.#statuses.delete(latest)
      }
      agent.on('session_shutdown', stop)
      try {
        await gated(agent)
      } catch (error) {
        stop()
        throw error
      }
    }
  }

  #loadAdapter(): Promise<McpAdapter> {
    return (this.#adapter ??= loadMcpAdapter(this.#options.cacheDirectory).catch((error: unknown) => {
      this.#adapter = undefined // the next session tries again
      throw error
    }))
  }

  /** The best status that the server has in any live session that has reported since `after`. */
  status(name: string, after = -1): McpServerStatus | undefined {
    const found = [...this.#statuses]
      .filter(({ at }) => at > after)
      .flatMap(({ servers }) => servers.filter((each) => each.name === name))
    return (
      found.find(({ status }) => status === 'connected') ??
      found.find(({ status }) => status === 'needs-auth') ??
      found.at(-1)
    )
  }

  /** The sessions share a server's sign-in. */
  #needsSignIn(name: string) {
    for (const latest of this.#statuses) {
      if (!latest.servers.some((server) => server.name === name)) continue
      latest.at = performance.now()
      latest.servers = latest.servers.map((server) =>
        server.name === name ? { ...server, status: 'needs-auth' } : server,
      )
    }
  }

  /** Makes the session's `dispose`, and the host's `close`, stop its servers first. Returns the close operation. */
  manage(session: AgentSession): () => Promise<void> {
    const dispose = disposeOnce(session)
    const close = () => dispose().finally(() => this.#sessions.delete(close))
    this.#sessions.add(close)
    Object.assign(session, { dispose: () => close().catch(() => {}) })
    return close
  }

  /** The proxy tool for an outside coding agent, so that servers, settings and credentials stay in the service. */
  async tool(config: McpConfig, agentDir: string, gates: McpGates = {}): Promise<ProxySession> {
    this.#assertOpen()
    const { tool, close } = await this.#open(await this.extension(config, gates), agentDir, 'coding-agent')
    const execute: ToolDefinition['execute'] = async (...call) => {
      await enforce(gates.guard)
      return tool.execute(...call)
    }
    return { tool: { ...tool, execute }, close }
  }

  /** Tests one server, or takes a step of its sign-in. A failure may repeat secrets: redact it. */
  async probe(probe: McpProbe): Promise<PluginMcpTestResult> {
    this.#assertOpen()
    return this.#probes.run(probe)
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await Promise.allSettled([this.#probes.close(), ...[...this.#sessions].map((close) => close())])
  }

  async #open(extension: ExtensionFactory, agentDir: string, caller: string) {
    this.#assertOpen()
    const session = await openProxySession(extension, agentDir, {
      caller,
      manage: (each) => this.manage(each),
    })
    if (this.#isClosed) await session.close()
    this.#assertOpen()
    return session
  }

  #assertOpen() {
    if (this.#isClosed) throw new Error('MCP host is closed')
  }
}
