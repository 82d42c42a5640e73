import { isOneOf } from '../core/outside-values.ts'
import { isRecord } from '../core/record.ts'

/** The outside coding agents that the application knows, in the order shown; plugins add more. */
export const AGENT_RUNTIME_IDS = ['claude-code-cli', 'codex-cli', 'opencode-cli'] as const
export type BuiltInAgentRuntimeId = (typeof AGENT_RUNTIME_IDS)[number]
/** The agents that a person can have several accounts for. */
export const ACCOUNT_RUNTIME_IDS = ['claude-code-cli', 'codex-cli'] as const
export type AccountRuntimeId = (typeof ACCOUNT_RUNTIME_IDS)[number]

/** "agent.publisher.plugin.agent" */
const PLUGIN_AGENT_ID = /^agent(?:\.[a-z0-9]+(?:-[a-z0-9]+)*){3}$/
const PROFILE_ID = /^[\w-]{1,80}$/

/** In each agent's own words, from the mode that asks most to the one that asks nothing. */
export const AGENT_PERMISSION_MODES = {
  'claude-code-cli': ['default', 'acceptEdits', 'auto', 'bypassPermissions'],
  'codex-cli': [':workspace', ':danger-full-access'],
  'opencode-cli': ['default', 'allow'],
} as const
export const PLUGIN_AGENT_PERMISSION_MODES = ['default', 'allow'] as const
export type AgentPermissionMode = (typeof AGENT_PERMISSION_MODES)[BuiltInAgentRuntimeId][number]

/** Each agent's default, which also stands in for a mode that the agent doesn't have. */
export const FULL_ACCESS_PERMISSION_MODES = {
  'claude-code-cli': 'bypassPermissions',
  'codex-cli': ':danger-full-access',
  'opencode-cli': 'allow',
} as const

/** Whether a model provider is an outside coding agent; every other provider's models run on the built-in one. */
export function isAgentRuntimeId(provider: unknown): provider is string {
  return isBuiltInAgentRuntimeId(provider) || isPluginAgentRuntimeId(provider)
}

export function isBuiltInAgentRuntimeId(provider: unknown): provider is BuiltInAgentRuntimeId {
  return isOneOf(AGENT_RUNTIME_IDS, provider)
}

export function isPluginAgentRuntimeId(provider: unknown): boolean {
  return typeof provider === 'string' && PLUGIN_AGENT_ID.test(provider)
}

export function isAccountRuntimeId(provider: unknown): provider is AccountRuntimeId {
  return isOneOf(ACCOUNT_RUNTIME_IDS, provider)
}

export function pluginAgentRuntimeId(pluginId: string, agentId: string): string {
  return `agent.${pluginId.replace('/', '.')}.${agentId}`
}

/** The chosen account of each agent that has several. */
export type AccountProfileIds = Partial<Record<AccountRuntimeId, string>>

export function isAccountProfileId(value: unknown): value is string {
  return typeof value === 'string' && PROFILE_ID.test(value)
}

export function isAccountProfileIds(value: unknown): value is AccountProfileIds {
  return (
    isRecord(value) &&
    Object.entries(value).every(([runtime, id]) => isAccountRuntimeId(runtime) && isAccountProfileId(id))
  )
}

export function agentPermissionModes(runtime: string): readonly AgentPermissionMode[] {
  return isBuiltInAgentRuntimeId(runtime) ? AGENT_PERMISSION_MODES[runtime] : PLUGIN_AGENT_PERMISSION_MODES
}

export function fullAccessPermissionMode(runtime: string): AgentPermissionMode {
  return isBuiltInAgentRuntimeId(runtime) ? FULL_ACCESS_PERMISSION_MODES[runtime] : 'allow'
}

export function isAgentPermissionMode(runtime: string, value: unknown): value is AgentPermissionMode {
  return isOneOf(agentPermissionModes(runtime), value)
}

/** The first of the wanted efforts that an agent's model offers, else the model's first. */
export function nativeEffort(
  model: { nativeReasoningLevels?: readonly string[] } | undefined,
  ...wanted: (string | undefined)[]
): string | undefined {
  const offered = model?.nativeReasoningLevels ?? []
  return wanted.find((level) => level !== undefined && offered.includes(level)) ?? offered[0]
}
