import {
  routeAddress,
  type AnyRouteInput,
  type Route,
  type RouteAnswer,
  type RouteAnswering,
  type RouteArguments,
} from '#shared/api.ts'
import type { Bytes } from '#shared/core/route-content.ts'
import { ApiError, readApiError } from './api-error.ts'
import { apiRequest, sendRequest } from './api-request.ts'
import { authHeaders } from './service-connection.ts'

type RequestOptions = Omit<RequestInit, 'method' | 'body'>

/** Calls a route of the local service. A `Blob` body is sent as `application/octet-stream` unless `headers` name a type. */
export function request<R extends Route>(
  route: R,
  ...input: RouteArguments<R, RequestOptions>
): Promise<RouteAnswer<R>>
export function request(route: Route, input: unknown = {}) {
  const { params, query, body, ...options } = input as AnyRouteInput & RequestOptions
  const { method, path } = routeAddress(route, { params, query })
  if (!(body instanceof Blob)) return apiRequest(path, { ...options, method, body: JSON.stringify(body) })

  const headers = new Headers(options.headers)
  if (!headers.has('content-type')) headers.set('content-type', 'application/octet-stream')
  return apiRequest(path, { ...options, method, body, headers })
}

type BytesRoute = RouteAnswering<Bytes>
type BytesOptions = { signal?: AbortSignal; headers?: Record<string, string> }

/** Calls a route that answers with bytes, for a caller that needs the response's headers. */
export function requestResponse<R extends BytesRoute>(
  route: R,
  ...input: RouteArguments<R, BytesOptions>
): Promise<Response>
export async function requestResponse(route: Route, input: unknown = {}) {
  const { params, query, body, signal, headers } = input as AnyRouteInput & BytesOptions
  const { method, path } = routeAddress(route, { params, query })
  const response = await sendRequest(path, {
    method,
    signal,
    body: JSON.stringify(body),
    headers: {
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...authHeaders(),
      ...headers,
    },
  })
  if (!response.ok) throw await readApiError(response)
  return response
}

/** Calls a route that answers with bytes. */
export async function requestBytes<R extends BytesRoute>(
  route: R,
  ...input: RouteArguments<R, BytesOptions>
): Promise<Blob> {
  return (await requestResponse(route, ...input)).blob()
}

/** For a request's `catch`: gives `undefined` for 404 and rethrows any other failure. */
export function ifNotFound(error: unknown): undefined {
  if (!(error instanceof ApiError && error.status === 404)) throw error
}
