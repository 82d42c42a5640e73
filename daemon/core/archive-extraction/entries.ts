import { mkdir, open, type FileHandle } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Why an archive was refused. Callers put it into their own message, so people may read these words. */
export type ExtractionFailure =
  | 'invalid-zip'
  | 'invalid-tar'
  | 'unreadable'
  | 'too-large'
  | 'invalid-path'
  | 'symbolic-link'
  | 'duplicate-path'

export interface ExtractionLimits {
  /** The most that all entries together, and so each one, may hold unpacked. */
  maxBytes: number
  maxEntries: number
  /** Makes the error that refuses the archive. */
  error: (reason: ExtractionFailure) => Error
}

const COLLISIONS = new Set(['EEXIST', 'ENOTDIR', 'EISDIR'])
const EXECUTE_BITS = 0o111

/** Counts entries by the sizes that they state, before anything of them is written. */
export class EntryCounter {
  #limits: ExtractionLimits
  #entries = 0
  #bytes = 0

  constructor(limits: ExtractionLimits) {
    this.#limits = limits
  }

  add(size: number) {
    const { maxBytes, maxEntries, error } = this.#limits
    this.#entries++
    this.#bytes += size
    if (this.#entries > maxEntries || this.#bytes > maxBytes) throw error('too-large')
  }
}

/** The path of an entry inside the folder, with a final "/" for a folder; nothing when it could lead elsewhere. */
export function safeEntryPath(name: string): string | undefined {
  if (/[\0\\]/.test(name) || name.startsWith('/') || /^[a-z]:/i.test(name)) return undefined
  const segments = name.split('/').filter(Boolean)
  if (segments.length === 0 || segments.some((segment) => segment === '.' || segment === '..'))
    return undefined
  return segments.join('/') + (name.endsWith('/') ? '/' : '')
}

export async function makeEntryFolder(path: string, { error }: ExtractionLimits) {
  await mkdir(path, { recursive: true }).catch(refuseCollision(error))
}

/** Writes a file where nothing is yet; gives it to `write` and closes it. */
export async function writeEntryFile(
  folder: string,
  { path, mode }: { path: string; mode: number },
  { error }: ExtractionLimits,
  write: (file: FileHandle) => Promise<void>,
) {
  const target = join(folder, path)
  const refuse = refuseCollision(error)
  await mkdir(dirname(target), { recursive: true }).catch(refuse)
  const file = await open(target, 'wx').catch(refuse)
  try {
    await write(file)
    if (mode & EXECUTE_BITS) await file.chmod(0o755)
  } finally {
    await file.close()
  }
}

function refuseCollision(error: ExtractionLimits['error']) {
  return (failure: NodeJS.ErrnoException): never => {
    throw COLLISIONS.has(failure.code ?? '') ? error('duplicate-path') : failure
  }
}
