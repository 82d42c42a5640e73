import { readApiError } from './api-error.ts'
import { authHeaders, serviceUrl } from './service-connection.ts'

/** A path in which every value is one percent-encoded segment: route`/projects/${id}/files`. */
export function route(texts: TemplateStringsArray, ...values: string[]): string {
  return texts.reduce((path, text, index) => path + encodeURIComponent(values[index - 1]!) + text)
}

/** "?name=value&…" of the values that are given, or nothing. A flag is written `replace && 'true'`. */
export function query(values: Record<string, string | number | false | undefined>): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined && value !== false)
  if (given.length === 0) return ''
  return `?${given.map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`).join('&')}`
}

/** The options of a request with a JSON body. */
export function json(method: 'POST' | 'PUT' | 'PATCH' | 'DELETE', body: unknown) {
  return { method, body: JSON.stringify(body) }
}

/** The options of an upload that goes through `apiRequest`. */
export function upload(method: 'POST' | 'PUT', body: Blob | BufferSource, type = 'application/octet-stream') {
  return { method, body, headers: { 'content-type': type } }
}

interface DirectOptions extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
}

/** For requests whose answer is not JSON, or whose body has a type of its own. The caller looks at the status. */
export function sendDirect(path: string, { headers, ...options }: DirectOptions = {}): Promise<Response> {
  return fetch(serviceUrl(path), { ...options, headers: { ...authHeaders(), ...headers } })
}

export async function requestDirect(path: string, options?: DirectOptions): Promise<Response> {
  const response = await sendDirect(path, options)
  if (!response.ok) throw await readApiError(response)
  return response
}

export async function getBytes(path: string, signal?: AbortSignal): Promise<Blob> {
  return (await requestDirect(path, { signal })).blob()
}

/** `undefined` for a 404. */
export async function getBytesIfAny(
  path: string,
  headers?: Record<string, string>,
): Promise<Blob | undefined> {
  const response = await sendDirect(path, { headers })
  if (response.status === 404) return undefined
  if (!response.ok) throw await readApiError(response)
  return response.blob()
}
