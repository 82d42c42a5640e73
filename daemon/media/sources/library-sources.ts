/*
 * Stands between the media library and the sources that a project's plugins offer. Searches and
 * adds first find the source anew in the project's list, so one that is no longer listed ends in a
 * 404. What a command returns is `unknown` until it matches its schema, and is then narrowed to
 * what the source declares. An add takes its turn in the plugin's queue, has the plugin save a
 * file in its data folder, checks that file, adds it to the project through the write gate and
 * deletes the download.
 */
import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import Value from 'typebox/value'
import { definedOnly } from '#shared/core/record.ts'
import type { LibraryAdd, LibrarySearch } from '#shared/media/files-api.ts'
import { embedOf } from '#shared/media/library-embeds.ts'
import {
  FetchResult,
  SearchResults,
  type Credit,
  type LibraryItem,
  type LibraryPage,
  type LibrarySource,
} from '#shared/media/library-sources.ts'
import type { MediaKind } from '#shared/media/media-files.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { AssetSourceError } from '../media-error.ts'
import { checkFetchedFile, locateFetchedFile } from './fetched-file.ts'

export type SourceLocale = 'en' | 'zh-CN'

/** What asset sources need of the plugin runtime. */
export interface AssetSourcePlugins {
  /** The sources of the plugins that are active in the project. */
  assetSources(folder: string, locale: SourceLocale): Promise<LibrarySource[]>
  /** Runs a source's command within its time limit, and removes the plugin's secrets from a failure's message. */
  runAssetSource(folder: string, source: string, handler: Handler, options: CommandOptions): Promise<unknown>
  /**
   * Paths in a fetch's answer are resolved against this folder, and must stay inside it.
   */
  dataFolder(pluginId: string): string
}

type Handler = 'search' | 'fetch'

interface CommandOptions {
  input: object
  signal?: AbortSignal
}

type Projects = Pick<ProjectManager, 'addMedia' | 'sourcedMedia'>

/** The gate to a project's files, which nobody holds while a source is asked. */
export interface WorkspaceWrites {
  write<T>(projectId: string, operation: () => Promise<T>, signal?: AbortSignal): Promise<T>
}

export interface SourceProject {
  projectId: string
  workspacePath: string
}

export type ChosenItem = Omit<LibraryAdd, 'source'>

export interface SourcedAsset {
  path: string
  /** The file name that the source gave; the stored one may be numbered. */
  name: string
  /**
   * The credit's fields are absent when neither the fetch nor the chosen item gave them.
   */
  sourcedFrom: { source: string; item: string } & Credit
}

/** A source as it was found for one project. */
interface FoundSource extends LibrarySource {
  /**
   * Bound to the folder and id it was found with; failures arrive as `AssetSourceError`.
   */
  run: (handler: Handler, options: CommandOptions) => Promise<unknown>
  dataFolder: () => string
}

/** Lists, searches and adds from the asset sources of a project's plugins, and checks all that they return. */
export class LibrarySources {
  #plugins: AssetSourcePlugins
  #projects: Projects
  #writes: WorkspaceWrites
  #adds = new KeyedQueue()

  constructor(plugins: AssetSourcePlugins, projects: Projects, writes: WorkspaceWrites) {
    this.#plugins = plugins
    this.#projects = projects
    this.#writes = writes
  }

  list(folder: string, locale: SourceLocale = 'en'): Promise<LibrarySource[]> {
    return this.#plugins.assetSources(folder, locale)
  }

  async search(folder: string, request: LibrarySearch, signal?: AbortSignal): Promise<LibraryPage> {
    const { query, media, cursor, collection } = request
    const source = await this.#find(folder, request.source)
    if (media) checkOffered(source, media)
    if (collection && !source.collections?.some(({ id }) => id === collection)) {
      throw new AssetSourceError(`${source.title} has no collection ${collection}`, 400)
    }

    // Filters that are missing or empty are left out, so a command never gets an empty `cursor` or
    // `collection`.
    const input = {
      query,
      ...(media && { media }),
      ...(cursor && { cursor }),
      ...(collection && { collection }),
    }
    const results = await source.run('search', { input, signal })
    if (!Value.Check(SearchResults, results)) {
      throw new AssetSourceError(`${source.title} returned results Brivalto can't read`, 502)
    }
    // Results of a kind the source doesn't declare are dropped without an error, so a page can be
    // short, or even empty, and still have a `next`.
    const items = results.items
      .filter(({ mediaType }) => source.media.includes(mediaType))
      .map((item) => libraryItem(item, source))
    return { items, ...(results.next && { next: results.next }) }
  }

  /** Copies a result into the project's media. A result that the project still holds is not fetched again. */
  async add(
    project: SourceProject,
    sourceId: string,
    item: ChosenItem,
    signal?: AbortSignal,
  ): Promise<SourcedAsset> {
    // Found before queueing, because the queue's key is the plugin and not the source: two sources
    // of one plugin share a data folder.
    const source = await this.#find(project.workspacePath, sourceId)
    // A source may save every fetch under one file name.
    return this.#adds.run(source.plugin, async () => {
      checkOffered(source, item.mediaType)
      // Looked up inside the queue, so a second add of the same result waits for the first and
      // then finds its file. Asked earlier, both would find nothing and fetch twice.
      const path = await this.#projects.sourcedMedia(project.projectId, sourceKey(source, item))
      if (!path) return this.#fetch(project, { source, item }, signal)
      // Without a fetch, the name is that of the stored file, and the credit rests on the chosen
      // item alone.
      return { path, name: basename(path), sourcedFrom: sourcedFrom(source, item) }
    })
  }

  async #fetch(
    { projectId }: SourceProject,
    chosen: { source: FoundSource; item: ChosenItem },
    signal?: AbortSignal,
  ) {
    const { source, item } = chosen
    const { title } = source
    const fetched = await source.run('fetch', { input: { id: item.id, mediaType: item.mediaType }, signal })
    if (!Value.Check(FetchResult, fetched)) {
      throw new AssetSourceError(`${title} returned a file Brivalto can't read`, 502)
    }

    // Stays outside the `try`: until the file is known to lie in the data folder, the `finally`
    // must not delete it.
    const { file, size } = await locateFetchedFile(title, source.dataFolder(), fetched.file)
    try {
      // Folders in a name are cut off, so `x/clip.mp4` becomes `clip.mp4`. Without a name, the
      // saved file's own is used.
      const name = basename(fetched.name ?? fetched.file)
      await checkFetchedFile(title, { file, size, name }, item.mediaType)
      // The gate is taken only for this step, after the slow fetch and the checks, so other writes
      // to the project aren't held up by a site.
      const add = () =>
        this.#projects.addMedia(projectId, name, { file }, { source: sourceKey(source, item) })
      const path = await this.#writes.write(projectId, add, signal)
      return { path, name, sourcedFrom: sourcedFrom(source, item, fetched) }
    } finally {
      // Runs after success and failure alike, so `addMedia` must be done with the file when it
      // resolves. With `force`, a file that is already gone is no error.
      await rm(file, { force: true })
    }
  }

  async #find(folder: string, id: string): Promise<FoundSource> {
    const plugins = this.#plugins
    const source = (await this.list(folder)).find((listed) => listed.id === id)
    if (!source) {
      throw new AssetSourceError(
        "This source isn't available: its plugin is off in this project, removed or not allowed what it asks for",
        404,
      )
    }
    return {
      ...source,
      run: (handler, options) => plugins.runAssetSource(folder, id, handler, options).catch(asSourceFailure),
      dataFolder: () => plugins.dataFolder(source.plugin),
    }
  }
}

function checkOffered({ title, media }: LibrarySource, kind: MediaKind) {
  if (!media.includes(kind)) throw new AssetSourceError(`${title} has no ${kind}`, 400)
}

/**
 * Rebuilt field by field, so anything else a plugin put on a result is dropped. A preview is kept
 * for audio only, and `embedOf` judges the embed by the source's hosts.
 */
function libraryItem(result: LibraryItem, { embedHosts }: LibrarySource): LibraryItem {
  const { id, name, mediaType, thumbnail, width, height, duration, author, license, url } = result
  const preview = mediaType === 'audio' ? result.preview : undefined
  const embed = embedOf(result.embed, embedHosts)
  return definedOnly({
    id,
    name,
    mediaType,
    thumbnail,
    width,
    height,
    duration,
    author,
    license,
    url,
    preview,
    embed,
  })
}

/** What the asset registry records, and a later add of the same result finds the file by. */
function sourceKey(source: LibrarySource, item: ChosenItem) {
  // For source `acme/art:sprites` and item `7` this is `acme/art:sprites#7`. In another format,
  // files recorded earlier would no longer be found and would be fetched again.
  return `${source.id}#${item.id}`
}

function sourcedFrom(source: LibrarySource, item: ChosenItem, fetched: Credit = {}) {
  return { source: source.id, item: item.id, ...credit(fetched, item) }
}

function credit(fetched: Credit, shown: Credit): Credit {
  return definedOnly({
    author: fetched.author ?? (shown.author || undefined),
    license: fetched.license ?? (shown.license || undefined),
    url: fetched.url ?? (shown.url?.startsWith('https://') ? shown.url : undefined),
  })
}

/**
 * An `AssetSourceError` keeps its own status. Anything else becomes a 502 with the same message,
 * and the original stays reachable as `cause`.
 */
function asSourceFailure(cause: unknown): never {
  if (cause instanceof AssetSourceError) throw cause
  throw new AssetSourceError(cause instanceof Error ? cause.message : String(cause), 502, { cause })
}
