import { readApiError } from './api-error.ts'
import { authHeaders, serviceUrl } from './service-connection.ts'

/** A project's file. As a tile it is a small picture of it, empty where the service has none. */
export async function getProjectFileBlob(
  projectId: string,
  path: string,
  signal?: AbortSignal,
  tile = false,
): Promise<Blob> {
  const query = `path=${encodeURIComponent(path)}${tile ? '&thumbnail=tile' : ''}`
  const url = serviceUrl(`/projects/${encodeURIComponent(projectId)}/files/raw?${query}`)
  const response = await fetch(url, { headers: authHeaders(), signal })
  if (!response.ok) throw await readApiError(response)

  // A video without a small picture comes whole, and nobody wants to wait for it.
  if (tile && response.headers.get('content-type')?.startsWith('video/')) {
    await response.body?.cancel()
    return new Blob()
  }
  return response.blob()
}
