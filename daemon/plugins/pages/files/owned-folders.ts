/*
 * Normalises the folders a manifest claims and tells whether a path lies in one of them.
 */
import { isUnder } from '../../../core/files/slash-path.ts'

/** A manifest's folders as project paths. */
export function ownedFolders(projectFiles: readonly string[] = []): string[] {
  // "./levels/" becomes "levels", while "./" becomes empty and is dropped, so it claims nothing.
  return projectFiles.map((folder) => folder.replace(/^\.\//, '').replace(/\/+$/, '')).filter(Boolean)
}

export function isOwned(path: string, owned: readonly string[]): boolean {
  return owned.some((folder) => isUnder(path, folder))
}
