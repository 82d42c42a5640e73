/*
 * Loads a catalog of examples, opens a page for playing each one and creates projects from their
 * files. Playing and creating both get a folder from `#files`: the catalog's own folder for
 * version 1, and for version 2 a matching prepared folder or else a download. `load` has to run
 * first, since until then there are no examples. Page addresses are held as promises, so
 * simultaneous requests share one page. `close` ends downloads, cleanup and pages in that order.
 */
import { constants } from 'node:fs'
import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { withCode } from '#shared/core/known-errors.ts'
import {
  EXAMPLE_DOWNLOAD_UNAVAILABLE,
  isPreparedExampleCatalog,
  type ExampleFiles,
  type ExampleSummary,
  type PreparedExample,
  type PreparedExampleCatalog,
} from '#shared/projects/examples.ts'
import { PROJECT_FILE_NAME } from '#shared/projects/project-file.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { ProjectWorkspaceError } from '../errors.ts'
import { fitCopiedCanvasViews } from '../legacy/copied-canvas-views.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { ExampleDownloads, hasExampleEntrypoint } from './example-downloads.ts'

/**
 * Carries the HTTP status for the caller: here 400 for a wrong type, 404 for an unknown id and 502
 * for files that couldn't be obtained. Only the last also has a `code` and a `cause`.
 */
export class ExampleError extends Error {
  statusCode: number
  code?: string

  constructor(message: string, statusCode: number, { code, cause }: { code?: string; cause?: unknown } = {}) {
    super(message, { cause })
    this.statusCode = statusCode
    if (code !== undefined) this.code = code
  }
}

/** Serves a folder as a page that opens outside the interface. */
export interface PageServer {
  mount(folder: string): Promise<{ url: string }>
  close(): Promise<void>
}

interface ExampleStoreOptions {
  /** Holds the catalog; without it there are no examples. */
  folder?: string
  /** Files that were prepared for development, so that nothing needs downloading. */
  preparedFolder?: string
  dataDirectory: string
  pages: PageServer
  /** Where releases of the examples are. */
  downloadAddress?: string
}

interface NewProject {
  type?: string
  name?: string
  /** The folder that the person chose; it must be empty. */
  workspacePath?: string
}

/**
 * Just the methods that making a project needs, so a caller can pass anything that has these five.
 */
type Projects = Pick<
  ProjectManager,
  'create' | 'setCover' | 'storeSettings' | 'refreshPreviewReadiness' | 'delete'
>

/** What file managers leave in folders that look empty. */
const IGNORABLE_WORKSPACE_FILES = ['.DS_Store', 'Thumbs.db', 'desktop.ini']

/** The application's example games: their catalog, a page to play each, and projects made of them. */
export class ExampleStore {
  #folder: string | undefined
  #preparedFolder: string | undefined
  #downloads: ExampleDownloads
  #pages: PageServer
  #playUrls = new Map<string, Promise<string>>()
  #catalog: PreparedExampleCatalog | undefined
  /**
   * The removal of old downloads that `load` started, kept so that `close` can wait for it.
   */
  #cleanup: Promise<void> | undefined

  constructor({ folder, preparedFolder, dataDirectory, pages, downloadAddress }: ExampleStoreOptions) {
    this.#folder = folder
    this.#preparedFolder = preparedFolder
    this.#downloads = new ExampleDownloads(join(dataDirectory, 'examples-cache-v1'), downloadAddress)
    this.#pages = pages
  }

  /** Reloads the catalog. A damaged one is reported through `warn` and leaves no examples. */
  async load(warn: (message: string) => void): Promise<void> {
    // Cleared first, so a reload that fails leaves no examples instead of the earlier ones.
    this.#catalog = undefined
    if (!this.#folder) return
    let catalog: unknown
    try {
      catalog = await readJson(join(this.#folder, 'catalog.json'))
    } catch (error) {
      // A missing catalog is normal and gives no warning.
      if (!isMissing(error)) warn(`Examples catalog could not be read: ${errorMessage(error)}`)
      return
    }
    if (!isPreparedExampleCatalog(catalog)) return warn('Examples catalog is invalid')
    this.#catalog = catalog
    if (catalog.version === 2) {
      // Not awaited, so loading doesn't wait for the disk. A failure becomes a warning, and the
      // promise never rejects in `close`.
      this.#cleanup = this.#downloads
        .removeOtherRevisions(catalog.source.commit)
        .catch((error) => warn(`Could not clean older example downloads: ${error}`))
    }
  }

  list(): ExampleSummary[] {
    const examples = this.#catalog?.examples ?? []
    // Picks the fields by name, which keeps folder and cover paths out of the result.
    return examples.map(({ id, type, name, description }) => ({ id, type, name, description }))
  }

  async cover(id: string): Promise<Buffer | undefined> {
    const example = this.#find(id)
    // The folder is certain here: an example is found only in a loaded catalog, and that needs a
    // folder.
    return example && readFile(join(this.#folder!, example.cover))
  }

  /** The address of a page that plays the example; made once for each run of the service. */
  playUrl(id: string): Promise<string> {
    const known = this.#playUrls.get(id)
    if (known) return known
    const url = this.#openPage(id)
    // The promise is stored, not the address, so a second call made while the page is opening
    // joins the first.
    this.#playUrls.set(id, url)
    // This handles a separate branch of the promise; the caller still receives the rejection.
    url.catch(() => this.#playUrls.delete(id)) // the next Play tries again
    return url
  }

  async createProject(
    projects: Projects,
    id: string,
    { type, name, workspacePath }: NewProject,
  ): Promise<ProjectRecord> {
    const example = this.#require(id)
    if (type !== undefined && type !== example.type)
      throw new ExampleError('The example does not match the project type', 400)

    // Checked before the files are fetched, so a filled folder is refused without a download.
    await requireEmpty(workspacePath)
    const files = await this.#files(example, 'files')
    // Checked again because the download may take long, and the folder may have been filled
    // meanwhile.
    await requireEmpty(workspacePath)
    // A name of only spaces falls back to the example's: ` Mine ` gives `Mine`, and two spaces
    // give `Space Cat` for that example.
    const project = await projects.create(name?.trim() || example.name, example.type, workspacePath)
    try {
      await copyFiles(files, project.workspacePath)
      await fitCopiedCanvasViews(project.workspacePath)
      await projects.setCover(project.id, await readFile(join(this.#folder!, example.cover)), 'auto')
      await projects.storeSettings(project.id)
      // The `await` matters: with a plain `return`, a rejection would skip the `catch` and the
      // half-made project would stay.
      return await projects.refreshPreviewReadiness(project.id)
    } catch (error) {
      await projects.delete(project.id)
      throw error
    }
  }

  stopDownloads() {
    this.#downloads.stop()
  }

  async close(): Promise<void> {
    // Downloads stop first because a page that is being opened may be waiting for one. Once all
    // page promises have settled, no mount can follow the closing of the page server.
    await this.#downloads.close()
    await this.#cleanup
    await Promise.allSettled(this.#playUrls.values())
    this.#playUrls.clear()
    await this.#pages.close()
  }

  #find(id: string) {
    return this.#catalog?.examples.find((example) => example.id === id)
  }

  #require(id: string) {
    const example = this.#find(id)
    if (!example) throw new ExampleError(`Example not found: ${id}`, 404)
    return example
  }

  async #openPage(id: string) {
    const example = this.#require(id)
    // An example with a separate build is played from that build, any other from its own files.
    const folder = await this.#files(example, example.play === undefined ? 'files' : 'play')
    return (await this.#pages.mount(folder)).url
  }

  /**
   * Finds the folder with an example's source or its playable build. The entry file that proves a
   * folder usable depends on both: with a build, `files` needs `package.json` and `play` needs
   * `index.html`; without one, `files` needs `index.html`.
   */
  async #files(example: PreparedExample, files: ExampleFiles): Promise<string> {
    const { version, source } = this.#catalog!
    // Version 1 files lie beside the catalog, so nothing is downloaded and no entry file is looked
    // for.
    if (version === 1) return join(this.#folder!, pathOf(example, files)!)
    // A project that has a build to play needs building itself.
    const entry = files === 'files' && example.play !== undefined ? 'package.json' : 'index.html'
    // Covers both sources, so any failure becomes the same 502 with the original error as its
    // cause.
    try {
      const prepared = await this.#preparedFiles(example.id, files, entry)
      return prepared ?? (await this.#downloads.get({ commit: source.commit, id: example.id, files, entry }))
    } catch (cause) {
      const message = 'Could not download this example. Try again.'
      throw new ExampleError(message, 502, { code: EXAMPLE_DOWNLOAD_UNAVAILABLE, cause })
    }
  }

  async #preparedFiles(id: string, files: ExampleFiles, entry: string): Promise<string | undefined> {
    if (!this.#preparedFolder) return undefined
    // A prepared catalog that can't be read isn't an error: `undefined` sends the caller on to the
    // download.
    const catalog = await readJson(join(this.#preparedFolder, 'catalog.json')).catch(() => undefined)
    if (!isPreparedExampleCatalog(catalog) || catalog.version !== 1) return undefined
    const { commit, repository } = this.#catalog!.source
    // Both must match, or the prepared files could belong to another revision than the loaded
    // catalog.
    if (catalog.source.commit !== commit || catalog.source.repository !== repository) return undefined
    const example = catalog.examples.find((candidate) => candidate.id === id)
    const path = example && pathOf(example, files)
    const folder = path === undefined ? undefined : join(this.#preparedFolder, path)
    // A prepared folder without its entry file is passed over as well.
    return folder && (await hasExampleEntrypoint(folder, entry)) ? folder : undefined
  }
}

function pathOf({ directory, play }: PreparedExample, files: ExampleFiles) {
  // `play` is `undefined` for an example without a separate build.
  return files === 'play' ? play : directory
}

async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readFile(path, 'utf8'))
}

/** An unreadable folder is reported later, when the project is created in it. */
async function requireEmpty(folder: string | undefined) {
  // No chosen folder gives no names and passes.
  const names = folder === undefined ? [] : await readdir(folder).catch(() => [])
  if (names.some((name) => !IGNORABLE_WORKSPACE_FILES.includes(name)))
    throw withCode(
      'folder_not_empty',
      new ProjectWorkspaceError('Choose an empty folder to start from an example'),
    )
}

/** The example's project file replaces the new project's; nothing else is written over. */
async function copyFiles(from: string, to: string) {
  for (const entry of await readdir(from, { withFileTypes: true, recursive: true })) {
    const source = join(entry.parentPath, entry.name)
    // Cuts off the root and the separator after it: with `/x/files` as root,
    // `/x/files/src/game.js` is cut at 9 and gives `src/game.js`. Only a project file at the top
    // level can therefore equal the name compared below.
    const path = source.slice(from.length + 1)
    const target = join(to, path)
    // `copyFile` doesn't make folders, so directories are made from their own entries. With
    // `COPYFILE_EXCL` a file that already exists makes the copy fail, and `createProject` then
    // deletes the project.
    if (entry.isDirectory()) await mkdir(target, { recursive: true })
    else await copyFile(source, target, path === PROJECT_FILE_NAME ? 0 : constants.COPYFILE_EXCL)
  }
}
