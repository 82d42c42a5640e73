/*
 * Turns token counts from Codex notifications into figures for spending and for the turn's
 * display. Raw params become a report with the latest request and the thread's total, and two
 * independent readers use it. One keeps the previous total and returns its growth; the other
 * passes the latest request to the sink and gathers sums, which go out with the last report again
 * when the turn finishes.
 */
import { asRecord, definedOnly } from '#shared/core/record.ts'
import { number, record } from '../../agent/messages/json-values.ts'
import type { NativeTurnSink, NativeUsage, TurnFigures } from '../session/driver.ts'
import type { Params } from './protocol.ts'

/** `prompt` includes `cached`. */
interface Counts {
  prompt: number
  cached: number
  cacheWrite: number
  output: number
}

interface UsageReport {
  /** The latest model request. */
  last?: Counts
  /** The thread so far. */
  total?: Counts
  contextWindow?: number
}

/** Reads the params of "thread/tokenUsage/updated". */
export function usageReport({ tokenUsage }: Params): UsageReport {
  const { last, total, modelContextWindow } = asRecord(tokenUsage)
  const contextWindow = typeof modelContextWindow === 'number' ? modelContextWindow : undefined
  return { last: counts(last), total: counts(total), contextWindow }
}

/** Measures spending as the growth of a thread's total, so that a repeated report or a resume adds nothing. */
export class ThreadSpending {
  #countedTotal?: { threadId: string; usage: NativeUsage }

  /** What was spent since the previous report. */
  countSpent(threadId: string, { last, total }: UsageReport): NativeUsage | undefined {
    // One thread's total is remembered at a time, so a report of another thread has no earlier
    // total and counts its latest request instead.
    const before = this.#countedTotal?.threadId === threadId ? this.#countedTotal.usage : undefined
    const now = total && codexUsage(total)
    if (now) this.#countedTotal = { threadId, usage: now }
    if (!now || !before) return last && codexUsage(last)

    const growth = {
      input: now.input - before.input,
      output: now.output - before.output,
      cacheRead: now.cacheRead - before.cacheRead,
      cacheWrite: now.cacheWrite - before.cacheWrite,
    }
    const figures = Object.values(growth)
    // A total that shrank in one figure, or didn't change, counts as no spending. It has already
    // replaced the old one, so the next growth is measured from it.
    return Math.min(...figures) >= 0 && Math.max(...figures) > 0 ? growth : undefined
  }
}

/** One turn's context meter, output speed and cache share. */
export class TurnUsage {
  readonly #sink: Pick<NativeTurnSink, 'usage'>
  readonly #startedAt: number
  #prompt = 0
  #cached = 0
  #baselineOutput?: number
  #lastTotalOutput = 0
  #cacheReportKey?: string
  #lastUsage?: [usage: NativeUsage, contextWindow: number | undefined, contextTokens: number]

  constructor(sink: Pick<NativeTurnSink, 'usage'>, startedAt = Date.now()) {
    this.#sink = sink
    this.#startedAt = startedAt
  }

  report({ last, total, contextWindow }: UsageReport) {
    if (!last) return
    const usage = { ...codexUsage(last), input: last.prompt - last.cached }
    // The context holds what the latest request read and wrote, not a sum over the turn's
    // requests.
    this.#lastUsage = [usage, contextWindow, last.prompt + last.output]
    this.#sink.usage(...this.#lastUsage)
    this.#foldUsageReport(last, total)
  }

  /** Repeats the last report with the figures of the whole turn: Codex doesn't tell how long each request took. */
  finish(endedAt = Date.now()) {
    const figures = this.#turnFiguresAt(endedAt)
    if (this.#lastUsage && Object.keys(figures).length > 0) this.#sink.usage(...this.#lastUsage, figures)
  }

  #foldUsageReport(last: Counts, total: Counts | undefined) {
    if (total && total.output > 0) {
      // Output of the thread before this turn, fixed by the first report with output: a total of
      // 500 with 120 in the latest request gives 380. A later total of 700 then means 320 tokens
      // for the turn.
      this.#baselineOutput ??= Math.max(0, total.output - last.output)
      this.#lastTotalOutput = total.output
    }
    const key = JSON.stringify(total ?? [last.prompt, last.cached, last.output])
    // A report with the same key as the one before would count its prompt twice in the cache
    // share.
    if (last.prompt <= 0 || key === this.#cacheReportKey) return
    this.#cacheReportKey = key
    this.#prompt += last.prompt
    // Keeps the cached part between 0 and the prompt, so that the share stays within 0 to 100
    // percent.
    this.#cached += Math.min(last.prompt, Math.max(0, last.cached))
  }

  #turnFiguresAt(endedAt: number): TurnFigures {
    const output = this.#lastTotalOutput - (this.#baselineOutput ?? 0)
    // Time since the turn's start, including whatever ran between requests: 320 tokens in 16
    // seconds give 20.
    const seconds = (endedAt - this.#startedAt) / 1000
    return definedOnly({
      tokensPerSecond: output > 0 && seconds > 0 ? Math.round(output / seconds) : undefined,
      cacheHitPercent: this.#prompt > 0 ? Math.round((this.#cached * 100) / this.#prompt) : undefined,
    })
  }
}

function counts(value: unknown): Counts | undefined {
  const tokens = record(value)
  return (
    tokens && {
      prompt: number(tokens.inputTokens),
      cached: number(tokens.cachedInputTokens),
      cacheWrite: number(tokens.cacheWriteInputTokens),
      output: number(tokens.outputTokens),
    }
  )
}

function codexUsage({ prompt, cached, cacheWrite, output }: Counts): NativeUsage {
  // Cached tokens move out of the input: a prompt of 100 with 40 cached becomes input 60 and
  // cacheRead 40.
  return { input: Math.max(0, prompt - cached), output, cacheRead: cached, cacheWrite }
}
