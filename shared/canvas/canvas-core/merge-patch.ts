import { isRecord, ownEntry } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { CanvasOpError } from './canvas-op-error.ts'

/** A JSON Merge Patch (RFC 7396): objects merge, `null` removes, anything else replaces. */
export type MergePatch = Record<string, unknown>

/** Far above the seven levels of the deepest valid operation. */
const MAX_DEPTH = 32

/** The patched copy of the target, and the patch that turns the copy back into the target. */
export function mergePatch<Target extends object>(
  target: Target | undefined,
  patch: MergePatch,
): { value: Target; undo: MergePatch } {
  refuseDeepNesting(patch)
  const { value, undo } = applyPatch({ ...target }, patch)
  return { value: value as Target, undo } // the caller validates what the patch made of it
}

/** Returns `undefined` when both hold the same data. Lists are replaced whole. */
export function mergePatchBetween(from: MergePatch, to: MergePatch): MergePatch | undefined {
  const entries: [string, unknown][] = Object.keys(from)
    .filter((key) => from[key] !== undefined && ownEntry(to, key) === undefined)
    .map((key) => [key, null])
  for (const [key, after] of Object.entries(to)) {
    const before = ownEntry(from, key)
    if (sameJson(before, after) || after === undefined) continue
    entries.push([key, isRecord(before) && isRecord(after) ? mergePatchBetween(before, after) : after])
  }
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

/** `JSON.parse` accepts any depth, but patching, comparing and `JSON.stringify` overflow the stack on it. */
export function refuseDeepNesting(value: unknown, depth = 0): void {
  if (typeof value !== 'object' || value === null) return
  if (depth === MAX_DEPTH)
    throw new CanvasOpError(`A change can't be nested more than ${MAX_DEPTH} levels deep`)
  for (const member of Object.values(value)) refuseDeepNesting(member, depth + 1)
}

function applyPatch(target: MergePatch, patch: MergePatch) {
  const value = { ...target }
  const undo: MergePatch = {}
  for (const [key, change] of Object.entries(patch)) {
    if (key === '__proto__') throw new CanvasOpError("A patch can't set __proto__")
    const before = ownEntry(target, key)
    if (change === undefined || (change === null && before === undefined)) continue

    undo[key] = before ?? null
    if (change === null) delete value[key]
    else if (!isRecord(change)) value[key] = change
    else {
      const inner = applyPatch(isRecord(before) ? before : {}, change)
      value[key] = inner.value
      if (isRecord(before)) undo[key] = inner.undo
    }
  }
  return { value, undo }
}
