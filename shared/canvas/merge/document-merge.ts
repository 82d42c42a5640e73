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
