import type { AgentRuntimesApi } from './agent/agent-runtimes-api.ts'
import type { AgentApi } from './agent/api.ts'
import type { CanvasApi } from './canvas/api.ts'
import type { CanvasTextApi } from './canvas/text-api.ts'
import type { CoreApi } from './core/api.ts'
import type { EventStream } from './core/route-content.ts'
import type { BrowserApi } from './game/api.ts'
import type { HistoryApi } from './history/api.ts'
import type { McpApi } from './mcp/api.ts'
import type { MediaApi } from './media/api.ts'
import type { MediaFilesApi } from './media/files-api.ts'
import type { MediaProvidersApi } from './media/providers-api.ts'
import type { VendorsApi } from './media/vendors-api.ts'
import type { ModelsApi } from './models/api.ts'
import type { PluginsApi } from './plugins/api.ts'
import type { PluginBuilderApi } from './plugins/builder/api.ts'
import type { PluginMarketApi } from './plugins/market/api.ts'
import type { PluginMediaModelsApi } from './plugins/media-models-api.ts'
import type { PluginPagesApi } from './plugins/pages/api.ts'
import type { PluginFilesApi } from './plugins/pages/files-api.ts'
import type { PluginPublishingApi } from './plugins/publishing-api.ts'
import type { PreviewApi } from './preview/api.ts'
import type { ProjectsApi } from './projects/api.ts'
import type { PublishApi } from './publish/api.ts'
import type { SkillsApi } from './skills/api.ts'

/**
 * Every route of the local service, keyed by "METHOD /path". An entry declares the route's `query`, `body` and `answer`
 * and leaves out those that it doesn't have; a route without an `answer` replies 204. The service registers a route
 * with `route()` and the interface calls it with `request()`, so a changed field breaks the build on both sides.
 */
export type Api = CoreApi &
  ProjectsApi &
  PublishApi &
  ModelsApi &
  HistoryApi &
  AgentApi &
  AgentRuntimesApi &
  BrowserApi &
  CanvasApi &
  CanvasTextApi &
  MediaApi &
  MediaFilesApi &
  MediaProvidersApi &
  McpApi &
  VendorsApi &
  PluginBuilderApi &
  PluginFilesApi &
  PluginMediaModelsApi &
  PluginPagesApi &
  PluginMarketApi &
  PluginPublishingApi &
  PluginsApi &
  PreviewApi &
  SkillsApi

export type Route = keyof Api

export type RouteQuery<R extends Route> = Api[R] extends { query: infer Query } ? Query : never
export type RouteBody<R extends Route> = Api[R] extends { body: infer Body } ? Body : never
export type RouteAnswer<R extends Route> = Api[R] extends { answer: infer Answer } ? Answer : void
export type RouteParams<R extends Route> = Record<ParamNames<R>, string>

type ParamNames<Path extends string> = Path extends `${string}/:${infer Rest}`
  ? Rest extends `${infer Name}/${infer Tail}`
    ? Name | ParamNames<`/${Tail}`>
    : Rest
  : never

/** What a caller supplies for a route. `query` may be left out when all its members are optional. */
export type RouteInput<R extends Route> = ([ParamNames<R>] extends [never]
  ? unknown
  : { params: RouteParams<R> }) &
  (Api[R] extends { query: infer Query }
    ? object extends Query
      ? { query?: Query }
      : { query: Query }
    : unknown) &
  (Api[R] extends { body: infer Body }
    ? undefined extends Body
      ? { body?: Body }
      : { body: Body }
    : unknown)

/** The arguments after the route: its input and the caller's `Options`, omissible when nothing in them is required. */
export type RouteArguments<R extends Route, Options = unknown> =
  object extends RouteInput<R> ? [input?: RouteInput<R> & Options] : [input: RouteInput<R> & Options]

type QueryValue = string | number | false | undefined

/** `RouteInput` as seen by code that handles every route alike. */
export interface AnyRouteInput {
  params?: Record<string, string>
  query?: Record<string, QueryValue | readonly QueryValue[]>
  body?: unknown
}

/**
 * The method and the encoded path of a call. Query values that are `undefined` or `false` are left out; a list gives
 * its name once for each value.
 */
export function routeAddress(route: Route, { params = {}, query = {} }: AnyRouteInput = {}) {
  const [method, pattern] = route.split(' ') as [string, string]
  const path = pattern.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(params[name]!))
  const search = Object.entries(query)
    .flatMap(([name, values]) => [values].flat().map((value) => [name, value] as const))
    .filter(([, value]) => value !== undefined && value !== false)
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`)
  return { method, path: search.length > 0 ? `${path}?${search.join('&')}` : path }
}

/** The data of a route whose answer is an event stream. */
export type RouteEvent<R extends Route> = RouteAnswer<R> extends EventStream<infer Data> ? Data : never

/** The routes whose answer is an `Answer`. */
export type RouteAnswering<Answer> = { [R in Route]: RouteAnswer<R> extends Answer ? R : never }[Route]

/** The encoded path of a call, for what is not sent with `request()`: an event stream, a download by the shell. */
export function routePath<R extends Route>(route: R, ...[input]: RouteArguments<R>): string {
  return routeAddress(route, input as AnyRouteInput | undefined).path
}
