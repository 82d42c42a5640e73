export interface LineCounts {
  added: number
  removed: number
}

export interface DiffLine {
  kind: 'same' | 'removed' | 'added'
  text: string
  before?: number
  after?: number
}

/** Unchanged lines shown on either side of a change. */
const CONTEXT_LINES = 3
/** The most removed and added lines together that the comparison looks for. */
const MAX_EDITS = 2_000
/** Bounds the work for texts with many repeated lines. */
const MAX_STEPS = 20_000_000

type Step = DiffLine['kind']

/** The hunks that turn one text into another. Line endings are not compared. */
export function lineDiff(before: string, after: string): DiffLine[][] {
  return toHunks(compareLines(splitLines(before), splitLines(after)))
}

/** Counts exactly the changed lines that `lineDiff` shows. */
export function countLineChanges(before: string, after: string): LineCounts {
  const counts = { added: 0, removed: 0 }
  for (const { kind } of compareLines(splitLines(before), splitLines(after))) {
    if (kind !== 'same') counts[kind]++
  }
  return counts
}

function splitLines(text: string): string[] {
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop()
  return lines
}

function compareLines(before: string[], after: string[]): DiffLine[] {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++

  const lines: DiffLine[] = []
  let x = 0
  let y = 0
  const emit = (kind: Step) => {
    if (kind === 'added') lines.push({ kind, text: after[y]!, after: ++y })
    else if (kind === 'removed') lines.push({ kind, text: before[x]!, before: ++x })
    else lines.push({ kind, text: before[x]!, before: ++x, after: ++y })
  }

  while (x < start) emit('same')
  findEdits(before.slice(start, before.length - end), after.slice(start, after.length - end)).forEach(emit)
  // Without edits the whole middle is shown replaced.
  while (x < before.length - end) emit('removed')
  while (y < after.length - end) emit('added')
  while (x < before.length) emit('same')
  return lines
}

/**
 * The fewest removed and added lines, in order: E. Myers, "An O(ND) Difference Algorithm and Its Variations", 1986.
 * Returns nothing where that would take too long.
 */
function findEdits(before: string[], after: string[]): Step[] {
  const n = before.length
  const m = after.length
  if (n === 0 || m === 0 || Math.abs(n - m) > MAX_EDITS) return []

  const maxEdits = Math.min(n + m, MAX_EDITS)
  const origin = maxEdits + 1
  const furthest = new Int32Array(2 * origin + 1) // by diagonal x - y, from -origin to origin
  const rounds: Int32Array[] = [] // after d edits, the diagonals -d to d
  let steps = 0
  for (let edits = 0; edits <= maxEdits; edits++) {
    for (let diagonal = -edits; diagonal <= edits; diagonal += 2) {
      const left = furthest[origin + diagonal - 1]!
      const above = furthest[origin + diagonal + 1]!
      let x = isAddition(edits, diagonal, left, above) ? above : left + 1
      const from = x
      while (x < n && x - diagonal < m && before[x] === after[x - diagonal]) x++
      steps += 1 + x - from
      if (steps > MAX_STEPS) return []
      furthest[origin + diagonal] = x
      if (x >= n && x - diagonal >= m) return walkBack(rounds, n, m)
    }
    rounds.push(furthest.slice(origin - edits, origin + edits + 1))
  }
  return []
}

function isAddition(edits: number, diagonal: number, left: number, above: number): boolean {
  return diagonal === -edits || (diagonal !== edits && left < above)
}

function walkBack(rounds: Int32Array[], n: number, m: number): Step[] {
  const path: Step[] = []
  let x = n
  let y = m
  for (let edits = rounds.length; edits > 0; edits--) {
    const round = rounds[edits - 1]!
    const at = (diagonal: number) => round[diagonal + edits - 1] ?? 0
    const diagonal = x - y
    const added = isAddition(edits, diagonal, at(diagonal - 1), at(diagonal + 1))
    const fromX = added ? at(diagonal + 1) : at(diagonal - 1)
    const fromY = fromX - (added ? diagonal + 1 : diagonal - 1)
    for (let same = x - (added ? fromX : fromX + 1); same > 0; same--) path.push('same')
    path.push(added ? 'added' : 'removed')
    x = fromX
    y = fromY
  }
  for (; x > 0; x--) path.push('same')
  return path.reverse()
}

function toHunks(lines: DiffLine[]): DiffLine[][] {
  const windows: { from: number; to: number }[] = []
  lines.forEach(({ kind }, index) => {
    if (kind === 'same') return
    const from = Math.max(0, index - CONTEXT_LINES)
    const to = Math.min(lines.length, index + CONTEXT_LINES + 1)
    const last = windows.at(-1)
    if (last && from <= last.to) last.to = to
    else windows.push({ from, to })
  })
  return windows.map(({ from, to }) => lines.slice(from, to))
}
