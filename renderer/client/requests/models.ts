import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { CloudSession } from '#shared/media/providers-api.ts'
import type { DefaultModel } from '#shared/models/api.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { notifyModelsChanged } from '../models-changed.ts'
import { request } from '../request.ts'

/** Models carry more than their reference; requests name them by these two fields. */
export function toModelRef({ provider, id }: ModelRef): ModelRef {
  return { provider, id }
}

export interface ModelListOptions {
  /** The models of outside coding agents as well. */
  agentRuntimes?: boolean
  /** Doesn't wait for agents that first have to be asked; they are named in `loadingRuntimes`. */
  background?: boolean
  accountProfiles?: Partial<Record<AccountRuntimeId, string>>
}

export function getModels({ agentRuntimes, background, accountProfiles }: ModelListOptions = {}) {
  if (!agentRuntimes) return request('GET /models')
  const profiles = accountProfiles && JSON.stringify(accountProfiles)
  return request('GET /models', {
    query: { runtimes: '1', background: background ? '1' : undefined, profiles },
  })
}

export function setDefaultModel({ model, reasoningLevel, nativeReasoningLevel }: DefaultModel) {
  const body = {
    model: toModelRef(model),
    reasoningLevel,
    nativeReasoningLevel: nativeReasoningLevel || undefined,
  }
  return request('PUT /models/default', { body })
}

/** Null once the person signed out. */
export function setCloudSession(session: CloudSession): Promise<void> {
  return changingModels(request('PUT /cloud/session', { body: session }))
}

export function getCloudQuotas() {
  return request('GET /cloud/quotas')
}

/** Wraps a request that changes the available models: notifies every picker once it has succeeded. */
export async function changingModels<Answer>(request: Promise<Answer>): Promise<Answer> {
  const answer = await request
  notifyModelsChanged()
  return answer
}
