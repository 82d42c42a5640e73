/*
 * Rebuilds a snapshot's trees in the store without touching the workspace: changes are grouped by
 * the first name in their path, each group goes one folder deeper, and a folder's tree is written
 * after those inside it.
 */
import { readCommit, readTree, TREE_MODE, type TreeEntry } from '../checkpoint-objects/read.ts'
import { writeCommit, writeTree } from '../checkpoint-objects/write.ts'
import type { FileSide } from './compare.ts'
import type { StoreTools } from './store-tools.ts'

/** What a snapshot's variant holds at some paths: a stored file, or none. */
export type OtherFiles = Map<string, FileSide | undefined>

/** Stores a snapshot that differs from another one in these files alone. */
export async function storeVariant(
  store: string,
  commit: string,
  files: OtherFiles,
  { objects }: StoreTools,
): Promise<string> {
  // Gives undefined for a folder left empty, so that its parent drops the entry.
  const folder = async (tree: string | undefined, changes: OtherFiles): Promise<string | undefined> => {
    const entries = new Map((tree ? await readTree(store, tree) : []).map((entry) => [entry.name, entry]))
    const byName = Map.groupBy(changes, ([path]) => path.split('/', 1)[0]!)
    for (const [name, group] of byName) {
      const entry = entries.get(name)
      const isFolder = entry?.mode === TREE_MODE
      const below = group.filter(([path]) => path !== name)
      // A change to the name itself counts even when it is undefined, which removes the file.
      const file = below.length < group.length ? changes.get(name) : isFolder ? undefined : entry
      // With "a/b.ts", the call for "a" gets "b.ts".
      const inner = await folder(
        isFolder ? entry.oid : undefined,
        new Map(below.map(([path, side]) => [path.slice(name.length + 1), side])),
      )
      // A folder that still holds something wins over a file of the same name.
      const next: Omit<TreeEntry, 'name'> | undefined = inner ? { mode: TREE_MODE, oid: inner } : file
      if (next) entries.set(name, { name, mode: next.mode, oid: next.oid })
      else entries.delete(name)
    }
    return entries.size > 0 ? await writeTree(store, [...entries.values()], objects) : undefined
  }
  const { tree, unreadable } = await readCommit(store, commit)
  // The commit needs a root tree even when no file remains.
  const root = (await folder(tree, files)) ?? (await writeTree(store, [], objects))
  return await writeCommit(store, root, undefined, unreadable, objects)
}
