import Type from 'typebox'
import type { LauncherCommand } from '#shared/mcp/external-mcp.ts'
import type { PluginMcpTestResult } from '#shared/plugins/plugin-views.ts'

const closed = { additionalProperties: false }
const DisplayName = Type.String({ minLength: 1, maxLength: 100 })
const AnyObject = Type.Record(Type.String(), Type.Unknown())

export const NewConnection = Type.Object(
  {
    displayName: DisplayName,
    definition: AnyObject,
    /** Fields that the definition refers to, by key. */
    configuration: Type.Optional(Type.Record(Type.String(), AnyObject)),
  },
  closed,
)
export type NewConnection = Type.Static<typeof NewConnection>

export const ConnectionChange = Type.Object(
  { displayName: Type.Optional(DisplayName), enabled: Type.Optional(Type.Boolean()) },
  closed,
)
export type ConnectionChange = Type.Static<typeof ConnectionChange>

export const ConnectionDefinition = Type.Object({ definition: AnyObject }, closed)
export type ConnectionDefinition = Type.Static<typeof ConnectionDefinition>

/** `null` clears a value. */
export const ConnectionValues = Type.Object(
  { values: Type.Record(Type.String(), Type.Union([Type.String(), Type.Boolean(), Type.Null()])) },
  closed,
)
export type ConnectionValues = Type.Static<typeof ConnectionValues>

/** `input` is the address that a sign-in led to. */
export const ConnectionStep = Type.Object(
  { input: Type.Optional(Type.String({ maxLength: 16_000 })) },
  closed,
)
export type ConnectionStep = Type.Static<typeof ConnectionStep>

export interface Connection {
  id: string
  displayName: string
  transport: 'http' | 'stdio'
  enabled: boolean
  /** "enabled" until a session has started the server. */
  status: 'enabled' | 'disabled' | 'not-configured' | 'connected' | 'failed' | 'needs-auth'
  /** The number of the running server's tools. */
  toolCount?: number
  /** The only types of project that get the server. */
  projectTypes?: string[]
  configurationStatus: 'ready' | 'needs-configuration'
}

export interface ConfigurationField {
  type: 'text' | 'secret' | 'path' | 'boolean' | 'select'
  label: string
  description?: string
  required?: boolean
  default?: string | boolean
  options?: string[]
}

/** Holds no secret. */
export interface ConnectionConfiguration {
  fields: Record<string, ConfigurationField>
  values: Record<string, string | boolean>
  configuredSecrets: string[]
  /** The required fields without a value. */
  missing: string[]
}

export type ConnectionTestResult = Omit<PluginMcpTestResult, 'missingSettings'>

export const ExternalAgentsChange = Type.Object({ enabled: Type.Boolean() }, closed)
export type ExternalAgentsChange = Type.Static<typeof ExternalAgentsChange>

/** An agent outside the application that has used its tools since the service started. */
export interface RecentClient {
  name: string
  lastUsedAt: string
  calls: number
  /** Whether the client has an open session. */
  active: boolean
}

export interface ExternalAgentSettings {
  enabled: boolean
  /** Absent without the desktop shell. */
  launcher?: LauncherCommand
  /** The folder of the Skill that teaches agents to use the tools. */
  skillDirectory?: string
  recent: RecentClient[]
}

export interface McpApi {
  'GET /settings/external-agents': { answer: ExternalAgentSettings }
  'PUT /settings/external-agents': { body: ExternalAgentsChange; answer: ExternalAgentSettings }
  'GET /connections': { answer: Connection[] }
  'POST /connections': { body: NewConnection; answer: Connection }
  'GET /connections/:id': { answer: Connection }
  'PATCH /connections/:id': { body: ConnectionChange; answer: Connection }
  'DELETE /connections/:id': {}
  'GET /connections/:id/definition': { answer: ConnectionDefinition }
  'PUT /connections/:id/definition': { body: ConnectionDefinition; answer: Connection }
  'GET /connections/:id/configuration': { answer: ConnectionConfiguration }
  'PUT /connections/:id/configuration': { body: ConnectionValues; answer: ConnectionConfiguration }
  'POST /connections/:id/test': { body: ConnectionStep | undefined; answer: ConnectionTestResult }
  'POST /connections/:id/auth-start': { body: ConnectionStep | undefined; answer: ConnectionTestResult }
  'POST /connections/:id/auth-complete': { body: ConnectionStep | undefined; answer: ConnectionTestResult }
}
