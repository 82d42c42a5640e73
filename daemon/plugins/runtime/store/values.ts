import { readFile } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { configReferences, fillConfigReferences, mcpUrlIssue } from '#shared/plugins/manifest/mcp-servers.ts'
import type { PluginConfigurationField } from '#shared/plugins/manifest/schema.ts'
import { pluginJsonProblem } from '#shared/plugins/plugin-json.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import type { PluginConfigurationView } from '#shared/plugins/plugin-views.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { isProtected, type KeyProtection } from '../../../core/settings/key-protection.ts'
import type { SettingsWrites } from '../../../core/settings/settings-writes.ts'

const FIELD_TYPES: unknown[] = ['text', 'secret', 'path', 'boolean', 'select', 'json']
const VALUE_MAX_CHARS = 4096

type Value = string | boolean
export type PluginConfiguration = Record<string, Value>
/** `null` puts a field back to its default. */
export type PluginConfigurationChanges = Readonly<Record<string, Value | null>>

/** `type` is that of the field when the value was set, so that a secret never turns into plain text. */
interface StoredPluginValue {
  type: PluginConfigurationField['type']
  value: Value
}
type StoredValues = Map<string, Map<string, StoredPluginValue>>
type Configurable = Pick<PluginIndexEntry, 'id' | 'manifest'>

export class PluginConfigurationError extends Error {
  readonly statusCode = 400
}

/** The person's values for plugins' configuration fields. Secrets are encrypted on disk. */
export class PluginValues {
  #path: string
  #writes: SettingsWrites
  #protection: Pick<KeyProtection, 'protect' | 'open'>
  #stored: StoredValues = new Map()
  #otherKeys: Record<string, unknown> = {}
  /** Secrets by their encrypted text. One that couldn't be decrypted is absent here and stays in the file. */
  #decrypted = new Map<string, string>()
  #readOnly = false

  constructor(path: string, writes: SettingsWrites, protection: Pick<KeyProtection, 'protect' | 'open'>) {
    this.#path = path
    this.#writes = writes
    this.#protection = protection
  }

  /** The file holds something that this version can't read, and a write would lose it. */
  get readOnly(): boolean {
    return this.#readOnly
  }

  load(): Promise<void> {
    return this.#writes.run(this, async () => {
      this.#readOnly = true
      const text = await readFile(this.#path, 'utf8').catch(ifMissing('{"version":1,"plugins":{}}'))
      const { plugins, ...otherKeys } = asRecord(parseJson(text))
      if (otherKeys.version !== 1 || !isRecord(plugins)) return

      const { stored, isWhole } = readStoredValues(plugins)
      for (const secret of secretsOf(stored)) {
        const plain = await this.#protection.open(secret.value)
        if (plain !== undefined) this.#decrypted.set(secret.value, plain)
      }
      this.#stored = stored
      this.#otherKeys = otherKeys
      this.#readOnly = !isWhole
    })
  }

  /** With defaults filled in. Secrets are included only for a plugin with the `secrets` capability. */
  forNative(entry: Configurable): PluginConfiguration {
    const values = fieldsOf(entry).flatMap(([name, field]) => {
      const value = this.#usable(entry, name) ?? field.default
      const isWithheld = field.type === 'secret' && !entry.manifest.capabilities?.secrets
      return value === undefined || isWithheld ? [] : [[name, value] as const]
    })
    return Object.fromEntries(values)
  }

  view(entry: Configurable): PluginConfigurationView {
    return Object.fromEntries(
      fieldsOf(entry).map(([name, { type, default: fallback }]) => [
        name,
        type === 'secret'
          ? { type, configured: this.isSet(entry, name) }
          : { type, value: this.#usable(entry, name) ?? fallback ?? null },
      ]),
    )
  }

  /** For the application's own use, such as a model provider's key. */
  secret(entry: Configurable, name: string): string | undefined {
    const value = ownEntry(entry.manifest.configuration, name)?.type === 'secret' && this.#usable(entry, name)
    return value ? String(value) : undefined
  }

  isSet(entry: Configurable, name: string): boolean {
    return this.#usable(entry, name) !== undefined
  }

  /** Every stored secret of a plugin, whatever its manifest declares now: these are redacted from its texts. */
  secrets(id: string): string[] {
    const names = [...(this.#stored.get(id)?.keys() ?? [])]
    return names.flatMap((name) => this.storedSecret(id, name).value ?? [])
  }

  /** Reads without a manifest. `occupied`: a value of any type is stored under the name. */
  storedSecret(id: string, name: string): { occupied: boolean; value?: string } {
    const stored = this.#stored.get(id)?.get(name)
    if (!stored || !isSecret(stored)) return { occupied: stored !== undefined }
    return { occupied: true, value: this.#decrypted.get(stored.value) }
  }

  count(id: string): number {
    return this.#stored.get(id)?.size ?? 0
  }

  /** `expected`: the values that a settings action started from; the change is refused if they differ by now. */
  async update(entry: Configurable, changes: PluginConfigurationChanges, expected?: object): Promise<void> {
    const checked = Object.entries(changes).map(([name, value]) => checkChange(entry, name, value))
    await this.#writes.run(this, async () => {
      if (this.#readOnly) {
        throw new PluginConfigurationError(
          'Plugin settings are unreadable (saved by a newer Brivalto or damaged); fix or update the file before changing settings',
        )
      }
      const current = this.forNative(entry)
      checkServerUrls(entry, current, checked)
      if (expected && !sameJson(current, expected))
        throw new PluginConfigurationError('Plugin settings changed; start the connection again')

      const values = new Map(this.#stored.get(entry.id))
      for (const { name, field, value } of checked) {
        if (value === null) values.delete(name)
        else {
          const kept = field.type === 'secret' ? await this.#protect(String(value)) : value
          values.set(name, { ...values.get(name), type: field.type, value: kept })
        }
      }
      await this.#save(new Map(this.#stored).set(entry.id, values))
    })
  }

  /** Leaves an unreadable file as it is. */
  forget(id: string): Promise<void> {
    return this.#writes.run(this, async () => {
      const next = new Map(this.#stored)
      if (!this.#readOnly && next.delete(id)) await this.#save(next)
    })
  }

  /** A stored value counts only while it fits the field as the manifest declares it now. */
  #usable({ id, manifest }: Configurable, name: string) {
    const field = ownEntry(manifest.configuration, name)
    const stored = this.#stored.get(id)?.get(name)
    if (!field || stored?.type !== field.type) return undefined
    const value = isSecret(stored) ? this.#decrypted.get(stored.value) : stored.value
    return invalid(field, value) ? undefined : value
  }

  async #protect(secret: string) {
    const text = await this.#protection.protect(secret)
    this.#decrypted.set(text, secret)
    return text
  }

  async #save(next: StoredValues) {
    // Older releases stored secrets in the clear.
    for (const secret of secretsOf(next)) {
      if (!isProtected(secret.value)) secret.value = await this.#protect(secret.value)
    }
    const plugins = Object.fromEntries([...next].map(([id, values]) => [id, Object.fromEntries(values)]))
    const file = { ...this.#otherKeys, version: 1, plugins }
    await writeFileAtomic(this.#path, `${JSON.stringify(file, null, 2)}\n`)
    this.#stored = next
  }
}

function fieldsOf({ manifest }: Configurable) {
  return Object.entries(manifest.configuration ?? {})
}

function readStoredValues(plugins: Record<string, unknown>) {
  const stored: StoredValues = new Map()
  let isWhole = Object.values(plugins).every(isRecord)
  for (const [id, fields] of Object.entries(plugins)) {
    if (!isRecord(fields)) continue
    const values = new Map<string, StoredPluginValue>()
    for (const [name, value] of Object.entries(fields)) {
      if (isStoredValue(value)) values.set(name, value)
      else isWhole = false
    }
    stored.set(id, values)
  }
  return { stored, isWhole }
}

function isStoredValue(stored: unknown): stored is StoredPluginValue {
  const { type, value } = asRecord(stored)
  return FIELD_TYPES.includes(type) && typeof value === (type === 'boolean' ? 'boolean' : 'string')
}

function isSecret(stored: StoredPluginValue): stored is { type: 'secret'; value: string } {
  return stored.type === 'secret'
}

function secretsOf(stored: StoredValues) {
  return [...stored.values()].flatMap((values) => [...values.values()].filter(isSecret))
}

interface Change {
  name: string
  field: PluginConfigurationField
  value: Value | null
}

function checkChange({ id, manifest }: Configurable, name: string, value: Value | null): Change {
  const field = ownEntry(manifest.configuration, name)
  if (!field) throw new PluginConfigurationError(`${id} has no setting ${name}`)
  const problem = value !== null && invalid(field, value)
  if (problem) throw new PluginConfigurationError(`${name} ${problem}`)
  return { name, field, value: typeof value === 'string' ? value.trim() : value }
}

/** What is wrong with a value, worded to follow the field's name. */
function invalid({ type, options = [] }: PluginConfigurationField, value: unknown): string | undefined {
  if (type === 'boolean') return typeof value === 'boolean' ? undefined : 'must be true or false'
  if (typeof value !== 'string') return 'must be text'
  if (type === 'json') return pluginJsonProblem(value)
  if (value.length > VALUE_MAX_CHARS) return `is longer than ${VALUE_MAX_CHARS} characters`
  if (hasControlCharacter(value)) return 'has control characters'
  if (type === 'select' && !options.includes(value)) return `must be one of ${options.join(', ')}`
  if (type === 'path' && value.trim() && !isAbsolute(value.trim())) return 'must be an absolute path'
  return undefined
}

/** A setting may move an HTTP MCP server, but not to a host that the person didn't allow. */
function checkServerUrls({ manifest }: Configurable, current: PluginConfiguration, changes: Change[]) {
  const changed = Object.fromEntries(changes.map(({ name, field, value }) => [name, value ?? field.default]))
  const values = { ...current, ...changed }
  for (const server of manifest.contributes?.mcpServers ?? []) {
    if (!('url' in server)) continue
    const names = configReferences(server.url)
    if (!names.some((name) => Object.hasOwn(changed, name))) continue
    if (names.some((name) => ownEntry(values, name) === undefined)) continue
    const url = fillConfigReferences(server.url, values)
    const problem = mcpUrlIssue(url, manifest.capabilities?.network)
    if (problem) throw new PluginConfigurationError(`${url} ${problem}`)
  }
}
