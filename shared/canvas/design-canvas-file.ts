const OWN_FILES = ['index.json', 'assets.json', 'jobs.json', 'AGENTS.md', 'README.md']
const OWN_FOLDERS: Readonly<Record<string, string>> = {
  boards: '.json',
  editor: '.json',
  tables: '.json',
  documents: '.md',
  schemas: '.schema.json',
}

/** Whether a workspace path, as its list of names, is one of the files that the canvas keeps: none of the game's. */
export function isDesignCanvasFile([root, folder = '', name, ...deeper]: readonly string[]): boolean {
  if (root !== 'canvas' || deeper.length > 0) return false
  if (name === undefined) return OWN_FILES.includes(folder)
  return Object.hasOwn(OWN_FOLDERS, folder) && !name.includes('/') && name.endsWith(OWN_FOLDERS[folder]!)
}
