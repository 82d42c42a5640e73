// Failures are shown to the person and kept in session files, so nothing secret may travel in them.

const SECRETS = [
  /(?<=\b(?:bearer|basic)\s+)[\w.~+/=-]{8,}/gi,
  /\b(?:sk|pk|rk|xai|gsk|key|ghp|gho|github_pat|hf)[-_][\w-]{12,}/g,
  /\bAIza[\w-]{20,}/g,
  /(?<=\b(?:api[-_ ]?key|access[-_ ]?token|refresh[-_ ]?token|client[-_ ]?secret|password|secret|token)["']?\s*[=:]\s*["']?)[^\s"'&,;}]{6,}/gi,
]
const URL_CREDENTIALS = /(?<=\b[a-z][a-z\d+.-]*:\/\/)[^\s/@]+@/gi
/** Colours of a terminal, and every control character but tabs and line feeds. */
const CONTROL_CHARACTERS = /\p{Cc}\[[\d;]*m|[\p{Cc}--[\t\n]]/gv

/** A text fit to be shown, without credentials; empty for anything that is no text. */
export function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return ''
  let text = value.replace(CONTROL_CHARACTERS, '').replace(URL_CREDENTIALS, '')
  for (const secret of SECRETS) text = text.replace(secret, '***')
  return text.trim().slice(0, maxLength)
}

/** An address without user, query and fragment, where keys travel. */
export function cleanUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined
  const { protocol, host, pathname } = new URL(value)
  if (!host) return undefined
  return `${protocol}//${host}${pathname === '/' ? '' : pathname}`
}
