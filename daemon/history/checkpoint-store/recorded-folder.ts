import { joinPath } from '../../core/files/slash-path.ts'
import type { FileSignature } from '../checkpoint-objects/file-signature.ts'
import type { ObjectSignature } from '../checkpoint-objects/verifier.ts'
import type { GitignoreRules } from './coverage.ts'

/** Identifies a file or folder for as long as it exists, even when it is moved. */
export type Identity = Pick<FileSignature, 'ino' | 'dev'>

/** A file or link as a snapshot recorded it. */
export interface RecordedFile {
  mode: '100644' | '100755' | '120000'
  oid: string
  signature: FileSignature
  /** The file had changed so recently that it can change again without its signature showing it. */
  unsettled: boolean
  /** When a snapshot first held the file, under whatever name, in milliseconds; 0 when that is unknown. */
  since: number
  /** Lets the next check of the stored object skip reading it. */
  object?: ObjectSignature
}

/** A folder as a snapshot found it. Snapshots share the folders that did not change between them. */
export interface RecordedFolder {
  identity: Identity
  /** Everything in it, in the order the file system gave. */
  names: string[]
  files: Map<string, RecordedFile>
  folders: Map<string, RecordedFolder>
  /** Excluded or ignored entries, each with the file type that it was ignored as. */
  leftOut: Map<string, number>
  unreadable: string[]
  /** Whether it holds something that was ignored since the turn began. */
  holdsIgnored: boolean
  inherited: GitignoreRules
  /** The rules that apply to what is in the folder. */
  rules: GitignoreRules
  /** Absent when nothing in it is recorded. */
  tree: string | undefined
}

/** Every folder with its path, the given one first. */
export function* allFolders(folder: RecordedFolder, path = ''): Generator<[string, RecordedFolder]> {
  yield [path, folder]
  for (const [name, inner] of folder.folders) yield* allFolders(inner, joinPath(path, name))
}

export function folderAt(root: RecordedFolder, path: string): RecordedFolder | undefined {
  let folder: RecordedFolder | undefined = root
  if (path !== '') for (const name of path.split('/')) folder = folder?.folders.get(name)
  return folder
}

export function fileAt(root: RecordedFolder, path: string): RecordedFile | undefined {
  const end = path.lastIndexOf('/')
  return folderAt(root, path.slice(0, Math.max(0, end)))?.files.get(path.slice(end + 1))
}
