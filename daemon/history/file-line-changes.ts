/*
 * Turns what a file tool stored with its result into line counts and a preview of the diff. A
 * unified patch or an older numbered diff is read row by row into one `DiffPreview`, which counts
 * each changed line but keeps only as many as its limits allow. Unreadable input leaves the result
 * without a preview and never throws. `changeText` decides separately whether content can be
 * treated as text at all.
 */
import type { FileDiff } from '#shared/agent/turns.ts'
import type { DiffLine, LineCounts } from '#shared/core/line-diff.ts'

/** The largest content whose lines are counted. */
export const MAX_CHANGE_BYTES = 256 * 1024
const MAX_PREVIEW_LINES = 300
const MAX_PREVIEW_CHARS = 32 * 1024

/** What a file tool of the agent stores with its result. */
export interface FileToolDetails {
  /** A unified patch. */
  patch?: unknown
  /** A diff with line numbers: the form of older results. */
  diff?: unknown
  /**
   * The tool's own counts, which win over counted rows if both numbers are valid.
   */
  lineChanges?: unknown
}

export interface FileChangeMetadata {
  lineChanges?: LineCounts
  fileDiff?: FileDiff
}

/** The content as text, or `undefined` when it is binary, too large or absent. */
export function changeText(content: Uint8Array | undefined): string | undefined {
  // The length is compared before the search for a zero byte, so content over the limit is neither
  // scanned nor decoded.
  if (!content || content.length > MAX_CHANGE_BYTES || content.includes(0)) return undefined
  try {
    // Without `fatal`, invalid bytes would turn into replacement characters and binary content
    // would pass as text.
    return new TextDecoder('utf-8', { fatal: true }).decode(content)
  } catch {
    return undefined // not UTF-8
  }
}

/** The changed lines that an agent's file tool reports: whole counts, and a bounded preview. */
export function fileChangeMetadata(details: FileToolDetails | undefined): FileChangeMetadata {
  const preview = new DiffPreview()
  const { patch, diff, lineChanges } = details ?? {}
  let valid = false
  // A string in `patch` settles the form: `diff` is ignored then, even if the patch proves
  // unreadable.
  if (typeof patch === 'string') valid = readPatch(patch, preview)
  else if (typeof diff === 'string') valid = readNumberedDiff(diff, preview)

  const counts = isLineCounts(lineChanges)
    ? { added: lineChanges.added, removed: lineChanges.removed }
    : valid && preview.counts
  return { ...(counts && { lineChanges: counts }), ...(valid && { fileDiff: preview.fileDiff() }) }
}

function isLineCounts(value: unknown): value is LineCounts {
  if (typeof value !== 'object' || value === null) return false
  return ['added', 'removed'].every((side) => {
    const count: unknown = Reflect.get(value, side)
    return Number.isSafeInteger(count) && Number(count) >= 0
  })
}

/** Counts every line that is added to it and keeps the first ones. */
class DiffPreview {
  counts: LineCounts = { added: 0, removed: 0 }
  #hunks: DiffLine[][] = []
  /**
   * The hunk that takes the next line, or `undefined` when that line must start a new one.
   */
  #hunk: DiffLine[] | undefined
  #lines = 0
  #characters = 0
  #truncated = false

  endHunk() {
    this.#hunk = undefined
  }

  add(line: DiffLine) {
    if (line.kind !== 'same') this.counts[line.kind]++
    // Characters left for the preview. With 10 left, a line of 25 is cut to 10 and marks the
    // preview as truncated; the line after it finds no room and is dropped, even if it is empty.
    const room = MAX_PREVIEW_CHARS - this.#characters
    if (line.text.length > room) this.#truncated = true
    if (this.#lines === MAX_PREVIEW_LINES || room === 0) {
      this.#truncated = true
      return
    }
    // A hunk is created with its first kept line, so ending one twice or reaching the limit leaves
    // no empty hunk behind.
    if (!this.#hunk) this.#hunks.push((this.#hunk = []))
    const text = line.text.slice(0, room)
    this.#hunk.push({ ...line, text })
    this.#lines++
    this.#characters += text.length
  }

  fileDiff(): FileDiff {
    return { hunks: this.#hunks, ...(this.#truncated && { truncated: true }) }
  }
}

/** Whether the text is a patch at all. */
function readPatch(patch: string, preview: DiffPreview): boolean {
  // An empty patch is valid and means no changes. Other text needs a file header at its start or a
  // hunk header somewhere.
  let valid = patch === '' || patch.startsWith('--- ')
  // Stays false until the first hunk header, or the rows `--- a` and `+++ b` would count as a
  // removed and an added line.
  let isOpen = false
  let before = 0
  let after = 0
  for (const row of patch.split('\n')) {
    const header = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(row)
    if (header) {
      before = Number(header[1])
      after = Number(header[2])
      preview.endHunk()
      valid = isOpen = true
      continue
    }
    const kind = isOpen && kindOfSign(row[0])
    if (!kind) continue
    const text = row.slice(1)
    // Each kind advances only the sides it exists on. After `@@ -4,2 +4,2 @@`, the rows ` x`,
    // `-y`, `+z` give x 4 and 4, y 5 before, and z 5 after.
    if (kind === 'added') preview.add({ kind, text, after: after++ })
    else if (kind === 'removed') preview.add({ kind, text, before: before++ })
    else preview.add({ kind, text, before: before++, after: after++ })
  }
  return valid
}

function readNumberedDiff(diff: string, preview: DiffPreview): boolean {
  let valid = false
  for (const row of diff.split('\n')) {
    if (/^\s+\.\.\.$/.test(row)) {
      preview.endHunk()
      continue
    }
    // A row that doesn't match yields an empty array, so the sign is undefined and the row is
    // skipped.
    const [, sign, digits, text] = /^([ +-])\s*(\d+) (.*)$/.exec(row) ?? []
    const kind = kindOfSign(sign)
    if (!kind || text === undefined) continue
    valid = true
    const number = Number(digits)
    // An unchanged row carries only its old number; the new one is shifted by the lines added and
    // removed so far. These are the whole counts, so the shift doesn't depend on the preview's
    // limits.
    const { added, removed } = preview.counts
    if (kind === 'added') preview.add({ kind, text, after: number })
    else if (kind === 'removed') preview.add({ kind, text, before: number })
    else preview.add({ kind, text, before: number, after: number + added - removed })
  }
  return valid
}

function kindOfSign(sign: string | undefined): DiffLine['kind'] | undefined {
  if (sign === '+') return 'added'
  if (sign === '-') return 'removed'
  // An empty row has no first character and gets no kind, so callers skip it.
  return sign === ' ' ? 'same' : undefined
}
