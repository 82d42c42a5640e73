import { subscribe } from 'node:diagnostics_channel'
import { writeFileSync } from 'node:fs'
import type { FastifyInstance } from 'fastify'

/** A route as the service has registered it. */
export interface RecordedRoute {
  method: string
  url: string
  body?: JsonSchema
  query?: JsonSchema
}

export interface JsonSchema {
  type?: string
  const?: unknown
  enum?: unknown[]
  anyOf?: JsonSchema[]
  properties?: Record<string, JsonSchema>
  required?: string[]
  items?: JsonSchema
  minItems?: number
  minimum?: number
}

// Loaded into a service with `--import`: writes its HTTP server's routes to the file that ROUTES_FILE names.
subscribe('fastify.initialization', (message) => {
  const { fastify } = message as { fastify: FastifyInstance }
  const routes: RecordedRoute[] = []
  fastify.addHook('onRoute', ({ method, url, schema }) => {
    const { body, querystring: query } = (schema ?? {}) as Record<string, JsonSchema>
    for (const each of [method].flat()) routes.push({ method: each, url, body, query })
  })
  fastify.addHook('onReady', async () => writeFileSync(process.env.ROUTES_FILE!, JSON.stringify(routes)))
})
