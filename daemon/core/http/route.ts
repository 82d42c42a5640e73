import type { FastifyReply, FastifyRequest, HTTPMethods, RouteShorthandOptions } from 'fastify'
import type { Static, TSchema } from 'typebox'
import type { Route, RouteAnswer, RouteBody, RouteParams, RouteQuery } from '#shared/api.ts'
import type { Bytes, EventStream } from '#shared/core/route-content.ts'
import type { HttpServer } from './http-server.ts'

type Schema = TSchema | undefined

interface RouteOptions<Body extends Schema, Query extends Schema> extends Omit<
  RouteShorthandOptions,
  'schema'
> {
  body?: Body
  query?: Query
  /** Only where a parameter has a format; each is a string anyway. */
  params?: TSchema
  /** The status of success, where it is not 200 (204 without an answer). */
  status?: number
  /** The body is a file, not JSON. */
  takesFile?: true
}

declare module 'fastify' {
  interface FastifyContextConfig {
    takesFile?: true
  }
}

type FileRoute = {
  [R in Route]: [RouteBody<R>] extends [never] ? never : [RouteBody<R>] extends [Bytes] ? R : never
}[Route]

/** A body schema must let through everything that the route's declaration allows a caller to send. */
type Accepting<R extends Route, Body extends Schema> = Body extends TSchema
  ? Exclude<RouteBody<R>, undefined> extends Static<Body>
    ? unknown
    : { body: 'the schema refuses the body that is declared in #shared/api.ts' }
  : unknown

/** A query schema must name every member that the route's declaration has. */
type Naming<R extends Route, Query extends Schema> = Query extends TSchema
  ? keyof RouteQuery<R> extends keyof Static<Query>
    ? unknown
    : { query: 'the schema lacks a member of the query that is declared in #shared/api.ts' }
  : unknown

type Taking<R extends Route> = R extends FileRoute ? { takesFile: true } : unknown

type Handler<R extends Route, Body extends Schema, Query extends Schema> = (
  request: FastifyRequest<{
    Params: RouteParams<R>
    Body: Body extends TSchema ? Static<Body> : [RouteBody<R>] extends [Bytes] ? Buffer : unknown
    Querystring: Query extends TSchema ? Static<Query> : unknown
  }>,
  reply: FastifyReply,
) => Reply<R> | Promise<Reply<R>>

/** The handler sends bytes and event streams itself; any other answer it returns. */
type Reply<R extends Route> = [RouteAnswer<R>] extends [Bytes | EventStream<unknown>]
  ? unknown
  : RouteAnswer<R>

/** Registers a route that is declared in `#shared/api.ts`. A thrown error with a `statusCode` becomes its error reply. */
export function route<R extends Exclude<Route, FileRoute>>(
  server: HttpServer,
  name: R,
  handle: Handler<R, undefined, undefined>,
): void
export function route<R extends Route, Body extends Schema = undefined, Query extends Schema = undefined>(
  server: HttpServer,
  name: R,
  options: RouteOptions<Body, Query> & NoInfer<Accepting<R, Body> & Naming<R, Query> & Taking<R>>,
  handle: Handler<R, Body, Query>,
): void
export function route(server: HttpServer, name: Route, ...rest: unknown[]) {
  const handle = rest.pop() as (request: FastifyRequest, reply: FastifyReply) => unknown
  const { body, query, params, status, takesFile, ...options } = (rest[0] ?? {}) as RouteOptions<
    Schema,
    Schema
  >
  const [method, url] = name.split(' ') as [HTTPMethods, string]
  server.route({
    ...options,
    method,
    url,
    config: { takesFile },
    schema: { ...(body && { body }), ...(query && { querystring: query }), ...(params && { params }) },
    async handler(request, reply) {
      const answer = await handle(request, reply)
      if (reply.sent) return reply
      if (reply.statusCode === 200) reply.code(status ?? (answer === undefined ? 204 : 200))
      return answer === undefined ? reply.send() : answer
    },
  })
}
