import { joinPath, parentOf } from '../../core/files/slash-path.ts'
import { readObject } from '../checkpoint-objects/read.ts'
import { writeObjectAtOnce } from '../checkpoint-objects/write.ts'
import type { FileChange, FileSide } from './compare.ts'
import { GitignoreRules, gitignoreRules } from './coverage.ts'
import { allFolders, folderAt } from './recorded-folder.ts'
import { FOLDER_KIND, NOT_LOOKED_AT } from './scan-entries.ts'
import type { Snapshot } from './snapshot.ts'
import type { StoreTools } from './store-tools.ts'

/**
 * Keeps the rules of a `.gitignore` file that hide something which stays, such as a new file of keys or installed
 * packages: no snapshot holds it, so nothing takes it away, and the next commit would take it in.
 */
export async function keepRulesInUse(
  { store, tools }: { store: string; tools: StoreTools },
  current: Snapshot,
  changes: FileChange[],
): Promise<FileChange[]> {
  const read = async (file: FileSide | undefined) =>
    file ? (await readObject(store, file.oid, 'blob')).toString('utf8') : ''
  const kept = changes.map(async (change) => {
    const { path, from, to } = change
    if (!from || !`/${path}`.endsWith('/.gitignore')) return change
    const [now, next] = await Promise.all([read(from), read(to)])
    const uncovered = uncoveredBy(next, parentOf(path), current)
    const lines = next.split('\n')
    const dropped = now.split('\n').filter((line) => !lines.includes(line))
    const hiding = dropped.filter((line) => uncovered.some(isHiddenBy(line, path)))
    // Without its exceptions, a rule such as "*" would hide the whole project.
    const isException = (line: string) =>
      line.startsWith('!') && hiding.some((rule) => isHiddenBy(rule, path)(excepted(line, path)))
    const inUse = dropped.filter((line) => hiding.includes(line) || isException(line))
    if (inUse.length === 0) return change

    const text = [...lines.slice(0, lines.at(-1) === '' ? -1 : undefined), ...inUse, ''].join('\n')
    if (text === now) return undefined
    const oid = await writeObjectAtOnce(store, 'blob', Buffer.from(text), tools.objects)
    return { ...change, to: { oid, mode: from.mode } }
  })
  return (await Promise.all(kept)).filter((change) => change !== undefined)
}

interface Entry {
  path: string
  isFolder: boolean
}

/** What is ignored below a folder, and would not be with this text in its `.gitignore`. */
function uncoveredBy(text: string, base: string, { root }: Snapshot): Entry[] {
  const folder = folderAt(root, base)
  if (!folder) return []
  const rules = folder.inherited.within(base, gitignoreRules(Buffer.from(text)))
  return Array.from(allFolders(folder, base)).flatMap(([place, { leftOut }]) =>
    Array.from(leftOut, ([name, kind]) => {
      const isPackages = name === 'node_modules' // no snapshot looks at them, but git does
      return {
        path: joinPath(place, name),
        isFolder: kind === FOLDER_KIND || isPackages,
        isSeen: kind !== NOT_LOOKED_AT || isPackages,
      }
    }).filter(({ path, isFolder, isSeen }) => isSeen && !rules.names(path, isFolder)),
  )
}

function isHiddenBy(line: string, gitignore: string): (entry: Entry) => boolean {
  const rules = GitignoreRules.none.within(parentOf(gitignore), gitignoreRules(Buffer.from(line)))
  return ({ path, isFolder }) => rules.names(path, isFolder)
}

/** What a line such as "!/.env.example" is about, as if its pattern were a path. */
function excepted(line: string, gitignore: string): Entry {
  return { path: joinPath(parentOf(gitignore), line.trimEnd().replace(/^!\/?|\/$/g, '')), isFolder: true }
}
