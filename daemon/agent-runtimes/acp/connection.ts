import { asText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { AgentRuntimeCompatibilityError } from '../compatibility.ts'
import { JsonRpcProcess, rpcErrorCode } from '../processes/json-rpc-process.ts'

const PROTOCOL_VERSION = 1
const AUTH_REQUIRED = -32_000
const ACP_CLIENT = { name: 'brivalto', title: 'Brivalto', version: '1' }

/** An agent that speaks the Agent Client Protocol. */
export interface AcpAgent {
  name: string
  args: readonly string[]
  loginCommand?: string
}

export class AcpSignedOutError extends Error {
  constructor({ name, loginCommand }: AcpAgent) {
    const action = loginCommand ? `Run \`${loginCommand}\`` : 'Sign in with it'
    super(`${name} is not signed in. ${action} in a terminal, then check again in Settings → Agents.`)
  }
}

export class AcpConnection extends JsonRpcProcess {
  /** The handshake. Returns the agent's capabilities. */
  async initialize(timeoutMs?: number): Promise<Record<string, unknown>> {
    const params = {
      protocolVersion: PROTOCOL_VERSION,
      clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
      clientInfo: ACP_CLIENT,
    }
    const { protocolVersion, agentCapabilities } = asRecord(
      await this.request('initialize', params, timeoutMs),
    )
    if (protocolVersion === PROTOCOL_VERSION) return asRecord(agentCapabilities)
    throw new AgentRuntimeCompatibilityError(
      `${this.name} speaks Agent Client Protocol version ${asText(protocolVersion ?? 'unknown')}; Brivalto speaks version 1.`,
      'Agent Client Protocol version 1',
    )
  }
}

export function needsSignIn(error: unknown): boolean {
  return rpcErrorCode(error) === AUTH_REQUIRED
}
