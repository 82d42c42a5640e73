import type { BridgeOutcome } from '../../agent-runtimes/session/tool-bridge.ts'

export type Outcome = BridgeOutcome

export function textOutcome(text: string, isError = false): Outcome {
  return { result: { content: [{ type: 'text', text }] }, isError }
}

export function jsonOutcome(value: object): Outcome {
  return textOutcome(JSON.stringify(value, null, 2))
}

/** Agents read a failed call and tell the person, unlike a protocol error. */
export function failure(text: string): Outcome {
  return textOutcome(text, true)
}
