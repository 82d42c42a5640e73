import {
  routeAddress,
  type AnyRouteInput,
  type Route,
  type RouteAnswer,
  type RouteArguments,
} from '#shared/api.ts'
import { apiRequest, type ApiRequestOptions } from './api-request.ts'

type RequestOptions = Omit<ApiRequestOptions, 'method' | 'body'>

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
