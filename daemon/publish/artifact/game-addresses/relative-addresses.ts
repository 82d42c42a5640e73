import { basename } from 'node:path'
import { unescape } from 'node:querystring'

/** What the addresses of a game lead to. */
export interface GamePlace {
  /** Relative paths. */
  files: Set<string>
  /** The names at the top of the build. An empty one stands for its page. */
  names: Set<string>
  /** The folder of a server for which the game was built: "/", or as in "/my-game/". */
  base: string
}

const ATTRIBUTES = `(?:"[^"]*"|'[^']*'|[^"'>])*`
/** A comment, a script or style with its text, or any other tag. */
const PARTS = new RegExp(
  `<!--.*?-->|(<(script|style)\\b${ATTRIBUTES}>)(.*?)(?=</\\2)|<[a-z]${ATTRIBUTES}>`,
  'gis',
)
/** In quotes an address may have blanks. */
const ADDRESS = `(?:(?<=")/[^"]*|(?<=')/[^']*|/[^\\s"'>)]*)`
const TAG_ADDRESS = new RegExp(`(?<=\\s(?:src|poster|data|(?:xlink:)?href)\\s*=\\s*["']?)${ADDRESS}`, 'gi')
const PICTURE_LIST = /(?<=\ssrcset\s*=\s*)(?:"[^"]*"|'[^']*')/gi
const STYLE_ADDRESS = new RegExp(`(?<=\\burl\\(\\s*(?:["']|&quot;)?|@import\\s*["'])${ADDRESS}`, 'gi')
/** Not that of Pixi's `Sprite.from("/fox.png")`. */
const IMPORTED_ADDRESS = /(?<=(?<![.@\w$])(?:(?:from|import)\s*["']|import\(\s*["'`]))\/[^"'`$]*/g

/** The folder from which SvelteKit's router counts its routes. A single-page build names the root of its server. */
const SVELTEKIT_BASE = /(?<=\b__sveltekit_\w+\s*=\s*\{\s*base:\s*)"[^"]*"/g

/** A text that begins with "/" and a name, or with "/" and a name's beginning. */
const ROOT_TEXT = /["'`}=(]\\?\/([^"'`\\/?#$<>()+\n]+)(\$\{|["'`]\s*\+)?/g
/**
 * A start to which the code adds the rest: `"/" + name`, but not `folder + "/" + name`; `root = "/"`, `{ BASE_URL: "/" }`,
 * `setBaseURL("/")` and `location.origin`. Also the way back to the first page, as `location.href = "/"`.
 */
const ROOT_ALONE =
  /(?<!\+\s*)["'`]\/(?:["'`]\s*\+|\$\{)|(?:(?<![=!])[=:?|]|\b(?:location\.\w+|\w*(?:root|path|url|base))\()\s*["'`]\/["'`?#]|\blocation\.origin\b/i

/** Whether a text may hold an address from the root that leads to a file of the game. */
export function namesFiles(text: string, { names, base }: GamePlace): boolean {
  if (ROOT_ALONE.test(text) || (base !== '/' && text.includes(base))) return true
  return text.matchAll(ROOT_TEXT).some(([, start, isBeginning]) => {
    const name = fileName(start!)
    return (
      names.has(name) || (isBeginning !== undefined && names.values().some((own) => own.startsWith(name)))
    )
  })
}

/** The address of the build's top, as seen from a file. */
export function topFrom(path: string): string {
  return '../'.repeat(path.split('/').length - 1) || './'
}

export function relativeStyle(text: string, path: string, place: GamePlace): string {
  return text.replace(STYLE_ADDRESS, (address) => relativeAddress(address, path, place))
}

export function relativeCode(text: string, path: string, place: GamePlace): string {
  return text.replace(IMPORTED_ADDRESS, (address) => relativeAddress(address, path, place))
}

/** `changed`: the files whose `integrity` doesn't hold any more. */
export function relativePage(text: string, path: string, place: GamePlace, changed: string[] = []): string {
  const from = pathOfAddresses(text, path, place)
  if (from === undefined) return text
  const relative = (address: string) => relativeAddress(address, from, place)
  const inTag = (tag: string) => {
    // A link to another name than a file's may be a route of the game, which reads the address itself.
    if (/^<a\s/i.test(tag))
      return tag.replace(TAG_ADDRESS, (address) => (isPage(address, place) ? relative(address) : address))
    const own = /^<base\s/i.test(tag) ? (address: string) => relativeAddress(address, path, place) : relative
    const result = relativeStyle(tag, from, place)
      .replace(TAG_ADDRESS, own)
      .replace(PICTURE_LIST, (list) => list.replace(/(?<=["',]\s*)\/[^\s,"']*/g, relative))
    return changed.some((file) => tag.includes(basename(file)))
      ? result.replace(/\sintegrity\s*=\s*("[^"]*"|'[^']*'|[^\s>]+)/i, '')
      : result
  }
  return text.replace(PARTS, (part: string, tag?: string, kind?: string, content = '') => {
    if (part.startsWith('<!--')) return part
    if (!tag) return inTag(part)
    if (kind!.toLowerCase() === 'style') return inTag(tag) + relativeStyle(content, from, place)
    if (/\btype\s*=\s*["']?importmap/i.test(tag)) return tag + content.replace(/(?<=")\/[^"]*/g, relative)
    const code = content.replace(
      SVELTEKIT_BASE,
      `new URL('${topFrom(path)}', location).pathname.slice(0, -1)`,
    )
    return inTag(tag) + relativeCode(code, from, place)
  })
}

/** The file, or with a `<base>` the folder, from which a page's addresses count. `undefined` for one elsewhere. */
function pathOfAddresses(text: string, path: string, { base }: GamePlace) {
  const href = /<base\s[^>]*?\bhref\s*=\s*["']?([^"'\s>]*)/i.exec(text)?.[1] ?? ''
  const url = new URL(href, `http://game${base}${path}`)
  return url.host === 'game' ? url.pathname.slice(url.pathname.startsWith(base) ? base.length : 1) : undefined
}

/** The address as seen from a file, or as it is when it isn't the game's. */
function relativeAddress(address: string, from: string, { names, base }: GamePlace) {
  const path = address.slice(address.startsWith(base) ? base.length : 1)
  const isOfGame = !address.startsWith('//') && names.has(fileName(path.replace(/\/.*/s, '')))
  return isOfGame ? topFrom(from) + path : address
}

function isPage(address: string, { files, base }: GamePlace) {
  const path = fileName(address.slice(address.startsWith(base) ? base.length : 1))
  return [path, `${path}index.html`, `${path}/index.html`].some((file) => files.has(file))
}

/** A file's name, as an address in a text that was read as Latin-1 has it. */
export function fileName(path: string): string {
  return unescape(Buffer.from(path.replace(/[?#].*/s, ''), 'latin1').toString())
}
