import type { AccountProfileChange, AgentRuntimeChange } from '#shared/agent/agent-runtimes-api.ts'
import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { request } from '../request.ts'

// Outside coding agents, and the accounts that the person has with them.

export function listAgentRuntimes(recheck = false) {
  return request('GET /agent-runtimes', { query: { recheck: recheck && '1' } })
}

export function updateAgentRuntime(runtimeId: string, body: AgentRuntimeChange) {
  return request('PATCH /agent-runtimes/:runtimeId', { params: { runtimeId }, body })
}

export function recheckAgentRuntime(runtimeId: string) {
  return request('POST /agent-runtimes/:runtimeId/recheck', { params: { runtimeId } })
}

/** Begins the agent's own sign-in. */
export function agentRuntimeLogin(runtimeId: string, profileId?: string) {
  return request('POST /agent-runtimes/:runtimeId/login', { params: { runtimeId }, query: { profileId } })
}

export function listAgentAccountProfiles(runtimeId: AccountRuntimeId, recheck = false) {
  return request('GET /agent-runtimes/:runtimeId/profiles', {
    params: { runtimeId },
    query: { recheck: recheck && '1' },
  })
}

export function createAgentAccountProfile(
  runtimeId: AccountRuntimeId,
  name: string,
  configDirectory?: string,
) {
  return request('POST /agent-runtimes/:runtimeId/profiles', {
    params: { runtimeId },
    body: { name, configDirectory },
  })
}

export function updateAgentAccountProfile(
  runtimeId: AccountRuntimeId,
  profileId: string,
  body: AccountProfileChange,
) {
  return request('PATCH /agent-runtimes/:runtimeId/profiles/:profileId', {
    params: { runtimeId, profileId },
    body,
  })
}

export function moveAgentAccountProfile(runtimeId: AccountRuntimeId, profileId: string, direction: -1 | 1) {
  return request('POST /agent-runtimes/:runtimeId/profiles/:profileId/move', {
    params: { runtimeId, profileId },
    body: { direction },
  })
}

export function deleteAgentAccountProfile(runtimeId: AccountRuntimeId, profileId: string) {
  return request('DELETE /agent-runtimes/:runtimeId/profiles/:profileId', {
    params: { runtimeId, profileId },
  })
}

/** Looks again whether Codex can make images. */
export function recheckCodexImages() {
  return request('POST /settings/models/providers/codex-cli/images/recheck')
}
