import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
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
const SOURCE_FILE = /\.(?:html|[cm]?[jt]sx?|vue|svelte|astro)$/i
const BUILT_FILE = /^(?:dist|build|out)\//
/** Such a game joins each address to the folder where it is served: changed, "." + "/level.json" would be "../level.json". */
const OWN_BASE = /\b(?:BASE_URL|PUBLIC_URL|baseURI)\b/
/** Such a game's page moves to another folder with each route, and relative addresses with it. */
const PATH_ROUTES = /BrowserRouter\b|createWebHistory\b/
/** In such a game "/levels/" + n may be a route, even where the build has a folder of that name. */
const ROUTES = /router|hashchange/i
/** The slash that begins a text, an unquoted attribute or a `url()`, or that follows the server's origin. */
const SLASH = /(?<=["'`=]|\burl\(|\borigin\})\/(?=[^/\s"'`>])/g
const BEHIND_ORIGIN = /\borigin(?:\s*\+\s*)?$/
const WITH_ORIGIN = /^["'`]\s*,\s*[\w.]*\borigin\b/
/** The text is added to another, or sought in one. */
const IN_ANOTHER =
  /(?:\+|\.(?:concat|endsWith|includes|indexOf|lastIndexOf|match|replace|replaceAll|split)\([^()]*)\s*$/
/** The address goes on, as in `/level${n}.json` or "/level" + n + ".json". */
const CONTINUED = /^(?:\$\{|["'`]\s*(?:\+|\.concat\())/
const ENDING = /^(?:\$\{[^{}]*\}|["'`]\s*\+\s*[\w$.]+\s*\+\s*["'`])(\.\w+)/
const IMPORTED = /\b(?:from|import)\s*\(?\s*$/
const OF_MODULE = /^["'`]\s*,\s*import\.meta\.url/
const WORKER_FILE = /\bWorker\([^;]{0,80}?([\w.$-]+\.m?js)\b/g

/**
 * Makes addresses like "/level.json" relative. They work in the preview, at the root of its server, but published games
 * are served from a folder. Only what names a file of the build is an address.
 */
export function relativeAddresses({ folder, files }: Files, source: Files): GameAddresses {
  const names = new Set(files.flatMap((path) => [Buffer.from(path).toString('latin1'), encodeURI(path)]))
  const texts = files
    .filter((path) => /\.(?:html?|m?js|css|json)$/i.test(path))
    .map((path) => ({ path, text: readText(folder, path) }))
  const changed = new Map<string, string>()

  const page = texts.find(({ path }) => path === 'index.html')?.text.replace(/<!--.*?-->/gs, '') ?? ''
  const loaded = page.matchAll(LOADED_FILE).find(([, path]) => names.has(path!))
  // A bundler configured for the root also relies on it where no text shows it.
  if (loaded) return { changed, rootAddress: { file: 'index.html', path: `/${loaded[1]}` } }

  const sources = ownSources(source)
  if (sources.some((text) => OWN_BASE.test(text) || PATH_ROUTES.test(text))) return { changed }

  const hasRoutes = sources.some((text) => ROUTES.test(text))
  const sealed = page.match(SEALED_TAG) ?? []
  const workers = new Set(
    texts.flatMap(({ text }) => [...text.matchAll(WORKER_FILE)].map(([, name]) => name)),
  )
  let rootAddress: RootAddress | undefined
  for (const { path: file, text } of texts) {
    const name = basename(file)
    const isSealed = sealed.some((tag) => tag.includes(name))
    const ownFolder = '../'.repeat(file.split('/').length - 1) || './'
    const isFromOwnFolder = !/js(?:on)?$/i.test(file) || workers.has(name)
    const result = text.replace(SLASH, (slash, at: number) => {
      const { path, rest } = addressAt(text, at)
      if (!isNamed(path, rest, { names, hasRoutes })) return slash
      const before = text.slice(Math.max(0, at - 80), at).replace(/["'`}]$/, '')
      if (isSealed || BEHIND_ORIGIN.test(before) || WITH_ORIGIN.test(rest)) {
        rootAddress ??= { file, path: `/${path}` }
        return slash
      }
      if (IN_ANOTHER.test(before)) return slash
      // A page's scripts load beside the page, wherever they or their data lie themselves.
      return isFromOwnFolder || IMPORTED.test(before) || OF_MODULE.test(rest) ? ownFolder : './'
    })
    if (result !== text) changed.set(file, result)
  }
  return { changed, ...(rootAddress && { rootAddress }) }
}

function ownSources({ folder, files }: Files) {
  const own = files.filter((path) => SOURCE_FILE.test(path) && !BUILT_FILE.test(path))
  return own.map((path) => readText(folder, path))
}

function readText(folder: string, path: string) {
  const file = join(folder, path)
  return existsSync(file) ? readFileSync(file, 'latin1') : '' // packing says that it has vanished
}

function addressAt(text: string, at: number) {
  const isQuoted = /["'`}]/.test(text[at - 1]!)
  const following = text.slice(at + 1, at + 300)
  const length = Math.max(0, following.search(isQuoted ? /["'`\\<\n]|\$\{/ : /[\s>)"'`]/))
  return { path: following.slice(0, length), rest: following.slice(length) }
}

function isNamed(
  path: string,
  rest: string,
  { names, hasRoutes }: { names: Set<string>; hasRoutes: boolean },
) {
  if (names.has(path.replace(/[?#].*/s, ''))) return true
  const ending = ENDING.exec(rest)?.[1]
  const isInFolder = path.endsWith('/') || (path.includes('/') && CONTINUED.test(rest))
  const isBeginning = ending !== undefined || (isInFolder && !hasRoutes)
  return isBeginning && names.values().some((name) => name.startsWith(path) && name.endsWith(ending ?? ''))
}
