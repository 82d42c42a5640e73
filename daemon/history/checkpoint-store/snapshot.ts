import type { Dirent } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { joinPath, parents } from '../../core/files/slash-path.ts'
import type { FileSignature } from '../checkpoint-objects/file-signature.ts'
import { initialize, readHead, writeHead } from '../checkpoint-objects/index.ts'
import { fromSource, objectHeader, objectId } from '../checkpoint-objects/object-file.ts'
import { readCommit, type StoredCommit, TREE_MODE, type TreeEntry } from '../checkpoint-objects/read.ts'
import { treeContent, writeCommit, writeTree } from '../checkpoint-objects/write.ts'
import { type ChangedEntries, changedEntries } from './changed-entries.ts'
import { excluded, type GitignoreRules, isTemporaryName } from './coverage.ts'
import { all } from './limiter.ts'
import { type RecordRequest, sourceOutcome } from './record-files.ts'
import { allFolders, type RecordedFolder } from './recorded-folder.ts'
import { ALWAYS_CHANGED, FILE_KIND, FOLDER_KIND, LINK_KIND, NOT_LOOKED_AT } from './scan-entries.ts'
import { recordedIn, type StatCache } from './stat-cache.ts'
import type { StoreTools } from './store-tools.ts'
import { WorkspacePaths } from './workspace-paths.ts'

/** A workspace as it was found, and the commit that holds it. */
export interface Snapshot {
  commit: string
  tree: string
  /** Sorted paths of what could not be read. */
  unreadable: string[]
  root: RecordedFolder
  paths: WorkspacePaths
}

export interface SnapshotOptions {
  /** Leaves out what is ignored since the last snapshot, which otherwise stays recorded. */
  beginsTurn?: boolean
  /** Files that an undo or a reapply has just put back, perhaps with the rules that ignore them. */
  placed?: string[]
}

export async function takeSnapshot(
  workspace: string,
  store: string,
  tools: StoreTools,
  { beginsTurn = false, placed = [] }: SnapshotOptions = {},
): Promise<Snapshot> {
  // Fails early for a project that is being removed, so that its store isn't recreated.
  await fromSource(readdir(workspace))
  await initialize(store)
  const paths = await WorkspacePaths.open(workspace)
  const started = Date.now()
  const newest = readNewest(store)
  const [known, rules] = await Promise.all([
    tools.statCaches.read(store),
    tools.rulesOf(workspace, beginsTurn),
  ])
  const changes = known.root && (await changedEntries(known.root, workspace, tools.threads))
  const isRecorded = recordedIn(known)
  const held = new Set(placed.flatMap((path) => [...parents(path), path]))
  const walk = new WorkspaceWalk({
    store,
    tools,
    paths,
    started,
    known,
    changes,
    isHeld: beginsTurn ? undefined : (path, isFolder) => isRecorded(path, isFolder) || held.has(path),
  })
  const root = await walk.folder('', rules, known.root)
  await walk.storeTrees()

  const tree = root.tree ?? (await writeTree(store, [], tools.objects))
  const unread = Array.from(allFolders(root), ([path, folder]) =>
    folder.unreadable.map((name) => joinPath(path, name)),
  )
  // Names that aren't UTF-8 can look the same.
  const unreadable = [...new Set(unread.flat())].sort()
  const commit = await commitTree(store, { tree, unreadable }, await newest, tools)
  tools.statCaches.write(store, root)
  return { commit, tree, unreadable, root, paths }
}

interface NewestSnapshot extends StoredCommit {
  id: string
}

/** An unreadable newest snapshot counts as none. */
async function readNewest(store: string): Promise<NewestSnapshot | undefined> {
  const id = await readHead(store)
  if (id === undefined) return undefined
  return await readCommit(store, id).then(
    (commit) => ({ ...commit, id }),
    () => undefined,
  )
}

/** The newest snapshot when it holds the same, else a new one. */
async function commitTree(
  store: string,
  { tree, unreadable }: StoredCommit,
  newest: NewestSnapshot | undefined,
  { objects }: StoreTools,
): Promise<string> {
  if (newest?.tree === tree && newest.unreadable.join('\n') === unreadable.join('\n')) return newest.id
  const commit = await writeCommit(store, tree, newest?.id, unreadable, objects)
  await writeHead(store, commit)
  return commit
}

interface WalkOptions {
  store: string
  tools: StoreTools
  paths: WorkspacePaths
  started: number
  known: StatCache
  /** What changed since `known.root`; `undefined` when there is no known root. */
  changes: ChangedEntries | undefined
  /** Tells what stays recorded, though it is ignored by now. */
  isHeld: ReturnType<typeof recordedIn> | undefined
}

/** How many files of one folder, or how many trees, are sent to a thread at once. */
const BATCH_SIZE = 100

/** Records what changed in a workspace since the last snapshot, or all of it. */
class WorkspaceWalk {
  #options: WalkOptions
  /** Tree ids are computed from their content, so the trees can be stored together at the end. */
  #trees: Uint8Array[] = []
  #knownSince: Map<number, number> | undefined

  constructor(options: WalkOptions) {
    this.#options = options
  }

  async folder(path: string, inherited: GitignoreRules, before?: RecordedFolder): Promise<RecordedFolder> {
    const { changes, isHeld, paths, tools } = this.#options
    const isSame = before?.inherited === inherited && !changes?.has(path)
    if (before && isSame && (isHeld || !before.holdsIgnored)) {
      return await this.#unchangedFolder(path, before)
    }
    // Checked again once everything in it was read: had the folder been swapped for a link meanwhile, files from
    // outside the workspace would be stored.
    await paths.directory(path)
    const entries = await tools.limit(() => fromSource(readdir(paths.resolve(path), { withFileTypes: true })))
    const folder: RecordedFolder = {
      identity: paths.identity(path),
      names: entries.map(({ name }) => name),
      files: new Map(),
      folders: new Map(),
      leftOut: new Map(),
      unreadable: [],
      holdsIgnored: false,
      inherited,
      rules: inherited,
      tree: undefined,
    }
    const gitignore = entries.find((entry) => entry.name === '.gitignore' && !entry.isDirectory())
    const hasRules = gitignore && !inherited.ignores(joinPath(path, '.gitignore'), false)
    if (hasRules) {
      await this.#recordFiles(path, folder, ['.gitignore'], before)
      folder.rules = await this.#rules(path, folder, before)
    }
    const others = hasRules ? entries.filter((entry) => entry !== gitignore) : entries
    const recorded = others.filter((entry) => this.#isRecorded(path, folder, entry))
    const files = recorded.filter((entry) => !entry.isDirectory()).map(({ name }) => name)
    const folders = recorded.filter((entry) => entry.isDirectory()).map(({ name }) => name)
    await all([
      this.#recordFiles(path, folder, files, before),
      ...folders.map((name) => this.#recordFolder(path, folder, name, before)),
      ...folder.names.filter(isTemporaryName).map((name) => this.#removeLeftover(joinPath(path, name))),
    ])
    await paths.directory(path)
    folder.tree = this.#addTree(folder)
    return folder
  }

  /** The folder's own entries are unchanged; its subfolders may not be. */
  async #unchangedFolder(path: string, before: RecordedFolder): Promise<RecordedFolder> {
    const { paths } = this.#options
    const folders = new Map(
      await all(
        Array.from(before.folders, async ([name, inner]): Promise<[string, RecordedFolder]> => {
          const place = joinPath(path, name)
          paths.adopt(place, inner.identity)
          return [name, await this.folder(place, before.rules.inFolder(place), inner)]
        }),
      ),
    )
    const isSame = Array.from(folders).every(([name, folder]) => folder === before.folders.get(name))
    if (isSame) return before
    const folder = { ...before, folders }
    return { ...folder, tree: this.#addTree(folder) }
  }

  /** The rules are read back from what was stored, so a snapshot never skips files under rules it doesn't hold. */
  async #rules(path: string, folder: RecordedFolder, before?: RecordedFolder): Promise<GitignoreRules> {
    const file = folder.files.get('.gitignore')
    if (!file || file.mode === '120000') return folder.inherited
    const earlier = before?.files.get('.gitignore')
    if (before?.inherited === folder.inherited && earlier?.oid === file.oid && earlier.mode === file.mode) {
      return before.rules
    }
    const { store, tools } = this.#options
    return folder.inherited.within(path, await tools.storedRules(store, file.oid))
  }

  #isRecorded(path: string, folder: RecordedFolder, entry: Dirent): boolean {
    const place = joinPath(path, entry.name)
    if (excluded(place)) {
      folder.leftOut.set(entry.name, NOT_LOOKED_AT)
      return false
    }
    if (!folder.rules.ignores(place, entry.isDirectory())) return true
    if (this.#options.isHeld?.(place, entry.isDirectory())) {
      folder.holdsIgnored = true
      return true
    }
    folder.leftOut.set(entry.name, kindOf(entry))
    return false
  }

  async #recordFiles(path: string, folder: RecordedFolder, names: string[], before?: RecordedFolder) {
    const { changes, known, paths, started, store, tools } = this.#options
    const changed: RecordRequest['files'] = []
    for (const name of names) {
      const file = before?.files.get(name)
      if (file && !changes?.get(path)?.has(name)) folder.files.set(name, file)
      else
        changed.push({
          name,
          known: file?.unsettled ? undefined : (file ?? known.files.get(joinPath(path, name))),
        })
    }
    const request = { store, folder: paths.resolve(path), started }
    const outcomes = await all(
      inBatches(changed).map((files) => tools.threads.run('recordFiles', { ...request, files })),
    )
    outcomes.flat().forEach((outcome, index) => {
      const { name } = changed[index]!
      if (outcome === 'unreadable') folder.unreadable.push(name)
      else if (outcome !== 'gone') {
        const { file, born } = outcome
        const earlier = before?.files.get(name)
        const isSameFile = earlier?.signature.ino === file.signature.ino
        const since = isSameFile ? earlier.since : this.#since(file.signature, born)
        folder.files.set(name, { ...file, since })
      }
    })
  }

  /** A file keeps its inode when it is renamed, and is found under its earlier name. */
  #since({ ino }: FileSignature, born: number): number {
    const { known, started } = this.#options
    if (known.written !== undefined && born > known.written) return started
    this.#knownSince ??= sinceByInode(known)
    return this.#knownSince.size === 0 ? 0 : (this.#knownSince.get(ino) ?? started)
  }

  async #recordFolder(path: string, folder: RecordedFolder, name: string, before?: RecordedFolder) {
    const { changes, paths, tools } = this.#options
    const place = joinPath(path, name)
    try {
      paths.record(place, await tools.limit(() => fromSource(lstat(paths.resolve(place)))))
      const isSame = !changes?.get(path)?.has(name)
      const known = isSame ? before?.folders.get(name) : undefined
      const inner = await this.folder(place, folder.rules.inFolder(place), known)
      folder.folders.set(name, inner)
    } catch (error) {
      if (sourceOutcome(error, name) === 'unreadable') folder.unreadable.push(name)
    }
  }

  #addTree({ files, folders }: RecordedFolder): string | undefined {
    const entries: TreeEntry[] = []
    for (const [name, { mode, oid }] of files) entries.push({ name, mode, oid })
    for (const [name, { tree }] of folders) if (tree) entries.push({ name, mode: TREE_MODE, oid: tree })
    if (entries.length === 0) return undefined
    const content = treeContent(entries)
    this.#trees.push(content)
    return objectId(objectHeader('tree', content.length), content)
  }

  async storeTrees(): Promise<void> {
    const { store, tools } = this.#options
    await all(inBatches(this.#trees).map((trees) => tools.threads.run('storeTrees', { store, trees })))
  }

  /** Removes a temporary file of an interrupted restore. No restore can be running: the store serializes them. */
  async #removeLeftover(path: string): Promise<void> {
    const { paths } = this.#options
    await paths.check(path)
    await rm(paths.resolve(path), { force: true }).catch(() => {})
  }
}

function sinceByInode({ last, files }: StatCache): Map<number, number> {
  const known = new Map<number, number>()
  for (const { signature, since } of files.values()) known.set(signature.ino, since)
  for (const [, folder] of last ? allFolders(last) : [])
    for (const { signature, since } of folder.files.values()) known.set(signature.ino, since)
  return known
}

function kindOf(entry: Dirent): number {
  if (entry.isDirectory()) return FOLDER_KIND
  if (entry.isSymbolicLink()) return LINK_KIND
  return entry.isFile() ? FILE_KIND : ALWAYS_CHANGED
}

function inBatches<T>(items: T[]): T[][] {
  return Array.from({ length: Math.ceil(items.length / BATCH_SIZE) }, (_, index) =>
    items.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
  )
}
