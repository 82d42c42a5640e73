import { apiRequest } from '../api-request.ts'
import { json, route } from '../route.ts'

// MCP servers that the person adds for the agents.

export function listConnections(): Promise<unknown> {
  return apiRequest('/connections')
}

export function createConnection(connection: object): Promise<unknown> {
  return apiRequest('/connections', json('POST', connection))
}

export function updateConnection(id: string, changes: object): Promise<unknown> {
  return apiRequest(route`/connections/${id}`, json('PATCH', changes))
}

export function deleteConnection(id: string): Promise<void> {
  return apiRequest(route`/connections/${id}`, { method: 'DELETE' })
}

export function getConnectionDefinition(id: string): Promise<unknown> {
  return apiRequest(route`/connections/${id}/definition`)
}

export function saveConnectionDefinition(id: string, definition: unknown): Promise<unknown> {
  return apiRequest(route`/connections/${id}/definition`, json('PUT', { definition }))
}

/** The values that the connection's definition asks the person for. */
export function getConnectionConfiguration(id: string): Promise<unknown> {
  return apiRequest(route`/connections/${id}/configuration`)
}

export function saveConnectionConfiguration(id: string, values: object): Promise<unknown> {
  return apiRequest(route`/connections/${id}/configuration`, json('PUT', { values }))
}

export function runConnectionAction(id: string, action = 'test', input?: unknown): Promise<unknown> {
  return apiRequest(route`/connections/${id}/${action}`, json('POST', { input }))
}
