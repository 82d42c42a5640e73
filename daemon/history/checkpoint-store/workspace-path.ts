// Paths here are relative to the workspace, with "/" between names; the workspace itself is the empty path.

/** A path for each of its folders, from the top down. */
export function parents(path: string): string[] {
  const names = path.split('/')
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join('/'))
}

export function parentOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

export function joinPath(folder: string, name: string): string {
  return folder === '' ? name : `${folder}/${name}`
}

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
