import { parentOf, parents } from '../../core/files/slash-path.ts'
import { lstatIfPresent } from '../checkpoint-objects/file-signature.ts'
import { mergeCanvasFile } from './canvas-merge.ts'
import { isEmptyBoard, isFileList, isNeverConflict } from './canvas-undo.ts'
import {
  compare,
  type FileChange,
  type FileSide,
  pathsOf,
  type StoredSnapshot,
  withinTurn,
} from './compare.ts'
import type { FileClock } from './file-clock.ts'
import { fileAt, folderAt } from './recorded-folder.ts'
import type { Snapshot } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'
import { unread, within } from './unread-places.ts'

/** One range to take back: from `end` to `start`, all of it or only some paths. */
export interface UndoStep {
  start: StoredSnapshot
  end: StoredSnapshot
  scope: Set<string> | undefined
  /** Files to ask about even if nobody has changed them since. */
  asked: string[]
  /** Files that an earlier undo took back. They are left alone, since what has changed in them meanwhile is others' work. */
  undone: Set<string>
}

export interface UndoPlan {
  changes: Map<string, FileChange>
  changedAgain: Set<string>
  onlyCopies: Set<string>
  /** Files of the canvas that keep what others changed in them. */
  merged: Set<string>
  /** By the path of a merged board, the nodes that were changed again. */
  nodes: Map<string, string[]>
  /** How the range changed the files that list others. */
  lists: FileChange[]
  /** Files of the range that cannot be read, or are ignored, by now. */
  unreadable: Set<string>
}

interface PlanOptions {
  isOverwriting: boolean
  began: number
  clock: FileClock
  /** Files that another program keeps writing: they are conflicts, as any that changed since the range. */
  busy: Set<string>
}

/** Decides from the snapshots alone what an undo changes and what it asks about. */
export async function planUndo(
  { store, tools }: { store: string; tools: StoreTools },
  current: Snapshot,
  steps: UndoStep[],
  options: PlanOptions,
): Promise<UndoPlan> {
  const plan: UndoPlan = {
    changes: new Map(),
    changedAgain: new Set(),
    onlyCopies: new Set(),
    merged: new Set(),
    nodes: new Map(),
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
  { start, end, scope, asked: alwaysAsked, undone }: UndoStep,
  { isOverwriting, began, clock, busy }: PlanOptions,
  plan: UndoPlan,
): Promise<void> {
  // Each comparison includes all three snapshots, so that no path that one of them could not read is written or
  // removed.
  const range = await compare(store, [start, end], tools, scope ? undefined : withinTurn)
  const inRange = new Set(pathsOf(range.changes).filter((path) => !scope || scope.has(path)))
  const places = new Set([...inRange].flatMap((path) => [...parents(path), path]))
  const [since, back] = await Promise.all([
    compare(store, [end, current, start], tools, ({ path }) => places.has(path)),
    compare(store, [current, start, end], tools, ({ path }) => places.has(path)),
  ])
  // Of what is ignored by now, only the workspace tells.
  const isTold = ({ path, untold }: FileChange, now: FileSide | undefined) =>
    untold !== 'ignored' || (now ? inRange.has(path) : isGone(current, path))
  const present = back.changes.filter((change) => isTold(change, change.from))
  const edited = new Map<string, FileChange>()
  for (const change of since.changes.filter((change) => isTold(change, change.to))) {
    if (!isNeverConflict(change.path)) edited.set(change.path, change)
  }
  const wanted = present.filter(({ path }) => inRange.has(path) && !(undone.has(path) && edited.has(path)))
  const onlyCopies = pathsOf(wanted.filter((change) => isOnlyCopy(current, change, { began, clock })))
  const asked = new Set([...edited.keys(), ...alwaysAsked, ...onlyCopies, ...busy])
  const obstaclesOf = findObstacles(present.filter(({ from }) => from))

  const changes: FileChange[] = []
  for (const change of wanted) {
    const { path } = change
    // What the range itself made there goes away with the undo.
    const inTheWay = pathsOf(obstaclesOf(change)).filter((obstacle) => asked.has(obstacle))
    if (!asked.has(path) && inTheWay.length === 0) {
      changes.push(change)
      continue
    }
    const isAsked = alwaysAsked.includes(path)
    const isWhole = onlyCopies.includes(path) || busy.has(path) || (isAsked && !isOverwriting)
    const edit = isWhole ? undefined : edited.get(path)
    const merged = edit && (await mergeEdited(store, tools, change, edit, isOverwriting))
    if (merged) {
      plan.merged.add(path)
      if (merged.isConflict || isAsked) plan.changedAgain.add(path)
      if (merged.nodes.length > 0) plan.nodes.set(path, merged.nodes)
      if (merged.file !== change.from) changes.push({ ...change, to: merged.file })
      continue
    }
    const isLost = inTheWay.length > 0 || !(await isEmptyBoard(store, path, edit?.to))
    if (isLost) for (const each of [path, ...inTheWay]) plan.changedAgain.add(each)
    if (isOverwriting || !isLost) changes.push(change)
  }
  for (const change of [...changes, ...changes.flatMap(obstaclesOf)]) plan.changes.set(change.path, change)
  for (const path of onlyCopies) plan.onlyCopies.add(path)
  plan.lists.push(...range.changes.filter(({ path }) => inRange.has(path) && isFileList(path)))

  const unreadable = unread([current])
  const returning = new Set(pathsOf(wanted))
  for (const path of inRange) {
    const isLeftOut = isIgnoredNow(current, path) && !returning.has(path) && !isGone(current, path)
    if (within(path, unreadable) || isLeftOut) plan.unreadable.add(path)
  }
}

/** Takes a change back and leaves what others changed in the same file. */
async function mergeEdited(
  store: string,
  tools: StoreTools,
  { path, from, to }: FileChange,
  edit: FileChange,
  isOverwriting: boolean,
) {
  if (!from) return undefined
  const versions = { base: edit.from, ours: from, theirs: to }
  return await mergeCanvasFile(store, path, versions, isOverwriting ? 'theirs' : 'ours', tools)
}

/** The times of new files are those of the system's last clock tick. */
const FILE_CLOCK_LAG = 100

/**
 * Whether a file existed before the range began, but was in no snapshot then: it was moved here from an ignored folder,
 * or from outside the project. A file keeps its time of creation when it is moved.
 */
function isOnlyCopy(
  { root, paths }: Snapshot,
  { path, to }: FileChange,
  { began, clock }: Pick<PlanOptions, 'began' | 'clock'>,
): boolean {
  const file = fileAt(root, path)
  if (!file || file.since < began) return false
  const stats = lstatIfPresent(paths.resolve(path))
  if (!stats || stats.nlink > 1) return false // a hard link has its content elsewhere too
  const { birthtimeMs, mtimeMs } = stats
  // Windows gives a new file the time of creation of one that had its name a moment ago.
  if (process.platform === 'win32' && to) return false
  // macOS sets it back to an older time of modification, which a file from an archive gets.
  if (process.platform === 'darwin' && birthtimeMs === mtimeMs) return false
  const latest = birthtimeMs + clock.offset + clock.uncertainty
  return birthtimeMs > 0 && latest < began - FILE_CLOCK_LAG // some file systems have no such time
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

export function isGone({ paths }: Snapshot, path: string): boolean {
  return lstatIfPresent(paths.resolve(path)) === undefined
}
