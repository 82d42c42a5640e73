import { randomBytes } from 'node:crypto'
import { asRecord } from '#shared/core/record.ts'
import { answerMcpBody, type McpAnswer } from '#shared/mcp/mcp-messages.ts'
import { matchesBearerToken } from '../../core/http/access.ts'
import type { BridgeHandlers, BridgeRegistration } from '../session/driver.ts'
import type { ToolBridge } from '../session/tool-bridge.ts'

export const BRIDGE_PATH = '/agent-runtime-bridge/mcp'
const NO_TURN = { code: -32_001, message: 'No turn of this conversation is running' }

interface Registered {
  bridge: ToolBridge
  handlers: BridgeHandlers
  wasReached: boolean
}

/** The bridges that agents reach over HTTP, each behind a bearer token that lives only in memory. */
export class BridgeRegistry {
  readonly #bridgeUrl: () => string | undefined
  readonly #bridges = new Map<string, Registered>()

  /** `bridgeUrl` gives the service's base address once it listens. */
  constructor(bridgeUrl: () => string | undefined) {
    this.#bridgeUrl = bridgeUrl
  }

  registerBridge(bridge: ToolBridge, handlers: BridgeHandlers): BridgeRegistration {
    const base = this.#bridgeUrl()
    if (!base) throw new Error('The daemon address is not known yet')
    const token = randomBytes(32).toString('base64url')
    const registered = { bridge, handlers, wasReached: false }
    const revoke = () => {
      this.#bridges.delete(token)
      handlers.signal.removeEventListener('abort', revoke)
    }
    if (!handlers.signal.aborted) {
      this.#bridges.set(token, registered)
      handlers.signal.addEventListener('abort', revoke)
    }
    return { url: base + BRIDGE_PATH, token, revoke, wasReached: () => registered.wasReached }
  }

  /** Revokes every token of a bridge. */
  revoke(bridge: ToolBridge) {
    for (const [token, registered] of this.#bridges)
      if (registered.bridge === bridge) this.#bridges.delete(token)
  }

  clear() {
    this.#bridges.clear()
  }

  async handleBridgeRequest(
    authorization: string | undefined,
    body: unknown,
  ): Promise<{ status: number; body?: unknown }> {
    const header = authorization?.replace(/\s+/, ' ')
    const [, registered] = [...this.#bridges].find(([token]) => matchesBearerToken(header, token)) ?? []
    if (!registered) return { status: 401, body: { error: 'Unknown or revoked bridge token' } }

    registered.wasReached = true
    const reply = await answerMcpBody(body, (message) => answer(registered, message))
    return reply ? { status: 200, body: reply } : { status: 202 }
  }
}

async function answer({ bridge, handlers }: Registered, message: unknown): Promise<McpAnswer | undefined> {
  const isTurnRunning = () => handlers.active() && !handlers.signal.aborted
  const { id, method } = asRecord(message)
  if (method === 'tools/call' && !isTurnRunning()) return { jsonrpc: '2.0', id, error: NO_TURN }
  return bridge.handle(message, {
    onStart: (call) => (isTurnRunning() ? handlers.onStart?.(call) : undefined),
    observe: (call, outcome) => (isTurnRunning() ? handlers.observe(call, outcome) : undefined),
    signal: handlers.callSignal?.() ?? handlers.signal,
    scope: handlers.listAll ? 'all' : 'active',
  })
}
