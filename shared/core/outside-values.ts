/** An untrusted value as trimmed text; '' for a non-string. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

export function isOneOf<T>(list: readonly T[], value: unknown): value is T {
  return list.includes(value as T)
}

export function optionalText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

export function optionalNumber(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined
}

/** Any JSON value as text: a string as it is, '' for none, anything else as JSON. */
export function asText(value: unknown): string {
  if (value === undefined || value === null) return ''
  return typeof value === 'string' ? value : JSON.stringify(value)
}
