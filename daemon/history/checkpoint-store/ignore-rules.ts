import { joinPath, parentOf } from '../../core/files/slash-path.ts'
import { readObject } from '../checkpoint-objects/read.ts'
import { writeObjectAtOnce } from '../checkpoint-objects/write.ts'
import { type FileChange, type FileSide, storedNames, type StoredSnapshot } from './compare.ts'
import { gitignoreRules } from './coverage.ts'
import { allFolders, folderAt } from './recorded-folder.ts'
import { FOLDER_KIND, NOT_LOOKED_AT } from './scan-entries.ts'
import type { Snapshot } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'

/**
 * Where a `.gitignore` file is put back, adds what its later rules hid, such as a new file of keys or installed
 * packages: no snapshot holds it, so nothing takes it away, and the next commit would take it in. It is added by its
 * path, since a rule such as "*.txt" would also hide the person's files.
 */
export async function keepHidden(
  { store, tools }: { store: string; tools: StoreTools },
  { current, target }: { current: Snapshot; target: StoredSnapshot },
  changes: FileChange[],
): Promise<FileChange[]> {
  const read = async (file: FileSide | undefined) =>
    file ? (await readObject(store, file.oid, 'blob')).toString('utf8') : ''
  const kept = changes.map(async (change) => {
    const { path, from, to } = change
    if (!from || !`/${path}`.endsWith('/.gitignore')) return change
    const base = parentOf(path)
    const [now, next] = await Promise.all([read(from), read(to)])
    const hidden: string[] = []
    for (const [place, names] of uncovered(current, base, { now, next })) {
      const recorded = await storedNames(store, target.tree, place)
      hidden.push(
        ...names.filter((name) => !recorded.has(name)).map((name) => ruleFor(joinPath(place, name), base)),
      )
    }
    if (hidden.length === 0) return change

    const lines = next.split('\n')
    const text = [...lines.slice(0, lines.at(-1) === '' ? -1 : undefined), ...hidden.sort(), ''].join('\n')
    if (text === now) return undefined
    const oid = await writeObjectAtOnce(store, 'blob', Buffer.from(text), tools.objects)
    return { ...change, to: { oid, mode: from.mode } }
  })
  return (await Promise.all(kept)).filter((change) => change !== undefined)
}

/** What a `.gitignore` file hides now and wouldn't with its next text: names by their folder. */
function uncovered(
  { root }: Snapshot,
  base: string,
  { now, next }: { now: string; next: string },
): [string, string[]][] {
  const folder = folderAt(root, base)
  if (!folder) return []
  const rules = (text: string) => folder.inherited.within(base, gitignoreRules(Buffer.from(text)))
  const [rulesNow, rulesNext] = [rules(now), rules(next)]
  const found = Array.from(allFolders(folder, base), ([place, { leftOut }]): [string, string[]] => {
    const names = Array.from(leftOut).filter(([name, kind]) => {
      const isPackages = name === 'node_modules' // no snapshot looks at them, but git does
      if (kind === NOT_LOOKED_AT && !isPackages) return false
      const path = joinPath(place, name)
      const isFolder = kind === FOLDER_KIND || isPackages
      return rulesNow.names(path, isFolder) && !rulesNext.names(path, isFolder)
    })
    return [place, names.map(([name]) => name)]
  })
  return found.filter(([, names]) => names.length > 0)
}

function ruleFor(path: string, base: string) {
  const relative = base === '' ? path : path.slice(base.length + 1)
  return `/${relative.replace(/[\\*?[\]]| $/g, '\\$&').replaceAll('\n', '?')}`
}
