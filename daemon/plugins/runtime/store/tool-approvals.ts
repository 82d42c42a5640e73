import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { asRecord } from '#shared/core/record.ts'
import type { PluginApprovalScope, ToolApprovalGrant } from '#shared/plugins/plugin-views.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'

interface Document {
  version: 1
  grants: ToolApprovalGrant[]
}

export function validScope(value: unknown): value is PluginApprovalScope {
  const { key, label } = asRecord(value)
  if (typeof key !== 'string' || !/^[A-Za-z0-9][\w.:/ -]{0,199}$/.test(key)) return false
  if (typeof label !== 'string' || !label.trim() || label.length > 200) return false
  return !hasControlCharacter(label) && !label.includes('\u007f')
}

/**
 * The tool calls that the person always allows when a plugin's gate asks, per package and scope. A revocation takes
 * effect at once, ahead of its write and of approvals that are still being asked.
 */
export class PluginToolApprovals {
  #path: string
  #document: Promise<Document> | undefined
  #queue = new KeyedQueue()
  #revisions = new Map<string, number>()
  /** "plugin key" pairs, and plugins, that count as unapproved whatever the file holds. */
  #revoked = new Set<string>()
  #forgotten = new Set<string>()

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, 'plugin-tool-approvals.json')
  }

  async list(plugin: string): Promise<ToolApprovalGrant[]> {
    const { grants } = await this.#load()
    return grants.filter((grant) => grant.plugin === plugin).map((grant) => ({ ...grant }))
  }

  /** Read it before asking the person and pass it to `grant`; every revocation raises it. */
  revision(plugin: string): number {
    return this.#revisions.get(plugin) ?? 0
  }

  async has(plugin: string, digest: string, { key, label }: PluginApprovalScope): Promise<boolean> {
    await this.#queue.idle()
    const grants = await this.list(plugin)
    if (this.#forgotten.has(plugin) || this.#revoked.has(`${plugin} ${key}`)) return false
    return grants.some((grant) => grant.digest === digest && grant.key === key && grant.label === label)
  }

  async grant(
    plugin: string,
    digest: string,
    scope: PluginApprovalScope,
    revision: number,
    signal?: AbortSignal,
  ): Promise<void> {
    if (!validScope(scope)) throw new Error('Invalid plugin approval scope')
    const { key, label } = scope
    await this.#change((grants) => {
      signal?.throwIfAborted()
      if (this.revision(plugin) !== revision) throw new Error('Plugin access changed; retry the call')
      // If the write of `forget` failed, its grants must not come back when the mark is cleared below.
      const stale = this.#forgotten.has(plugin) ? undefined : key
      return [...without(grants, plugin, stale), { plugin, digest, key, label }]
    })
    if (this.revision(plugin) !== revision) return
    this.#revoked.delete(`${plugin} ${key}`)
    this.#forgotten.delete(plugin)
  }

  revoke(plugin: string, key: string): Promise<void> {
    this.#revisions.set(plugin, this.revision(plugin) + 1)
    this.#revoked.add(`${plugin} ${key}`)
    return this.#change((grants) => without(grants, plugin, key))
  }

  forget(plugin: string): Promise<void> {
    this.#revisions.set(plugin, this.revision(plugin) + 1)
    this.#forgotten.add(plugin)
    return this.#change((grants) => without(grants, plugin))
  }

  #change(apply: (grants: ToolApprovalGrant[]) => ToolApprovalGrant[]) {
    return this.#queue.run(this.#path, async () => {
      const { grants, ...otherKeys } = await this.#load()
      const next = { ...otherKeys, grants: apply(grants) }
      await writeFileAtomic(this.#path, `${JSON.stringify(next, null, 2)}\n`)
      this.#document = Promise.resolve(next)
    })
  }

  /** A failure is final, so a file that wasn't understood is never written. */
  #load() {
    return (this.#document ??= readDocument(this.#path))
  }
}

/** Without a key, all of the plugin's grants go. */
function without(grants: ToolApprovalGrant[], plugin: string, key?: string) {
  return grants.filter((grant) => grant.plugin !== plugin || (key !== undefined && grant.key !== key))
}

async function readDocument(path: string): Promise<Document> {
  const text = await readFile(path, 'utf8').catch(ifMissing('{"version":1,"grants":[]}'))
  const document = asRecord(JSON.parse(text))
  const { version, grants } = document
  if (version !== 1 || !Array.isArray(grants) || !grants.every(isGrant))
    throw new Error('Cannot read saved plugin access; the file was left unchanged')
  return { ...document, version, grants }
}

function isGrant(value: unknown): value is ToolApprovalGrant {
  const { plugin, digest } = asRecord(value)
  return validScope(value) && typeof plugin === 'string' && typeof digest === 'string'
}
