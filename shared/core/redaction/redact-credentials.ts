const REDACTED = '[redacted]'
/** A shorter secret would match ordinary text. */
const MIN_SECRET = 4
const CUT_MARK = '…'

const PATTERNS: [RegExp, string][] = [
  [/\b(Bearer|Basic)\s+[\w.~+/=-]{8,}/gi, `$1 ${REDACTED}`],
  [
    /((?:api[_-]?key|token|secret|password|passwd|authorization)["']?\s*[:=]\s*["']?)[^\s"'&,;]+/gi,
    `$1${REDACTED}`,
  ],
  [/(\/\/[^\s/:@]+:)[^\s/@]+@/g, `$1${REDACTED}@`],
  [/\b[spr]k-[\w-]{16,}/g, REDACTED],
  [/\b(?:gh[pousr]|github_pat)_\w{20,}/g, REDACTED],
  [/\bxox[a-z]-[a-zA-Z\d-]{10,}/g, REDACTED],
  [/\bAKIA[A-Z\d]{16}\b/g, REDACTED],
  [/(?<![\w-])eyJ[\w-]{7,}\.[\w-]{10,}\.[\w-]{10,}/g, REDACTED],
]

/**
 * Hides known secrets, and whatever looks like a credential, in a program's output. Unlike `removeCredentials` it also
 * hides values by their key's name, and keeps the queries of URLs, which the reader may need.
 */
export function redactCredentials(text: string, secrets: readonly string[] = []): string {
  return PATTERNS.reduce(
    (clean, [pattern, replacement]) => clean.replace(pattern, replacement),
    withoutSecrets(text, secrets),
  )
}

/** Secrets that overlap or touch are hidden together, so that replacing one can't leave a part of another. */
function withoutSecrets(text: string, secrets: readonly string[]): string {
  const places = secrets
    .filter(({ length }) => length >= MIN_SECRET)
    .flatMap((secret) => placesOf(secret, text))
    .sort(([left], [right]) => left - right)
  let clean = ''
  let copiedTo = 0
  for (const [index, [start, end]] of places.entries()) {
    if (index === 0 || start > copiedTo) clean += text.slice(copiedTo, start) + REDACTED
    copiedTo = Math.max(copiedTo, end)
  }
  return clean + text.slice(copiedTo)
}

function placesOf(secret: string, text: string): [start: number, end: number][] {
  const places: [number, number][] = []
  for (let at = text.indexOf(secret); at !== -1; at = text.indexOf(secret, at + 1))
    places.push([at, at + secret.length])
  if (!text.endsWith(CUT_MARK)) return places

  // The line was cut, perhaps in the middle of the secret.
  const end = text.length - CUT_MARK.length
  for (let length = secret.length - 1; length > 0; length--)
    if (text.endsWith(secret.slice(0, length), end)) return [...places, [end - length, end]]
  return places
}
