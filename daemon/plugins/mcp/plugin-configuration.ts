/*
 * Keeps settings and credentials of configuration owners in one JSON file, with secrets and server
 * overrides encrypted under a key from a second file. `load` must have read both files first;
 * until then, whatever needs one of them fails with a 409. Reads use the state in memory, while
 * changes go through `#write`, which edits a copy, saves it and then makes it current. A secret
 * field holds a reference into `credentials` instead of its text, so code that drops a reference
 * must drop the credential too.
 */
import { randomUUID } from 'node:crypto'
import { basename, join } from 'node:path'
import { Type } from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { ConnectionConfiguration } from '#shared/mcp/api.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { PluginConfigurationError } from '../runtime/store/values.ts'
import type { McpServer } from './adapter-config.ts'
import { decrypt, encrypt, loadCredentialKey } from './credential-key.ts'

const MAX_FILE_BYTES = 64 * 1024 * 1024
const FIELD_REFERENCE = /\$\{config\.([a-z0-9_.-]+)\}/g
/** Every variable of a process counts as a secret. These words hide nothing, and messages are full of them. */
const ORDINARY_VALUE =
  /^(?:\d?|true|false|yes|no|on|off|none|null|auto|all|trace|debug|info|warn|warning|error|verbose|silent|development|production|test|stdio|http|json|text|localhost)$/i
const SECRET_PARAMETER = /key|token|secret|password|signature/i

const MapOf = <Value extends Type.TSchema>(value: Value) => Type.Record(Type.String(), value)

const Field = Type.Object({
  type: Type.Enum(['text', 'secret', 'path', 'boolean', 'select']),
  label: Type.String(),
  description: Type.Optional(Type.String()),
  required: Type.Optional(Type.Boolean()),
  default: Type.Optional(Type.Union([Type.String(), Type.Boolean()])),
  options: Type.Optional(Type.Array(Type.String())),
})

const State = Type.Object({
  version: Type.Literal(1),
  plugins: MapOf(
    Type.Object({
      values: MapOf(Type.Union([Type.String(), Type.Boolean()])),
      secretRefs: MapOf(Type.String()),
    }),
  ),
  /** Encrypted values by reference. Each reference is used in one place at most. */
  credentials: MapOf(Type.String()),
  /** By "<owner>/<server>", the reference of a definition's JSON. */
  serverOverrides: Type.Optional(MapOf(Type.String())),
  /** By owner, the fields that its overrides added. */
  extraFields: Type.Optional(MapOf(MapOf(Field))),
})
type State = Type.Static<typeof State>
const checkState = jsonCheck(State)

export type ConfigurationFields = Record<string, Type.Static<typeof Field>>
type Values = Record<string, string | boolean>
/** `null` removes a value. */
type Changes = Record<string, string | boolean | null>

export interface ConfigurationOwner {
  id: string
  configuration: ConfigurationFields
}

interface Override {
  plugin: ConfigurationOwner
  serverId: string
  definition: McpServer
  fields: ConfigurationFields
  values: Changes
  /** Every server of the owner, with the definition that it ships with. */
  definitions: Record<string, McpServer>
}

/** Settings and encrypted credentials of owners that aren't installed plugins, such as an MCP connection. */
export class PluginConfigurationStore {
  readonly filePath: string
  readonly #keyPath: string
  readonly #writes = new KeyedQueue()
  // Each stays undefined when its file can't be read, and whatever needs it is then refused.
  #loadedState: State | undefined
  #loadedKey: Buffer | undefined

  constructor(dataDirectory: string) {
    this.filePath = join(dataDirectory, 'plugin-configuration.json')
    this.#keyPath = join(dataDirectory, 'plugin-credentials.key')
  }

  /** Rejects when either file is damaged, after loading the other. A damaged file is left as it is. */
  async load(): Promise<void> {
    // `allSettled` lets one file load although the other is damaged: without a key, plain settings
    // still work. When both fail, the key's error is thrown, as it comes first in the loop.
    const [key, state] = await Promise.allSettled([
      loadCredentialKey(this.#keyPath),
      readState(this.filePath),
    ])
    if (key.status === 'fulfilled') this.#loadedKey = key.value
    if (state.status === 'fulfilled') this.#loadedState = state.value
    for (const outcome of [key, state]) if (outcome.status === 'rejected') throw outcome.reason
  }

  fields(owner: ConfigurationOwner): ConfigurationFields {
    return { ...owner.configuration, ...this.#state.extraFields?.[owner.id] }
  }

  /**
   * Falls back to a field's default where nothing is stored. Of a secret, it gives the key in
   * `configuredSecrets` but not the text, and ignores a default.
   */
  view(owner: ConfigurationOwner): ConnectionConfiguration {
    const fields = this.fields(owner)
    const stored = this.#state.plugins[owner.id]
    const values = new Map<string, string | boolean>()
    const configuredSecrets: string[] = []
    for (const [key, field] of Object.entries(fields)) {
      const value = stored?.values[key] ?? field.default
      if (field.type !== 'secret' && value !== undefined) values.set(key, value)
      if (field.type === 'secret' && stored?.secretRefs[key]) configuredSecrets.push(key)
    }
    // A required text stored as '' counts as missing, but a required boolean stored as `false`
    // counts as set.
    const isSet = (key: string) => configuredSecrets.includes(key) || (values.get(key) ?? '') !== ''
    const missing = Object.keys(fields).filter((key) => fields[key]!.required && !isSet(key))
    return { fields, values: Object.fromEntries(values), configuredSecrets, missing }
  }

  /** The values, with the secrets decrypted. */
  resolved(owner: ConfigurationOwner): Values {
    return { ...this.view(owner).values, ...this.#secrets(owner) }
  }

  override(ownerId: string, serverId: string): McpServer | undefined {
    const json = this.#overrideJson(this.#state, ownerId, serverId)
    return json === undefined ? undefined : (JSON.parse(json) as McpServer)
  }

  /** `literalSecrets` are further texts to hide, such as credentials written into a definition. */
  redact(owner: ConfigurationOwner, text: string, literalSecrets: readonly string[] = []): string {
    // The longest texts go first. With the secrets `abc` and `abcdef`, replacing `abc` first would
    // turn `abcdef` into `[redacted]def` and show the rest. The filter also drops empty texts,
    // which `ORDINARY_VALUE` matches; `replaceAll` would otherwise put the mark between all
    // characters.
    return [...Object.values(this.#secrets(owner)), ...literalSecrets]
      .flatMap(formsOfSecret)
      .filter((secret) => !ORDINARY_VALUE.test(secret))
      .sort((a, b) => b.length - a.length)
      .reduce((clean, secret) => clean.replaceAll(secret, '[redacted]'), text)
  }

  /** Stores all the values or, when one is refused, none. */
  async update(owner: ConfigurationOwner, changes: Changes): Promise<ConnectionConfiguration> {
    const fields = this.fields(owner)
    for (const [key, value] of Object.entries(changes)) assertValid(key, ownEntry(fields, key), value)
    // The fields are read again when this change's turn comes, because an earlier queued write may
    // have dropped some since the check above. `#apply` then skips their values.
    await this.#write((state) => this.#apply(state, owner.id, this.fields(owner), changes))
    return this.view(owner)
  }

  /** Stores a server's definition with its fields and values, and drops the extra fields that no server references. */
  setOverride({ plugin: owner, serverId, definition, fields, values, definitions }: Override): Promise<void> {
    return this.#write((state) => {
      const extra = ((state.extraFields ??= dictionary())[owner.id] ??= dictionary())
      for (const [key, field] of Object.entries(fields))
        if (!Object.hasOwn(owner.configuration, key)) extra[key] = { ...field }

      const overrides = (state.serverOverrides ??= dictionary())
      // The old credential goes first. Once the new reference is in place, nothing would lead to
      // the old one, and it would stay in the file.
      dropCredential(state, overrides, `${owner.id}/${serverId}`)
      overrides[`${owner.id}/${serverId}`] = this.#addCredential(state, JSON.stringify(definition))

      // Must follow the storing above, so that `state` yields the new definition for this server.
      // The others count with their override or, without one, as shipped. An extra field that this
      // server stops naming stays while another still names it.
      const referenced = Object.entries(definitions).flatMap(([id, shipped]) =>
        referencedFields(this.#overrideJson(state, owner.id, id) ?? JSON.stringify(shipped)),
      )
      const stored = ownerEntry(state, owner.id)
      for (const key of Object.keys(extra).filter((each) => !referenced.includes(each))) {
        delete extra[key]
        delete stored.values[key]
        dropCredential(state, stored.secretRefs, key)
      }
      // `fields` may still contain a field that was just deleted from `extra`, so without this
      // filter `#apply` would store its value again.
      const used = Object.entries(values).filter(([key]) => referenced.includes(key))
      this.#apply(state, owner.id, { ...fields, ...owner.configuration, ...extra }, Object.fromEntries(used))
    })
  }

  remove(ownerId: string): Promise<void> {
    return this.#write((state) => {
      // Credentials are dropped while their references still exist. An unknown owner gets an empty
      // entry here, which is deleted again below.
      const { secretRefs } = ownerEntry(state, ownerId)
      const overrides = state.serverOverrides ?? {}
      for (const key of Object.keys(secretRefs)) dropCredential(state, secretRefs, key)
      // The slash in the prefix keeps similar ids apart: removing `mail` drops `mail/a` but not
      // `mail2/a`.
      for (const key of Object.keys(overrides))
        if (key.startsWith(`${ownerId}/`)) dropCredential(state, overrides, key)
      delete state.plugins[ownerId]
      delete state.extraFields?.[ownerId]
    })
  }

  /**
   * `change` edits a deep copy, so when it throws, neither memory nor disk has changed, and a
   * failed save leaves memory as it was. One queue key puts the changes in sequence, each starting
   * from the last one's result. If the state was never loaded, `#state` throws before a damaged
   * file could be overwritten.
   */
  #write(change: (state: State) => void): Promise<void> {
    return this.#writes.run(this.filePath, async () => {
      const next = parseState(JSON.stringify(this.#state)) as State
      change(next)
      await writeFileAtomic(this.filePath, JSON.stringify(next, null, 2))
      this.#loadedState = next
    })
  }

  #apply(state: State, ownerId: string, fields: ConfigurationFields, changes: Changes) {
    const { values, secretRefs } = ownerEntry(state, ownerId)
    for (const [key, value] of Object.entries(changes)) {
      const field = ownEntry(fields, key)
      // An earlier write may have dropped the field. Its value could be a secret, so it isn't stored in the clear.
      if (!field) continue
      if (field.type === 'secret') {
        // A new text gets a new reference, so the old credential must be dropped or it would be
        // left behind. An empty text removes a secret like `null` does, while other fields store
        // it as it is.
        dropCredential(state, secretRefs, key)
        if (value !== null && value !== '') secretRefs[key] = this.#addCredential(state, String(value))
      } else if (value === null) delete values[key]
      else values[key] = value
    }
  }

  /**
   * Goes by `configuredSecrets`, so a reference whose field is gone or no longer secret isn't
   * decrypted. A key listed there also has an owner entry and a reference, which the `!` in `read`
   * relies on.
   */
  #secrets(owner: ConfigurationOwner): Record<string, string> {
    const state = this.#state
    const read = (key: string) => this.#readCredential(state, state.plugins[owner.id]!.secretRefs[key]!)
    return Object.fromEntries(this.view(owner).configuredSecrets.map((key) => [key, read(key)]))
  }

  /**
   * Takes the state as a parameter because `setOverride` must read from its unsaved copy, not from
   * `#state`.
   */
  #overrideJson(state: State, ownerId: string, serverId: string) {
    const reference = state.serverOverrides?.[`${ownerId}/${serverId}`]
    return reference === undefined ? undefined : this.#readCredential(state, reference)
  }

  #readCredential({ credentials }: State, reference: string) {
    const encrypted = credentials[reference]
    if (encrypted === undefined) throw new Error('A saved credential is missing. Enter it again.')
    return decrypt(this.#key, encrypted)
  }

  /**
   * The caller must store the returned reference, as nothing else leads to the credential. An
   * unreadable key throws here and so abandons the whole write.
   */
  #addCredential({ credentials }: State, text: string) {
    const reference = randomUUID()
    credentials[reference] = encrypt(this.#key, text)
    return reference
  }

  get #state(): State {
    if (!this.#loadedState) throw unreadable(this.filePath)
    return this.#loadedState
  }

  get #key(): Buffer {
    if (!this.#loadedKey) throw unreadable(this.#keyPath)
    return this.#loadedKey
  }
}

async function readState(path: string): Promise<State> {
  // A missing file means an empty store. An empty file doesn't: its buffer is truthy, so parsing
  // it throws and it counts as damaged.
  const bytes = await readFileBounded(path, MAX_FILE_BYTES).catch(ifMissing(undefined))
  if (!bytes) return { version: 1, plugins: dictionary(), credentials: dictionary() }
  const { value } = checkState(parseState(bytes.toString()))
  if (!value) throw new Error('Invalid plugin configuration store')
  return value
}

/** The state's objects have no prototype, so "constructor" and "__proto__" are ordinary owner ids and field keys. */
function parseState(json: string): unknown {
  return JSON.parse(json, (_, value: unknown) =>
    isRecord(value) ? Object.setPrototypeOf(value, null) : value,
  )
}

/**
 * For objects made in code, to match those from `parseState`. In a plain `{}`, `??=` on the key
 * "constructor" would find the inherited function and create no entry.
 */
function dictionary<Value>(): Record<string, Value> {
  return Object.create(null) as Record<string, Value>
}

function ownerEntry(state: State, ownerId: string) {
  return (state.plugins[ownerId] ??= { values: dictionary(), secretRefs: dictionary() })
}

function dropCredential({ credentials }: State, references: Record<string, string>, key: string) {
  const reference = references[key]
  if (reference !== undefined) delete credentials[reference]
  delete references[key]
}

/** The fields that a definition's JSON names as "${config.key}". */
export function referencedFields(json: string): string[] {
  return [...json.matchAll(FIELD_REFERENCE)].map(([, key]) => key!)
}

function assertValid(key: string, field: ConfigurationFields[string] | undefined, value: unknown) {
  if (!field) throw new PluginConfigurationError(`Unknown configuration field: ${key}`)
  // Required fields can be removed too; `view` then lists them as missing.
  if (value === null) return
  if (typeof value !== (field.type === 'boolean' ? 'boolean' : 'string'))
    throw new PluginConfigurationError(`Invalid value for ${field.label}`)
  if (field.type === 'select' && !field.options?.includes(value as string))
    throw new PluginConfigurationError(`Choose a valid option for ${field.label}`)
}

/** The secret, and the parts of it that a server may repeat alone. */
function formsOfSecret(secret: string): string[] {
  // `Bearer abc` gives itself and `abc`. An address with the password `pw` and the query
  // `?api_key=k1&page=2` gives the whole address, `pw` and `k1`, but not `2`. A secret that isn't
  // an address makes `URL.parse` return null, which leaves just the first two forms.
  const token = secret.replace(/^(?:Bearer|Basic)\s+/i, '')
  const url = URL.parse(secret)
  const parameters = [...(url?.searchParams ?? [])].filter(([name]) => SECRET_PARAMETER.test(name))
  return [secret, token, url?.password ?? '', ...parameters.map(([, value]) => value)]
}

function unreadable(path: string) {
  const message = `${basename(path)} in the data folder can't be read. Repair or remove it, then restart Brivalto.`
  return new RequestError(409, message)
}
