import { readFile } from 'node:fs/promises'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginGrantRecord } from '#shared/plugins/plugin-views.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { capabilityGrants, missingGrants, sortedSet } from './grant-strings.ts'

export const GRANTS_SCHEMA = 3

type Package = Pick<PluginIndexEntry, 'id' | 'manifest' | 'digest'>

interface StoredRecord extends PluginGrantRecord {
  /** The digests of packages that the rest of the record doesn't cover. */
  waiting?: string[]
}

/** Keys that a newer version added, here and in the records, are written back as they were. */
interface Decisions {
  schema: number
  plugins: Record<string, unknown>
  [key: string]: unknown
}

/** The person's decisions about plugins. Readers see a change once it is on disk. */
export class PluginGrants {
  #path: string
  #safeMode: boolean
  #decisions: Decisions = { schema: GRANTS_SCHEMA, plugins: {} }
  #queue = new KeyedQueue()

  /** In safe mode every plugin reads as switched off; what is stored doesn't change. */
  constructor(path: string, { safeMode = false } = {}) {
    this.#path = path
    this.#safeMode = safeMode
  }

  load(): Promise<void> {
    return this.#queue.run(this.#path, async () => {
      this.#decisions = await this.#read()
    })
  }

  plugin(id: string): StoredRecord | undefined {
    const stored = ownEntry(this.#decisions.plugins, id)
    if (this.#safeMode) return { ...toRecord(stored), enabled: false }
    return isRecord(stored) ? toRecord(stored) : undefined
  }

  isEnabled(id: string): boolean {
    return this.plugin(id)?.enabled !== false
  }

  /** What a package asks for and the person hasn't allowed. */
  missing(entry: Package): string[] {
    return missingFor(this.plugin(entry.id), entry)
  }

  consent(id: string, grants: readonly string[]): Promise<void> {
    return this.#change(({ plugins }) => {
      plugins[id] = allowing(plugins[id], grants)
    })
  }

  /** Allows this package, and later ones of the plugin that ask for no more. */
  allow({ id, manifest, digest }: Package): Promise<void> {
    return this.#change(({ plugins }) => {
      const record = allowing(plugins[id], capabilityGrants(manifest))
      plugins[id] = { ...record, waiting: record.waiting?.filter((each) => each !== digest) }
    })
  }

  /**
   * Remembers those of the packages that the person hasn't allowed. Allowing what took a package's place then doesn't
   * allow that package when an undo brings it back.
   */
  async keepWaiting(packages: readonly Package[]): Promise<void> {
    const isNew = ({ plugins }: Decisions, entry: Package) => {
      const record = toRecord(plugins[entry.id])
      return missingFor(record, entry).length > 0 && !record.waiting?.includes(entry.digest)
    }
    if (!packages.some((entry) => isNew(this.#decisions, entry))) return
    await this.#change((decisions) => {
      for (const entry of packages.filter((each) => isNew(decisions, each))) {
        const record = toRecord(decisions.plugins[entry.id])
        decisions.plugins[entry.id] = { ...record, waiting: [...(record.waiting ?? []), entry.digest] }
      }
    })
  }

  setEveryProject(id: string, on: boolean): Promise<void> {
    return this.#change(({ plugins }) => {
      plugins[id] = { ...toRecord(plugins[id]), everyProject: on }
    })
  }

  forget(id: string): Promise<void> {
    return this.#change(({ plugins }) => {
      delete plugins[id]
    })
  }

  /** Brings a file of an older schema forward. `installed` maps plugin ids to what their versions ask for. */
  async upgrade(installed: ReadonlyMap<string, readonly string[]>): Promise<void> {
    if (this.#decisions.schema >= GRANTS_SCHEMA) return
    await this.#change((decisions) => {
      if (decisions.schema >= GRANTS_SCHEMA) return
      if (decisions.schema <= 1) upgradeFirstSchema(decisions.plugins, installed)
      // Per-folder approvals of schema 2. Legacy: before beta.5.11.
      delete decisions.projects
      decisions.schema = GRANTS_SCHEMA
    })
  }

  /** Starts from the file, so that a decision which another writer saved survives. */
  #change(apply: (decisions: Decisions) => void) {
    return this.#queue.run(this.#path, async () => {
      const decisions = await this.#read()
      apply(decisions)
      await writeFileAtomic(this.#path, `${JSON.stringify(decisions)}\n`)
      this.#decisions = decisions
    })
  }

  async #read(): Promise<Decisions> {
    const value = parseJson(await readFile(this.#path, 'utf8').catch(ifMissing('')))
    // A damaged file must not pass for schema 1, whose upgrade allows everything.
    if (!isRecord(value)) return { schema: GRANTS_SCHEMA, plugins: {} }
    const schema = typeof value.schema === 'number' ? value.schema : 1
    return { ...value, schema, plugins: asRecord(value.plugins) }
  }
}

function missingFor(record: StoredRecord | undefined, { manifest, digest }: Package) {
  const isWaiting = record?.waiting?.includes(digest)
  return missingGrants(capabilityGrants(manifest), isWaiting ? [] : record?.allowed)
}

function toRecord(stored: unknown): StoredRecord {
  const record = asRecord(stored)
  const allowed = asList(record.allowed).filter((grant) => typeof grant === 'string')
  return { ...record, enabled: record.enabled !== false, allowed }
}

function allowing(stored: unknown, grants: readonly string[]): StoredRecord {
  const record = toRecord(stored)
  return { ...record, allowed: sortedSet([...record.allowed, ...grants]) }
}

/** In schema 1 `enabled: false` meant "stopped everywhere". Legacy: before beta.5.6. */
function upgradeFirstSchema(
  plugins: Decisions['plugins'],
  installed: ReadonlyMap<string, readonly string[]>,
) {
  const stopped = Object.keys(plugins).filter((id) => asRecord(plugins[id]).enabled === false)
  for (const id of stopped) plugins[id] = { ...toRecord(plugins[id]), enabled: true, everyProject: false }
  for (const [id, asked] of installed) {
    if (!stopped.includes(id)) plugins[id] = allowing(plugins[id], withoutSessions(asked))
  }
}

/** Reaching other projects' conversations is never allowed on the person's behalf. */
export function withoutSessions(grants: readonly string[]): string[] {
  return grants.filter((grant) => grant !== 'sessions')
}
