import { existsSync, readFileSync } from 'node:fs'
import { basename, join, posix } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { GAME_TUNING_FILES } from '#shared/preview/game-tuning.ts'
import type { RootAddress } from '#shared/publish/published-game.ts'
import { insertBridge } from '../../../preview/preview-proxy/page-body.ts'
import { composedNames } from './composed-names.ts'
import { opensFromFolder } from './opens-from-folder.ts'
import {
  baseOfPage,
  changedAddresses,
  fileName,
  namesFiles,
  pathOfAddresses,
  relativeCode,
  relativeNextPages,
  relativePage,
  relativeStyle,
  topFrom,
  type GamePlace,
} from './relative-addresses.ts'

export interface PackedFiles {
  folder: string
  /** Relative paths. */
  files: string[]
  /** A build script made them. */
  isBuilt: boolean
  /** They are for a download, which people also open without a server. */
  isExport: boolean
}

export interface GameAddresses {
  /** For files whose name a web host wouldn't find: the new path, by the old one. */
  renamed: Map<string, string>
  /** Files to write over the game's own or beside them, by path. As Latin-1, which keeps every byte. */
  changed: Map<string, string>
  /** What the page can't do without and the build doesn't have. */
  rootAddress?: RootAddress
  /** A file in `node_modules` that a page without a build loads. */
  neededPackage?: string
  /** The page surely works when it is opened from a folder, without a server. */
  opensFromFolder: boolean
}

interface TextFile {
  path: string
  text: string
}

const Settings = Type.Object({
  base: Type.String(),
  written: Type.Optional(Type.Array(Type.Tuple([Type.String(), Type.String()]))),
})
const checkSettings = jsonCheck(Settings)

/** No underscore in front: some servers keep such files to themselves. */
const SCRIPT_NAME = 'brivalto-addresses.js'
const SCRIPT = new URL('page-script.js', import.meta.url)

const PAGE = /\.html?$/i
const STYLE = /\.css$/i
const CODE = /\.m?js$/i
/** Levels, maps and models, and JSX that a page compiles, may name the game's files too. */
const DATA = /\.(?:json|gltf|xml|tmj|tmx|tsj|tsx|jsx)$/i
/** Others are parts that the game puts into its page. */
const WHOLE_PAGE = /<(?:!doctype|html|head)\b/i
const MODULE = /<script\b[^>]*\stype\s*=\s*["']?module\b/i
/** A worker talks to its page, or loads scripts of its own. */
const WORKER =
  /\b(?:onmessage|postMessage)\b|\baddEventListener\(\s*["'`]message\b|\bimportScripts\(|^\s*import\s*["'][^"']+["'];?\s*$/
/** What counts only at the start of a file: a byte order mark, "#!" and, after comments, "use strict". */
const BEFORE_CODE = /^(?:\xef\xbb\xbf)?(?:#!.*)?(?:\s|\/\/.*|\/\*[^]*?\*\/)*(?:(["'])use strict\1)?/
/** `import(address)`, whose address the text doesn't tell. */
const IMPORTED_VALUE = /(?<![.@\w$])import\(\s*[^"'`\s)]/
/** A style's picture from the root, upwards, or put together. */
const MADE_STYLE = /\burl\(\\?["'`]?(?:\/|\.\.\/|\$\{|["'`]?(?:\s*\+|\.concat\())/i
/** Scripts and styles without which a page stays white. A missing icon does no harm. */
const LOADED_FILE =
  /<(?:script|link)\b[^>]*?\s(?:src|href)\s*=\s*["']?(?:\.\/)?(?!\/\/)([^:"'\s>?#]+\.(?:css|m?js))\b/gi
const COMMENT = /<!--[^]*?-->|^\s*(?:\/\/.*|\/\*[^]*?\*\/)/gm
/** In a page, or where code imports it. */
const PACKAGE_IN_PAGE = /["'=(]\s*((?:\.{0,2}\/)*node_modules\/[^"'\s>)]+\.\w+)/
const IMPORTED_PACKAGE = /(?:\bfrom\s*|\bimport\s*\(?\s*)["']((?:\.{0,2}\/)+node_modules\/[^"']+\.\w+)/
const NAMED_FILE = /(?<=["'`=(])[^\n"'`=()<>]+\.(?:html?|m?js)\b/gi
/** SvelteKit's first module at the root. Its early versions keep the place of their routes in the code. */
const SVELTEKIT_START = /["'](\/[^"']*\/immutable\/(?:entry\/)?start[.-][^"']*)["']/
const SVELTEKIT_PLACE = /\b__sveltekit_\w+\s*=\s*\{[^}]*\bbase:/

/** Makes a game whose addresses begin with "/" fit for a folder. */
export function gameAddresses({ folder, files: own, isBuilt, isExport }: PackedFiles): GameAddresses {
  const renamed = composedNames(folder, own)
  const newPath = (path: string) => renamed.get(path) ?? path
  const files = own.map(newPath)
  const read = (kind: RegExp) =>
    own
      .filter((path) => kind.test(path) && path !== SCRIPT_NAME)
      .map((path) => ({ path: newPath(path), text: readText(folder, path) }))
  const [pages, styles, code, data] = [read(PAGE), read(STYLE), read(CODE), read(DATA)]
  const page = pages.find(({ path }) => path === 'index.html')?.text.replace(/<!--.*?-->/gs, '') ?? ''

  const paths = new Set(files)
  const earlier = settingsOfExport(folder)
  const { base = earlier.base, missing } = placeOfPage(page, paths)
  const names = new Set(['', ...files.map((path) => path.replace(/\/.*/s, ''))])
  const place: GamePlace = { files: paths, names, base }
  const tuning = isExport && !MODULE.test(page) ? tuningOf(folder, paths) : undefined
  const changed = new Map<string, string>()
  const change = (path: string, before: string, after: string) => {
    if (after !== before) changed.set(path, after)
  }
  const relativeCodes = code.map((file) => relativeScript(file, pages, place))
  const relativePages = pages.map(({ path, text }) => relativePage(text, path, place))
  const remaining = [...relativePages, ...relativeCodes, ...data.map(({ text }) => text)]
  const hasRootAddresses = remaining.some((text) => namesFiles(text, place))
  const hasScript = hasRootAddresses || tuning !== undefined
  // Older browsers take a single import map, which then is the game's own.
  const mapsImports =
    remaining.some((text) => IMPORTED_VALUE.test(text)) &&
    !pages.some(({ text }) => text.includes('importmap'))
  const makesStyles = remaining.some((text) => MADE_STYLE.test(text))
  const callFrom = (path: string, written?: [string, string][]) =>
    scriptCall({ folder: topFrom(path), base, names: [...names], mapsImports, makesStyles, written, tuning })
  if (hasScript) {
    const written = pages.flatMap(({ text }, at) => changedAddresses(text, relativePages[at]!))
    const call = callFrom(SCRIPT_NAME, [...new Map([...(earlier.written ?? []), ...written])])
    changed.set(SCRIPT_NAME, `${call}\n${scriptText()}`)
  }

  for (const { path, text } of styles) change(path, text, relativeStyle(text, path, place))
  code.forEach(({ path, text }, at) => {
    const relative = relativeCodes[at]!
    // A worker may also get its addresses from the page, or from what it imports.
    const getsScript = hasRootAddresses && WORKER.test(text)
    change(path, text, getsScript ? withWorkerScript(relative, path, callFrom(path)) : relative)
  })
  const unsigned = [...changed.keys()]
  pages.forEach(({ path, text }) => {
    const relative = relativePage(text, path, place, unsigned)
    const isWhole = path === 'index.html' || WHOLE_PAGE.test(text)
    const getsScript = hasScript && isWhole && !text.includes(SCRIPT_NAME)
    change(path, text, getsScript ? withScript(relative, topFrom(path) + SCRIPT_NAME) : relative)
  })
  const neededPackage = isBuilt ? undefined : findNeededPackage(pages, code)
  return {
    renamed,
    changed,
    ...(neededPackage && { neededPackage }),
    ...(isBuilt && missing && { rootAddress: { file: 'index.html', path: missing } }),
    opensFromFolder: opensFromFolder([...pages, ...styles, ...code].map(({ text }) => text)),
  }
}

/** Tests and tools may load packages: only what the game's page names counts, and what that names in turn. */
function findNeededPackage(pages: TextFile[], code: TextFile[]): string | undefined {
  const packageIn = ({ path, text }: TextFile) =>
    (PAGE.test(path) ? PACKAGE_IN_PAGE : IMPORTED_PACKAGE).exec(text.replace(COMMENT, ''))?.[1]
  const files = [...pages, ...code]
  if (!files.some(packageIn)) return undefined
  const loaded = new Set(pages.filter(({ path }) => path === 'index.html'))
  for (const { path, text } of loaded)
    for (const [address] of text.matchAll(NAMED_FILE)) {
      if (/^\/\/|:\/\//.test(address)) continue // on another host
      const name = fileName(address)
      // Imports are relative to the file itself, addresses that code hands to the browser to its page.
      const paths = ['', posix.dirname(path)].map((from) => posix.join('/', from, name).slice(1))
      const named = files.filter((file) => paths.includes(file.path))
      // An import map, a `<base>` or code may put another folder in front.
      const found = named.length > 0 ? named : files.filter((file) => basename(file.path) === basename(name))
      for (const file of found) loaded.add(file)
    }
  return Array.from(loaded, packageIn).find((found) => found !== undefined)
}

/** The folder of a server for which the page was built, and what it loads and the build doesn't have there either. */
function placeOfPage(page: string, files: Set<string>) {
  const root = baseOfPage(page).replace(/[^/]*$/, '')
  const loaded = Array.from(page.matchAll(LOADED_FILE), ([, address]) =>
    fileName(address!.startsWith('/') ? address! : root + address!),
  ).filter((address) => address.startsWith('/'))
  const elsewhere = loaded.filter((address) => !files.has(address.slice(1)))
  const isIn = (folder: string, address: string) =>
    address.startsWith(folder) && files.has(address.slice(folder.length))
  const folders = elsewhere.flatMap((address) =>
    [...address.matchAll(/\//g)].map(({ index }) => address.slice(0, index + 1)),
  )
  const base = folders.find((folder) => elsewhere.some((address) => isIn(folder, address)))
  const lost = SVELTEKIT_PLACE.test(page) ? undefined : SVELTEKIT_START.exec(page)?.[1]
  return { base, missing: elsewhere.find((address) => !isIn(base ?? '/', address)) ?? lost }
}

/** The pages of an exported game that was brought back have lost these, and its code still has them. */
function settingsOfExport(folder: string): Type.Static<typeof Settings> {
  const [, settings = 'null'] = /^findFilesInFolder\((.*)\)$/m.exec(readText(folder, SCRIPT_NAME)) ?? []
  try {
    return checkSettings(JSON.parse(settings)).value ?? { base: '/' }
  } catch {
    return { base: '/' } // a formatter has been at it
  }
}

function relativeScript({ path, text }: TextFile, pages: TextFile[], place: GamePlace) {
  const users = pages.filter((page) => page.text.includes(basename(path)))
  const froms = (users.length > 0 ? users : pages).map((page) => pathOfAddresses(page.text, page.path, place))
  const isShared = new Set(froms.map((from = '') => topFrom(from))).size !== 1 // by pages in several folders
  const relative = relativeCode(text, path, place)
  return isShared ? relative : relativeNextPages(relative, froms[0] ?? '', place)
}

function tuningOf(folder: string, files: Set<string>) {
  const file = GAME_TUNING_FILES.find((path) => files.has(path))
  return file && { file, text: Buffer.from(readText(folder, file), 'latin1').toString() }
}

function scriptText() {
  return readFileSync(SCRIPT, 'latin1').replace(/^export /m, '')
}

function scriptCall(game: object) {
  // Whatever the page's encoding, ASCII reads the same.
  const settings = JSON.stringify(game).replace(
    /[^\0-\x7f]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
  return `findFilesInFolder(${settings})`
}

function withScript(page: string, address: string) {
  return insertBridge(Buffer.from(page, 'latin1'), address).toString('latin1')
}

/**
 * `call` runs only in the worker's own file: from the address of another, the game's folder would be a wrong one. The
 * script stands at the end, so that errors name the game's own lines. An export that is packed again has it already.
 */
function withWorkerScript(code: string, path: string, call: string) {
  if (code.includes('findFilesInFolder')) return code
  const { pathname } = new URL(path, 'http://game')
  const isOwnFile = `globalThis.location?.pathname.endsWith("${pathname}")`
  return `${code.replace(BEFORE_CODE, (start) => `${start};${isOwnFile}&&${call};`)}\n${scriptText()}`
}

function readText(folder: string, path: string) {
  const file = join(folder, path)
  return existsSync(file) ? readFileSync(file, 'latin1') : '' // packing says that it has vanished
}
