import { join } from 'node:path'
import Type from 'typebox'
import { errorMessage } from '#shared/core/error-message.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { withCode, knownError } from '#shared/core/known-errors.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type {
  ConfigurationField,
  Connection,
  ConnectionChange,
  ConnectionConfiguration,
  ConnectionTestResult,
  ConnectionValues,
  NewConnection,
} from '#shared/mcp/api.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { SettingsFile, SettingsFileError } from '../../core/settings/settings-file.ts'
import type { McpServer } from '../../plugins/mcp/adapter-config.ts'
import { referencedFields, type PluginConfigurationStore } from '../../plugins/mcp/plugin-configuration.ts'
import type { PluginMcpHost } from '../../plugins/mcp/plugin-mcp-host.ts'
import type { McpProbe } from '../../plugins/mcp/probes.ts'
import { PluginConfigurationError } from '../../plugins/runtime/store/values.ts'
import { isMcpServerDefinition, protectDefinitions, substitute } from './mcp-definitions.ts'

const MAX_NAME_LENGTH = 100
const MAX_ID_LENGTH = 60
const FIELD_KEY = /^[a-z0-9]+(?:[-_.][a-z0-9]+)*$/
/** The configuration store keeps each connection's definition as the only server of an owner of its own. */
const SERVER = 'server'

const ConnectionRecord = Type.Object({
  id: Type.String({ pattern: '^[a-z0-9]+(?:-[a-z0-9]+)*$' }),
  displayName: Type.String(),
  enabled: Type.Boolean(),
  projectTypes: Type.Optional(Type.Array(Type.String())),
})
type ConnectionRecord = Type.Static<typeof ConnectionRecord>

const ConnectionsFile = Type.Object({
  version: Type.Literal(1),
  connections: Type.Record(Type.String(), ConnectionRecord),
})

const optionalText = Type.Optional(Type.String())
const optionalBoolean = Type.Optional(Type.Boolean())
const field = { label: Type.String({ minLength: 1 }), description: optionalText, required: optionalBoolean }
const options = Type.Array(Type.String(), { minItems: 1, uniqueItems: true })
const closed = { additionalProperties: false }
const checkField = jsonCheck(
  Type.Union([
    Type.Object({ type: Type.Enum(['text', 'path']), ...field, default: optionalText }, closed),
    Type.Object({ type: Type.Literal('secret'), ...field }, closed),
    Type.Object({ type: Type.Literal('boolean'), ...field, default: optionalBoolean }, closed),
    Type.Object({ type: Type.Literal('select'), ...field, default: optionalText, options }, closed),
  ]),
)

export class ConnectionError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400) {
    super(message)
    this.statusCode = statusCode
  }
}

interface Options {
  dataDirectory: string
  agentDirectory: string
  configuration: PluginConfigurationStore
  host: Pick<PluginMcpHost, 'prepare' | 'probe' | 'status'>
}

/** The MCP servers that the person adds for the agents of every project. */
export class ConnectionService {
  readonly #options: Options
  readonly #file: SettingsFile<typeof ConnectionsFile>
  /** For what writes both files. */
  readonly #queue = new KeyedQueue()
  /** What the person's last test or sign-in found. It is newer than what older sessions say. */
  readonly #tested = new Map<string, { status: string; toolCount: number; at: number }>()

  constructor(options: Options) {
    this.#options = options
    this.#file = new SettingsFile({
      path: join(options.dataDirectory, 'connections.json'),
      schema: ConnectionsFile,
      initial: { version: 1, connections: {} },
      label: 'MCP connections',
    })
  }

  /** Rejects when the file is damaged. It is left as it is: no session gets a connection, and changes are refused. */
  async load(): Promise<void> {
    await this.#file.load()
    this.#assertReadable()
  }

  list(): Connection[] {
    this.#assertReadable()
    return this.#records()
      .map((record) => this.#summary(record))
      .sort((a, b) => a.displayName.localeCompare(b.displayName))
  }

  read(id: string): Connection {
    return this.#summary(this.#record(id))
  }

  /** The servers that a session of a project of this type starts with. One that can't start is left out. */
  effective(projectType: string): Record<string, McpServer> {
    const offered = this.#records().filter(
      ({ enabled, projectTypes = [] }) =>
        enabled && (projectTypes.length === 0 || projectTypes.includes(projectType)),
    )
    const servers: Record<string, McpServer> = {}
    for (const record of offered) {
      const launch = this.#launch(record)
      if ('definition' in launch) servers[runtimeName(record.id)] = { ...launch.definition, disabled: false }
    }
    return servers
  }

  async create({ displayName, definition, configuration = {} }: NewConnection): Promise<Connection> {
    const name = checkedName(displayName)
    if (!isMcpServerDefinition(definition)) throw new ConnectionError('Invalid MCP server definition')
    if (!isConfiguration(configuration)) throw new ConnectionError('Invalid connection configuration')
    return this.#queue.run('connections', async () => {
      this.#assertReadable() // before the first of the two writes
      const id = this.#newId(name)
      const { disabled, ...template } = definition
      await this.#storeTemplate(id, template, { ...configuration }, {})
      await this.#saveRecord(id, () => ({ id, displayName: name, enabled: disabled !== true }))
      this.#options.host.prepare()
      return this.read(id)
    })
  }

  async update(id: string, { displayName, enabled }: ConnectionChange): Promise<Connection> {
    const name = displayName === undefined ? undefined : checkedName(displayName)
    await this.#saveRecord(id, () => {
      const record = this.#record(id)
      return { ...record, displayName: name ?? record.displayName, enabled: enabled ?? record.enabled }
    })
    return this.read(id)
  }

  remove(id: string): Promise<void> {
    return this.#queue.run('connections', async () => {
      this.#record(id)
      await this.#file.update(({ connections: { [id]: _removed, ...connections }, ...rest }) => ({
        ...rest,
        connections,
      }))
      await this.#options.configuration.remove(owner(id).id)
      this.#tested.delete(id)
    })
  }

  /** The definition without its credentials, and with the switch as `disabled`. A lost one has only `disabled`. */
  editableDefinition(id: string): Record<string, unknown> {
    const disabled = !this.#record(id).enabled
    const template = this.#template(id)
    if (!template) return { disabled }
    const fields = this.#options.configuration.fields(owner(id))
    return { ...protectDefinitions({ [SERVER]: template }, fields, {})[SERVER], disabled }
  }

  async setDefinition(id: string, definition: Record<string, unknown>): Promise<Connection> {
    this.#record(id)
    if (!isMcpServerDefinition(definition)) throw new ConnectionError('Invalid MCP server definition')
    return this.#queue.run('connections', async () => {
      this.#record(id) // it may have been removed meanwhile
      const { disabled, ...template } = definition
      const fields = this.#options.configuration.fields(owner(id))
      const values = {}
      const current = this.#template(id)
      if (current) protectDefinitions({ [SERVER]: current }, fields, values)
      await this.#storeTemplate(id, template, fields, values)
      this.#tested.delete(id)
      return typeof disabled === 'boolean' ? this.update(id, { enabled: !disabled }) : this.read(id)
    })
  }

  configuration(id: string): ConnectionConfiguration {
    this.#record(id)
    return this.#options.configuration.view(owner(id))
  }

  async saveConfiguration(id: string, values: ConnectionValues['values']): Promise<ConnectionConfiguration> {
    this.#record(id)
    this.#tested.delete(id)
    return this.#options.configuration.update(owner(id), values)
  }

  /** Tests the server, or takes a step of its sign-in. What the server says is returned without its secrets. */
  async probe(id: string, action: McpProbe['action'], input?: string): Promise<ConnectionTestResult> {
    const record = this.#record(id)
    const launch = this.#launch(record)
    if ('problem' in launch) throw launch.problem
    const { configuration, host, agentDirectory } = this.#options
    // Taken now: a secret may be replaced while the server runs with it.
    const values = configuration.resolved(owner(id))
    const secrets = Object.entries(configuration.fields(owner(id))).flatMap(([key, { type }]) =>
      type === 'secret' && Object.hasOwn(values, key) ? String(values[key]) : [],
    )
    const name = runtimeName(id)
    const redact = (message: string) =>
      configuration
        .redact(owner(id), message, secrets)
        .replaceAll(`${name}_`, '') // before each tool's name
        .replaceAll(name, () => record.displayName)
    try {
      const { status, toolCount, ...result } = await host.probe({
        key: owner(id).id,
        name,
        definition: launch.definition,
        agentDir: agentDirectory,
        action,
        input,
        redact,
      })
      this.#tested.set(id, { status, toolCount, at: performance.now() })
      return { status, toolCount, ...result }
    } catch (error) {
      // Without its `cause`, which holds the secrets.
      throw Object.assign(new ConnectionError(redact(errorMessage(error))), knownError(error))
    }
  }

  #summary(record: ConnectionRecord): Connection {
    const { id, displayName, enabled, projectTypes = [] } = record
    const launch = this.#launch(record)
    const tested = this.#tested.get(id)
    const running = enabled ? (this.#options.host.status(runtimeName(id), tested?.at) ?? tested) : undefined
    return definedOnly({
      id,
      displayName,
      transport: this.#template(id)?.url === undefined ? 'stdio' : 'http',
      enabled,
      status: statusOf(enabled, launch, running?.status),
      toolCount: running?.toolCount,
      projectTypes: projectTypes.length > 0 ? [...projectTypes] : undefined,
      configurationStatus: this.#missing(id).length === 0 ? 'ready' : 'needs-configuration',
    })
  }

  /** The definition with its values, or why the server can't start. */
  #launch({ id, displayName }: ConnectionRecord): Launch {
    const { configuration } = this.#options
    const template = this.#template(id)
    if (!template) return { problem: new ConnectionError(`${displayName} has no MCP server definition`, 500) }
    try {
      const used = referencedFields(JSON.stringify(template))
      const missing = this.#missing(id).filter((key) => used.includes(key))
      if (missing.length > 0) {
        const fields = configuration.fields(owner(id))
        const labels = missing.map((key) => fields[key]!.label)
        throw withCode(
          'configuration_missing',
          new PluginConfigurationError(`Configure ${labels.join(', ')}`),
          { labels: labels.join(', ') },
        )
      }
      const definition = substitute(template, configuration.resolved(owner(id)))
      if (!isMcpServerDefinition(definition))
        throw new PluginConfigurationError('Resolved MCP definition is invalid')
      return { definition }
    } catch (error) {
      if (error instanceof PluginConfigurationError) return { problem: error }
      const message = `A saved credential of ${displayName} can't be read. Enter it again.`
      return { problem: new ConnectionError(message, 500) }
    }
  }

  /** `undefined` when it is lost or can't be decrypted: the connection can still be replaced and removed. */
  #template(id: string): McpServer | undefined {
    try {
      const template = this.#options.configuration.override(owner(id).id, SERVER)
      return isMcpServerDefinition(template) ? template : undefined
    } catch {
      return undefined
    }
  }

  #missing(id: string): string[] {
    try {
      return this.#options.configuration.view(owner(id)).missing
    } catch {
      return [] // the store itself is damaged
    }
  }

  /** Moves the definition's credentials into `fields` and `values`, and stores all three. */
  #storeTemplate(
    id: string,
    definition: McpServer,
    fields: Record<string, ConfigurationField>,
    values: Record<string, string>,
  ) {
    const template = protectDefinitions({ [SERVER]: definition }, fields, values)[SERVER]!
    return this.#options.configuration.setOverride({
      plugin: owner(id),
      serverId: SERVER,
      definition: template,
      fields,
      values,
      definitions: { [SERVER]: template },
    })
  }

  /** `next` runs once earlier changes are saved, so that it builds on them. */
  async #saveRecord(id: string, next: () => ConnectionRecord) {
    await this.#file.update(({ connections, ...rest }) => ({
      ...rest,
      connections: { ...connections, [id]: next() },
    }))
  }

  #records(): ConnectionRecord[] {
    return Object.values(this.#file.value.connections)
  }

  #record(id: string): ConnectionRecord {
    this.#assertReadable()
    const record = ownEntry(this.#file.value.connections, id)
    if (!record) throw new ConnectionError('Connection not found', 404)
    return record
  }

  #newId(displayName: string): string {
    const words = displayName.toLowerCase().match(/[a-z0-9]+/g) ?? []
    const base = words.join('-').slice(0, MAX_ID_LENGTH).replace(/-$/, '') || 'connection'
    let id = base
    for (let number = 2; Object.hasOwn(this.#file.value.connections, id); number++) id = `${base}-${number}`
    return id
  }

  #assertReadable() {
    if (this.#file.problem) throw new SettingsFileError(this.#file.problem)
  }
}

type Launch = { definition: McpServer } | { problem: ConnectionError | PluginConfigurationError }

function statusOf(enabled: boolean, launch: Launch, running: string | undefined): Connection['status'] {
  if ('problem' in launch && launch.problem instanceof ConnectionError) return 'failed'
  if (!enabled) return 'disabled'
  if ('problem' in launch) return 'not-configured'
  return running === 'connected' || running === 'failed' || running === 'needs-auth' ? running : 'enabled'
}

function owner(id: string) {
  return { id: `connection:${id}`, configuration: {} }
}

/** The server's name in sessions. The agent framework keeps its sign-ins under this name, so it never changes. */
function runtimeName(id: string) {
  return `connection-${id}`
}

function checkedName(displayName: string) {
  const name = displayName.trim()
  if (name === '' || displayName.length > MAX_NAME_LENGTH)
    throw withCode('name_required', new ConnectionError('Name the connection'))
  return name
}

function isConfiguration(fields: Record<string, unknown>): fields is Record<string, ConfigurationField> {
  return Object.entries(fields).every(([key, value]) => {
    const { value: known } = checkField(value)
    if (!known || !FIELD_KEY.test(key)) return false
    return known.type !== 'select' || known.default === undefined || known.options.includes(known.default)
  })
}
