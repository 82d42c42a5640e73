import { createHash, randomUUID } from 'node:crypto'
import { withCode } from '#shared/core/known-errors.ts'
import { textStart } from '#shared/core/text-start.ts'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { McpConfig, McpServer } from './adapter-config.ts'
import type { McpDetails } from './adapter.ts'
import { START_TIMEOUT } from './patient-client.ts'
import type { ProxySession } from './proxy-session.ts'

const REQUEST_TIMEOUT = 20_000
/** A step takes a few requests. */
const STEP_TIMEOUT = START_TIMEOUT + 10_000
const STATUS_TIMEOUT = 5000
const SIGN_IN_LIFETIME = 10 * 60_000
const MAX_MESSAGE = 4000

export interface McpProbe {
  /** Probes of one key run one after the other, and the two steps of a sign-in share it. */
  key: string
  name: string
  definition: McpServer
  agentDir: string
  action: 'test' | 'auth-start' | 'auth-complete'
  /** What the person pasted to complete a sign-in. Without it, the browser may have completed it. */
  input?: string
  /** Hides secrets in the message. It runs before a long one is cut, which could leave a part of a secret. */
  redact: (message: string) => string
}

type OpenSession = (config: McpConfig, agentDir: string, onSignInEnd: () => void) => Promise<ProxySession>

interface Runtime extends ProxySession {
  /** The page that the person signs in on, while the sign-in waits for it. */
  authorizationUrl?: string
  /** Identifies the definition that was probed. */
  signature: string
  expiry: NodeJS.Timeout
}

/** Tries single servers, each in a session of its own that is kept only while a sign-in waits for the person. */
export class McpProbeManager {
  readonly #open: OpenSession
  readonly #queue = new KeyedQueue()
  readonly #signIns = new Map<string, Runtime>()

  constructor(open: OpenSession) {
    this.#open = open
  }

  run(probe: McpProbe): Promise<PluginMcpTestResult> {
    return this.#queue.run(probe.key, async () => {
      const runtime = await this.#runtimeFor(probe)
      let result: PluginMcpTestResult | undefined
      try {
        result = await takeStep(runtime, probe)
        return result
      } finally {
        if (result?.authorizationUrl) this.#signIns.set(probe.key, runtime)
        else await this.#end(probe.key, runtime)
      }
    })
  }

  /** Forgets the waiting sign-ins and waits for the probes that run. Their sessions are the host's to close. */
  async close(): Promise<void> {
    for (const { expiry } of this.#signIns.values()) clearTimeout(expiry)
    this.#signIns.clear()
    await this.#queue.idle()
  }

  async #runtimeFor({ key, name, definition, agentDir, action }: McpProbe): Promise<Runtime> {
    const signature = createHash('sha256').update(JSON.stringify(definition)).digest('hex')
    const waiting = this.#signIns.get(key)
    if (action === 'auth-complete' && waiting?.signature === signature) return waiting
    if (waiting) await this.#end(key, waiting)
    if (action === 'auth-complete')
      throw withCode(
        'sign_in_expired',
        new Error(
          waiting
            ? 'MCP configuration changed. Start authorization again.'
            : 'Authorization expired. Start authorization again.',
        ),
      )

    const server = {
      ...definition,
      disabled: false,
      lifecycle: 'lazy',
      directTools: false,
      requestTimeoutMs: definition.command === undefined ? REQUEST_TIMEOUT : START_TIMEOUT,
    }
    const onSignInEnd = () => {
      runtime.authorizationUrl = undefined
    }
    const session = await this.#open({ mcpServers: { [name]: server } }, agentDir, onSignInEnd)
    // In the queue, because the adapter stops its callback server for all sessions when the last one closes.
    const expire = () => void this.#queue.run(key, () => this.#end(key, runtime)).catch(() => {})
    const expiry = setTimeout(expire, SIGN_IN_LIFETIME).unref()
    const runtime: Runtime = { ...session, signature, expiry }
    return runtime
  }

  async #end(key: string, runtime: Runtime) {
    clearTimeout(runtime.expiry)
    if (this.#signIns.get(key) === runtime) this.#signIns.delete(key)
    await runtime.close()
  }
}

async function takeStep(runtime: Runtime, probe: McpProbe): Promise<PluginMcpTestResult> {
  const isLooking = probe.action === 'auth-complete' && !probe.input
  const { authorizationUrl } = runtime
  if (isLooking && authorizationUrl) return { status: 'needs-auth', toolCount: 0, authorizationUrl }

  const result = await ask(runtime, isLooking ? { ...probe, action: 'test' } : probe)
  runtime.authorizationUrl = result.authorizationUrl
  return result
}

async function ask(
  session: ProxySession,
  { name, action, input, redact }: McpProbe,
): Promise<PluginMcpTestResult> {
  const request =
    action === 'test' ? { connect: name } : { action, server: name, ...(input && { args: { input } }) }
  const { text, details } = await callProxy(session, request, STEP_TIMEOUT)
  const { authorizationUrl, authenticated, error } = details
  if (authorizationUrl) return { status: 'needs-auth', toolCount: 0, authorizationUrl }

  if (authenticated) await callProxy(session, { connect: name }, STEP_TIMEOUT) // or it has no tools to count
  const { servers } = (await callProxy(session, {}, STATUS_TIMEOUT)).details
  const server = servers?.find((each) => each.name === name)
  const isConnected = authenticated || server?.status === 'connected'
  const needsSignIn = server?.status === 'needs-auth' || error === 'needs_auth' || error === 'auth_required'
  return {
    status: isConnected ? 'connected' : needsSignIn ? 'needs-auth' : 'failed',
    toolCount: server?.toolCount ?? 0,
    message: textStart(redact(forPerson(text)), MAX_MESSAGE),
  }
}

/** Leaves out the sentences that tell a model which tool to call next. */
function forPerson(text: string) {
  const lines = text.split('\n').map((line) => {
    const call = line.indexOf('mcp({')
    return call < 0 ? line : line.slice(0, line.lastIndexOf('. ', call) + 1)
  })
  return lines.join('\n').trim()
}

async function callProxy(session: ProxySession, input: object, timeout: number) {
  const signal = AbortSignal.timeout(timeout)
  const call = () =>
    session.tool.execute(randomUUID(), input, signal, undefined, undefined as never).catch((error) => {
      throw signal.aborted ? new Error("The MCP server didn't answer in time.", { cause: error }) : error
    })
  let answer = await call()
  // While the adapter starts, each call waits half a minute for it.
  while ((answer.details as McpDetails).error === 'init_timeout') answer = await call()
  const texts = answer.content.flatMap((item) => (item.type === 'text' ? [item.text] : []))
  return { text: texts.join('\n'), details: answer.details as McpDetails }
}
