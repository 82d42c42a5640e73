/** A value from outside as text without blanks around it; empty for anything that is no text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

export function isOneOf<T>(list: readonly T[], value: unknown): value is T {
  return list.includes(value as T)
}
