import type { ApprovalRequest } from '#shared/agent/requests.ts'
import type { LibrarySearch } from '#shared/media/files-api.ts'
import type { LibraryItem, LibraryPage, LibrarySource } from '#shared/media/library-sources.ts'
import {
  addApproval,
  addedText,
  linkedThumbnail,
  resultsText,
  sourceList,
  type CreditOutcome,
} from './agent-texts.ts'
import { CreditsStore } from './credits.ts'
import type {
  ChosenItem,
  LibrarySources,
  SourcedAsset,
  SourceProject,
  WorkspaceWrites,
} from './library-sources.ts'

export const AGENT_ASSET_PAGE = 20
/** For one conversation and source: many sites limit requests by address. */
export const AGENT_SOURCE_SEARCHES_PER_MINUTE = 10
/** For a source whose manifest gives no `cacheSeconds`. */
export const AGENT_SOURCE_CACHE_SECONDS = 600
const MAX_CACHED_ANSWERS = 200
const MAX_SEEN_ITEMS = 1000
const MINUTE = 60_000

export interface UseTarget extends SourceProject {
  conversation: string
  /** Whether the person allows it. Absent where nobody can be asked. */
  approve?: (request: ApprovalRequest, signal?: AbortSignal) => Promise<boolean>
}

/** Puts the asset sources before agents, and credits what anybody adds from them. */
export class AssetSearch {
  #sources: LibrarySources
  #writes: WorkspaceWrites
  #now: () => number
  #credits = new CreditsStore()
  #answers = new Map<string, { page: LibraryPage; expires: number }>()
  #searchTimes = new Map<string, number[]>()
  /** An agent may add only what it was shown, so the approval card shows the source's facts and not the agent's. */
  #seen = new Map<string, LibraryItem>()

  constructor(sources: LibrarySources, writes: WorkspaceWrites, now: () => number = Date.now) {
    this.#sources = sources
    this.#writes = writes
    this.#now = now
  }

  /** The agent's answer: the list of sources, or a page of one source's results. */
  async search(folder: string, conversation: string, input: Partial<LibrarySearch>, signal?: AbortSignal) {
    const sources = await this.#sources.list(folder)
    if (!input.source) return sourceList(sources)
    const source = sources.find(({ id }) => id === input.source)
    if (!source) throw new Error(`No asset source ${input.source} is on. ${sourceList(sources)}`)

    const request = { ...input, source: source.id, query: input.query?.trim() ?? '' }
    const page = await this.#page({ folder, conversation, source }, request, signal)
    for (const item of page.items) {
      setNewest(this.#seen, [seenKey(conversation, source, item.id), item], MAX_SEEN_ITEMS)
    }
    return resultsText(source, page)
  }

  /** Adds a result that the conversation was shown, once the person allows it; gives the agent's answer. */
  async use(
    input: { source: string; item: string },
    target: UseTarget,
    signal?: AbortSignal,
  ): Promise<string> {
    const source = (await this.#sources.list(target.workspacePath)).find(({ id }) => id === input.source)
    if (!source) throw new Error(`No asset source ${input.source} is on.`)
    const { title } = source
    const item = this.#seen.get(seenKey(target.conversation, source, input.item))
    if (!item) throw new Error(`Search ${title} with asset_search first, then use an item it returned.`)
    if (!target.approve) {
      throw new Error(
        `Adding from ${title} needs the person's go-ahead in Brivalto. Ask them to add ${item.name} from the ${title} tab in the project's Assets.`,
      )
    }
    if (!(await target.approve(addApproval(source, item), signal))) {
      return `The person didn't allow adding ${item.name}. Don't ask again for it; generate an asset or pick another.`
    }

    signal?.throwIfAborted()
    const asset = await this.#sources.add(target, source.id, item, signal)
    return addedText(asset, await this.#credit(target, asset))
  }

  /** The person's own add, from the Assets panel. */
  async addFromSource(project: SourceProject, source: string, item: ChosenItem, signal?: AbortSignal) {
    const asset = await this.#sources.add(project, source, item, signal)
    await this.#credit(project, asset)
    return { path: asset.path, name: asset.name }
  }

  async #page(
    { folder, conversation, source }: { folder: string; conversation: string; source: LibrarySource },
    request: LibrarySearch,
    signal?: AbortSignal,
  ) {
    const { query, media, collection, cursor } = request
    // A project may carry its own copy of a plugin, which may answer differently.
    const key = JSON.stringify([folder, source.id, query, media || null, collection || null, cursor || null])
    const now = this.#now()
    const cached = this.#answers.get(key)
    if (cached && cached.expires > now) return cached.page

    this.#answers.delete(key)
    this.#countSearch(conversation, source, now)
    const page = agentPage(await this.#sources.search(folder, request, signal))
    const { cacheSeconds = AGENT_SOURCE_CACHE_SECONDS } = source
    if (cacheSeconds > 0) {
      setNewest(this.#answers, [key, { page, expires: now + cacheSeconds * 1000 }], MAX_CACHED_ANSWERS)
    }
    return page
  }

  #countSearch(conversation: string, { id, title }: LibrarySource, now: number) {
    const isRecent = (time: number) => now - time < MINUTE
    for (const [key, times] of this.#searchTimes) if (!times.some(isRecent)) this.#searchTimes.delete(key)

    const key = `${conversation}\n${id}`
    const recent = this.#searchTimes.get(key)?.filter(isRecent) ?? []
    if (recent.length >= AGENT_SOURCE_SEARCHES_PER_MINUTE) {
      throw new Error(
        `${title} was searched ${AGENT_SOURCE_SEARCHES_PER_MINUTE} times in the last minute in this conversation. Wait a minute, or use the results you have.`,
      )
    }
    this.#searchTimes.set(key, [...recent, now])
  }

  async #credit({ projectId, workspacePath }: SourceProject, asset: SourcedAsset): Promise<CreditOutcome> {
    const { sourcedFrom } = asset
    if (!sourcedFrom.author && !sourcedFrom.license) return 'none'
    const add = () => this.#credits.addCredit(workspacePath, asset, sourcedFrom)
    return (await this.#writes.write(projectId, add)) ? 'written' : 'present'
  }
}

/** Only what an agent is shown stays in memory: inline thumbnails and previews can be megabytes each. */
function agentPage({ items, next }: LibraryPage): LibraryPage {
  const shown = items.slice(0, AGENT_ASSET_PAGE)
  return {
    items: shown.map((item) => ({ ...item, thumbnail: linkedThumbnail(item.thumbnail), preview: undefined })),
    next,
  }
}

function seenKey(conversation: string, source: LibrarySource, itemId: string) {
  return `${conversation}\n${source.id}\n${itemId}`
}

/** Makes an entry the newest of a map, and drops the oldest beyond `capacity`. */
function setNewest<Value>(map: Map<string, Value>, [key, value]: [string, Value], capacity: number) {
  map.delete(key)
  map.set(key, value)
  if (map.size > capacity) map.delete(map.keys().next().value!)
}
