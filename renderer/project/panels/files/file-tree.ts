import type { WorkspaceFile } from '#shared/projects/workspace-files.ts'
import { searchText } from '../../../ui/behavior/search-text.ts'

export interface FileNode {
  path: string
  name: string
  /** Only a folder has them; one that isn't loaded yet has none. */
  children?: FileNode[]
}

/** Folders before files, each by name. */
export function buildFileTree(files: readonly Pick<WorkspaceFile, 'path' | 'directory'>[]): FileNode[] {
  const root: FileNode[] = []
  const folders = new Map([['', root]])
  const add = (path: string, children?: FileNode[]) => {
    const cut = path.lastIndexOf('/')
    folder(parentFolder(path)).push({ path, name: path.slice(cut + 1), children })
  }
  const folder = (path: string) => {
    let children = folders.get(path)
    if (!children) {
      folders.set(path, (children = []))
      add(path, children)
    }
    return children
  }
  for (const { path, directory } of files) {
    if (directory) folder(path)
    else add(path)
  }
  const collator = new Intl.Collator()
  for (const nodes of folders.values())
    nodes.sort((a, b) => Number(!a.children) - Number(!b.children) || collator.compare(a.name, b.name))
  return root
}

/** The files and folders whose own name contains the text. A matching folder doesn't bring its other entries. */
export function filterFiles(files: readonly WorkspaceFile[], text: string) {
  const wanted = searchText(text)
  return files.flatMap((file): Pick<WorkspaceFile, 'path' | 'directory'> | [] => {
    if (!searchText(file.path).includes(wanted)) return []
    const names = file.path.split('/')
    const last = names.findLastIndex((name) => searchText(name).includes(wanted))
    if (last === -1) return []
    return last === names.length - 1 ? file : { path: names.slice(0, last + 1).join('/'), directory: true }
  })
}

/** Empty for the workspace's root. */
export function parentFolder(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

/** Innermost first, without the root. */
export function ancestorFolders(path: string): string[] {
  const parent = parentFolder(path)
  return parent ? [parent, ...ancestorFolders(parent)] : []
}

/** What a file action did: a rename has both paths, a delete only `from`, a new file only `to`. */
export interface PathMove {
  from?: string
  to?: string
}

/** The path that is selected after a file action. */
export function followPathMove(path: string | undefined, { from, to }: PathMove): string | undefined {
  if (from === undefined) return to ?? path
  if (path !== from && !path?.startsWith(`${from}/`)) return path
  return to && to + path.slice(from.length)
}
