import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { apiRequest } from '../api-request.ts'
import { json, query, route } from '../route.ts'

// Outside coding agents, and the accounts that the person has with them.

export interface AgentRuntimeStatus {
  id: string
  name: string
  enabled: boolean
  installed: boolean
  version?: string
  /** The plugin that the agent comes from. */
  plugin?: string
  auth: { status: string }
  diagnostics: { code: string; message: string; command?: string }[]
  [setting: string]: unknown
}

export function listAgentRuntimes(recheck = false): Promise<AgentRuntimeStatus[]> {
  return apiRequest(`/agent-runtimes${query({ recheck: recheck && '1' })}`)
}

export interface AgentRuntimeChanges {
  enabled?: boolean
  autoContinue?: boolean
  permissionMode?: string
  binaryPath?: string
  defaultProfileId?: string
  [setting: string]: unknown
}

export function updateAgentRuntime(
  runtimeId: string,
  changes: AgentRuntimeChanges,
): Promise<AgentRuntimeStatus> {
  return apiRequest(route`/agent-runtimes/${runtimeId}`, json('PATCH', changes))
}

export function recheckAgentRuntime(runtimeId: string): Promise<AgentRuntimeStatus> {
  return apiRequest(route`/agent-runtimes/${runtimeId}/recheck`, { method: 'POST' })
}

/** Begins the agent's own sign-in: a page to open, or a command for a terminal. */
export function agentRuntimeLogin(
  runtimeId: string,
  profileId?: string,
): Promise<{ url: string } | { command: string }> {
  return apiRequest(route`/agent-runtimes/${runtimeId}/login` + query({ profileId }), { method: 'POST' })
}

/** One of the person's accounts with an agent. "system" is the computer's own sign-in. */
export interface AgentAccountProfile {
  id: string
  name: string
  auth: { account?: string; status: string }
  limits?: UsageLimit[]
}

export function listAgentAccountProfiles(
  runtimeId: AccountRuntimeId,
  recheck = false,
): Promise<AgentAccountProfile[]> {
  return apiRequest(profiles(runtimeId) + query({ recheck: recheck && '1' }))
}

export function createAgentAccountProfile(
  runtimeId: AccountRuntimeId,
  name: string,
  configDirectory?: string,
): Promise<unknown> {
  return apiRequest(profiles(runtimeId), json('POST', { name, configDirectory }))
}

export function updateAgentAccountProfile(
  runtimeId: AccountRuntimeId,
  profileId: string,
  changes: object,
): Promise<unknown> {
  return apiRequest(profiles(runtimeId) + route`/${profileId}`, json('PATCH', changes))
}

export function moveAgentAccountProfile(
  runtimeId: AccountRuntimeId,
  profileId: string,
  direction: string,
): Promise<unknown> {
  return apiRequest(profiles(runtimeId) + route`/${profileId}/move`, json('POST', { direction }))
}

export function deleteAgentAccountProfile(runtimeId: AccountRuntimeId, profileId: string): Promise<unknown> {
  return apiRequest(profiles(runtimeId) + route`/${profileId}`, { method: 'DELETE' })
}

/** Looks again whether Codex can make images. */
export function recheckCodexImages(): Promise<unknown> {
  return apiRequest('/settings/models/providers/codex-cli/images/recheck', { method: 'POST' })
}

function profiles(runtimeId: AccountRuntimeId) {
  return route`/agent-runtimes/${runtimeId}/profiles`
}
