/*
 * Turns the text that a page sends into a checked message. The work is split in two: readMessage
 * parses at once and picks out the id without throwing, and the check it returns throws if shape
 * or size is wrong. The caller therefore knows which request to answer when the check fails.
 */
import Type from 'typebox'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import { LIMITS, NAME_PATTERN, sizeLimitOf, type ClientMessage } from '../../../game-sdk/src/protocol.ts'
import { checker } from '../refusal.ts'

const Name = Type.String({ pattern: NAME_PATTERN })
/**
 * Optional because JSON.stringify leaves out properties that are undefined, so such a value
 * arrives as a missing key.
 */
const Json = Type.Optional(Type.Unknown())
const [id, round] = [Type.Integer(), Type.Integer()]
const Result = Type.Object({
  winners: Type.Array(Type.String()),
  reason: Type.Optional(Type.String()),
  data: Json,
})
const Failure = Type.Object({
  code: Type.Enum(['rejected', 'rules_error', 'not_playing']),
  message: Type.String(),
})
const Match = Type.Object({
  frame: Type.Integer(),
  now: Type.Number(),
  seed: Type.Integer(),
  players: Type.Array(Type.String()),
  inputs: Type.Record(Type.String(), Type.Unknown()),
  state: Type.Unknown(),
  timerAt: Type.Optional(Type.Number()),
  result: Type.Optional(Result),
})

const checkMessage = checker(
  Type.Union([
    Type.Object({ type: Type.Literal('state'), at: Type.Number(), state: Type.Unknown() }),
    Type.Object({ type: Type.Literal('input'), input: Json }),
    Type.Object({ type: Type.Literal('emit'), name: Name, data: Json, to: Type.Optional(Type.String()) }),
    Type.Object({ type: Type.Literal('command'), id, round, name: Name, payload: Json }),
    Type.Object({ type: Type.Enum(['start', 'restart', 'ping']), id }),
    Type.Object({
      type: Type.Literal('share'),
      id,
      round,
      key: Name,
      value: Json,
      expect: Type.Optional(Type.Object({ value: Json })),
    }),
    Type.Object({ type: Type.Literal('finish'), id, round, result: Result }),
    Type.Object({ type: Type.Literal('signal'), to: Type.String(), data: Type.Unknown() }),
    Type.Object({ type: Type.Literal('resync') }),
    Type.Object({
      type: Type.Literal('update'),
      round,
      match: Match,
      outcomes: Type.Array(Type.Object({ playerId: Type.String(), id, error: Type.Optional(Failure) })),
      views: Type.Optional(Type.Record(Type.String(), Type.Unknown())),
    }),
  ]),
  'The room does not understand this message.',
)

/** Reads what a page sent. `id` is set wherever it can be told, so that even a refused request gets its reply. */
export function readMessage(text: unknown): { id?: number; check(): ClientMessage } {
  const value = parse(text)
  // The value hasn't been checked yet and may be null, a plain number or undefined, hence the
  // optional access.
  const id = (value as { id?: unknown } | null | undefined)?.id
  return {
    id: typeof id === 'number' ? id : undefined,
    check() {
      const message = checkMessage(value)
      const limit = sizeLimitOf(message.type)
      // The cast holds because anything but a string was parsed to undefined, which checkMessage
      // refuses. The type's own limit can only be applied now that the type is known.
      if ((text as string).length <= limit) return message
      throw new BrivaltoError('too_large', `This ${message.type} is over ${limit} characters of JSON.`)
    },
  }
}

function parse(text: unknown): unknown {
  try {
    // The length is tested before parsing, so an oversized text costs no parsing and ends up as an
    // unknown message without an id.
    return typeof text === 'string' && text.length <= LIMITS.update ? JSON.parse(text) : undefined
  } catch {
    return undefined
  }
}
