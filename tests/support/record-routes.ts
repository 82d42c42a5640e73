import { subscribe } from 'node:diagnostics_channel'
import { writeFileSync } from 'node:fs'
import type { FastifyInstance } from 'fastify'

/** A route as the service has registered it, with the names that its schemas list. */
export interface RecordedRoute {
  method: string
  url: string
  body: string[]
  query: string[]
}

interface Fields {
  properties?: Record<string, unknown>
}

// Loaded into a service with `--import`: writes its HTTP server's routes to the file that ROUTES_FILE names.
subscribe('fastify.initialization', (message) => {
  const { fastify } = message as { fastify: FastifyInstance }
  const routes: RecordedRoute[] = []
  const names = (schema: unknown) => Object.keys((schema as Fields | undefined)?.properties ?? {})
  fastify.addHook('onRoute', ({ method, url, schema }) => {
    for (const each of [method].flat())
      routes.push({ method: each, url, body: names(schema?.body), query: names(schema?.querystring) })
  })
  fastify.addHook('onReady', async () => writeFileSync(process.env.ROUTES_FILE!, JSON.stringify(routes)))
})
