import type { AgentSession } from '@earendil-works/pi-coding-agent'
import { lastingRefusal } from '../agent-errors/error-codes.ts'
import { normalizeAgentError, thrownAgentError } from '../agent-errors/index.ts'
import { LONGEST_WAIT_MS, requestedWait } from '../agent-errors/requested-wait.ts'

/** With pauses that double from 2 s, these outlast a limit per minute whose end isn't told, and a laptop's new network. */
const PATIENT_RETRIES = 5
/**
 * With these a request hasn't reached its provider, as far as can be told: `network_error` also stands for failures that
 * no other code fits. After all others it may have been paid for.
 */
const UNREACHED = new Set(['dns_error', 'connection_refused', 'network_error'])

/**
 * Lets a session ask again when its provider allows it; the framework knows only pauses of its own, and gives up after
 * 14 s. Where waiting takes too long or won't help, the person hears of it at once. The session's requests must use the
 * returned `fetch`.
 */
export function keepToLimits(session: AgentSession): (send: typeof fetch) => typeof fetch {
  /** How long to wait after the latest request, if the provider limited it. */
  let wait: number | undefined
  let isOver = false
  /** Stays for all attempts at an answer: a network that comes back may break off once more. */
  let isPatient = false
  const answering = new Set<string>()
  session.subscribe((event) => {
    if (event.type !== 'message_end' || event.message.role !== 'assistant') return
    if (event.message.stopReason !== 'error') answering.add(event.message.provider)
  })
  const { settingsManager } = session
  const read = settingsManager.getRetrySettings.bind(settingsManager)
  settingsManager.getRetrySettings = () => {
    const set = read()
    return {
      enabled: set.enabled && !isOver,
      maxRetries: isPatient ? Math.max(set.maxRetries, PATIENT_RETRIES) : set.maxRetries,
      // The framework doubles this for every attempt. A compaction reads both anew before each of its pauses.
      get baseDelayMs() {
        return Math.max(set.baseDelayMs, (wait ?? 0) / 2 ** Math.max(0, session.retryAttempt - 1))
      },
      get maxAgentDelayMs() {
        return Math.max(set.maxAgentDelayMs, wait ?? 0)
      },
    }
  }

  const note = (asked = 0) => {
    isOver = asked > LONGEST_WAIT_MS
    wait = isOver ? undefined : Math.ceil(asked)
    isPatient = true
  }
  return (send) =>
    async (...request) => {
      wait = undefined
      isOver = false
      if (session.retryAttempt === 0) isPatient = false
      const response = await send(...request).catch((error) => {
        // A provider that hasn't answered yet may have a wrong address, which the person should hear of sooner.
        const isAway = answering.has(session.model?.provider ?? '')
        isPatient ||= isAway && UNREACHED.has(thrownAgentError(error).code ?? '')
        throw error
      })
      const { status, headers } = response
      if (status !== 429) {
        const asked = response.ok ? undefined : requestedWait(headers, '')
        if (asked === undefined) return response
        const refusal = await response.text()
        const final = lastingRefusal(refusal)
        note(final ? Infinity : asked)
        return new Response(final ? refusal : withoutFinalWords(refusal), {
          status: final ?? status,
          headers,
        })
      }
      const body = withoutFullContext(await response.text())
      const { code } = normalizeAgentError(body, { statusCode: status })
      if (code === 'plan_too_small') return new Response(body, { status: 413, headers }) // less may fit
      const asked = requestedWait(headers, body)
      const isSpent = code === 'quota_exceeded' && (asked === undefined || lastingRefusal(body) !== undefined)
      note(isSpent ? Infinity : asked)
      return isOver
        ? new Response(body, { status: 402, headers })
        : new Response(withoutFinalWords(body), { status, headers })
    }
}

/** From these words, with which Cerebras explains a limit per minute or day, the framework would compact the conversation. */
function withoutFullContext(text: string) {
  return text
    .replace(/too many tokens/gi, 'too much')
    .replace(/token limit exceeded/gi, 'token limit reached')
}

/**
 * From these words the framework concludes that the account is empty. Google uses them for any limit, and Groq adds a
 * link to "settings/billing".
 */
function withoutFinalWords(text: string) {
  return text
    .replace(/\/billing\b/gi, '')
    .replace(/billing/gi, 'payment')
    .replace(/quota exceeded/gi, 'limit reached')
}
