/** The most of a tool's output that a conversation shows, in UTF-16 code units; the session file keeps all of it. */
export const MAX_TOOL_OUTPUT = 12_000
const KEPT_END = 6000
const MARKER = '\n\n... output truncated ...\n\n'
const MAX_SHOWN = 2 * KEPT_END + MARKER.length

/** Keeps the beginning and the end of a long output. Idempotent. */
export function boundToolOutput(value: string): string {
  if (value.length <= MAX_TOOL_OUTPUT || isBounded(value)) return value
  return detached(value.slice(0, KEPT_END) + MARKER + value.slice(-KEPT_END))
}

function isBounded(value: string) {
  return value.length === MAX_SHOWN && value.startsWith(MARKER, KEPT_END)
}

/** V8 keeps the whole source string alive for a slice; a copy lets it be collected. */
function detached(text: string): string {
  return Buffer.from(text, 'utf16le').toString('utf16le')
}
