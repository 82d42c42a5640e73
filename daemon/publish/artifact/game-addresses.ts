import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { unescape } from 'node:querystring'
import type { RootAddress } from '#shared/publish/published-game.ts'

interface Files {
  folder: string
  /** Relative paths. */
  files: string[]
}

export interface GameAddresses {
  /** Pages, scripts, styles and data with relative addresses, by path. As Latin-1, which keeps every byte. */
  changed: Map<string, string>
  /** The first address that only the game's own source can mend. */
  rootAddress?: RootAddress
}

/** Scripts and styles without which a page stays white. A missing icon does no harm. */
const LOADED_FILE =
  /<(?:script|link)\b[^>]*?\s(?:src|href)\s*=\s*["']?\/([^/"'\s>?#][^"'\s>?#]*\.(?:css|m?js))\b/gi

/** Such a game's page moves to another folder with each route, and relative addresses with it. */
const PATH_ROUTES = /BrowserRouter\b|createWebHistory\b/
const SOURCE_FILE = /\.(?:html|[cm]?[jt]sx?|vue|svelte|astro)$/i
const BUILT_FILE = /(?:^|\/)(?:dist|build|out)\//

/** The slash that begins a text, an unquoted attribute or a `url()`, or that follows the server's origin. */
const SLASH = /(?<=["'`]|\b(?:src|href)=|\burl\(|\borigin\})\/(?=[^/\s>])/g

/** As in `/level${n}.json` and "/level" + n + ".json". */
const ENDING = /^(?:\$\{[^{}]*\}|["'`]\s*\+[^"'`,;\n]+\+\s*["'`])(\.\w+)/
/** The browser itself takes the text as the address of a file. */
const LOADS = /(?:\b(?:fetch|Audio|Worker|url)\(|\bsrc\s*=)\s*$/
/** In such a game "/levels/" + n may be a route, even where the build has a folder of that name. */
const ROUTES = /[Rr]outer|hashchange/
const CONTINUED = /^(?:\$\{|["'`]\s*\+)/
/** As in `<a href="/">`, and in Phaser's `load.setPath("/art")` and `{ baseURL: "/" }`. */
const TAKES_FOLDER = /(?:\bhref\s*=|\bload\.setPath\(|baseURL\s*[(:])\s*$/i
/** As in `const ART = "/art"` and `{ art: "/art" }`. */
const KEPT_AS = /(\w+)["']?\s*[=:]\s*$/
/** As in `${ART}/fox.png` and `load(paths.art + "/fox.png")`. A "/music" of which no address is made may be a command. */
const FOLDER_NAME = /(?:`\$\{|[([,=>:?]\s*|\breturn\s+)(?:\w+\.)*(\w+)(?:\}|\s*\+\s*["'`])\//g

/** As in `location.origin + "/fox.png"` and `new URL("/fox.png", location.origin)`. */
const BEHIND_ORIGIN = /\borigin(?:\s*\+\s*)?$/
const WITH_ORIGIN = /^["'`]\s*,\s*(?:[\w.]*\borigin|import\.meta\.url)\b/
/** The text is added to another, or sought in one. */
const IN_ANOTHER = /(?:\+|\.(?:concat|endsWith|includes|indexOf|replace|replaceAll|split)\([^()]*)\s*$/
/** Such a game joins addresses to its folder by itself: changed, "." + "/level.json" would be "../level.json". */
const OWN_BASE = /\benv\W+(?:BASE|PUBLIC)_URL\b/
/** As in `import { fox } from "/fox.js"`, but not in Pixi's `Sprite.from("/fox.png")`. */
const IMPORTED = /\b(?:from|import\s*\(?|importScripts\()\s*$/

interface Game {
  names: Set<string>
  /** The constants and settings from which the game makes addresses. */
  folderNames: Set<string>
  hasRoutes: boolean
  hasOwnBase: boolean
}

interface Address {
  /** The text before its quote. */
  before: string
  path: string
  rest: string
}

/**
 * Makes addresses like "/level.json" relative. They work in the preview, at the root of its server, but published games
 * are served from a folder. Only what names a file of the build is an address; in doubt, a text stays as it is.
 */
export function relativeAddresses({ folder, files }: Files, source: Files): GameAddresses {
  const names = new Set(files)
  const texts = files
    .filter((path) => /\.(?:html?|m?js|css|json)$/i.test(path))
    .map((path) => ({ path, text: readText(folder, path) }))
  const changed = new Map<string, string>()

  const page = texts.find(({ path }) => path === 'index.html')?.text.replace(/<!--.*?-->/gs, '') ?? ''
  const loaded = page.matchAll(LOADED_FILE).find(([, path]) => names.has(fileName(path!)))
  // A bundler configured for the root also relies on it where no text shows it.
  if (loaded && folder !== source.folder)
    return { changed, rootAddress: { file: 'index.html', path: `/${fileName(loaded[1]!)}` } }

  const sources = ownSources(source)
  const isAnywhere = (pattern: RegExp) => sources.some((text) => pattern.test(text))
  if (isAnywhere(PATH_ROUTES)) return { changed }

  const game: Game = {
    names,
    folderNames: new Set(
      texts.flatMap(({ text }) => [...text.matchAll(FOLDER_NAME)].map(([, name]) => name!)),
    ),
    hasRoutes: isAnywhere(ROUTES),
    hasOwnBase: isAnywhere(OWN_BASE),
  }
  let rootAddress: RootAddress | undefined
  for (const { path: file, text } of texts) {
    const fromFile = rootFrom(dirname(file))
    // A page's scripts load beside the page, wherever they or their data lie themselves.
    const fromPage = /js(?:on)?$/i.test(file) ? rootFrom(folderOfPage(file, names)) : fromFile
    const result = text.replace(SLASH, (slash, at: number) => {
      const address = addressAt(text, at)
      const { before, path, rest } = address
      if (!isOfGame(address, game)) return slash
      if (BEHIND_ORIGIN.test(before) || WITH_ORIGIN.test(rest)) {
        rootAddress ??= { file, path: `/${path}` }
        return slash
      }
      if (IN_ANOTHER.test(before) || (game.hasOwnBase && !LOADS.test(before))) return slash
      return IMPORTED.test(before) ? fromFile : fromPage
    })
    if (result !== text) changed.set(file, result)
  }
  return { changed, ...(rootAddress && { rootAddress }) }
}

/** Whether the address is that of a file or folder of the build, or the beginning of one. */
function isOfGame({ before, path, rest }: Address, { names, folderNames, hasRoutes }: Game) {
  if (names.has(path)) return true
  const isBeginning = (start: string, end = '') =>
    names.values().some((name) => name.startsWith(start) && name.endsWith(end))

  const ending = ENDING.exec(rest)?.[1]
  if (ending) return isBeginning(path, ending)
  if (LOADS.test(before)) return isBeginning(path)
  if (hasRoutes) return false

  const isInFolder = path.endsWith('/') || (path.includes('/') && CONTINUED.test(rest))
  if (isInFolder || TAKES_FOLDER.test(before)) return isBeginning(path)
  return folderNames.has(KEPT_AS.exec(before)?.[1] ?? '') && isBeginning(`${path}/`)
}

/** The relative address of the build's root. */
function rootFrom(folder: string) {
  return folder === '.' ? './' : '../'.repeat(folder.split('/').length)
}

/** That of the page which a script or its data belongs to: of several games in one, each has a folder with a page. */
function folderOfPage(file: string, names: Set<string>) {
  let folder = dirname(file)
  while (folder !== '.' && !names.has(`${folder}/index.html`)) folder = dirname(folder)
  return folder
}

function ownSources({ folder, files }: Files) {
  const own = files.filter((path) => SOURCE_FILE.test(path) && !BUILT_FILE.test(path))
  return own.map((path) => readText(folder, path))
}

function readText(folder: string, path: string) {
  const file = join(folder, path)
  return existsSync(file) ? readFileSync(file, 'latin1') : '' // packing says that it has vanished
}

/** A file's name, as an address in a text that was read as Latin-1 has it. */
function fileName(path: string) {
  return unescape(Buffer.from(path.replace(/[?#].*/s, ''), 'latin1').toString())
}

function addressAt(text: string, at: number): Address {
  const isQuoted = /["'`}]/.test(text[at - 1]!)
  const following = text.slice(at + 1, at + 300)
  const length = Math.max(0, following.search(isQuoted ? /["'`\\<\n]|\$\{/ : /[\s>)"'`]/))
  return {
    before: text.slice(Math.max(0, at - 80), at).replace(/["'`}]$/, ''),
    path: fileName(following.slice(0, length)),
    rest: following.slice(length),
  }
}
