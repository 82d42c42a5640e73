const SECRET_WORDS = new Set(
  'key apikey token secret password passwd pat auth authorization credential credentials bearer signature sig'.split(
    ' ',
  ),
)
const PATH_WORDS = new Set(['file', 'path', 'dir', 'url', 'uri'])

const VENDOR_KEYS = [
  /^(?:sk|pk|rk)[-_][\w-]{16,}$/,
  /^gh[oprsu]_[a-zA-Z0-9]{20,}$/,
  /^github_pat_\w{20,}$/,
  /^glpat-[\w-]{16,}$/,
  /^xox[abeprs]-[a-zA-Z0-9-]{10,}$/,
  /^AKIA[A-Z0-9]{16}$/,
  /^eyJ[\w-]{10,}\.[\w-]+\./, // a JSON Web Token
]
const RANDOM_TEXT = /^(?=.*[A-Z])(?=.*[a-z])(?=.*\d)[\w-]{24,}$/

const FLAG = /^--?([^=]+)$/
const FLAG_WITH_VALUE = /^--?([^=]+)=(.*)$/s

/** Whether a command's argument holds a credential, by its own look or by the flag before it. */
export function isSecretArgument(argument: string, before: unknown): boolean {
  const [, flag, value] = FLAG_WITH_VALUE.exec(argument) ?? []
  if (flag !== undefined && value !== undefined) return isSecretName(flag) || looksLikeSecret(value)
  if (argument.startsWith('-')) return false
  const [, flagBefore] = (typeof before === 'string' && FLAG.exec(before)) || []
  return (flagBefore !== undefined && isSecretName(flagBefore)) || looksLikeSecret(argument)
}

export function isSecretAddress(address: string): boolean {
  const url = URL.parse(address)
  if (!url) return false
  return (
    url.username !== '' ||
    url.password !== '' ||
    [...url.searchParams].some(([name, value]) => isSecretName(name) || looksLikeSecret(value)) ||
    url.pathname.split('/').some(looksLikeSecret)
  )
}

/** "github-token" is one, and "token-url" names only where one lies. */
function isSecretName(name: string) {
  const words = name.toLowerCase().split(/[-_]/)
  return (
    words.every((word) => /^[a-z0-9]+$/.test(word)) &&
    words.some((word) => SECRET_WORDS.has(word)) &&
    !PATH_WORDS.has(words.at(-1)!)
  )
}

function looksLikeSecret(value: string) {
  return VENDOR_KEYS.some((pattern) => pattern.test(value)) || RANDOM_TEXT.test(value)
}
