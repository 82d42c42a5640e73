import { lstat } from 'node:fs/promises'
import { nodeOnBoard } from '#shared/history/node-on-board.ts'
import { parents } from '../../core/files/slash-path.ts'
import type { TurnRange } from '../checkpoint-extension.ts'
import { hasObjectFile } from '../checkpoint-objects/index.ts'
import {
  applyChanges,
  type ApplyRequest,
  CheckpointIncompleteError,
  readUnfinished,
  verifyUnchanged,
} from './apply.ts'
import { isMergeable, mergeCanvasFile } from './canvas-merge.ts'
import { undoCanvas } from './canvas-undo.ts'
import {
  compare,
  type FileChange,
  pathsOf,
  readSnapshots,
  storedFile,
  type StoredSnapshot,
} from './compare.ts'
import { readFileClock } from './file-clock.ts'
import { isGitignore, keepHidden } from './ignore-rules.ts'
import { all } from './limiter.ts'
import { UNREADABLE } from './record-files.ts'
import { fileAt, folderAt } from './recorded-folder.ts'
import type { Snapshot, SnapshotOptions } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'
import { isGone, planUndo, type UndoPlan, type UndoStep } from './undo-plan.ts'
import { unread, within } from './unread-places.ts'
import type { OtherFiles } from './variant.ts'
import { CheckpointChangedError, identityOf } from './workspace-paths.ts'

/** A restore or an undo was refused because of these files; nothing was changed. */
export class CheckpointConflictError extends Error {
  readonly statusCode = 409
  readonly code = 'checkpoint_conflict'
  readonly conflicts: string[]
  /** The paths that cannot be put back, whatever the caller chooses. */
  readonly blocked: string[]
  /** The conflicts that came from where there is no history, such as a build folder: nothing can put them back there. */
  readonly onlyCopies: string[]
  /** For a board among the conflicts, the nodes that were changed again, where it is these alone. */
  readonly nodes: Record<string, string[]>

  constructor(
    conflicts: string[],
    blocked: string[],
    { onlyCopies = new Set(), nodes = new Map() }: Partial<Pick<UndoPlan, 'onlyCopies' | 'nodes'>> = {},
  ) {
    super(`These files cannot be put back without losing later changes: ${conflicts.join(', ')}`)
    this.name = 'CheckpointConflictError'
    this.conflicts = conflicts
    this.blocked = blocked
    this.onlyCopies = sorted([...onlyCopies])
    this.nodes = Object.fromEntries(nodes)
  }

  /** What the error reply carries besides the message. */
  get details() {
    const { conflicts, onlyCopies, nodes } = this
    return {
      conflicts,
      ...(onlyCopies.length > 0 && { onlyCopies }),
      ...(Object.keys(nodes).length > 0 && { nodes }),
    }
  }
}

/** What a restore or undo works with. */
export interface Operation {
  store: string
  tools: StoreTools
  /** Records the workspace as it is, so that whatever is overwritten can be had back. */
  snapshot: (options?: SnapshotOptions) => Promise<Snapshot>
  /** Stores a snapshot that differs from another one in these files alone. */
  variant: (commit: string, files: OtherFiles) => Promise<string>
}

export interface RestoreResult {
  /** The snapshot taken first. */
  previous: string
  changed: string[]
}

/** Puts the whole workspace back to a snapshot. */
export async function restoreSnapshot(
  operation: Operation,
  commit: string,
  complete?: (found: string) => Promise<void>,
): Promise<RestoreResult> {
  return await besideWriters((busy) => tryRestore(operation, commit, busy, complete))
}

/**
 * Repeats an operation when another program, such as a game's server, writes a file that it is about to change. `busy`
 * then has that file.
 */
async function besideWriters<T>(operation: (busy: Set<string>) => Promise<T>): Promise<T> {
  const busy = new Set<string>()
  for (;;) {
    try {
      return await operation(busy)
    } catch (error) {
      if (!(error instanceof CheckpointChangedError) || busy.has(error.path)) throw error
      busy.add(error.path)
    }
  }
}

async function tryRestore(
  operation: Operation,
  commit: string,
  busy: Set<string>,
  complete?: (found: string) => Promise<void>,
): Promise<RestoreResult> {
  const { store, tools, snapshot } = operation
  const unfinished = await readUnfinished(store)
  if (unfinished !== undefined && unfinished !== commit) throw await refusal(operation, unfinished)

  const [target] = (await readSnapshots(store, commit)) as [StoredSnapshot]
  const current = await snapshot()
  const { changes: differences, omitted } = await compare(store, [current, target], tools)
  const told = differences.filter(({ path, untold }) => !untold || isGone(current, path))
  const changes = await keepHidden(operation, { current, target }, told)
  // What the target holds at a place that cannot be read now.
  const unreadable = omitted.filter(({ path, to }) => to && !within(path, unread([target])))
  const blocked = sorted([
    ...pathsOf(unreadable),
    ...(await blockedPlaces(current, { changes, busy }, [target], tools)),
  ])
  if (blocked.length > 0) throw new CheckpointConflictError(blocked, blocked)

  await applyChanges(store, current, { changes, busy, isWhole: true, complete }, tools)
  return { previous: current.commit, changed: sorted(pathsOf(changes)) }
}

async function refusal({ snapshot }: Operation, unfinished: string): Promise<CheckpointIncompleteError> {
  const cause = new Error('Recover the unfinished checkpoint operation first')
  return new CheckpointIncompleteError(unfinished, (await snapshot()).commit, cause)
}

export interface UndoOptions {
  /**
   * Without it, any conflict refuses the undo. "keep" leaves conflicts as they are. To overwrite names paths, or with
   * `nodeOnBoard` single nodes.
   */
  conflicts?: 'keep' | { overwrite: string[] }
  /** Brings back what an undo took back: for each path, the snapshot it was undone from. */
  reapply?: Record<string, string>
  /** What earlier undos of the range took back, by path in the same way. */
  earlier?: Record<string, string>
  /** For each of these snapshots, the one that its undo left. */
  left?: Record<string, string>
  /** When the range began, in milliseconds. With it, a file that the range moved into history's reach is a conflict. */
  began?: number
  /** Called once before anything is changed, to end what else writes to the workspace; tells whether anything did. */
  quiet?: () => Promise<boolean>
}

export interface UndoResult extends RestoreResult {
  /** The snapshot to reapply from: `previous`, with what earlier undos took back from the same files. */
  source: string
  /** Files that changed again after the range, or that something stands in the way of. */
  conflicts: string[]
}

/**
 * Records an undo while it can still be taken back. `now` takes a snapshot of the workspace as the undo left it. When it
 * fails, the files are put back to how they were found.
 */
export type CompleteUndo = (result: UndoResult, now: () => Promise<string>) => Promise<void>

/** Takes back the changes between two snapshots and leaves everything else as it is. */
export async function undoRange(
  operation: Operation,
  range: TurnRange,
  options: UndoOptions = {},
  complete?: CompleteUndo,
): Promise<UndoResult> {
  const { store, tools } = operation
  let isQuiet = !options.quiet
  return await besideWriters(async (busy) => {
    const decide = () => decideUndo(operation, range, { ...options, busy })
    let decided = await decide()
    if (!isQuiet && decided.changes.length > 0) {
      isQuiet = true
      if (await options.quiet?.()) decided = await decide() // from the files as they were left
    }

    const { current, changes, result } = decided
    const finish = async () => {
      const placed = pathsOf(changes.filter(({ to }) => to))
      if (placed.some(isGitignore)) await operation.snapshot({ placed })
      await complete?.(result, () => snapshotAfter(operation, changes))
    }
    if (changes.length === 0) await finish()
    else await applyChanges(store, current, { changes, busy, isWhole: false, complete: finish }, tools)
    return result
  })
}

/** Lacks what somebody has saved in the changed files meanwhile, so that a reapply asks about it. */
async function snapshotAfter({ snapshot, variant }: Operation, changes: FileChange[]): Promise<string> {
  const { commit, root } = await snapshot()
  const saved = changes.filter(({ path, to }) => {
    const file = fileAt(root, path)
    return file && file.oid !== to?.oid
  })
  return saved.length > 0 ? await variant(commit, new Map(saved.map(({ path, to }) => [path, to]))) : commit
}

/** What an undo changes. Throws when the person must be asked first. */
async function decideUndo(
  operation: Operation,
  range: TurnRange,
  {
    conflicts: choice,
    reapply,
    earlier = {},
    left = {},
    began = 0,
    busy,
  }: UndoOptions & { busy: Set<string> },
): Promise<{ current: Snapshot; changes: FileChange[]; result: UndoResult }> {
  const { store, tools } = operation
  const unfinished = await readUnfinished(store)
  if (unfinished !== undefined) throw await refusal(operation, unfinished)

  // Only an explicit list of paths permits overwriting.
  const overwrite =
    typeof choice === 'object' && Array.isArray(choice.overwrite) ? new Set(choice.overwrite) : undefined
  const current = await operation.snapshot()
  const remaining = reapply ? range : await withoutUndone(operation, current, range, { earlier, left })
  const [before, after] = (await readSnapshots(store, remaining.before, remaining.after)) as [
    StoredSnapshot,
    StoredSnapshot,
  ]
  const wholeFiles = new Set(Object.keys(earlier).filter((path) => !isMergeable(path)))
  const steps = reapply
    ? await reapplySteps(operation, reapply, left, range)
    : [{ start: before, end: after, scope: undefined, asked: range.asked ?? [], undone: wholeFiles }]
  const involved = [before, after, ...steps.map(({ start }) => start)]

  const clock = await readFileClock(current.paths.resolve(''))
  const plan = async (isOverwriting: boolean) => {
    const start = isOverwriting && !reapply ? await wholeStart(operation, remaining) : undefined
    const chosen = start ? steps.map((step) => ({ ...step, start })) : steps
    return await planUndo(operation, current, chosen, { isOverwriting, began, clock, busy })
  }
  const blockedIn = async ({ changes, changedAgain, unreadable }: UndoPlan) => {
    const dryRun = { changes: [...changes.values()], busy: changedAgain }
    return sorted([...unreadable, ...(await blockedPlaces(current, dryRun, involved, tools))])
  }

  const chosen = await plan(overwrite !== undefined)
  const blocked = await blockedIn(chosen)
  const conflicts = sorted([...chosen.changedAgain, ...blocked])
  if (overwrite) {
    const isLeaveGiven = blocked.length === 0 && conflicts.every((path) => isGiven(overwrite, path, chosen))
    if (!isLeaveGiven) throw new CheckpointConflictError(conflicts, blocked, chosen)
  } else if (conflicts.length > 0 && choice !== 'keep') {
    // Keeping conflicts blocks more paths than overwriting them would.
    const unavoidable = await blockedIn(await plan(true))
    throw new CheckpointConflictError(conflicts, unavoidable, chosen)
  }

  const { changes: undone, left: shown } = await undoCanvas({
    store,
    tools,
    current,
    involved,
    lists: chosen.lists,
    changes: [...chosen.changes.values()].filter(({ path }) => !blocked.includes(path)),
    kept: overwrite ? [] : conflicts.filter((path) => !chosen.merged.has(path)),
  })
  const changes = await keepHidden(operation, { current, target: before }, undone)
  const result = {
    previous: current.commit,
    source: await withEarlier(operation, current, { changes, merged: chosen.merged, earlier, left }),
    changed: sorted(pathsOf(changes)),
    conflicts: sorted([...conflicts, ...shown]),
  }
  return { current, changes, result }
}

function isGiven(overwrite: Set<string>, path: string, { nodes }: UndoPlan): boolean {
  const isNodeGiven = (node: string) => overwrite.has(nodeOnBoard(path, node))
  return overwrite.has(path) || (nodes.get(path)?.every(isNodeGiven) ?? false)
}

/** The range with the files that are always asked about as they were before the agent changed them at all. */
async function wholeStart(
  { store, variant }: Operation,
  { before, asked = [], start }: TurnRange,
): Promise<StoredSnapshot | undefined> {
  const paths = asked.filter((path) => !isMergeable(path))
  // Of an edited message, the history from before its first attempt may be cleared.
  if (!start || paths.length === 0 || !hasObjectFile(store, start)) return undefined
  const [{ tree }] = (await readSnapshots(store, start)) as [StoredSnapshot]
  const files = await Promise.all(
    paths.map(async (path) => [path, await storedFile(store, tree, path)] as const),
  )
  return (await readSnapshots(store, await variant(before, new Map(files))))[0]
}

/**
 * The range as if what earlier undos took back from a board or a document had never been in it: an undo of another turn
 * may have put a part of it to before this one.
 */
async function withoutUndone(
  { store, tools, variant }: Operation,
  { root }: Snapshot,
  range: TurnRange,
  { earlier, left }: Required<Pick<UndoOptions, 'earlier' | 'left'>>,
): Promise<TurnRange> {
  const [before, after]: OtherFiles[] = [new Map(), new Map()]
  for (const [path, source] of Object.entries(earlier)) {
    const result = left[source]
    if (!result || !isMergeable(path)) continue
    const snapshots = await readSnapshots(store, source, result, range.before, range.after)
    const [base, theirs, start, end] = await Promise.all(
      snapshots.map(({ tree }) => storedFile(store, tree, path)),
    )
    if (!end || fileAt(root, path)?.oid === end.oid) continue
    for (const [files, ours] of [
      [before!, start],
      [after!, end],
    ] as const) {
      const joined = ours && (await mergeCanvasFile(store, path, { base, ours, theirs }, 'theirs', tools))
      if (joined) files.set(path, joined.file)
    }
  }
  if (after!.size === 0) return range
  return { ...range, before: await variant(range.before, before!), after: await variant(range.after, after!) }
}

/** A reapply reverts the undo, so a file that changed since the undo is a conflict. */
async function reapplySteps(
  operation: Operation,
  reapply: Record<string, string>,
  left: Record<string, string>,
  range: TurnRange,
): Promise<UndoStep[]> {
  const groups = Map.groupBy(Object.entries(reapply), ([, commit]) => commit)
  return await Promise.all(
    Array.from(groups, async ([commit, targets]) => {
      const paths = targets.map(([path]) => path)
      // Undos of earlier releases didn't note what they left.
      const undone = left[commit] ?? (await withoutRange(operation, commit, paths, range))
      const [start, end] = await readSnapshots(operation.store, commit, undone)
      return { start: start!, end: end!, scope: new Set(paths), asked: [], undone: new Set() }
    }),
  )
}

/** The files as before the range. A board or a document keeps what others had made of it when it was undone. */
async function withoutRange(
  { store, tools, variant }: Operation,
  commit: string,
  paths: string[],
  { before, after }: TurnRange,
): Promise<string> {
  const snapshots = await readSnapshots(store, commit, before, after)
  const files: OtherFiles = new Map()
  for (const path of paths.filter(isMergeable)) {
    const [ours, theirs, base] = await Promise.all(snapshots.map(({ tree }) => storedFile(store, tree, path)))
    const merged = ours && (await mergeCanvasFile(store, path, { base, ours, theirs }, 'theirs', tools))
    if (merged) files.set(path, merged.file)
  }
  return files.size > 0 ? await variant(before, files) : before
}

/** A merged file of which an earlier undo has taken something back already comes back with that. */
async function withEarlier(
  { store, tools, variant }: Operation,
  { commit }: Snapshot,
  {
    changes,
    merged,
    earlier,
    left,
  }: { changes: FileChange[]; merged: Set<string> } & Required<Pick<UndoOptions, 'earlier' | 'left'>>,
): Promise<string> {
  const files: OtherFiles = new Map()
  for (const { path, from } of changes) {
    const source = earlier[path]
    const result = source && left[source]
    if (!from || !result || !merged.has(path)) continue
    const [theirs, base] = await Promise.all(
      (await readSnapshots(store, source, result)).map(({ tree }) => storedFile(store, tree, path)),
    )
    const joined = await mergeCanvasFile(store, path, { base, ours: from, theirs }, 'ours', tools)
    if (joined?.file) files.set(path, joined.file)
  }
  return files.size > 0 ? await variant(commit, files) : commit
}

type Place = 'free' | 'taken' | 'folder'

/**
 * A dry run before any change. Returns the files that can't be created because something that the changes don't remove
 * is in the way: a name that differs only in case, a folder with excluded files, an unreadable path.
 */
async function blockedPlaces(
  current: Snapshot,
  { changes, busy }: Pick<ApplyRequest, 'changes' | 'busy'>,
  involved: StoredSnapshot[],
  { limit }: StoreTools,
): Promise<string[]> {
  const { paths, root } = current
  const unreadable = unread([current, ...involved])
  const removing = new Set<string>()
  await all(
    changes.map(async ({ path, from, to }) => {
      if (!from) return
      const stats = await limit(() =>
        verifyUnchanged(paths, path, from, busy.has(path) ? 'any' : fileAt(root, path)),
      )
      if (!to) removing.add(identityOf(stats))
    }),
  )

  const places = new Map<string, Promise<Place>>()
  const placeAt = (path: string): Promise<Place> => {
    let place = places.get(path)
    if (!place) places.set(path, (place = limit(() => look(path))))
    return place
  }
  const look = async (path: string): Promise<Place> => {
    await paths.check(path)
    try {
      const stats = await lstat(paths.resolve(path))
      if (stats.isDirectory()) return 'folder'
      return removing.has(identityOf(stats)) ? 'free' : 'taken'
    } catch (error) {
      return UNREADABLE.has((error as NodeJS.ErrnoException).code ?? '') ? 'taken' : 'free'
    }
  }
  const isBlocked = async (path: string): Promise<boolean> => {
    for (const folder of parents(path)) {
      const place = await placeAt(folder)
      if (place !== 'folder') return place === 'taken' // everything below a free path will be created
      paths.record(folder, await lstat(paths.resolve(folder))) // the snapshot passes over an ignored one
    }
    const place = await placeAt(path)
    if (place !== 'folder') return place === 'taken'
    return !(await paths.holdsOnly(path, removing, unreadable, (folder) => folderAt(root, folder)?.rules))
  }

  const created = pathsOf(changes.filter(({ from, to }) => to && !from))
  const blocked = await all(created.map(isBlocked))
  return created.filter((_, index) => blocked[index]).sort()
}

/** Deduplicated and sorted by code units, like every list of paths. */
function sorted(paths: string[]): string[] {
  return [...new Set(paths)].sort()
}
