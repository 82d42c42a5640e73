import { lstat } from 'node:fs/promises'
import { parentOf, parents } from '../../core/files/slash-path.ts'
import type { TurnRange } from '../checkpoint-extension.ts'
import { lstatIfPresent } from '../checkpoint-objects/file-signature.ts'
import {
  applyChanges,
  type ApplyRequest,
  CheckpointIncompleteError,
  readUnfinished,
  verifyUnchanged,
} from './apply.ts'
import { isEmptyBoard, isFileList, isNeverConflict, undoCanvas } from './canvas-undo.ts'
import {
  compare,
  type FileChange,
  type FileSide,
  isOfOneTurn,
  readSnapshots,
  type StoredSnapshot,
} from './compare.ts'
import { all } from './limiter.ts'
import { UNREADABLE } from './record-files.ts'
import { fileAt, folderAt } from './recorded-folder.ts'
import type { Snapshot } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'
import { unread, within } from './unread-places.ts'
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

  constructor(conflicts: string[], blocked: string[], onlyCopies: string[] = []) {
    super(`These files cannot be put back without losing later changes: ${conflicts.join(', ')}`)
    this.name = 'CheckpointConflictError'
    this.conflicts = conflicts
    this.blocked = blocked
    this.onlyCopies = onlyCopies
  }

  /** What the error reply carries besides the message. */
  get details() {
    const { conflicts, onlyCopies } = this
    return { conflicts, ...(onlyCopies.length > 0 && { onlyCopies }) }
  }
}

/** What a restore or undo works with. */
export interface Operation {
  store: string
  tools: StoreTools
  /** Records the workspace as it is, so that whatever is overwritten can be had back. */
  snapshot: (beginsTurn?: boolean) => Promise<Snapshot>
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
  const changes = differences.filter(({ path, untold }) => !untold || isGone(current, path))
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
  /** Without it, any conflict refuses the undo. "keep" leaves conflicts as they are. */
  conflicts?: 'keep' | { overwrite: string[] }
  /** Brings back what an undo took back: for each path, the snapshot it was undone from. */
  reapply?: Record<string, string>
  /** When the range began, in milliseconds. With it, a file that the range moved into history's reach is a conflict. */
  began?: number
}

export interface UndoResult extends RestoreResult {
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
  return await besideWriters((busy) => tryUndo(operation, range, { ...options, busy }, complete))
}

async function tryUndo(
  operation: Operation,
  range: TurnRange,
  { conflicts: choice, reapply, began = 0, busy }: UndoOptions & { busy: Set<string> },
  complete?: CompleteUndo,
): Promise<UndoResult> {
  const { store, tools } = operation
  const unfinished = await readUnfinished(store)
  if (unfinished !== undefined) throw await refusal(operation, unfinished)

  const [before, after] = (await readSnapshots(store, range.before, range.after)) as [
    StoredSnapshot,
    StoredSnapshot,
  ]
  // Only an explicit list of paths permits overwriting.
  const overwrite =
    typeof choice === 'object' && Array.isArray(choice.overwrite) ? new Set(choice.overwrite) : undefined
  const current = await operation.snapshot()
  const steps = reapply
    ? await reapplySteps(store, reapply, before)
    : [{ start: before, end: after, scope: undefined }]
  const involved = [before, after, ...steps.map(({ start }) => start)]

  const plan = (isOverwriting: boolean) => planUndo(operation, current, steps, { isOverwriting, began, busy })
  const blockedIn = async ({ changes, changedAgain, unreadable }: UndoPlan) => {
    const dryRun = { changes: [...changes.values()], busy: changedAgain }
    return sorted([...unreadable, ...(await blockedPlaces(current, dryRun, involved, tools))])
  }

  const chosen = await plan(overwrite !== undefined)
  const blocked = await blockedIn(chosen)
  const conflicts = sorted([...chosen.changedAgain, ...blocked])
  if (overwrite) {
    const isLeaveGiven = blocked.length === 0 && conflicts.every((path) => overwrite.has(path))
    if (!isLeaveGiven) throw new CheckpointConflictError(conflicts, blocked, sorted([...chosen.onlyCopies]))
  } else if (conflicts.length > 0 && choice !== 'keep') {
    // Keeping conflicts blocks more paths than overwriting them would.
    const unavoidable = await blockedIn(await plan(true))
    throw new CheckpointConflictError(conflicts, unavoidable, sorted([...chosen.onlyCopies]))
  }

  const { changes, left } = await undoCanvas({
    store,
    tools,
    current,
    involved,
    lists: chosen.lists,
    changes: [...chosen.changes.values()].filter(({ path }) => !blocked.includes(path)),
    kept: overwrite ? [] : conflicts,
  })
  const result = {
    previous: current.commit,
    changed: sorted(pathsOf(changes)),
    conflicts: sorted([...conflicts, ...left]),
  }
  const finish = async () => complete?.(result, async () => (await operation.snapshot()).commit)
  if (changes.length === 0) await finish()
  else await applyChanges(store, current, { changes, busy, isWhole: false, complete: finish }, tools)
  return result
}

/** One range to take back: from `end` to `start`, all of it or only some paths. */
interface UndoStep {
  start: StoredSnapshot
  end: StoredSnapshot
  scope: Set<string> | undefined
}

/** A reapply reverts the undo, so a file that changed since the undo is a conflict. */
async function reapplySteps(
  store: string,
  reapply: Record<string, string>,
  before: StoredSnapshot,
): Promise<UndoStep[]> {
  const groups = Map.groupBy(Object.entries(reapply), ([, commit]) => commit)
  const targets = await readSnapshots(store, ...groups.keys())
  return [...groups.values()].map((paths, index) => ({
    start: targets[index]!,
    end: before,
    scope: new Set(paths.map(([path]) => path)),
  }))
}

interface UndoPlan {
  changes: Map<string, FileChange>
  changedAgain: Set<string>
  onlyCopies: Set<string>
  /** How the range changed the files that list others. */
  lists: FileChange[]
  /** Files of the range that cannot be read, or are ignored, by now. */
  unreadable: Set<string>
}

interface PlanOptions {
  isOverwriting: boolean
  began: number
  /** Files that another program keeps writing: they are conflicts, as any that changed since the range. */
  busy: Set<string>
}

async function planUndo(
  { store, tools }: Operation,
  current: Snapshot,
  steps: UndoStep[],
  options: PlanOptions,
): Promise<UndoPlan> {
  const plan: UndoPlan = {
    changes: new Map(),
    changedAgain: new Set(),
    onlyCopies: new Set(),
    lists: [],
    unreadable: new Set(),
  }
  for (const step of steps) await planStep(store, tools, current, step, options, plan)
  return plan
}

async function planStep(
  store: string,
  tools: StoreTools,
  current: Snapshot,
  { start, end, scope }: UndoStep,
  { isOverwriting, began, busy }: PlanOptions,
  plan: UndoPlan,
): Promise<void> {
  // Each comparison includes all three snapshots, so that no path that one of them could not read is written or
  // removed.
  const [range, since, back] = await Promise.all([
    compare(store, [start, end], tools),
    compare(store, [end, current, start], tools),
    compare(store, [current, start, end], tools),
  ])
  const inRange = new Set(
    pathsOf(range.changes.filter((change) => (scope ? scope.has(change.path) : isOfOneTurn(change)))),
  )
  // Of what is ignored by now, only the workspace tells.
  const isTold = ({ path, untold }: FileChange, now: FileSide | undefined) =>
    untold !== 'ignored' || (now ? inRange.has(path) : isGone(current, path))
  const present = back.changes.filter((change) => isTold(change, change.from))
  const wanted = present.filter(({ path }) => inRange.has(path))
  const onlyCopies = pathsOf(wanted.filter((change) => isOnlyCopy(current, change, began)))
  const edited: string[] = []
  for (const { path, to } of since.changes.filter((change) => isTold(change, change.to)))
    if (!isNeverConflict(path) && !(await isEmptyBoard(store, path, to))) edited.push(path)
  const asked = new Set([...edited, ...onlyCopies, ...busy])
  const obstaclesOf = findObstacles(present.filter(({ from }) => from))

  const changedAgain = new Set<string>()
  for (const change of wanted) {
    // What the range itself made there goes away with the undo.
    const inTheWay = pathsOf(obstaclesOf(change)).filter((path) => asked.has(path))
    if (!asked.has(change.path) && inTheWay.length === 0) continue
    for (const path of [change.path, ...inTheWay]) changedAgain.add(path)
  }
  const kept = wanted.filter(({ path }) => isOverwriting || !changedAgain.has(path))
  for (const change of [...kept, ...kept.flatMap(obstaclesOf)]) plan.changes.set(change.path, change)
  for (const path of changedAgain) plan.changedAgain.add(path)
  for (const path of onlyCopies) plan.onlyCopies.add(path)
  plan.lists.push(...range.changes.filter(({ path }) => inRange.has(path) && isFileList(path)))

  const unreadable = unread([current])
  const returning = new Set(pathsOf(wanted))
  for (const path of inRange) {
    const isLeftOut = isIgnoredNow(current, path) && !returning.has(path) && !isGone(current, path)
    if (within(path, unreadable) || isLeftOut) plan.unreadable.add(path)
  }
}

/** The times of new files are those of the system's last clock tick. */
const FILE_CLOCK_LAG = 100

/**
 * Whether a file existed before the range began, but was in no snapshot then: it was moved here from an ignored folder,
 * or from outside the project. A file keeps its time of creation when it is moved.
 */
function isOnlyCopy({ root, paths }: Snapshot, { path, to }: FileChange, began: number): boolean {
  const file = fileAt(root, path)
  if (!file || file.since < began) return false
  const stats = lstatIfPresent(paths.resolve(path))
  if (!stats || stats.nlink > 1) return false // a hard link has its content elsewhere too
  const { birthtimeMs, mtimeMs } = stats
  // Windows gives a new file the time of creation of one that had its name a moment ago.
  if (process.platform === 'win32' && to) return false
  // macOS sets it back to an older time of modification, which a file from an archive gets.
  if (process.platform === 'darwin' && birthtimeMs === mtimeMs) return false
  return birthtimeMs > 0 && birthtimeMs < began - FILE_CLOCK_LAG // some file systems have no such time
}

/** Returns a function that finds the current files in the way of a change's path or of its folders. */
function findObstacles(present: FileChange[]): (change: FileChange) => FileChange[] {
  const byPath = new Map(present.map((change) => [change.path, change]))
  const below = new Map<string, FileChange[]>()
  for (const change of present) {
    for (const folder of parents(change.path)) {
      const changes = below.get(folder)
      if (changes) changes.push(change)
      else below.set(folder, [change])
    }
  }
  return ({ path, to }) =>
    to ? [...parents(path).flatMap((folder) => byPath.get(folder) ?? []), ...(below.get(path) ?? [])] : []
}

/** Whether the workspace's `.gitignore` files ignored a path when the snapshot was taken. */
function isIgnoredNow({ root }: Snapshot, path: string): boolean {
  for (const place of [...parents(path), path]) {
    const folder = folderAt(root, parentOf(place))
    if (!folder) return false
    if (folder.rules.ignores(place, place !== path)) return true
  }
  return false
}

function isGone({ paths }: Snapshot, path: string): boolean {
  return lstatIfPresent(paths.resolve(path)) === undefined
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

function pathsOf(changes: FileChange[]): string[] {
  return changes.map(({ path }) => path)
}

/** Deduplicated and sorted by code units, like every list of paths. */
function sorted(paths: string[]): string[] {
  return [...new Set(paths)].sort()
}
