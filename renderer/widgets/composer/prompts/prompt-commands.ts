/** "/plan", or any beginning of it. */
export function isPlanCommand(text: string): boolean {
  return isBeginningOf('/plan', text.trim().toLowerCase())
}

/** "/compact" or any beginning of it, also with instructions. */
export function isCompactCommand(text: string): boolean {
  const command = text.trim().toLowerCase()
  return isBeginningOf('/compact', command) || command.startsWith('/compact ')
}

/** The instructions are empty for "/compact" alone. `undefined` for any other text. */
export function parseCompactCommand(text: string): { instructions: string } | undefined {
  const match = /^\/compact(?: ([^]*))?$/i.exec(text.trim())
  return match ? { instructions: (match[1] ?? '').trim() } : undefined
}

function isBeginningOf(command: string, text: string) {
  return text !== '' && command.startsWith(text)
}
