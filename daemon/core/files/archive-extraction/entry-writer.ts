import { closeSync, fchmodSync, mkdirSync, openSync, writeSync } from 'node:fs'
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

export class ExtractionRefusal extends Error {
  reason: ExtractionFailure

  constructor(reason: ExtractionFailure) {
    super(reason)
    this.reason = reason
  }
}

export interface ExtractionLimits {
  /** The most that all entries together, and so each one, may hold unpacked. */
  maxBytes: number
  maxEntries: number
}

/** File system error codes for paths that can't be created. */
const REFUSALS: Record<string, ExtractionFailure> = {
  EEXIST: 'duplicate-path',
  ENOTDIR: 'duplicate-path',
  EISDIR: 'duplicate-path',
  ENAMETOOLONG: 'invalid-path',
}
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
    this.#entries++
    this.#bytes += size
    if (this.#entries > this.#limits.maxEntries || this.#bytes > this.#limits.maxBytes)
      throw new ExtractionRefusal('too-large')
  }
}

/** The path of an entry inside the folder, with a final "/" for a folder; refused when it could lead elsewhere. */
export function safeEntryPath(name: string): string {
  const segments = name.split('/').filter(Boolean)
  const isUnsafe =
    /[\0\\]/.test(name) ||
    name.startsWith('/') ||
    /^[a-z]:/i.test(name) ||
    segments.length === 0 ||
    segments.some((segment) => segment === '.' || segment === '..')
  if (isUnsafe) throw new ExtractionRefusal('invalid-path')
  return segments.join('/') + (name.endsWith('/') ? '/' : '')
}

/** An entry's name without the "./" that an archive of the current folder begins each with: "" for that folder itself. */
export function withoutCurrentFolder(name: string): string {
  return name.replace(/^(?:\.\/+)+/, '')
}

/** What Windows refuses in names, or drops from their end. After a colon it even writes into a hidden part of another file. */
const REFUSED_BY_WINDOWS = /[<>:"|?*\p{Cc}]|[. ]$/gu
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)\d)(?= *(?:\.|$))/i

/** An entry's path in names that Windows takes: "What now?.txt" becomes "What now_.txt". */
export function windowsPath(path: string): string {
  const names = path.split('/')
  return names.map((name) => name.replace(REFUSED_BY_WINDOWS, '_').replace(WINDOWS_DEVICE, '$&_')).join('/')
}

/** Writes entries into an empty folder, each where nothing is yet. */
export class EntryWriter {
  #folder: string
  #made = new Set<string>()

  constructor(folder: string) {
    this.#folder = folder
  }

  addFolder(path: string) {
    this.#makeFolder(this.#place(path))
  }

  /** Opens a new file; `write` gets it open, and it is closed whatever happens. */
  async addFile(path: string, mode: number, write: (file: number) => Promise<void> | void) {
    const target = this.#place(path)
    this.#makeFolder(dirname(target))
    const file = refusing(() => openSync(target, 'wx'))
    try {
      await write(file)
      if (mode & EXECUTE_BITS) fchmodSync(file, 0o755)
    } finally {
      closeSync(file)
    }
  }

  #place(path: string) {
    return join(this.#folder, process.platform === 'win32' ? windowsPath(path) : path)
  }

  #makeFolder(path: string) {
    if (this.#made.has(path)) return
    refusing(() => mkdirSync(path, { recursive: true }))
    this.#made.add(path)
  }
}

export function writeAll(file: number, data: Uint8Array) {
  for (let written = 0; written < data.length;) written += writeSync(file, data, written)
}

function refusing<T>(operation: () => T): T {
  try {
    return operation()
  } catch (error) {
    const reason = REFUSALS[(error as NodeJS.ErrnoException).code ?? '']
    throw reason ? new ExtractionRefusal(reason) : error
  }
}
