import {
  AGENT_ERROR_CODES,
  type AgentError,
  type AgentErrorCause,
  type AgentErrorCode,
  type AgentErrorDiagnostics,
} from '#shared/agent/agent-error.ts'
import './agent-error-texts.ts'
import { t } from './translate.ts'

/** Newer services may send codes that this interface has no words for. */
export function agentErrorText({
  code,
  diagnostics,
}: {
  code?: string
  diagnostics?: AgentErrorDiagnostics
}) {
  const known = isAgentErrorCode(code) ? code : 'unknown'
  const message = t(`agentError.${known}.message`)
  return {
    title: t(`agentError.${known}.title`),
    message: code === 'authentication_failed' ? withKeyPlace(message, diagnostics?.provider) : message,
  }
}

/** Where coding agents look for a key. The service doesn't pass on those in its own environment. */
const KEY_PLACES: Record<string, string | undefined> = {
  'claude-code-cli': '~/.claude/settings.json (env)',
  'codex-cli': '~/.codex/.env',
}

/** Adds to a sentence about a coding agent without a sign-in where a key for it belongs. */
export function withKeyPlace(message: string, runtime = ''): string {
  const place = KEY_PLACES[runtime]
  return place ? t('agentError.withKeyPlace', { message, place }) : message
}

/** One line for a known code, nothing for any other value. */
export function agentErrorInline(code: unknown): string | undefined {
  return isAgentErrorCode(code) ? t('agentError.inline', agentErrorText({ code })) : undefined
}

/** Plain text for the clipboard. */
export function agentErrorReport(error: AgentError): string {
  const { title, message } = agentErrorText(error)
  const rows = agentErrorDiagnosticRows(error).map(([label, value]) => `${label}: ${value}`)
  return [title, message, ...rows].join('\n')
}

/** What helps a person or a support team to find the cause: label and value. */
export function agentErrorDiagnosticRows({ code, message, diagnostics }: AgentError): [string, string][] {
  const notConfigured = code === 'model_not_configured'
  const localTool = code === 'runtime_incompatible' || code === 'runtime_probe_failed'
  const first: Row = notConfigured
    ? ['error', t('agentError.row.notConfigured')]
    : [localTool ? 'localCli' : 'providerResponse', message]
  if (!diagnostics) return labelled([first])

  const { provider, model, endpoint, transport, statusCode, errorCode, requestId, retryAttempts } =
    diagnostics
  const { network, causes = [] } = diagnostics
  const webSocket = transport === 'websocket'
  return labelled([
    first,
    ['provider', provider],
    ['model', model],
    ['endpoint', endpoint],
    ['transport', transport && (webSocket ? 'WebSocket' : 'HTTP / SSE')],
    [webSocket ? 'providerStatus' : 'httpStatus', statusCode?.toString()],
    ['errorCode', errorCode],
    ['requestId', requestId],
    ['retryAttempts', retryAttempts?.toString()],
    ['network', network && !localTool ? networkText(network) : undefined],
    ...(notConfigured ? [] : causes).map((cause): Row => ['cause', causeText(cause)]),
  ])
}

type Row = [key: string, value: string | undefined]

function labelled(rows: Row[]): [string, string][] {
  return rows.flatMap(([key, value]) => (value ? [[t(`agentError.row.${key}`), value]] : []))
}

function networkText({ source, proxyUrl }: NonNullable<AgentErrorDiagnostics['network']>) {
  const text = t(`agentError.network.${source}`)
  return proxyUrl ? `${text} (${proxyUrl})` : text
}

function causeText({ code, name, message }: AgentErrorCause) {
  return [code, name, message].filter(Boolean).join(' · ')
}

function isAgentErrorCode(code: unknown): code is AgentErrorCode {
  return AGENT_ERROR_CODES.some((known) => known === code)
}
