/** Enough to say where to go, not to carry content. */
export const PLUGIN_PANEL_STATE_MAX_CHARS = 16_000

/** Why a panel can't be opened with this state; `undefined` when it can. */
export function panelStateIssue(state: unknown): string | undefined {
  const text = jsonText(state)
  if (text === undefined) return "a panel's state is JSON"
  if (text.length <= PLUGIN_PANEL_STATE_MAX_CHARS) return undefined
  return `a panel's state is at most ${PLUGIN_PANEL_STATE_MAX_CHARS.toLocaleString('en-US')} characters of JSON`
}

function jsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined // a cycle, or a BigInt
  }
}
