import { isRecord } from '#shared/core/record.ts'
import type { FailureClass } from '../adapters.ts'

const TASK_MAX_CHARACTERS = 16 * 1024
const ERROR_MAX_CHARACTERS = 1000

/**
 * One finished result: an address, the bytes as base64, or a file that the service kept. One of the three is a text;
 * adapters pass on the `null` that a vendor has in the place of another.
 */
export interface AdapterOutput {
  url?: unknown
  base64?: unknown
  /** The token of a kept file. */
  file?: unknown
  /** The download needs the provider's key. */
  auth?: unknown
  requestId?: unknown
  usageCharacters?: unknown
  originalDurationMs?: unknown
  forwardAxis?: unknown
}

/** What `start` and `check` give back. */
export type StepAnswer =
  | { outputs: AdapterOutput[] }
  /** The vendor still works on it. `retryAfter` is in seconds. */
  | { task: unknown; retryAfter?: number }
  | { error: string }

interface Reading {
  /** The task that goes on when the answer names none. */
  task?: unknown
  /** With it, one invalid output refuses them all: they belong together. */
  outputLimit?: number
  Failure: FailureClass
}

export function answerOf(value: unknown, { task: current, outputLimit, Failure }: Reading): StepAnswer {
  const refuse = (why: string) => new Failure(`The plugin's adapter ${why}`)
  const nothing = 'returned neither outputs, a task nor an error'
  if (!isRecord(value)) throw refuse(nothing)
  if (typeof value.error === 'string') return { error: value.error.slice(0, ERROR_MAX_CHARACTERS) }

  if (Array.isArray(value.outputs)) {
    const outputs = value.outputs.filter(isOutput)
    if (outputLimit && (outputs.length < value.outputs.length || outputs.length > outputLimit))
      throw refuse('returned invalid or too many animation outputs')
    if (outputs.length === 0) throw refuse('returned no outputs')
    return { outputs }
  }
  const task = 'task' in value ? value.task : current
  if (task === undefined) throw refuse(nothing)
  if (JSON.stringify(task).length > TASK_MAX_CHARACTERS) throw refuse('returned a task larger than 16 KB')
  const { retryAfter } = value
  return { task, ...(typeof retryAfter === 'number' && { retryAfter }) }
}

function isOutput(value: unknown): value is AdapterOutput {
  return isRecord(value) && [value.file, value.url, value.base64].some((source) => typeof source === 'string')
}
