import { asRecord } from '#shared/core/record.ts'
import { textStart } from '#shared/core/text-start.ts'

/** More than a person reads before allowing a call. */
const MAX_INPUT = 20_000

/** A call's arguments, or a text about it, as the approval card shows them. A cut says how much is missing. */
export function approvalInput(input: unknown): string | undefined {
  const isText = typeof input === 'string'
  if (isText ? !input : Object.keys(asRecord(input)).length === 0) return undefined
  const text = isText ? input : JSON.stringify(input, null, 2)
  if (text.length <= MAX_INPUT) return text
  return `${textStart(text, MAX_INPUT)}\n… +${text.length - MAX_INPUT}`
}
