import { parents } from '../../core/files/slash-path.ts'

/**
 * Folds case and Unicode normalization, since many file systems ignore them. Where one doesn't, folding only makes more
 * paths be left alone.
 */
export function folded(path: string): string {
  return path.normalize('NFC').toLowerCase()
}

/** The places that at least one of these snapshots could not read. */
export function unread(snapshots: { unreadable: string[] }[]): Set<string> {
  return new Set(snapshots.flatMap(({ unreadable }) => unreadable.map(folded)))
}

export function within(path: string, places: Set<string>): boolean {
  return places.size > 0 && [path, ...parents(path)].some((place) => places.has(folded(place)))
}
