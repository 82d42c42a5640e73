import { joinPath } from '../../core/files/slash-path.ts'
import {
  readCommit,
  readTree,
  type StoredCommit,
  TREE_MODE,
  type TreeEntry,
} from '../checkpoint-objects/read.ts'
import { excluded, GitignoreRules } from './coverage.ts'
import { all } from './limiter.ts'
import type { RecordedFile } from './recorded-folder.ts'
import type { StoreTools } from './store-tools.ts'
import { unread, within } from './unread-places.ts'

/** A snapshot as its commit holds it. */
export type StoredSnapshot = StoredCommit

export type FileSide = Pick<RecordedFile, 'oid' | 'mode'>

/** How a file differs between two snapshots; a side is absent where there is no file. */
export interface FileChange {
  path: string
  from?: FileSide
  to?: FileSide
  /**
   * Only one snapshot has the file, and the other may have left it out, since it was ignored there. "tracked": it is
   * ignored in both, so perhaps git has merely begun or ceased to track it.
   */
  untold?: 'ignored' | 'tracked'
}

/** Tells whether to list a file or folder that one snapshot has and another may only have left out. */
type UntoldFilter = (entry: { path: string; from?: object; to?: object }) => boolean

/**
 * For the two ends of a turn. What a snapshot held stays recorded for the whole turn, so that a file it lacks afterwards
 * is gone; one that it lacked before may only have been ignored.
 */
export const withinTurn: UntoldFilter = ({ from }) => from !== undefined

export function pathsOf(changes: FileChange[]): string[] {
  return changes.map(({ path }) => path)
}

export interface Comparison {
  changes: FileChange[]
  /** Changes at paths that one of the snapshots could not read, and which are therefore unreliable. */
  omitted: FileChange[]
}

export async function readSnapshots(store: string, ...commits: string[]): Promise<StoredSnapshot[]> {
  return await Promise.all(commits.map((commit) => readCommit(store, commit)))
}

/** The file or link that a stored tree holds at a path. */
export async function storedFile(store: string, tree: string, path: string): Promise<FileSide | undefined> {
  return fileSide(await storedEntry(store, tree, path))
}

/** What a stored tree holds in a folder. */
export async function storedNames(store: string, tree: string, folder: string): Promise<Set<string>> {
  const entry = folder === '' ? { mode: TREE_MODE, oid: tree } : await storedEntry(store, tree, folder)
  return new Set(entry?.mode === TREE_MODE ? (await readTree(store, entry.oid)).map(({ name }) => name) : [])
}

async function storedEntry(store: string, tree: string, path: string) {
  let entry: Pick<TreeEntry, 'mode' | 'oid'> | undefined = { mode: TREE_MODE, oid: tree }
  for (const name of path.split('/')) {
    if (entry?.mode !== TREE_MODE) return undefined
    entry = (await readTree(store, entry.oid)).find((candidate) => candidate.name === name)
  }
  return entry
}

/**
 * Compares two snapshots, leaving out paths that either could not read. `also` are further snapshots whose unreadable
 * and ignored paths count too. An ignored folder that isn't asked for is not looked into: it may be huge.
 */
export async function compare(
  store: string,
  [from, to, ...also]: [StoredSnapshot, StoredSnapshot, ...StoredSnapshot[]],
  tools: StoreTools,
  isListed: UntoldFilter = () => true,
): Promise<Comparison> {
  const snapshots = [from, to, ...also]
  const found = await new TreeComparison(store, tools, isListed).folder(
    '',
    snapshots.map(({ tree }) => ({ tree, rules: GitignoreRules.none })),
  )
  const unreadable = unread(snapshots)
  const { changes = [], omitted = [] } = Object.groupBy(found, ({ path }) =>
    within(path, unreadable) ? 'omitted' : 'changes',
  )
  return { changes, omitted }
}

/** One folder in one snapshot. The first two sides are compared; the others only contribute ignore rules. */
interface Side {
  tree: string | undefined
  rules: GitignoreRules
}

class TreeComparison {
  #store: string
  #tools: StoreTools
  #isListed: UntoldFilter

  constructor(store: string, tools: StoreTools, isListed: UntoldFilter) {
    this.#store = store
    this.#tools = tools
    this.#isListed = isListed
  }

  async folder(path: string, sides: Side[]): Promise<FileChange[]> {
    if (sides[0]!.tree === sides[1]!.tree) return []
    const trees = await Promise.all(sides.map(({ tree }) => this.#entries(tree)))
    const rules = await Promise.all(sides.map((side, index) => this.#rules(path, side.rules, trees[index]!)))
    const names = new Set([...trees[0]!.keys(), ...trees[1]!.keys()])
    // At once: one after the other, the folders would mostly wait for the disk.
    const changes = await all(
      names.values().map((name) => {
        const entries = trees.map((tree) => tree.get(name))
        return this.#entry(joinPath(path, name), entries, rules)
      }),
    )
    return changes.flat()
  }

  async #entry(
    path: string,
    entries: (TreeEntry | undefined)[],
    rules: GitignoreRules[],
  ): Promise<FileChange[]> {
    const [from, to] = entries
    if (from?.oid === to?.oid && from?.mode === to?.mode) return []
    if (excluded(path)) return [] // old snapshots may hold what is excluded by now

    const kinds = [from, to].filter((entry) => entry !== undefined).map(isFolder)
    const ignored = rules.map((rule, index) => {
      const entry = entries[index]
      return (entry ? [isFolder(entry)] : kinds).some((kind) => rule.ignores(path, kind))
    })
    // A snapshot doesn't tell whether there was an ignored file. One that is ignored wherever it was recorded is
    // tracked by git.
    const isUntold = entries.some((entry, index) => !entry && ignored[index])
    const isTracked = entries.every((entry, index) => !entry || ignored[index])
    const untold = isUntold ? (isTracked ? 'tracked' : 'ignored') : undefined
    if (untold === 'ignored' && !this.#isListed({ path, from, to })) return []

    const inside = kinds.includes(true) ? await this.#inside(path, entries, rules) : []
    if (!kinds.includes(false)) return inside
    return [...inside, { path, from: fileSide(from), to: fileSide(to), ...(untold && { untold }) }]
  }

  #inside(path: string, entries: (TreeEntry | undefined)[], rules: GitignoreRules[]): Promise<FileChange[]> {
    const tree = (entry: TreeEntry | undefined) => (entry && isFolder(entry) ? entry.oid : undefined)
    return this.folder(
      path,
      entries.map((entry, index) => ({ tree: tree(entry), rules: rules[index]!.inFolder(path) })),
    )
  }

  async #entries(tree: string | undefined): Promise<Map<string, TreeEntry>> {
    if (!tree) return new Map()
    const entries = await this.#tools.limit(() => readTree(this.#store, tree))
    return new Map(entries.map((entry) => [entry.name, entry]))
  }

  async #rules(
    path: string,
    inherited: GitignoreRules,
    entries: Map<string, TreeEntry>,
  ): Promise<GitignoreRules> {
    const file = fileSide(entries.get('.gitignore'))
    if (!file || file.mode === '120000') return inherited
    const { limit, storedRules } = this.#tools
    return inherited.within(path, await limit(() => storedRules(this.#store, file.oid)))
  }
}

function isFolder({ mode }: TreeEntry): boolean {
  return mode === TREE_MODE
}

function fileSide(entry: Pick<TreeEntry, 'mode' | 'oid'> | undefined): FileSide | undefined {
  return entry && entry.mode !== TREE_MODE ? { oid: entry.oid, mode: entry.mode } : undefined
}
