import { NATIVE_API, NATIVE_USAGE_ENTRY } from '#shared/agent/native-entries.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { localDate } from '#shared/models/usage-stats.ts'
import { currentProviderId } from '../renamed-providers.ts'

/** The first bytes of a line tell what it is: entries are written with their type and role first. */
export const HEAD_BYTES = 400
/** A longer pause is waiting, for an answer say, not work. */
const IDLE_GAP_MS = 15 * 60 * 1000

interface TokenCounts {
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
}

interface UsedModel {
  provider: string
  model: string
}

/** Branched conversations copy their entries; `key` identifies the copies of one record. */
export type UsageRecord = UsedModel & { key: string; date: string } & (
    | ({ kind: 'tokens' } & TokenCounts)
    | { kind: 'turn'; durationMs: number }
  )

/** What was read of one file so far. */
export interface Reading {
  records: UsageRecord[]
  openTurn?: OpenTurn
  /** The model that was used last. A compaction doesn't name its own. */
  model?: UsedModel
}

interface OpenTurn extends Partial<UsedModel> {
  key: string
  date: string
  lastTime: number
  durationMs: number
}

type LineUsage = UsedModel & { time: number; tokens?: UsageRecord }

const COMPACTION = '{"type":"compaction"'

export function mayHoldUsage(head: string): boolean {
  return (
    head.startsWith(COMPACTION) ||
    head.includes(`"customType":"${NATIVE_USAGE_ENTRY}"`) ||
    (head.startsWith('{"type":"message"') && head.includes('"message":{"role":"assistant"'))
  )
}

/** Consumes a session file's next line. `line` is given only when `head` shows that it may hold usage. */
export function readLine(reading: Reading, head: string, line: string | undefined) {
  if (head.startsWith('{"type":"session"')) return
  if (head.startsWith(COMPACTION)) {
    const spent = reading.model && compactionUsage(line, reading.model)
    if (spent) reading.records.push(spent)
    return // it may have been asked for long after the turn
  }
  const usage = line === undefined ? undefined : usageOfLine(line)
  const timestamp = textAfter(head, '"timestamp":"')
  const time = timestamp === undefined ? usage?.time : Date.parse(timestamp)
  if (time === undefined || !Number.isFinite(time)) return

  // The agent's changed instructions are written only once the next message comes.
  const isMessage = head.startsWith('{"type":"message"') && !head.includes('"message":{"role":"system"')
  if (isMessage && head.includes('"message":{"role":"user"')) {
    const closed = closedTurn(reading.openTurn)
    if (closed) reading.records.push(closed)
    const key = ['turn', textAfter(head, '"id":"') ?? '', timestamp ?? ''].join('|')
    reading.openTurn = { key, date: localDate(time), lastTime: time, durationMs: 0 }
    return
  }
  const turn = reading.openTurn
  if (turn && (isMessage || usage) && time > turn.lastTime) {
    turn.durationMs += Math.min(IDLE_GAP_MS, time - turn.lastTime)
    turn.lastTime = time
  }
  if (usage) reading.model = { provider: usage.provider, model: usage.model }
  if (turn && usage) Object.assign(turn, reading.model)
  if (usage?.tokens) reading.records.push(usage.tokens)
}

/** A turn without an answer, or of zero length, isn't counted. */
export function closedTurn(turn: OpenTurn | undefined): UsageRecord | undefined {
  if (!turn?.provider || !turn.model || turn.durationMs === 0) return undefined
  const { key, date, provider, model, durationMs } = turn
  return { kind: 'turn', key, date, provider, model, durationMs }
}

function usageOfLine(line: string): LineUsage | undefined {
  const entry = parseJson(line)
  if (!isRecord(entry)) return undefined
  if (entry.type === 'custom')
    return entry.customType === NATIVE_USAGE_ENTRY ? nativeUsage(entry.data) : undefined
  const { message } = entry
  if (entry.type !== 'message' || !isRecord(message) || message.role !== 'assistant') return undefined
  const used = {
    provider: currentProviderId(textOr(message.provider, 'unknown')),
    model: textOr(message.model, 'unknown'),
  }
  const time =
    typeof message.timestamp === 'number' ? message.timestamp : Date.parse(textOr(entry.timestamp, ''))
  if (!Number.isFinite(time)) return undefined
  if (message.api === NATIVE_API) return { ...used, time }
  const counts = tokenCounts(message.usage)
  return counts && { ...used, time, tokens: tokenRecord(textOr(message.responseId, ''), used, time, counts) }
}

function compactionUsage(line: string | undefined, used: UsedModel): UsageRecord | undefined {
  const entry = asRecord(parseJson(line ?? ''))
  const counts = tokenCounts(entry.usage)
  const time = Date.parse(textOr(entry.timestamp, ''))
  return counts && Number.isFinite(time) ? tokenRecord('compaction', used, time, counts) : undefined
}

/** Tokens that an outside agent spent, as the service wrote them down. */
function nativeUsage(data: unknown): LineUsage | undefined {
  const counts = tokenCounts(data)
  if (!counts || !isRecord(data) || typeof data.at !== 'number' || !Number.isFinite(data.at)) return undefined
  const used = { provider: textOr(data.runtime, 'unknown'), model: textOr(data.model, 'unknown') }
  return { ...used, time: data.at, tokens: tokenRecord('native', used, data.at, counts) }
}

function tokenRecord(origin: string, used: UsedModel, time: number, counts: TokenCounts): UsageRecord {
  const { input, output, cacheRead } = counts
  const key = [origin, used.provider, used.model, time, input, output, cacheRead].join('|')
  return { kind: 'tokens', key, date: localDate(time), ...used, ...counts }
}

function tokenCounts(usage: unknown): TokenCounts | undefined {
  if (!isRecord(usage)) return undefined
  const count = (value: unknown) =>
    typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0
  const counts = {
    input: count(usage.input),
    output: count(usage.output),
    cacheRead: count(usage.cacheRead),
    cacheWrite: count(usage.cacheWrite),
  }
  return Object.values(counts).some((value) => value > 0) ? counts : undefined
}

function textAfter(head: string, label: string): string | undefined {
  const start = head.indexOf(label)
  if (start === -1) return undefined
  const end = head.indexOf('"', start + label.length)
  return end === -1 ? undefined : head.slice(start + label.length, end)
}

function textOr(value: unknown, other: string): string {
  return typeof value === 'string' && value !== '' ? value : other
}
