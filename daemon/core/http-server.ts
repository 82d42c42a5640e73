import type { IncomingMessage, ServerResponse } from 'node:http'
import type { TypeBoxTypeProvider } from '@fastify/type-provider-typebox'
import Fastify, { type FastifyBaseLogger, type FastifyInstance, type RawServerDefault } from 'fastify'

/** The local service's HTTP server; route families register themselves on it. */
export type HttpServer = FastifyInstance<
  RawServerDefault,
  IncomingMessage,
  ServerResponse,
  FastifyBaseLogger,
  TypeBoxTypeProvider
>

const READY_TIMEOUT = 60_000
const MAX_PARAM_LENGTH = 300

/** The frame every route stands in: schema checks without type conversion, unlisted properties dropped. */
export function createHttpServer({ logger = false }: { logger?: boolean } = {}): HttpServer {
  return Fastify({
    logger: logger && { base: { pid: process.pid } },
    disableRequestLogging: true,
    pluginTimeout: READY_TIMEOUT,
    routerOptions: { maxParamLength: MAX_PARAM_LENGTH },
    ajv: { customOptions: { coerceTypes: false, removeAdditional: true } },
  }).withTypeProvider<TypeBoxTypeProvider>()
}
