const MAX_JSON_DEPTH = 200

export const TOO_DEEP = 'nests too deeply'

/** `JSON.parse` takes any depth, but `JSON.stringify`, `structuredClone` and the validator overflow the stack. */
export function nestsTooDeeply(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null) return false
  return depth > MAX_JSON_DEPTH || Object.values(value).some((member) => nestsTooDeeply(member, depth + 1))
}
