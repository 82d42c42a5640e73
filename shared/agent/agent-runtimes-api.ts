import Type from 'typebox'
import { AGENT_PERMISSION_MODES, type AgentPermissionMode } from './agent-runtimes.ts'
import type { UsageLimit } from './limit-resume.ts'

const closed = { additionalProperties: false }
const ProfileName = Type.String({ minLength: 1, maxLength: 80 })
const ConfigDirectory = Type.Optional(Type.String({ minLength: 1, maxLength: 4096 }))

/** Without a folder, the application creates and manages one. */
export const NewAccountProfile = Type.Object({ name: ProfileName, configDirectory: ConfigDirectory }, closed)
export type NewAccountProfile = Type.Static<typeof NewAccountProfile>

export const AccountProfileChange = Type.Object(
  { name: Type.Optional(ProfileName), configDirectory: ConfigDirectory },
  { ...closed, minProperties: 1 },
)
export type AccountProfileChange = Type.Static<typeof AccountProfileChange>

export const AccountProfileMove = Type.Object({ direction: Type.Enum([-1, 1]) }, closed)

export const AgentRuntimeChange = Type.Object(
  {
    enabled: Type.Optional(Type.Boolean()),
    autoContinue: Type.Optional(Type.Boolean()),
    identifyAsBrivalto: Type.Optional(Type.Boolean()),
    permissionMode: Type.Optional(
      Type.Unsafe<AgentPermissionMode>(Type.Enum([...new Set(Object.values(AGENT_PERMISSION_MODES).flat())])),
    ),
    /** Empty clears the chosen executable. */
    binaryPath: Type.Optional(Type.String({ maxLength: 4096 })),
    defaultProfileId: Type.Optional(Type.String({ minLength: 1, maxLength: 80 })),
  },
  { ...closed, minProperties: 1 },
)
export type AgentRuntimeChange = Type.Static<typeof AgentRuntimeChange>

/** An account of Claude Code or Codex: one of the tool's configuration folders. */
export interface AccountProfile {
  /** "system" is the tool's own default folder. */
  id: string
  name: string
  /** Absent for "system". */
  configDirectory?: string
  /** The application created the folder and removes it with the profile. */
  managed?: boolean
}

export interface AccountProfileStatus extends AccountProfile {
  directory: string
  auth: AgentAuth
  limits?: UsageLimit[]
}

export interface AgentAuth {
  status: 'signed-in' | 'signed-out' | 'unknown'
  billing: 'subscription' | 'api-key' | 'provider' | 'unknown'
  /** Usually an e-mail address. */
  account?: string
}

export interface AgentDiagnostic {
  code:
    | 'not-installed'
    | 'invalid-executable'
    | 'probe-failed'
    | 'runtime-incompatible'
    | 'signed-out'
    | 'models-unavailable'
  message: string
  /** A command line to run, or the address of the install instructions. */
  command?: string
  /** What an incompatible tool lacks. */
  capability?: string
}

export type BinarySource =
  | 'manual'
  | 'path'
  | 'login-shell'
  | 'common-directory'
  | 'codex-app'
  | 'chatgpt-app'

export interface AgentRuntimeStatus {
  id: string
  name: string
  testedVersion?: string
  /** The plugin that the agent comes from. */
  plugin?: string
  /** The command that starts a plugin's agent, for the person to read. */
  launch?: string
  iconRevision?: string
  enabled: boolean
  autoContinue: boolean
  permissionMode: AgentPermissionMode
  /** Claude Code only. */
  identifyAsBrivalto?: boolean
  /** Only for agents with accounts. */
  defaultProfileId?: string
  configuredBinaryPath?: string
  limits?: UsageLimit[]
  installed: boolean
  binaryPath?: string
  binarySource?: BinarySource
  version?: string
  auth: AgentAuth
  diagnostics: AgentDiagnostic[]
  checkedAt?: string
}

/** A page to open, or a command to run in a terminal. */
export type AgentLogin = { url: string } | { command: string }

export interface AgentRuntimesApi {
  'GET /agent-runtimes': { query: { recheck?: '1' | false }; answer: AgentRuntimeStatus[] }
  'PATCH /agent-runtimes/:runtimeId': { body: AgentRuntimeChange; answer: AgentRuntimeStatus }
  'POST /agent-runtimes/:runtimeId/recheck': { answer: AgentRuntimeStatus }
  'POST /agent-runtimes/:runtimeId/login': { query: { profileId?: string }; answer: AgentLogin }
  'GET /agent-runtimes/:runtimeId/profiles': {
    query: { recheck?: '1' | false }
    answer: AccountProfileStatus[]
  }
  'POST /agent-runtimes/:runtimeId/profiles': { body: NewAccountProfile; answer: AccountProfile }
  'PATCH /agent-runtimes/:runtimeId/profiles/:profileId': {
    body: AccountProfileChange
    answer: AccountProfile
  }
  'POST /agent-runtimes/:runtimeId/profiles/:profileId/move': { body: { direction: -1 | 1 } }
  'GET /agent-runtimes/:runtimeId/profiles/:profileId/directory': { answer: { path: string } }
  'DELETE /agent-runtimes/:runtimeId/profiles/:profileId': {}
}
