import { removeCredentials } from '#shared/core/redaction/credential-text.ts'

/** ANSI colour codes, and every control character except tab and line feed. */
const CONTROL_CHARACTERS = /\p{Cc}\[[\d;]*m|[\p{Cc}--[\t\n]]/gv

/** Makes a text safe to show and store by removing credentials. Returns '' for a non-string. */
export function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return ''
  return removeCredentials(value.replace(CONTROL_CHARACTERS, '')).trim().slice(0, maxLength)
}

/** A URL without user info, query and fragment, any of which may hold a key. */
export function cleanUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined
  const { protocol, host, pathname } = new URL(value)
  if (!host) return undefined
  return `${protocol}//${host}${pathname === '/' ? '' : pathname}`
}
