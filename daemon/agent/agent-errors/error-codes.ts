import type { AgentErrorCode, AgentErrorDiagnostics } from '#shared/agent/agent-error.ts'
import { isSignInEnded } from '#shared/models/sign-in.ts'
import { ADDRESS_MOVED } from '../../core/network/keeping-keys.ts'
import { PAGE_ANSWERED } from '../../core/network/page-answer.ts'
import { isPrivateAddress } from '../../core/network/private-address.ts'
import { ANSWER_CUT, CUT_AT_LIMIT, NO_ANSWER } from './missing-answer.ts'
import { isImageRefused, isWindowFull, withoutQuotes } from './model-refusals.ts'

/** What a rule looks at: the message, and what the diagnostics add to it. */
interface Failure {
  message: string
  errorCode: string
  /** From the diagnostics, else parsed from the message. */
  status: number | undefined
  /** Error code and message. */
  text: string
  /** The message with the names and messages of its causes. */
  causes: string
  /** Every error code, in capitals. */
  codes: string
}

const QUOTA =
  /insufficient[_ ](?:quota|balance)|quota[_ ]exceeded|out of budget|billing[_ ](?:hard[_ ]|soft[_ ])?limit|usage limit|hit your (?:[a-z0-9-]+ )?limit|subscription_sharing_usage_limit_exceeded|GoUsageLimitError|FreeUsageLimitError/i
/**
 * Google and Cerebras speak of an exceeded quota also where a minute's limit was reached, and Google of "limit: 0" where
 * there is none.
 */
const MINUTE_LIMIT = /^(?!.*(?:PerDay|limit: 0\b)).*(?:PerMinute|per minute limit exceeded)/is
/** Some providers refuse with 400, 401, 403 or 429 when money, a budget or the day's allowance has run out. */
const NO_CREDIT =
  /\bquota_exceeded\b|insufficient[_ ](?:quota|balance|funds)|out of budget|billing[_ ]hard[_ ]limit|credit balance is too low|used all available credits|specified API usage limits|spend(?:ing)?[_ ]limit|credits are depleted|key limit exceeded|"limit_source"|exceeded your current quota|PerDay|overdue balance|AccountOverdue|Arrearage|欠费|free trial quota|FreeTierOnly|(?:enough|insufficient|you need more) credits?\b|SetLimitExceeded|余额不足|额度不足|额度已用尽|exceeded_current_quota|suspended, please check your plan|insufficient_user_quota|user quota is not enough/is
/** Also how the agent framework words an answer that was ended for its content. */
const CONTENT =
  /SensitiveContentDetected|RiskDetection|may contain (?:sensitive|inappropriate)|Content Exists Risk|data_inspection_failed|DataInspectionFailed|\bbad_prompt\b|new_sensitive|不安全或敏感内容|content[_ ](?:filter|policy)|ResponsibleAIPolicy|moderation_blocked|\binvalid_prompt\b|flagged_input|CONTENT_VIOLATION|was flagged|prompt blocked: |safety system|refused to complete the request|stopped with: (?:sensitive|BLOCKLIST|SPII|MODEL_ARMOR|RECITATION|(?:IMAGE_)?(?:SAFETY|PROHIBITED_CONTENT))/
/** Model servers on the person's computer answer these with 500. */
const TOO_LITTLE_MEMORY = 'requires more system memory'
/** Of coding agents that refuse a model for the account, often only these words arrive. */
const NOT_OFFERED =
  /selected model .* is not available|issue with the selected model|model (?:is not supported when using|requires a newer version of) Codex|\bmodel \S+ does not exist|not available with the .* plan|provider .* is disabled|^Unknown provider: /i
/** A relay has no account any more that offers the model. */
const NO_CHANNEL = /model_not_found|无可用渠道|no available channel/i
const WRONG_KEY = /api key not valid|api_key_invalid|incorrect api key/i
const SIGNED_OUT =
  /invalid[_ ]api[_ ]key|authentication[_ ]error|credentials.*expired|not (?:logged|signed) in|missing environment variable|please run \/login|(?<!proxy[ -])authentication required/i

/** The first matching rule wins: HTTP statuses come first, then message texts, then transport error codes. */
const RULES: [AgentErrorCode, (failure: Failure) => boolean][] = [
  [
    'runtime_incompatible',
    ({ codes, message }) =>
      codes.includes('AGENT_RUNTIME_INCOMPATIBLE') || message.startsWith('Local CLI compatibility: '),
  ],
  [
    'runtime_probe_failed',
    ({ codes, message }) =>
      codes.includes('AGENT_RUNTIME_PROBE_FAILED') ||
      message.startsWith('Local CLI check failed: ') ||
      /^.{1,80} is not installed\. Install it, then check again in Settings/.test(message),
  ],
  ['sign_in_expired', ({ message }) => isSignInEnded(message)],
  ['answer_cut', ({ message }) => message.startsWith(ANSWER_CUT)],
  ['no_answer', ({ message }) => message.startsWith(NO_ANSWER) || message.startsWith(CUT_AT_LIMIT)],
  ['page_answered', ({ message }) => message.includes(PAGE_ANSWERED) || message.includes(ADDRESS_MOVED)],
  ['message_too_long', ({ codes }) => codes.includes('MESSAGE_TOO_LONG')],
  [
    'nothing_to_compact',
    ({ message }) => /^(?:Compaction failed: )?(?:Nothing to compact|Already compacted)/.test(message),
  ],
  ['disk_full', ({ message }) => /^(?:ENOSPC|EDQUOT): /.test(message)],
  [
    'model_not_configured',
    ({ message }) => /^No API key\b/.test(message) || /select an available model/i.test(message),
  ],
  ['model_unavailable', ({ message }) => NOT_OFFERED.test(message)],
  [
    'content_refused',
    ({ status, errorCode, text }) =>
      errorCode === 'refusal' || (CONTENT.test(text) && (status === undefined || status < 500)),
  ],
  [
    'plan_too_small',
    ({ status, text }) =>
      (status === 413 && text.includes('rate_limit')) || /request too large.*tokens per min/is.test(text),
  ],
  ['rate_limited', ({ message }) => MINUTE_LIMIT.test(message)],
  [
    'quota_exceeded',
    ({ status, errorCode, message }) =>
      status === 402 ||
      QUOTA.test(errorCode) ||
      (QUOTA.test(message) && (status === undefined || status < 400 || status === 429)) ||
      (NO_CREDIT.test(message) && (status === undefined || status < 500)),
  ],
  [
    'request_too_large',
    ({ status, text }) => status === 413 || text.includes('exceeds the local image/history budget'),
  ],
  ['authentication_failed', ({ status, message }) => isRefusal(status) && WRONG_KEY.test(message)],
  ['access_denied', ({ status, message }) => isRefusal(status) && /location is not supported/i.test(message)],
  [
    'access_denied',
    ({ message }) =>
      /NO_ACTIVE_SUBSCRIPTION|SUBSCRIPTION_PLAN_TOO_LOW|To use Codex with your ChatGPT plan/.test(message),
  ],
  ['authentication_failed', ({ status }) => status === 401],
  ['access_denied', ({ status }) => status === 403],
  ['rate_limited', ({ status }) => status === 429],
  // What a model or an account can't take, whatever the status says
  [
    'invalid_request',
    ({ message }) =>
      isImageRefused(message) ||
      /voice_not_found|\b(?:item|response) with id .{1,99} not found/i.test(message),
  ],
  [
    'model_unavailable',
    ({ status, message }) =>
      status === 404 || message.includes(TOO_LITTLE_MEMORY) || (status === 503 && NO_CHANNEL.test(message)),
  ],
  [
    'model_unavailable',
    ({ status, errorCode, message }) =>
      isRefusal(status) &&
      (/^model_(?:not_found|unavailable)$/i.test(errorCode) ||
        /\bmodel id\s*:[^\n]*?\bhas no provider supported\b/i.test(message)),
  ],
  [
    'context_exceeded',
    ({ status, text }) => (status === undefined || isRefusal(status)) && isWindowFull(text),
  ],
  ['invalid_request', ({ status }) => isRefusal(status)],
  ['provider_unavailable', ({ status }) => status !== undefined && status >= 500 && status < 600],
  ['authentication_failed', ({ text }) => SIGNED_OUT.test(text)],
  ['rate_limited', ({ text }) => /rate.?limit|too many requests/i.test(text)],
  [
    'provider_unavailable',
    ({ text }) =>
      /server (?:had an )?error|overloaded|provider disconnected|finish_reason: error|capacity_exceeded/i.test(
        text,
      ),
  ],
  [
    'tls_error',
    ({ codes, causes }) =>
      /CERT|TLS|SSL|UNABLE_TO_VERIFY|SELF_SIGNED|ERR_TLS/.test(codes) ||
      /certificate|TLS handshake/i.test(causes),
  ],
  [
    'dns_error',
    ({ codes, causes }) =>
      /ENOTFOUND|EAI_AGAIN/.test(codes) || /getaddrinfo|ENOTFOUND|EAI_AGAIN/i.test(causes),
  ],
  [
    'connection_refused',
    ({ codes, causes }) => codes.includes('ECONNREFUSED') || /connection refused/i.test(causes),
  ],
  [
    'network_error',
    ({ codes, causes }) =>
      /CONNECT_TIMEOUT|connect ETIMEDOUT|error sending request/.test(`${codes} ${causes}`),
  ],
  ['timeout', ({ codes, causes }) => /TIMEOUT|ETIMEDOUT/.test(codes) || /timed? out|timeout/i.test(causes)],
  [
    'connection_reset',
    ({ codes, causes }) =>
      /ECONNRESET|EPIPE|UND_ERR_SOCKET/.test(codes) ||
      /ECONNRESET|EPIPE|socket hang up|other side closed|^terminated\b/i.test(causes),
  ],
  [
    'stream_error',
    ({ codes, causes }) =>
      codes.includes('WEBSOCKET_CLOSE_') ||
      /stream ended|stream disconnected before completion|error decoding response body|ended without finish_reason|finish_reason: network_error|response interrupted after streaming began|WebSocket closed before completion/i.test(
        causes,
      ),
  ],
  ['network_error', ({ message }) => /connection.?error|network.?error|fetch failed/i.test(message)],
]

/** What kind of failure it is. The interface chooses its title, advice and settings page by this alone. */
export function classifyAgentError(
  fullMessage: string,
  diagnostics: AgentErrorDiagnostics,
): AgentErrorCode | undefined {
  const { errorCode = '', statusCode, causes = [] } = diagnostics
  const message = withoutQuotes(fullMessage)
  const failure: Failure = {
    message,
    errorCode,
    status: statusCode ?? leadingStatus(message) ?? statusInBody(message),
    text: `${errorCode} ${message}`,
    causes: joined([message, ...causes.flatMap((cause) => [cause.name, cause.message])]),
    codes: joined([errorCode, ...causes.map(({ code }) => code)]).toUpperCase(),
  }
  const code = RULES.find(([, holds]) => holds(failure))?.[0]
  return code && NETWORK_CODES.has(code) && mayNeedProxy(diagnostics) ? 'proxy_ignored' : code
}

/**
 * The true status of a wrong key or an empty account, for which a relay may answer as if it were only busy. A limit that
 * was reached isn't meant: it may pass.
 */
export function lastingRefusal(refusal: string): 401 | 402 | undefined {
  const message = withoutQuotes(refusal)
  if (NO_CREDIT.test(message) && !MINUTE_LIMIT.test(message)) return 402
  return WRONG_KEY.test(message) || SIGNED_OUT.test(message) ? 401 : undefined
}

const NETWORK_CODES: ReadonlySet<AgentErrorCode> = new Set([
  'tls_error',
  'dns_error',
  'connection_refused',
  'timeout',
  'connection_reset',
  'network_error',
])

function mayNeedProxy({ network, endpoint = '' }: AgentErrorDiagnostics) {
  return network?.ignoresProxy === true && !isPrivateAddress(endpoint)
}

function leadingStatus(message: string): number | undefined {
  const [, plain, inParentheses] =
    /^(?:API Error: |unexpected status )?(?:([45]\d\d)(?::|\s)|[^()\n]*\(([45]\d\d)\)\s*[:·])/.exec(
      message,
    ) ?? []
  const status = plain ?? inParentheses
  return status === undefined ? undefined : Number(status)
}

/** Errors in the middle of a stream, and all of Google's, have their status only in the provider's JSON. */
function statusInBody(message: string): number | undefined {
  const [, status, code, type] =
    /"code":\s*([45]\d\d)\b|"status_code":\s*(\d{4})\b|\b([a-z]+(?:_[a-z]+)*_error)\b/.exec(message) ?? []
  return status === undefined ? STATUS_OF_TYPE[code ?? type ?? ''] : Number(status)
}

const STATUS_OF_TYPE: Record<string, number | undefined> = {
  api_error: 500,
  authentication_error: 401,
  billing_error: 402,
  invalid_request_error: 400,
  not_found_error: 404,
  overloaded_error: 529,
  permission_error: 403,
  rate_limit_error: 429,
  server_error: 500,
  // MiniMax refuses with status 200.
  1004: 401,
  1008: 402,
  2013: 400,
}

function isRefusal(status: number | undefined) {
  return status === 400 || status === 422
}

function joined(texts: (string | undefined)[]) {
  return texts.filter(Boolean).join(' ')
}
