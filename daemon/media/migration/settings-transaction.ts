import { createHash } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { replaceFile, writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus, isRealFolder } from '../../core/files/real-folder.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'

export const PLUGIN_CONFIGURATION = 'plugin-store/configuration.json'
export const MODEL_PREFERENCES = 'model-visibility.json'

const PHASES = ['applying', 'applied', 'rolling-back', 'rolled-back'] as const
const UUID = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}'

/** Files of the data folder by relative path, whole; `undefined` for one that isn't there. */
export type Snapshot = ReadonlyMap<string, Buffer | undefined>
export type Changes = ReadonlyMap<string, Buffer>

export interface SettingsGroup {
  /** Begins the names of the journal and the receipt. */
  vendor: string
  label: string
  /** In the order in which they are written. */
  files: readonly string[]
  /** The entries of `files` that hold the old keys. They are read and never changed. */
  sources: readonly string[]
}

interface Journal {
  version: 1
  phase: (typeof PHASES)[number]
  /** Each file's bytes on either side in base64; `null` where it is absent. */
  files: Record<string, { before: string | null; after: string | null }>
}

export type SettingsTransaction = ReturnType<typeof createSettingsTransaction>

const queue = new KeyedQueue()

/**
 * Changes a few settings files as one, whole or not at all, over a crash at any instruction. The journal holds both
 * sides of every file before the first one changes; renamed, it is the receipt that the change is final.
 * `directory` is the data folder's real path.
 */
export function createSettingsTransaction(directory: string, group: SettingsGroup) {
  const { vendor, label, files, sources } = group
  const journalPath = join(directory, `.${vendor}-settings-transaction.json`)
  const receiptPath = join(directory, `.${vendor}-settings-committed-v1.json`)
  const queued = <T>(operation: () => Promise<T>) => queue.run(directory, operation)
  const current = () => snapshotFiles(directory, files)

  async function advance(journal: Journal, direction: 'forward' | 'backward') {
    const [side, end] =
      direction === 'forward' ? (['after', 'applied'] as const) : (['before', 'rolled-back'] as const)
    const target = sideOf(journal, side)
    if (journal.phase === end) {
      if (!isSame(await current(), target)) throw new Error('Completed migration settings changed')
      return
    }
    for (const [file, bytes] of target) {
      const found = await checked(journal) // before every write: another program may edit them meanwhile
      if (sameBytes(found.get(file), bytes)) continue
      await (bytes ? writeFileAtomic(join(directory, file), bytes) : rm(join(directory, file)))
    }
    if (!isSame(await current(), target)) throw new Error('Settings changed during migration')
    await writeJournal(journalPath, { ...journal, phase: end })
  }

  /** The files as they are. Fails when one has neither of its sides, since no direction could keep that edit. */
  async function checked(journal: Journal) {
    const found = await current()
    const [before, after] = [sideOf(journal, 'before'), sideOf(journal, 'after')]
    for (const [file, bytes] of found)
      if (!sameBytes(bytes, before.get(file)) && !sameBytes(bytes, after.get(file)))
        throw new Error('Settings conflict with migration journal')
    return found
  }

  async function readReceipt() {
    if (!(await entryStatus(receiptPath))) return undefined
    const receipt = await readJournal(receiptPath, group)
    if (receipt.phase !== 'applied') throw new Error('Invalid committed migration phase')
    return receipt
  }

  return {
    /** Writes the journal, and no settings yet. `before` is what `changes` were worked out from. */
    prepare: (before: Snapshot, changes: Changes) =>
      queued(async () => {
        if ((await entryStatus(journalPath)) || (await entryStatus(receiptPath)))
          throw new Error('Migration journal or committed backup already exists')
        const isPlanned = [...changes.keys()].every((file) => files.includes(file) && !sources.includes(file))
        if (!isPlanned) throw new Error('Invalid settings migration plan')
        if (!isSame(await current(), before)) throw new Error('Settings changed before migration')
        const sides = files.map((file) => {
          const [old, next] = [before.get(file), changes.get(file) ?? before.get(file)]
          return [file, { before: encoded(old), after: encoded(next) }]
        })
        await writeJournal(journalPath, { version: 1, phase: 'applying', files: Object.fromEntries(sides) })
      }),

    /** Takes the journal on in its direction, to its end. */
    resume: () =>
      queued(async () => {
        const journal = await readJournal(journalPath, group)
        await advance(journal, isBackward(journal) ? 'backward' : 'forward')
      }),

    /** Undoes a change that wasn't committed, also one that was wholly applied. False when there was none. */
    recover: () =>
      queued(async () => {
        if (!(await entryStatus(journalPath))) return false
        if (await entryStatus(receiptPath))
          throw new Error(`Both active and committed ${label} migration records exist`)
        const journal = await readJournal(journalPath, group)
        await checked(journal)
        const undoing: Journal = isBackward(journal) ? journal : { ...journal, phase: 'rolling-back' }
        if (undoing !== journal) await writeJournal(journalPath, undoing)
        await advance(undoing, 'backward')
        await rm(journalPath)
        return true
      }),

    commit: () =>
      queued(async () => {
        const journal = await readJournal(journalPath, group)
        if (journal.phase !== 'applied' || !isSame(await current(), sideOf(journal, 'after')))
          throw new Error('Migration is not completely applied')
        if (await entryStatus(receiptPath)) throw new Error('Committed migration backup already exists')
        await replaceFile(journalPath, receiptPath)
      }),

    /** Whether a valid receipt exists. What the files hold today doesn't matter. */
    committed: () => queued(async () => (await readReceipt()) !== undefined),

    /** What the change left in a file, whatever it holds today. */
    committedFile: (file: string) =>
      queued(async () => {
        const receipt = await readReceipt()
        return receipt && sideOf(receipt, 'after').get(file)
      }),

    /** Takes the keys out of the receipt, of this vendor and of every plugin: only an undo needed them. */
    clearReceipt: () =>
      queued(async () => {
        const receipt = await readReceipt()
        const secret = [...sources, PLUGIN_CONFIGURATION]
        if (!receipt || secret.every((file) => receipt.files[file]!.after === null)) return
        const cleared = Object.fromEntries(secret.map((file) => [file, { before: null, after: null }]))
        await writeJournal(receiptPath, { ...receipt, files: { ...receipt.files, ...cleared } })
      }),

    /** Whether a journal is left that could be neither committed nor undone. */
    isOpen: async () => (await entryStatus(journalPath)) !== undefined,

    /** Removes what a crash left of writes to these files. It can hold keys. */
    removeStrayFiles: () =>
      queued(async () => {
        const written = [journalPath, receiptPath, ...files.map((file) => join(directory, file))]
        for (const [folder, paths] of Map.groupBy(written, dirname)) {
          const names = paths.map((path) => RegExp.escape(basename(path))).join('|')
          const stray = new RegExp(`^(?:${names})\\.${UUID}\\.tmp$`)
          for (const name of await readdir(folder).catch(ifMissing([])))
            if (stray.test(name)) await rm(join(folder, name))
        }
      }),
  }
}

/** Reads the files without following links, since a link could lead a write or a key elsewhere. */
export async function snapshotFiles(directory: string, files: readonly string[]): Promise<Snapshot> {
  if (!(await isRealFolder(directory))) throw new Error('Expected an owned data directory')
  const snapshot = new Map<string, Buffer | undefined>()
  for (const file of files) snapshot.set(file, await readOwnFile(directory, file))
  return snapshot
}

async function readOwnFile(directory: string, file: string) {
  const folder = await entryStatus(dirname(join(directory, file)))
  if (folder && !folder.isDirectory()) throw new Error('Linked settings directory')
  const status = await entryStatus(join(directory, file))
  if (!status) return undefined
  if (!status.isFile()) throw new Error('Invalid settings file')
  return readFile(join(directory, file))
}

async function readJournal(path: string, { files, sources }: SettingsGroup): Promise<Journal> {
  if (!(await entryStatus(path))?.isFile()) throw new Error('Invalid migration journal file')
  const value = parseJson(await readFile(path, 'utf8'))
  if (value === undefined) throw new Error('Unreadable migration journal')
  if (!hasExactly(value, ['version', 'phase', 'files', 'checksum']) || !hasExactly(value.files, files))
    throw new Error('Unsupported migration journal')
  const { checksum, ...content } = value
  if (content.version !== 1 || !PHASES.some((phase) => phase === content.phase))
    throw new Error('Unsupported migration journal')

  for (const file of files) {
    const entry = value.files[file]
    if (!hasExactly(entry, ['before', 'after'])) throw new Error('Invalid migration journal entries')
    const { before, after } = entry
    if (!isEncoded(before) || !isEncoded(after)) throw new Error('Invalid migration journal bytes')
    if (before !== after && (sources.includes(file) || after === null))
      throw new Error('Invalid migration journal transition')
  }
  if (checksum !== digest(content)) throw new Error('Migration journal checksum mismatch')
  return content as unknown as Journal
}

function writeJournal(path: string, { version, phase, files }: Journal) {
  const content = { version, phase, files }
  return writeFileAtomic(path, `${JSON.stringify({ ...content, checksum: digest(content) })}\n`)
}

function digest(content: object) {
  return createHash('sha256').update(JSON.stringify(content)).digest('hex')
}

function hasExactly(value: unknown, keys: readonly string[]): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    Object.keys(value).length === keys.length &&
    keys.every((key) => Object.hasOwn(value, key))
  )
}

function isEncoded(value: unknown) {
  return value === null || (typeof value === 'string' && encoded(Buffer.from(value, 'base64')) === value)
}

function encoded(bytes: Buffer | undefined) {
  return bytes?.toString('base64') ?? null
}

function isBackward({ phase }: Journal) {
  return phase === 'rolling-back' || phase === 'rolled-back'
}

function sideOf({ files }: Journal, side: 'before' | 'after'): Snapshot {
  return new Map(
    Object.entries(files).map(([file, sides]) => {
      const bytes = sides[side]
      return [file, bytes === null ? undefined : Buffer.from(bytes, 'base64')]
    }),
  )
}

function isSame(one: Snapshot, other: Snapshot) {
  return one.size === other.size && [...one].every(([file, bytes]) => sameBytes(bytes, other.get(file)))
}

export function sameBytes(one: Buffer | undefined, other: Buffer | undefined): boolean {
  return one && other ? one.equals(other) : one === other
}
