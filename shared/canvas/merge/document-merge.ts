import { sameJson } from '#shared/core/same-json.ts'
import type { CanvasDocument } from '../schemas/canvas-document-schema.ts'
import { MergeConflict, mergeValue, unlessConflict } from './three-way.ts'

/** The largest comparison table of one line matching; a larger one counts as a conflict. */
export const MAX_MERGE_CELLS = 4_000_000

const UNMATCHED = -1

type SettleLines = (base: string[], ours: string[], theirs: string[]) => string[]

export function mergeCanvasDocumentContent(
  base: CanvasDocument,
  local: CanvasDocument,
  remote: CanvasDocument,
): CanvasDocument | undefined {
  if (local.id !== base.id || remote.id !== base.id) return undefined
  return unlessConflict(() => ({
    ...local,
    title: mergeValue(base.title, local.title, remote.title),
    markdown: mergeValue(base.markdown, local.markdown, remote.markdown, mergeLines),
  }))
}

/**
 * Two changes join when a line that both sides kept lies between them; otherwise they must be the same, or `settle` says
 * what becomes of their lines.
 */
export function mergeCanvasLines(
  base: string,
  ours: string,
  theirs: string,
  settle?: SettleLines,
): string | undefined {
  return unlessConflict(() => mergeLines(base, ours, theirs, settle))
}

/** Joins two changes of the same lines. Each may have changed or inserted some right beside those of the other. */
export function joinNeighbouringLines(
  base: string[],
  ours: string[],
  theirs: string[],
  settle: SettleLines,
): string[] {
  const [our, their] = [changesOf(base, ours), changesOf(base, theirs)]
  if (isTorn(our, their) || isTorn(their, our)) return settle(base, ours, theirs)
  return [...base, undefined].flatMap((line, at) => {
    const [mine, other] = [our.inserted[at]!, their.inserted[at]!]
    const inserted = sameJson(mine, other) ? mine : [...other, ...mine]
    if (line === undefined) return inserted
    return [...inserted, ...mergeValue([line], our.lines[at]!, their.lines[at]!, settle)]
  })
}

interface LineChanges {
  /** What became of each line. */
  lines: string[][]
  /** What was inserted before each line, and at the end. */
  inserted: string[][]
  isKept: boolean[]
  /** Whether a line was changed together with others, into more or fewer. */
  isShared: boolean[]
}

function changesOf(base: string[], side: string[]): LineChanges {
  const matches = matchLines(base, side)
  const lines = base.map((line) => [line])
  const inserted: string[][] = Array.from({ length: base.length + 1 }, () => [])
  const isShared = base.map(() => false)
  let [start, sideStart] = [0, 0]
  for (let line = 0; line <= base.length; line++) {
    const match = matches[line] ?? side.length
    if (match === UNMATCHED) continue
    const next = side.slice(sideStart, match)
    if (start === line) inserted[line] = next
    else {
      const isEach = next.length === 0 || next.length === line - start
      for (let at = start; at < line; at++) lines[at] = isEach ? next.slice(at - start, at - start + 1) : []
      if (!isEach) {
        lines[start] = next
        isShared.fill(true, start, line)
      }
    }
    start = line + 1
    sideStart = match + 1
  }
  const isKept = base.map((_, line) => matches[line] !== UNMATCHED)
  return { lines, inserted, isKept, isShared }
}

/** Whether the other side has changed something amid lines that were changed together. */
function isTorn({ isShared }: LineChanges, other: LineChanges): boolean {
  return isShared.some(
    (shared, at) => shared && (!other.isKept[at] || (isShared[at - 1] && other.inserted[at]!.length > 0)),
  )
}

/**
 * Does to `current` what leads from `from` to `to`. Lines that have changed since become those of `to`; what was added
 * right beside them stays.
 */
export function replayCanvasLines({ from, to }: { from: string; to: string }, current: string): string {
  return unlessConflict(() => mergeLines(from, to, current, replaceLines)) ?? to
}

function replaceLines(old: string[], next: string[], current: string[]) {
  const at = current.findIndex((_, start) => old.every((line, offset) => line === current[start + offset]))
  return at === -1 ? next : current.toSpliced(at, old.length, ...next)
}

function mergeLines(baseText: string, ourText: string, theirText: string, join?: SettleLines) {
  const [base, ours, theirs] = [baseText.split('\n'), ourText.split('\n'), theirText.split('\n')]
  const inOurs = matchLines(base, ours)
  const inTheirs = matchLines(base, theirs)

  const merged: string[] = []
  let [baseStart, ourStart, theirStart] = [0, 0, 0]
  for (let line = 0; line <= base.length; line++) {
    // One past the last line stands for the ends of the three texts.
    const ourLine = inOurs[line] ?? ours.length
    const theirLine = inTheirs[line] ?? theirs.length
    if (ourLine === UNMATCHED || theirLine === UNMATCHED) continue

    const stretch = mergeValue(
      base.slice(baseStart, line),
      ours.slice(ourStart, ourLine),
      theirs.slice(theirStart, theirLine),
      join,
    )
    for (const each of stretch) merged.push(each)
    if (line < base.length) merged.push(base[line]!)
    baseStart = line + 1
    ourStart = ourLine + 1
    theirStart = theirLine + 1
  }
  return merged.join('\n')
}

/** For each base line, the line of `other` that it stays as: a longest common subsequence. */
function matchLines(base: readonly string[], other: readonly string[]) {
  const matches = new Int32Array(base.length).fill(UNMATCHED)
  let [start, baseEnd, otherEnd] = [0, base.length, other.length]
  for (; start < baseEnd && start < otherEnd && base[start] === other[start]; start++) matches[start] = start
  while (baseEnd > start && otherEnd > start && base[baseEnd - 1] === other[otherEnd - 1]) {
    matches[--baseEnd] = --otherEnd
  }

  const rows = baseEnd - start
  const columns = otherEnd - start
  if (rows * columns > MAX_MERGE_CELLS) throw new MergeConflict()
  const equal = (row: number, column: number) => base[start + row] === other[start + column]
  const counts = new Uint32Array((rows + 1) * (columns + 1))
  const count = (row: number, column: number) => counts[row * (columns + 1) + column]!
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = columns - 1; column >= 0; column--) {
      counts[row * (columns + 1) + column] = equal(row, column)
        ? count(row + 1, column + 1) + 1
        : Math.max(count(row + 1, column), count(row, column + 1))
    }
  }

  for (let row = 0, column = 0; row < rows && column < columns;) {
    if (equal(row, column)) matches[start + row++] = start + column++
    else if (count(row + 1, column) >= count(row, column + 1)) row++
    else column++
  }
  return matches
}
