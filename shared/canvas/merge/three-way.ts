import { ownEntry } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'

/** Ends the whole merge; `unlessConflict` catches it. */
export class MergeConflict extends Error {}

export function unlessConflict<T>(merge: () => T): T | undefined {
  try {
    return merge()
  } catch (error) {
    if (error instanceof MergeConflict) return undefined
    throw error
  }
}

/** Takes the side that changed. When both changed differently, `join` decides; without one that is a conflict. */
export function mergeValue<T>(base: T, local: T, remote: T, join?: (base: T, local: T, remote: T) => T): T {
  if (sameJson(base, remote) || sameJson(local, remote)) return local
  if (sameJson(base, local)) return remote
  if (!join) throw new MergeConflict()
  return join(base, local, remote)
}

/** Merges an object member by member; a member whose merged value is absent is left out. */
export function mergeMembers<T extends Record<string, unknown>>(
  base: T,
  local: T,
  remote: T,
  mergeMember: (base: unknown, local: unknown, remote: unknown, name: string) => unknown = (a, b, c) =>
    mergeValue(a, b, c),
): T {
  const names = new Set([base, local, remote].flatMap(Object.keys))
  const entries = [...names].map((name) => [
    name,
    mergeMember(ownEntry(base, name), ownEntry(local, name), ownEntry(remote, name), name),
  ])
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}

export function indexById<Item extends { id: string }>(items: readonly Item[]): Map<string, Item> {
  const index = new Map<string, Item>()
  for (const item of items) index.set(item.id, item)
  return index
}
