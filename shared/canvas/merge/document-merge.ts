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

/**
 * Joins two changes of the same lines where each changed lines of its own or inserted some, even side by side;
 * `undefined` where that can't be told apart.
 */
export function joinNeighbouringLines(
  base: string[],
  ours: string[],
  theirs: string[],
): string[] | undefined {
  const [our, their] = [ours, theirs].map((side) => changesOf(base, side))
  return unlessConflict(() => {
    const joined: string[] = []
    for (const [at, line] of [...base, undefined].entries()) {
      const [mine, other] = [our!.inserted[at]!, their!.inserted[at]!]
      if ((our!.isInside[at] && other.length > 0) || (their!.isInside[at] && mine.length > 0))
        throw new MergeConflict()
      joined.push(...other, ...(sameJson(mine, other) ? [] : mine))
      if (line !== undefined) joined.push(...mergeValue([line], our!.lines[at]!, their!.lines[at]!))
    }
    return joined
  })
}

/** What became of each line, and what was inserted before it. */
function changesOf(base: string[], side: string[]) {
  const matches = matchLines(base, side)
  const lines = base.map((line) => [line])
  const inserted = Array.from({ length: base.length + 1 }, (): string[] => [])
  /** Whether a line was changed together with the one before it. */
  const isInside = inserted.map(() => false)
  let [start, sideStart] = [0, 0]
  for (let line = 0; line <= base.length; line++) {
    const match = matches[line] ?? side.length
    if (match === UNMATCHED) continue
    const next = side.slice(sideStart, match)
    const count = line - start
    if (count === 0) inserted[line] = next
    // As many lines as before: each was changed by itself.
    else if (next.length === count) for (let at = 0; at < count; at++) lines[start + at] = [next[at]!]
    else {
      for (let at = start; at < line; at++) lines[at] = []
      lines[start] = next
      if (next.length > 0) isInside.fill(true, start + 1, line)
    }
    start = line + 1
    sideStart = match + 1
  }
  return { lines, inserted, isInside }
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
