/*
 * Works out speed, cache use and context size from the latest assistant message on a branch that
 * has output or turn figures. Turn figures of a Codex message take precedence and are marked with
 * the scope 'turn'; otherwise the values are computed from the message's own usage and times.
 */
import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type { ResponseFigures } from '#shared/agent/conversation-view.ts'

/** Shorter answers say nothing about speed. */
const MIN_MEASURED_SECONDS = 0.5

/** What the provider reported of the latest answer. */
export interface LastResponse extends ResponseFigures {
  /** Left out when the context was compacted since. */
  contextTokens?: number
}

/** Figures of a whole turn, which a Codex session adds to its last message. */
interface TurnFigures {
  responseTokensPerSecond?: number
  cacheHitPercent?: number
}

export function lastResponse(branch: readonly SessionEntry[]): LastResponse | undefined {
  // Answers without output, such as failed ones, are passed over in favour of an earlier one.
  const index = branch.findLastIndex(
    (entry) =>
      entry.type === 'message' &&
      entry.message.role === 'assistant' &&
      (entry.message.usage.output !== 0 || codexTurnFigures(entry.message) !== undefined),
  )
  const entry = branch[index]
  if (entry?.type !== 'message' || entry.message.role !== 'assistant') return undefined

  const { usage, provider, timestamp } = entry.message
  const figures = codexTurnFigures(entry.message)
  // With 1000 input, 8000 read from cache and 1000 written, the prompt is 10000 tokens and the
  // cache hit 80 percent.
  const promptTokens = usage.input + usage.cacheRead + usage.cacheWrite
  // From the message's own timestamp to that of its entry: 300 tokens in 4 seconds give 75 per
  // second.
  const seconds = (Date.parse(entry.timestamp) - timestamp) / 1000
  const measured = !figures && provider !== 'codex-cli' && seconds >= MIN_MEASURED_SECONDS
  // After a compaction these token counts no longer describe the current context.
  const compacted = branch.slice(index + 1).some(({ type }) => type === 'compaction')
  return {
    outputTokens: usage.output,
    ...(figures?.responseTokensPerSecond !== undefined
      ? { tokensPerSecond: figures.responseTokensPerSecond, speedScope: 'turn' }
      : measured && { tokensPerSecond: Math.round(usage.output / seconds) }),
    ...(figures?.cacheHitPercent !== undefined
      ? { cacheHitPercent: figures.cacheHitPercent, cacheScope: 'turn' }
      : promptTokens > 0 && { cacheHitPercent: Math.round((usage.cacheRead / promptTokens) * 100) }),
    ...(!compacted && { contextTokens: promptTokens + usage.output }),
  }
}

function codexTurnFigures(message: { provider: string } & TurnFigures): TurnFigures | undefined {
  if (message.provider !== 'codex-cli') return undefined
  const { responseTokensPerSecond, cacheHitPercent } = message
  return responseTokensPerSecond === undefined && cacheHitPercent === undefined
    ? undefined
    : { responseTokensPerSecond, cacheHitPercent }
}
