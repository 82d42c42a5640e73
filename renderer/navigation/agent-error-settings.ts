import type { AgentError, AgentErrorCode } from '#shared/agent/agent-error.ts'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { SettingsSection } from './hash-routes.ts'

const NETWORK_ERROR_CODES: AgentErrorCode[] = [
  'proxy_ignored',
  'dns_error',
  'connection_refused',
  'connection_reset',
  'timeout',
  'tls_error',
  'answer_cut',
  'network_error',
]

const PROVIDER_ERROR_CODES: AgentErrorCode[] = [
  'model_not_configured',
  'model_unavailable',
  'page_answered',
  'authentication_failed',
  'sign_in_expired',
]

/** The settings in which the cause can be mended. */
export function agentErrorSettings({
  code,
  diagnostics,
}: Pick<AgentError, 'code' | 'diagnostics'>): SettingsSection | undefined {
  if (code === 'runtime_incompatible' || code === 'runtime_probe_failed') return 'agents'
  if (code && PROVIDER_ERROR_CODES.includes(code))
    return isAgentRuntimeId(diagnostics?.provider) ? 'agents' : 'providers'
  return code && NETWORK_ERROR_CODES.includes(code) ? 'network' : undefined
}
