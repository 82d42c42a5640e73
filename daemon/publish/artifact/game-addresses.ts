import { existsSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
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
const SEALED_TAG = /<[^>]*\sintegrity=[^>]*>/gi
/** The scripts of such a game, in whose folder another tool's build lies, join addresses to the root by themselves. */
const BUNDLED = /modulepreload|webpackChunk|parcelRequire/
const SOURCE_FILE = /\.(?:html|[cm]?[jt]sx?|vue|svelte|astro)$/i
const BUILT_FILE = /(?:^|\/)(?:dist|build|out)\//
/**
 * Such a game joins addresses to the folder where it is served: changed, "." + "/level.json" would be "../level.json". A
 * `BASE_URL` may also be that of a web service, and libraries ask for `baseURI` only to resolve addresses.
 */
const OWN_BASE =
  /\benv\b[^;\n]{0,80}\b(?:BASE|PUBLIC)_URL\b|\b(?:BASE|PUBLIC)_URL\b(?:[^;\n]{0,80}\benv\b|\s*=\s*["'`](?!https?:))|\bbaseURI\b(?!\s*(?:\)|\?\?|\|\|))/
/** Such a game's page moves to another folder with each route, and relative addresses with it. */
const PATH_ROUTES = /BrowserRouter\b|createWebHistory\b/
/** In such a game "/levels/" + n may be a route, even where the build has a folder of that name. */
const ROUTES = /router|hashchange/i
/** In such a game "/music" may be a command. */
const COMPARES_PATHS = /(?:[=!]=|\bcase)\s*["'`]\/\w/
/** The slash that begins a text, an unquoted attribute or a `url()`, or that follows the server's origin. */
const SLASH = /(?<=["'`=]|\burl\(|\borigin\})\.?\/(?=[^/\s>])/g
const BEHIND_ORIGIN = /\borigin(?:\s*\+\s*)?$/
const WITH_ORIGIN = /^["'`]\s*,\s*[\w.]*\borigin\b/
/** The text is added to another, or sought in one. */
const IN_ANOTHER =
  /(?:\+|\.(?:concat|endsWith|includes|indexOf|lastIndexOf|match|replace|replaceAll|split)\([^()]*)\s*$/
/** The browser itself takes the text as the address of a file. */
const LOADS =
  /(?:\b(?:fetch|Audio|Worker|import|importScripts|url)\(|\b(?:src|poster)\s*=|\b(?:from|import))\s*$/
const RESOLVES = /(?:\bURL\(|\b(?:href|location)\s*=)\s*$/
/** As in `<a href="/">` and `load.setBaseURL("/")`. */
const TAKES_ROOT = /(?:\b(?:href|location)\s*=|\bset\w*(?:Path|URL)\()\s*$/
/** As in `const ART = "/art"`, `{ art: "/art" }` and `load.setPath("/art")`. */
const KEEPS_FOLDER = /(?:[^=!<>]=|:|\bset\w*\()\s*$/
/** The address goes on, as in `/level${n}.json` or "/level" + n + ".json". */
const CONTINUED = /^(?:\$\{|["'`]\s*(?:\+|\.concat\())/
const ENDING = /^(?:\$\{[^{}]*\}|["'`]\s*\+\s*[\w$.]+\s*\+\s*["'`])(\.\w+)/
const IMPORTED = /\b(?:from|import)\s*\(?\s*$/
const OF_MODULE = /^["'`]\s*,\s*import\.meta\.url/
const WORKER_FILE = /\bWorker\([^;]{0,80}?([\w.$-]+\.m?js)\b/g

interface Game {
  names: Set<string>
  hasOwnBase: boolean
  hasRoutes: boolean
  comparesPaths: boolean
}

interface Address {
  /** The text before its quote. */
  before: string
  path: string
  rest: string
}

/**
 * Makes addresses like "/level.json" relative. They work in the preview, at the root of its server, but published games
 * are served from a folder. Only what names a file of the build is an address.
 */
export function relativeAddresses({ folder, files }: Files, source: Files): GameAddresses {
  const names = new Set(files)
  const texts = files
    .filter((path) => /\.(?:html?|m?js|css|json)$/i.test(path))
    .map((path) => ({ path, text: readText(folder, path) }))
  const changed = new Map<string, string>()

  const sources = ownSources(source)
  const isAnywhere = (pattern: RegExp) => sources.some((text) => pattern.test(text))
  const hasPathRoutes = isAnywhere(PATH_ROUTES)
  const page = texts.find(({ path }) => path === 'index.html')?.text.replace(/<!--.*?-->/gs, '') ?? ''
  const loaded = page.matchAll(LOADED_FILE).find(([, path]) => names.has(fileName(path!)))
  // A bundler configured for the root also relies on it where no text shows it.
  const isBundled = folder !== source.folder || texts.some(({ text }) => BUNDLED.test(text))
  if (loaded && (isBundled || hasPathRoutes))
    return { changed, rootAddress: { file: 'index.html', path: `/${fileName(loaded[1]!)}` } }
  if (hasPathRoutes) return { changed }

  const game: Game = {
    names,
    hasOwnBase: isAnywhere(OWN_BASE),
    hasRoutes: isAnywhere(ROUTES),
    comparesPaths: isAnywhere(COMPARES_PATHS),
  }
  const sealed = page.match(SEALED_TAG) ?? []
  const workers = new Set(
    texts.flatMap(({ text }) => [...text.matchAll(WORKER_FILE)].map(([, name]) => name)),
  )
  let rootAddress: RootAddress | undefined
  for (const { path: file, text } of texts) {
    const name = basename(file)
    const isSealed = sealed.some((tag) => tag.includes(name))
    const isWorker = workers.has(name)
    const ownFolder = rootFrom(dirname(file))
    const pageFolder = rootFrom(folderOfPage(file, names))
    const isFromOwnFolder = !/js(?:on)?$/i.test(file) || isWorker
    const result = text.replace(SLASH, (start, at: number) => {
      const address = addressAt(text, at, start)
      const { before, path, rest } = address
      if (!isOfGame(address, game)) return start
      const isFromOrigin = BEHIND_ORIGIN.test(before) || WITH_ORIGIN.test(rest)
      if (start === './' && !isFromOrigin) {
        // A bundler's base "./" is right in the page, but a worker's addresses begin at its own file.
        const beside = { ...address, path: `${dirname(file)}/${path}` }
        return isWorker && path && !isOfGame(beside, game) ? ownFolder : start
      }
      const isJoined = IN_ANOTHER.test(before) || (game.hasOwnBase && !isComplete(before))
      if (isJoined && !isFromOrigin) return start
      if (isFromOrigin || isSealed) {
        rootAddress ??= { file, path: `/${path}` }
        return start
      }
      // A page's scripts load beside the page, wherever they or their data lie themselves.
      return isFromOwnFolder || IMPORTED.test(before) || OF_MODULE.test(rest) ? ownFolder : pageFolder
    })
    if (result !== text) changed.set(file, result)
  }
  return { changed, ...(rootAddress && { rootAddress }) }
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
  const text = Buffer.from(path.replace(/[?#].*/s, ''), 'latin1').toString()
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

function addressAt(text: string, at: number, start: string): Address {
  const isQuoted = /["'`}]/.test(text[at - 1]!)
  const following = text.slice(at + start.length, at + 300)
  const length = Math.max(0, following.search(isQuoted ? /["'`\\<\n]|\$\{/ : /[\s>)"'`]/))
  return {
    before: text.slice(Math.max(0, at - 80), at).replace(/["'`}]$/, ''),
    path: fileName(following.slice(0, length)),
    rest: following.slice(length),
  }
}

/** Whether nothing can have been put before the text. */
function isComplete(before: string) {
  return LOADS.test(before) || RESOLVES.test(before)
}

/** Whether the address is that of a file, or the beginning of one. */
function isOfGame({ before, path, rest }: Address, { names, hasRoutes, comparesPaths }: Game) {
  if (names.has(path)) return true
  const isContinued = CONTINUED.test(rest)
  const isLoaded = LOADS.test(before)
  if (path === '' && !isContinued) return TAKES_ROOT.test(before) && (!hasRoutes || /<base\b/i.test(before))

  const ending = ENDING.exec(rest)?.[1]
  const isInFolder = path.endsWith('/') || (isContinued && (isLoaded || path.includes('/')))
  if (ending !== undefined || (isInFolder && (isLoaded || !hasRoutes)))
    return names.values().some((name) => name.startsWith(path) && name.endsWith(ending ?? ''))
  const isFolder = !isContinued && !hasRoutes && !comparesPaths && KEEPS_FOLDER.test(before)
  return isFolder && names.values().some((name) => name.startsWith(`${path}/`))
}
