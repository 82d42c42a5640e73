import { realpathSync, type Stats } from 'node:fs'
import { lstat, mkdir, readdir, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { joinPath, parents } from '../../core/files/slash-path.ts'
import { lstatIfPresent } from '../checkpoint-objects/file-signature.ts'
import { excluded, type GitignoreRules } from './coverage.ts'
import type { Identity } from './recorded-folder.ts'
import { folded, within } from './unread-places.ts'

/** The event loop is let go after so many, which take a few milliseconds. */
const CHECKS_AT_ONCE = 64
/** The Finder leaves one in each folder that it has shown, and makes it again. So it goes with its folder. */
const FINDER_FILE = '.DS_Store'

/** Something else changed the workspace while a snapshot or a restore worked on it. */
export class CheckpointChangedError extends Error {
  readonly path: string

  constructor(path: string) {
    super(`The workspace changed while a checkpoint was being put back: ${path || '.'}`)
    this.name = 'CheckpointChangedError'
    this.path = path || '.'
  }
}

function isSame(a: Identity, b: Identity): boolean {
  return a.ino === b.ino && a.dev === b.dev
}

/** An identity as text, for sets. */
export function identityOf({ dev, ino }: Identity): string {
  return `${dev}:${ino}`
}

/**
 * Makes sure that a path still leads through the folders that a snapshot saw. A folder that was swapped for a link
 * would lead out of the workspace, and a moved one keeps the identity of every file in it.
 */
export class WorkspacePaths {
  #workspace: string
  #realPath: string
  #identities = new Map<string, Identity>()
  /** The first recorded path for each folded spelling, for case-insensitive file systems. */
  #spellings = new Map<string, string>()
  #creating = new Map<string, Promise<void>>()
  #checks = 0

  private constructor(workspace: string, realPath: string) {
    this.#workspace = workspace
    this.#realPath = realPath
  }

  static async open(workspace: string): Promise<WorkspacePaths> {
    const paths = new WorkspacePaths(workspace, realpathSync.native(workspace))
    paths.record('', await lstat(workspace))
    await paths.check('')
    return paths
  }

  /** The place of a workspace path on this computer. */
  resolve(path: string): string {
    return join(this.#workspace, path)
  }

  record(folder: string, stats: Stats) {
    const known = this.#identities.get(folder)
    if (!stats.isDirectory() || (known && !isSame(known, stats))) {
      throw new CheckpointChangedError(folder)
    }
    this.adopt(folder, stats)
  }

  /** Takes over what an earlier snapshot recorded and this one found unchanged. */
  adopt(folder: string, { ino, dev }: Identity) {
    const spelling = folded(folder)
    const first = this.#spellings.get(spelling)
    if (first === undefined) this.#spellings.set(spelling, folder)
    // Recorded under both spellings, a removed folder would still be expected under the other.
    else if (first !== folder && isSame(this.identity(first), { ino, dev })) return
    this.#identities.set(folder, { ino, dev })
  }

  /** Fails unless every folder on the way to a path is the recorded one. */
  async check(path: string): Promise<void> {
    if (++this.#checks % CHECKS_AT_ONCE === 0) await nextTurn()
    const folders = path === '' ? [''] : ['', ...parents(path)]
    if (!this.#isAtItsPlace() || !folders.every((folder) => this.#isKnown(folder)))
      throw new CheckpointChangedError(path)
  }

  /** Fails unless the folder itself is the recorded one too. */
  async directory(folder: string): Promise<void> {
    await this.check(folder)
    if (!this.#isKnown(folder)) throw new CheckpointChangedError(folder)
  }

  // Synchronous: for each file that is put back they are asked dozens of times, and async calls took most of the time.

  #isAtItsPlace(): boolean {
    try {
      return realpathSync.native(this.#workspace) === this.#realPath
    } catch {
      return false
    }
  }

  #isKnown(folder: string): boolean {
    const identity = this.#recorded(folder)
    if (!identity) return false
    try {
      const stats = lstatIfPresent(this.resolve(folder))
      return stats !== undefined && stats.isDirectory() && isSame(stats, identity)
    } catch {
      return false
    }
  }

  /** The folder that was recorded under this path. */
  identity(folder: string): Identity {
    const identity = this.#recorded(folder)
    if (!identity) throw new CheckpointChangedError(folder)
    return identity
  }

  #recorded(folder: string): Identity | undefined {
    return this.#identities.get(folder) ?? this.#identities.get(this.#spellings.get(folded(folder)) ?? folder)
  }

  /** On a case-sensitive file system, a folder recorded under another spelling is a different folder. */
  #isRecorded(folder: string): boolean {
    if (this.#identities.has(folder)) return true
    return this.#recorded(folder) !== undefined && lstatIfPresent(this.resolve(folder)) !== undefined
  }

  /** Makes the folders that a file needs. Files placed at once share the making of a folder. */
  async prepare(file: string): Promise<void> {
    await this.check('')
    for (const folder of parents(file)) {
      let creation = this.#creating.get(folder)
      if (!creation && this.#isRecorded(folder)) {
        await this.directory(folder)
        continue
      }
      if (!creation) {
        creation = this.#create(folder).finally(() => this.#creating.delete(folder))
        this.#creating.set(folder, creation)
      }
      await creation
    }
    await this.check(file)
  }

  async #create(folder: string): Promise<void> {
    await this.check(folder)
    await mkdir(this.resolve(folder)).catch((error: NodeJS.ErrnoException) => {
      throw error.code === 'EEXIST' ? new CheckpointChangedError(folder) : error
    })
    this.record(folder, await lstat(this.resolve(folder)))
    await this.directory(folder)
  }

  /**
   * Whether a folder holds nothing but files that are being removed. An ignored or excluded file stays, even as a hard
   * link to one that goes. `rulesIn` gives the rules of the folders that the snapshot listed.
   */
  async holdsOnly(
    folder: string,
    removing: Set<string>,
    unreadable: Set<string>,
    rulesIn: (folder: string) => GitignoreRules | undefined,
  ): Promise<boolean> {
    // The snapshot doesn't list an ignored folder, and nothing in it may be removed.
    if (!this.#recorded(folder)) return false
    await this.directory(folder)
    const rules = rulesIn(folder)
    for (const name of await readdir(this.resolve(folder))) {
      if (name === FINDER_FILE) continue
      const path = joinPath(folder, name)
      if (!rules || excluded(path) || within(path, unreadable)) return false
      const stats = await lstat(this.resolve(path))
      if (rules.ignores(path, stats.isDirectory())) return false
      if (stats.isDirectory()) {
        if (!(await this.holdsOnly(path, removing, unreadable, rulesIn))) return false
        continue
      }
      await this.check(path)
      if (!removing.has(identityOf(stats))) return false
    }
    return true
  }

  /** Removes a folder that holds nothing but empty folders; fails when anything else is in it. */
  async removeEmptyTree(folder: string): Promise<void> {
    await this.directory(folder)
    for (const entry of await readdir(this.resolve(folder), { withFileTypes: true })) {
      if (entry.isDirectory()) await this.removeEmptyTree(joinPath(folder, entry.name))
    }
    await this.directory(folder)
    await this.#removeEmpty(folder)
  }

  /** Removes the folders that a removed file left empty. */
  async removeEmptyParents(file: string): Promise<void> {
    for (const folder of parents(file).toReversed()) {
      if (!this.#isRecorded(folder)) return
      await this.directory(folder)
      try {
        await this.#removeEmpty(folder)
      } catch (error) {
        const code = (error as NodeJS.ErrnoException).code ?? ''
        if (['ENOTEMPTY', 'EEXIST', 'EACCES', 'EPERM'].includes(code)) return // something is still in it
        throw error
      }
    }
  }

  async #removeEmpty(folder: string) {
    const finderFile = this.resolve(joinPath(folder, FINDER_FILE))
    // Only then is the folder read, which may hold thousands of others and is asked about after each of them.
    if (lstatIfPresent(finderFile) && (await readdir(this.resolve(folder))).length === 1)
      await rm(finderFile, { force: true })
    await rmdir(this.resolve(folder))
    this.#forget(folder)
  }

  #forget(folder: string) {
    const spelling = folded(folder)
    const recorded = this.#identities.has(folder) ? folder : this.#spellings.get(spelling)
    if (recorded !== undefined) this.#identities.delete(recorded)
    if (this.#spellings.get(spelling) === recorded) this.#spellings.delete(spelling)
  }
}
