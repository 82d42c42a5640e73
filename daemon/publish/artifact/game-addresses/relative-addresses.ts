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
/** From the root or upwards. In quotes an address may have blanks. */
const ADDRESS = `(?:(?<=")[./][^"]*|(?<=')[./][^']*|[./][^\\s"'>)]*)`
const TAG_ADDRESS = new RegExp(`(?<=\\s(?:src|poster|data|(?:xlink:)?href)\\s*=\\s*["']?)${ADDRESS}`, 'gi')
const PICTURE_LIST = /(?<=\ssrcset\s*=\s*)(?:"[^"]*"|'[^']*')/gi
const STYLE_ADDRESS = new RegExp(`(?<=\\burl\\(\\s*(?:["']|&quot;)?|@import\\s*["'])${ADDRESS}`, 'gi')
/** Not that of Pixi's `Sprite.from("/fox.png")`. */
const IMPORTED_ADDRESS = /(?<=(?<![.@\w$])(?:(?:from|import)\s*["']|import\(\s*["'`]))[./][^"'`$]*/g
/** As in `location.href = "/level2.html"`: not every browser tells the page's script where it leads. */
const NEXT_PAGE =
  /(?<=\blocation(?:\.href)?\s*=\s*["'`]|\blocation\.(?:assign|replace)\(\s*["'`])[./][^"'`$]*(?=["'`](?!\s*\+))/g

/** The folder from which SvelteKit's router counts its routes. A single-page build names the root of its server. */
const SVELTEKIT_BASE = /(?<=\b__sveltekit_\w+\s*=\s*\{[^}]*?\bbase:\s*)"[^"]*"/g
/** The same of React Router and Remix. */
const REACT_ROUTER_BASE = /(?<=\b__(?:reactRouter|remix)Context\s*=\s*\{[^}]*?"basename":\s*)"[^"]*"/g

const UP = String.raw`(?:(?:\.\.?/)*\.\.)?`
const IMPORT = String.raw`(?<![.@\w$])(?:(?:from|import)\s*|import\(\s*)`
/** A text that begins with "/" or upwards, and goes on with a name or a name's beginning. Imports are relative by now. */
const ROOT_TEXT = new RegExp(
  String.raw`["'\`}=(](?<!${IMPORT}["'\`])\\?${UP}/([^"'\`\\/?#$<>()+\n]+)(\$\{|["'\`]\s*\+)?`,
  'g',
)
/**
 * A start to which the code adds the rest: `"/" + name`, but not `folder + "/" + name`; `root = "/"`, `{ BASE_URL: "/" }`,
 * `setBaseURL("/")` and `location.origin`. Also the way back to the first page, as `location.href = "/"`.
 */
const ROOT_ALONE = new RegExp(
  [
    String.raw`(?<!\+\s*)["'\`]${UP}/(?:["'\`]\s*\+|\$\{)`,
    String.raw`(?:(?<![=!])[=:?|]|\b(?:location\.\w+|\w*(?:root|path|url|base))\()\s*["'\`]${UP}/["'\`?#]`,
    String.raw`\blocation\.origin\b`,
  ].join('|'),
  'i',
)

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

/** Makes the ways to other pages relative. `from`: the page on which the code runs. */
export function relativeNextPages(text: string, from: string, place: GamePlace): string {
  return text.replace(NEXT_PAGE, (address) => relativeLink(address, from, place))
}

/** `changed`: the files whose `integrity` doesn't hold any more. */
export function relativePage(text: string, path: string, place: GamePlace, changed: string[] = []): string {
  const from = pathOfAddresses(text, path, place)
  if (from === undefined) return text
  const relative = (address: string) => relativeAddress(address, from, place)
  const inTag = (tag: string) => {
    if (/^<a\s/i.test(tag)) return tag.replace(TAG_ADDRESS, (address) => relativeLink(address, from, place))
    const own = /^<base\s/i.test(tag) ? (address: string) => relativeAddress(address, path, place) : relative
    const result = relativeStyle(tag, from, place)
      .replace(TAG_ADDRESS, own)
      .replace(PICTURE_LIST, (list) => list.replace(/(?<=["',]\s*)[./][^\s,"']*/g, relative))
    return changed.some((file) => tag.includes(basename(file)))
      ? result.replace(/\sintegrity\s*=\s*("[^"]*"|'[^']*'|[^\s>]+)/i, '')
      : result
  }
  const page = text.replace(PARTS, (part: string, tag?: string, kind?: string, content = '') => {
    if (part.startsWith('<!--')) return part
    if (!tag) return inTag(part)
    if (kind!.toLowerCase() === 'style') return inTag(tag) + relativeStyle(content, from, place)
    if (/\btype\s*=\s*["']?importmap/i.test(tag)) return tag + content.replace(/(?<=")[./][^"]*/g, relative)
    return inTag(tag) + relativeCode(withRouterBase(content, path), from, place)
  })
  return relativeNextPages(page, from, place)
}

/** Sites for games open "index.html" by its name, which is no route and no folder, so the name leaves the address. */
function withRouterBase(code: string, path: string) {
  const dropName = `history.replaceState(history.state, '', location.href.replace(/\\bindex\\.html(?=$|[?#])/, ''))`
  const folder = `(${dropName}, new URL('${topFrom(path)}', location).pathname)`
  return code.replace(REACT_ROUTER_BASE, folder).replace(SVELTEKIT_BASE, `${folder}.slice(0, -1)`)
}

/** The addresses that `relativePage` has changed in a page's tags, each with what the page had. */
export function changedAddresses(before: string, after: string): [string, string][] {
  const addressesOf = (page: string) =>
    Array.from(page.matchAll(TAG_ADDRESS), ([address]) => Buffer.from(address, 'latin1').toString())
  const written = addressesOf(before)
  return addressesOf(after).flatMap((address, at) =>
    address === written[at] ? [] : [[address, written[at]!] as [string, string]],
  )
}

/** The file, or with a `<base>` the folder, from which a page's addresses count. `undefined` for one elsewhere. */
export function pathOfAddresses(text: string, path: string, { base }: GamePlace): string | undefined {
  const url = new URL(baseOfPage(text), `http://game${base}${path}`)
  return url.host === 'game' ? url.pathname.slice(url.pathname.startsWith(base) ? base.length : 1) : undefined
}

/** What its `<base>` says. */
export function baseOfPage(text: string): string {
  return /<base\s[^>]*?\bhref\s*=\s*["']?([^"'\s>]*)/i.exec(text)?.[1] ?? ''
}

/** The address as seen from a file, or as it is when it isn't the game's or leads there already. */
function relativeAddress(address: string, from: string, { names, base }: GamePlace) {
  const path = pathFromRoot(address, from, base)
  const isOfGame = path !== undefined && names.has(fileName(path.replace(/\/.*/s, '')))
  return isOfGame ? topFrom(from) + path : address
}

/** A link to another name than a file's may be a route of the game, which reads the address itself. */
function relativeLink(address: string, from: string, place: GamePlace) {
  const path = fileName(pathFromRoot(address, from, place.base) ?? '')
  const isPage = [path, `${path}index.html`, `${path}/index.html`].some((file) => place.files.has(file))
  return isPage ? relativeAddress(address, from, place) : address
}

/** As on a server, nothing lies above the root. `undefined` for other hosts, and for what needs no root. */
function pathFromRoot(address: string, from: string, base: string) {
  if (address.startsWith('//')) return undefined
  if (address.startsWith('/')) return address.slice(address.startsWith(base) ? base.length : 1)
  const [way = ''] = /^(?:\.\.?\/)*/.exec(address) ?? []
  const isAbove = way.split('../').length > from.split('/').length
  return (isAbove && address.slice(way.length)) || undefined
}

/** A file's name, as an address in a text that was read as Latin-1 has it. */
export function fileName(path: string): string {
  return unescape(Buffer.from(path.replace(/[?#].*/s, ''), 'latin1').toString())
}
