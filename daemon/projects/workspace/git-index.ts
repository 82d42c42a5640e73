import { readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { NotAFileError } from '../../core/files/bounded-read.ts'

const HEADER_BYTES = 12
/** An entry's stats, object id and flags, which its path follows. */
const ENTRY_BYTES = 62
const MODE_OFFSET = 24
const FLAGS_OFFSET = 60
const EXTENDED_FLAG = 0x4000
const MODES_OF_FILES = new Set([0o100000, 0o120000])

export interface IndexRequest {
  workspace: string
  /** What the last answer was read from. */
  known?: string
}

/**
 * Reads which files git tracks, if the workspace is a repository of its own. Without `paths`, nothing changed since the
 * known answer.
 */
export function readGitIndex({ workspace, known }: IndexRequest): { stamp: string; paths?: string[] } {
  let stamp = ''
  try {
    const file = indexFile(workspace)
    const { ino, size, mtimeMs, ctimeMs } = fileStatus(file)
    stamp = [ino, size, mtimeMs, ctimeMs].join(' ')
    return stamp === known ? { stamp } : { stamp, paths: indexedPaths(readFileSync(file)) }
  } catch {
    return { stamp, paths: [] } // no repository, or one of another format
  }
}

function indexFile(workspace: string): string {
  const git = join(workspace, '.git')
  if (statSync(git).isDirectory()) return join(git, 'index')
  fileStatus(git)
  // A worktree and a submodule have a file that names their folder.
  const [, folder] = /^gitdir: (.+)/.exec(readFileSync(git, 'utf8'))!
  return join(resolve(workspace, folder!), 'index')
}

/** Throws for a pipe or a device: reading one would block the whole process. */
function fileStatus(path: string) {
  const status = statSync(path)
  if (!status.isFile()) throw new NotAFileError(`${path} is not a file`)
  return status
}

function indexedPaths(index: Buffer): string[] {
  const version = index.readUInt32BE(4)
  const paths: string[] = []
  let last: Buffer = Buffer.alloc(0)
  let at = HEADER_BYTES
  for (let left = index.readUInt32BE(8); left > 0; left--) {
    const entry = at
    at += ENTRY_BYTES + (index.readUInt16BE(entry + FLAGS_OFFSET) & EXTENDED_FLAG ? 2 : 0)
    let kept = 0
    if (version === 4) {
      // A path is what it shares with the last one, and the rest.
      let byte = index[at++]!
      let removed = byte & 127
      while (byte & 128) {
        byte = index[at++]!
        removed = ((removed + 1) << 7) + (byte & 127)
      }
      kept = last.length - removed
    }
    const end = index.indexOf(0, at)
    if (end === -1) throw new Error('The index is cut off')
    const rest = index.subarray(at, end)
    last = kept > 0 ? Buffer.concat([last.subarray(0, kept), rest]) : rest
    // Other versions fill each entry with one to eight zeros, to a multiple of eight bytes.
    at = version === 4 ? end + 1 : end + 8 - ((end - entry) % 8)
    if (MODES_OF_FILES.has(index.readUInt32BE(entry + MODE_OFFSET) & 0o170000)) paths.push(last.toString())
  }
  return paths
}
