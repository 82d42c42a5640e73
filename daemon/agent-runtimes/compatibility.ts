import { errorMessage } from '#shared/core/error-message.ts'
import { versionAtLeast } from './definitions.ts'

// Stored turns keep only an error's text, so the conversation code recognises both errors by these prefixes.
const COMPATIBILITY_PREFIX = 'Local CLI compatibility: '
const PROBE_PREFIX = 'Local CLI check failed: '

const REFUSED_AS_UNKNOWN =
  /(?:unknown|unrecognized) (?:argument|option|command)|unexpected argument|method not found|unsupported (?:method|control request)/i

/** The installed agent lacks a command, option, method or protocol version that the application needs. */
export class AgentRuntimeCompatibilityError extends Error {
  override readonly name = 'AgentRuntimeCompatibilityError'
  readonly code = 'AGENT_RUNTIME_INCOMPATIBLE'
  readonly capability: string | undefined

  constructor(detail: string, capability?: string) {
    super(detail.startsWith(COMPATIBILITY_PREFIX) ? detail : COMPATIBILITY_PREFIX + detail)
    this.capability = capability
  }
}

/** The agent couldn't be checked or started: a local failure, not the model provider's. */
export class AgentRuntimeProbeError extends Error {
  override readonly name = 'AgentRuntimeProbeError'
  readonly code = 'AGENT_RUNTIME_PROBE_FAILED'

  constructor(detail: string) {
    super(PROBE_PREFIX + detail)
  }
}

/** Every failure to start an agent passes through here. */
export function runtimeStartupError(cause: unknown): AgentRuntimeCompatibilityError | AgentRuntimeProbeError {
  return cause instanceof AgentRuntimeCompatibilityError || cause instanceof AgentRuntimeProbeError
    ? cause
    : new AgentRuntimeProbeError(errorMessage(cause))
}

/** A version decides only where the needed behaviour can't be read back from the agent: OpenCode's server API. */
export function checkRuntimeVersionRequirement(id: string, version: string | undefined) {
  if (id !== 'opencode-cli') return
  if (!version)
    throw new AgentRuntimeProbeError('OpenCode did not report its v2 API version. Check the CLI and retry.')
  if (!versionAtLeast(version, '2.1.0') || versionAtLeast(version, '3.0.0-0')) {
    throw new AgentRuntimeCompatibilityError(
      `OpenCode ${version} is unsupported. Install OpenCode 2.1.0 or a newer 2.x version and check again.`,
      'OpenCode HTTP API v2 (>=2.1.0 <3)',
    )
  }
}

/** The error for an agent's failure text. Only refusing a command, option or method means incompatibility. */
export function cliProbeError(name: string, detail: string): Error {
  return REFUSED_AS_UNKNOWN.test(detail)
    ? new AgentRuntimeCompatibilityError(`${name}: ${detail}`)
    : new Error(detail)
}
