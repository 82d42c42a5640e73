/** An untrusted value as trimmed text; '' for a non-string. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

export function isOneOf<T>(list: readonly T[], value: unknown): value is T {
  return list.includes(value as T)
}
