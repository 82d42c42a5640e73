export const AGENT_ERROR_CODES = [
  'runtime_incompatible',
  'runtime_probe_failed',
  'message_too_long',
  'request_too_large',
  'context_exceeded',
  'nothing_to_compact',
  'disk_full',
  'model_not_configured',
  'content_refused',
  'quota_exceeded',
  'plan_too_small',
  'authentication_failed',
  'sign_in_expired',
  'access_denied',
  'rate_limited',
  'model_unavailable',
  'page_answered',
  'invalid_request',
  'provider_unavailable',
  'generation_failed',
  'proxy_ignored',
  'tls_error',
  'dns_error',
  'connection_refused',
  'timeout',
  'connection_reset',
  'stream_error',
  'answer_cut',
  'no_answer',
  'network_error',
] as const
export type AgentErrorCode = (typeof AGENT_ERROR_CODES)[number]

/** A failed turn as the person sees it: the interface picks its title and advice by the code alone. */
export interface AgentError {
  message: string
  code?: AgentErrorCode
  diagnostics?: AgentErrorDiagnostics
}

const PASSING_CODES: readonly (AgentErrorCode | undefined)[] = [
  'quota_exceeded',
  'authentication_failed',
  'sign_in_expired',
  'access_denied',
  'rate_limited',
  'model_unavailable',
  'page_answered',
  'provider_unavailable',
  'proxy_ignored',
  'tls_error',
  'dns_error',
  'connection_refused',
  'timeout',
  'connection_reset',
  'stream_error',
  'answer_cut',
  'no_answer',
  'network_error',
]

/** Whether the same conversation can go on later. Others may come from something in it, such as a refused picture. */
export function isPassingFailure({ code }: AgentError): boolean {
  return PASSING_CODES.includes(code)
}

/** What the person may copy into a report; never a response body, a header or a stack. */
export interface AgentErrorDiagnostics {
  provider?: string
  model?: string
  requestId?: string
  errorCode?: string
  endpoint?: string
  transport?: 'websocket' | 'sse'
  statusCode?: number
  /** Automatic retries the turn made. */
  retryAttempts?: number
  causes?: AgentErrorCause[]
  /** The network route the service used. */
  network?: {
    source: 'environment' | 'system' | 'manual' | 'direct'
    proxyUrl?: string
    /** The environment names a proxy, but the settings connect directly. */
    ignoresProxy?: true
  }
}

export interface AgentErrorCause {
  name?: string
  message?: string
  code?: string
}
