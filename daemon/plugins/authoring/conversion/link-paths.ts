import { decodePercent } from '#shared/core/decode-percent.ts'

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: '\u00a0' }
const REFERENCE = /&(?:(amp|lt|gt|quot|apos|nbsp)|#(\d{1,7})|#x([\da-f]{1,6}));/gi
const ESCAPED = /\\([!-/:-@[-`{-~])/g
const NOT_RELATIVE = /^(?:[a-z][a-z\d+.-]*:|#|\/)/i
const BALANCED = /^(?:[^()]|\([^()]*\))*$/

/** The file that a link's destination names, from the folder of the text; `undefined` for any other address. */
export function linkedPath(destination: string): string | undefined {
  const address = destination.replace(REFERENCE, (written, name?: string, decimal?: string, hex?: string) => {
    if (name) return NAMED[name.toLowerCase()]!
    const code = decimal ? Number(decimal) : Number.parseInt(hex!, 16)
    return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : written
  })
  if (NOT_RELATIVE.test(address)) return undefined
  const [path = ''] = address.split('#', 1)
  const decoded = path
    .replace(ESCAPED, '$1')
    .replace(/(?:%[\da-f]{2})+/gi, (run) => decodePercent(run) ?? run)
  return decoded.includes('\0') ? undefined : decoded
}

/** A destination that names `path` and keeps the anchor of the one before. */
export function linkTo(path: string, before: string): string {
  const written = path
    .split('/')
    .map((part) => encodeURIComponent(part.toWellFormed()))
    .join('/')
  const anchor = /(?<!&)#[^]*/.exec(before)?.[0] ?? ''
  // A parenthesis without its partner would end the link.
  const closed = BALANCED.test(written) ? written : written.replaceAll('(', '%28').replaceAll(')', '%29')
  return closed + anchor
}
