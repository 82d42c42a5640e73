import { STATUS_CODES, type IncomingMessage, type ServerResponse } from 'node:http'
import { createRequire } from 'node:module'
import type AjvCompiler from '@fastify/ajv-compiler'
import type { RouteDefinition, ValidatorFactory } from '@fastify/ajv-compiler'
import type { TypeBoxTypeProvider } from '@fastify/type-provider-typebox'
import type { ValidateFunction } from 'ajv'
import Fastify, {
  LogController,
  type FastifyBaseLogger,
  type FastifyInstance,
  type FastifyReply,
  type RawServerDefault,
} from 'fastify'
import { knownError } from '#shared/core/known-errors.ts'
import { MAX_HEADER_BYTES } from './loopback.ts'
import { drainUnreadBodies } from './unread-bodies.ts'

/** The local service's HTTP server; route families register themselves on it. */
export type HttpServer = FastifyInstance<
  RawServerDefault,
  IncomingMessage,
  ServerResponse,
  FastifyBaseLogger,
  TypeBoxTypeProvider
>

const require = createRequire(import.meta.url)

/** The first start extracts the packaged data, which takes a while on a slow disk. */
const READY_TIMEOUT = 60_000
const MAX_PARAM_LENGTH = 300
/** The last two keep Ajv from checking our schemas by its own, which it would have to compile first. */
const SCHEMA_RULES = {
  coerceTypes: false,
  removeAdditional: true,
  allowUnionTypes: true,
  meta: false,
  validateSchema: false,
} as const
/** By then the service has given its first answer, for which the shell waits. */
const COMPILER_DELAY = 50

/** The Fastify server for all routes. Schemas coerce no types and drop unlisted properties. */
export function createHttpServer({ logger = false }: { logger?: boolean } = {}): HttpServer {
  const server = Fastify({
    // Omits the default `hostname`, which often contains the person's name.
    logger: logger && { base: { pid: process.pid } },
    logController: new LogController({ disableRequestLogging: true }),
    pluginTimeout: READY_TIMEOUT,
    http: { maxHeaderSize: MAX_HEADER_BYTES },
    exposeHeadRoutes: false, // no client asks for one, and registering them would take 40 ms
    routerOptions: { maxParamLength: MAX_PARAM_LENGTH },
    schemaController: { compilersFactory },
    ajv: { customOptions: SCHEMA_RULES },
    frameworkErrors: (error, _request, reply: FastifyReply) => {
      // An over-long parameter is a 404, like any other unknown path.
      const statusCode = error.code === 'FST_ERR_MAX_PARAM_LENGTH' ? 404 : (error.statusCode ?? 500)
      void reply
        .code(statusCode)
        .send({ statusCode, error: STATUS_CODES[statusCode], message: error.message })
    },
  }).withTypeProvider<TypeBoxTypeProvider>()
  server.setErrorHandler(replyWithError)
  // Otherwise the window's first request with a schema waits for it. Now the window is still opening.
  server.addHook('onListen', async () => void setTimeout(loadSchemaCompiler, COMPILER_DELAY).unref())
  drainUnreadBodies(server)
  endConnectionsWhileClosing(server)
  if (logger) logFailedRequests(server)
  return server
}

/**
 * How long closing waits for answers; a game can take minutes to start. Five seconds later the shell kills the service, whose
 * parts must have closed by then.
 */
const CLOSING_LIMIT = 15_000

/** Closing ends only the connections that are idle then. One that is answered later would hold it up until it times out. */
function endConnectionsWhileClosing(server: HttpServer) {
  let isClosing = false
  server.addHook('preClose', async () => {
    isClosing = true
    setTimeout(() => server.server.closeAllConnections(), CLOSING_LIMIT).unref()
  })
  server.addHook('onResponse', (request, _reply, done) => {
    if (isClosing) request.raw.socket.end()
    done()
  })
}

interface KnownFailure extends Error {
  statusCode?: number
  code?: string
  details?: Record<string, unknown>
  validation?: { keyword: string; params: Record<string, unknown> }[]
  /** See `NormalStateError`. */
  isNormal?: boolean
}

/** Answers an error that carries a status with its sentence in `error`. Bugs and Fastify's own errors keep the default body. */
function replyWithError(error: KnownFailure, _request: unknown, reply: FastifyReply) {
  const { statusCode, code, message, details } = error
  const tooLong = error.validation?.find(({ keyword }) => keyword === 'maxLength')
  if (tooLong) {
    const { limit } = tooLong.params
    return reply.code(400).send({ error: message, code: 'text_too_long', values: { limit } })
  }
  const known = knownError(error)
  // A file that the system refused: the interface names its folder.
  if (!statusCode && known?.values)
    return reply.code(500).send({ statusCode: 500, error: 'Internal Server Error', message, ...known })
  if (!statusCode || error.validation || code?.startsWith('FST_')) throw error
  return reply.code(statusCode).send({ error: message, ...known, ...details })
}

const loadSchemaCompiler = () => require('@fastify/ajv-compiler') as typeof AjvCompiler

/** Both stand in for Fastify's own, which would load much code at the start. No route has a schema of its answers. */
const compilersFactory = {
  buildValidator: buildValidator as ValidatorFactory,
  buildSerializer: () => () => JSON.stringify,
}

/** Compiles a route's schema at its first request: compiling hundreds of them would slow the start. */
function buildValidator(...setup: Parameters<ValidatorFactory>) {
  let compile: ReturnType<ValidatorFactory> | undefined
  return (definition: RouteDefinition) => {
    let compiled: ValidateFunction | undefined
    const validate = (data: unknown) => {
      compile ??= loadSchemaCompiler()()(...setup)
      compiled ??= compile(definition) as ValidateFunction
      const isValid = compiled(data)
      validate.errors = compiled.errors
      return isValid
    }
    validate.errors = undefined as ValidateFunction['errors']
    return validate
  }
}

/** One line for each failed request, with the route's pattern instead of its ids and paths, and a refusal's cause. */
export function logFailedRequests(server: HttpServer) {
  const failures = new WeakMap<object, KnownFailure>()
  server.addHook('onError', async (request, _reply, error) => {
    failures.set(request, error)
  })
  server.addHook('onResponse', async (request, reply) => {
    const { statusCode, elapsedTime } = reply
    const error = failures.get(request)
    if (statusCode < 400 || error?.isNormal) return
    const fields = {
      method: request.method,
      route: request.routeOptions.url ?? '(no route)',
      statusCode,
      responseTime: Math.round(elapsedTime),
    }
    if (statusCode >= 500) return server.log.error({ ...fields, err: error }, 'Request failed')
    // Only the stack: an error's other properties can hold the refused input, such as a proxy's password.
    const cause = error?.cause instanceof Error ? error.cause.stack : undefined
    server.log.warn({ ...fields, cause }, 'Request returned an error')
  })
}
