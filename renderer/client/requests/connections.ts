import type { Connection, ConnectionDefinition, ConnectionValues, NewConnection } from '#shared/mcp/api.ts'
import { request } from '../request.ts'

// MCP servers that the person adds for the agents.

export function listConnections() {
  return request('GET /connections')
}

export function createConnection(connection: NewConnection) {
  return request('POST /connections', { body: connection })
}

export function updateConnection(id: string, changes: Partial<Pick<Connection, 'displayName' | 'enabled'>>) {
  return request('PATCH /connections/:id', { params: { id }, body: changes })
}

export function deleteConnection(id: string) {
  return request('DELETE /connections/:id', { params: { id } })
}

export function getConnectionDefinition(id: string) {
  return request('GET /connections/:id/definition', { params: { id } })
}

export function saveConnectionDefinition(id: string, definition: ConnectionDefinition['definition']) {
  return request('PUT /connections/:id/definition', { params: { id }, body: { definition } })
}

/** The values that the connection's definition asks the person for. */
export function getConnectionConfiguration(id: string) {
  return request('GET /connections/:id/configuration', { params: { id } })
}

export function saveConnectionConfiguration(id: string, values: ConnectionValues['values']) {
  return request('PUT /connections/:id/configuration', { params: { id }, body: { values } })
}

export function runConnectionAction(
  id: string,
  action: 'test' | 'auth-start' | 'auth-complete' = 'test',
  input?: string,
) {
  return request(`POST /connections/:id/${action}`, { params: { id }, body: { input } })
}
