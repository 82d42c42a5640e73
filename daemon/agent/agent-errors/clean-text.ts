import { removeCredentials } from '#shared/core/credential-text.ts'

/** Colours of a terminal, and every control character but tabs and line feeds. */
const CONTROL_CHARACTERS = /\p{Cc}\[[\d;]*m|[\p{Cc}--[\t\n]]/gv

/** A text fit to be shown and stored, without credentials; empty for anything that is no text. */
export function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return ''
  return removeCredentials(value.replace(CONTROL_CHARACTERS, '')).trim().slice(0, maxLength)
}

/** An address without user, query and fragment, where keys travel. */
export function cleanUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined
  const { protocol, host, pathname } = new URL(value)
  if (!host) return undefined
  return `${protocol}//${host}${pathname === '/' ? '' : pathname}`
}
