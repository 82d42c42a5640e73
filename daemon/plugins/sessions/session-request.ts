/*
 * Checks an untyped request before the code after it relies on its type. `validateRequest` finds
 * the operation's field list in `FIELDS`, refuses names outside it, then runs each field's entry
 * in `RULES` and throws that entry's sentence. The two tables belong together: a field named in
 * the first needs a rule in the second.
 */
import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'

/**
 * Admits neither dots nor slashes, so "../p" is refused.
 */
const ID = /^[\w-]{1,128}$/
const IN_CONVERSATION = ['projectId', 'conversationId']

export type ConversationRequest = { projectId: string; conversationId: string } & (
  | { operation: 'read' | 'settings' }
  | { operation: 'send'; text: string }
  | { operation: 'stop'; turnId?: string }
  | { operation: 'model'; model: ModelRef }
  | { operation: 'reasoning'; model: ModelRef; level: string }
)

export type SessionRequest =
  | { operation: 'projects' }
  | { operation: 'conversations'; projectId: string }
  | { operation: 'create'; projectId: string }
  | { operation: 'events'; projectId: string; after?: string; waitMs?: number }
  | ConversationRequest

/** Each operation's fields, in the order in which they are checked. */
const FIELDS: Record<SessionRequest['operation'], string[]> = {
  projects: [],
  conversations: ['projectId'],
  create: ['projectId'],
  events: ['projectId', 'after', 'waitMs'],
  read: IN_CONVERSATION,
  settings: IN_CONVERSATION,
  send: [...IN_CONVERSATION, 'text'],
  stop: [...IN_CONVERSATION, 'turnId'],
  model: [...IN_CONVERSATION, 'model'],
  reasoning: [...IN_CONVERSATION, 'model', 'level'],
}

/**
 * Optional fields accept `undefined` but not `null`; for the others a missing field fails its rule
 * like a wrong one.
 */
const RULES: Record<string, [isValid: (value: unknown) => boolean, problem: string]> = {
  projectId: [isId, 'Invalid projectId'],
  conversationId: [isId, 'Invalid conversationId'],
  model: [isModel, 'Invalid model'],
  level: [(value) => isText(value, 100) && value !== '', 'Invalid reasoning level'],
  turnId: [(value) => value === undefined || isId(value), 'Invalid turn ID'],
  text: [(value) => isFilled(value, 32_000), 'Message must contain 1–32000 characters'],
  after: [(value) => value === undefined || isText(value, 100), 'Invalid event cursor'],
  waitMs: [(value) => value === undefined || isWait(value), 'Wait must be 0–25000 milliseconds'],
}

/** Throws the sentence for the plugin at the first broken rule. */
export function validateRequest(input: unknown): SessionRequest {
  if (!isRecord(input)) throw new Error('Invalid session request')
  const { operation, ...given } = input
  // Only the table's own entries count, so "constructor" is an unknown operation instead of an
  // inherited property.
  const fields = typeof operation === 'string' && ownEntry(FIELDS, operation)
  if (!fields) throw new Error('Unknown session operation')
  // Comes before the value checks, so a `read` with a stray `text` gets this error even when its
  // `projectId` is missing too.
  if (Object.keys(given).some((name) => !fields.includes(name)))
    throw new Error('Unknown session request field')
  for (const name of fields) {
    const [isValid, problem] = RULES[name]!
    if (!isValid(given[name])) throw new Error(problem)
  }
  // This is the caller's own object, not a copy, and its texts aren't trimmed.
  return input as SessionRequest
}

function isId(value: unknown) {
  return typeof value === 'string' && ID.test(value)
}

function isModel(value: unknown) {
  return (
    isRecord(value) &&
    Object.keys(value).length === 2 &&
    isFilled(value.provider, 500) &&
    isFilled(value.id, 500)
  )
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength
}

function isFilled(value: unknown, maxLength: number) {
  // Trimming serves the test alone: the length limit counts surrounding spaces, and a text of
  // spaces is refused.
  return isText(value, maxLength) && value.trim() !== ''
}

function isWait(value: unknown) {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= 25_000
}
