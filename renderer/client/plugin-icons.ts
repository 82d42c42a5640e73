import { readApiError } from './api-error.ts'
import { authHeaders, serviceUrl } from './service-connection.ts'

export function getPluginProviderIcon(providerId: string, signal?: AbortSignal): Promise<Blob> {
  return getIcon(`/plugin-providers/${encodeURIComponent(providerId)}/icon`, signal)
}

export function getPluginAgentIcon(agentId: string, signal?: AbortSignal): Promise<Blob> {
  return getIcon(`/plugin-agents/${encodeURIComponent(agentId)}/icon`, signal)
}

async function getIcon(path: string, signal?: AbortSignal) {
  const response = await fetch(serviceUrl(path), { headers: authHeaders(), signal })
  if (!response.ok) throw await readApiError(response)
  return response.blob()
}
