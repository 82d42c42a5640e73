/** A manifest's folders as project paths. */
export function ownedFolders(projectFiles: readonly string[] = []): string[] {
  return projectFiles.map((folder) => folder.replace(/^\.\//, '').replace(/\/+$/, '')).filter(Boolean)
}

export function isOwned(path: string, owned: readonly string[]): boolean {
  return owned.some((folder) => isUnder(path, folder))
}

/** Whether `path` is `folder` itself or lies inside it. */
export function isUnder(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`)
}
