import type { LibrarySearch } from '#shared/media/files-api.ts'
import type { LibraryItem, LibraryPage } from '#shared/media/library-sources.ts'
import { searchAssetSource } from '../../../client/requests/project-files.ts'

const SOURCE_CACHE_ENTRIES = 20
const DEFAULT_CACHE_SECONDS = 600

/** With an empty query it browses; only those pages are cached. */
export interface SourceRequest extends Omit<LibrarySearch, 'cursor'> {
  projectId: string
}

export interface SourcePage extends LibraryPage {
  scrollTop?: number
}

type Search = (projectId: string, body: LibrarySearch, signal: AbortSignal) => Promise<LibraryPage>

export function sourcePageKey({ projectId, source, media, collection, query }: SourceRequest): string {
  return JSON.stringify([projectId, source, media ?? null, collection ?? null, query])
}

/** A source may name a result twice, on one page or on two, but its id is the key of its tile. */
export function withoutRepeats(items: LibraryItem[]): LibraryItem[] {
  return [...Map.groupBy(items, ({ id }) => id).values()].map(([first]) => first!)
}

/** The browse pages of asset sources, the searches in flight, and the kind or collection last chosen for each source. */
export class AssetSourceCache {
  readonly #search: Search
  /** The least recently used first. */
  readonly #pages = new Map<string, SourcePage & { expires: number }>()
  readonly #requests = new Map<string, Promise<LibraryPage>>()
  readonly #choices = new Map<string, string>()
  #latestSearch: AbortController | undefined

  constructor(search: Search) {
    this.#search = search
  }

  read(request: SourceRequest, now = Date.now()): SourcePage | undefined {
    const key = sourcePageKey(request)
    const page = this.#pages.get(key)
    this.#pages.delete(key)
    if (!page || now >= page.expires) return undefined
    this.#pages.set(key, page)
    return page
  }

  /** Equal requests in flight share one search. */
  async fetch(request: SourceRequest, cacheSeconds = DEFAULT_CACHE_SECONDS): Promise<LibraryPage> {
    const key = sourcePageKey(request)
    const running = this.#requests.get(key)
    if (running) return running

    const search = this.search(request)
    this.#requests.set(key, search)
    const isCurrent = () => this.#requests.get(key) === search // not pruned meanwhile
    try {
      const page = await search
      if (isCurrent() && !request.query && cacheSeconds > 0) this.#store(key, page, cacheSeconds)
      return page
    } finally {
      if (isCurrent()) this.#requests.delete(key)
    }
  }

  /**
   * Asks the source, past the cache, and cancels the search before this one. The browser has only six connections to
   * the service: a few searches of a source that hangs would otherwise hold up every request of the window.
   */
  async search({ projectId, ...body }: SourceRequest & LibrarySearch): Promise<LibraryPage> {
    this.#latestSearch?.abort()
    this.#latestSearch = new AbortController()
    const page = await this.#search(projectId, body, this.#latestSearch.signal)
    return { ...page, items: withoutRepeats(page.items) }
  }

  /** Changes a cached page without renewing it. */
  patch(request: SourceRequest, fields: Partial<SourcePage>) {
    const key = sourcePageKey(request)
    const page = this.#pages.get(key)
    if (page) this.#pages.set(key, { ...page, ...fields })
  }

  choice(projectId: string, source: string): string | undefined {
    return this.#choices.get(JSON.stringify([projectId, source]))
  }

  choose(projectId: string, source: string, choice: string) {
    this.#choices.set(JSON.stringify([projectId, source]), choice)
  }

  /** Forgets everything of the project's sources that are no longer listed. */
  prune(projectId: string, listed: ReadonlySet<string>) {
    for (const entries of [this.#pages, this.#requests, this.#choices]) {
      for (const key of entries.keys()) {
        const [project, source] = JSON.parse(key) as [string, string]
        if (project === projectId && !listed.has(source)) entries.delete(key)
      }
    }
  }

  #store(key: string, page: LibraryPage, seconds: number) {
    this.#pages.delete(key)
    this.#pages.set(key, { ...page, expires: Date.now() + seconds * 1000 })
    if (this.#pages.size > SOURCE_CACHE_ENTRIES) this.#pages.delete(this.#pages.keys().next().value!)
  }
}

export const sourceCache = new AssetSourceCache(searchAssetSource)
