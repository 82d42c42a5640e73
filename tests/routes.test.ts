import { glob, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { JsonSchema, RecordedRoute } from './support/record-routes.ts'
import { startRecordedService } from './support/recorded-service.ts'
import type { TestService } from './support/test-service.ts'

/** Agents outside the application bring tokens of their own, which these endpoints check. */
const OWN_TOKENS = ['/agent-runtime-bridge/mcp', '/external-mcp']

/** Without these, the routes that are tried after them would find nothing. */
const ENDING = /^DELETE |\/archive$/

const SECRET = 'Nobody may read this.'
const AT_ONCE = 40

const HOSTILE = ['__proto__', 'constructor', '../../../../secret.txt', '\0', '']
/** As they stand in an address; the last is no valid encoding. */
const HOSTILE_PARAMS = [...HOSTILE.map(encodeURIComponent), '%ff']
const DEEP = '['.repeat(10_000) + ']'.repeat(10_000)
const HUGE = new Uint8Array(1_100_000)

interface Attempt {
  method: string
  path: string
  body?: string | Uint8Array<ArrayBuffer>
  type?: string
}

test('every route refuses a missing token, and answers rubbish without failing', async () => {
  const { service, routes } = await startRecordedService()
  const outside = join(service.dataDirectory, '..')
  await writeFile(join(outside, 'secret.txt'), SECRET)
  const open = await Promise.all(
    routes.map(async ({ method, url }) => {
      const response = await fetch(service.url + url, { method })
      await response.body?.cancel()
      return response.status === 401 ? undefined : url
    }),
  )
  expect(new Set(open.filter((url) => url !== undefined))).toEqual(new Set(OWN_TOKENS))

  const { id: projectId } = await service.call('POST /projects', { body: {} })
  const { id: conversationId } = await service.call('POST /projects/:projectId/conversations', {
    params: { projectId },
    body: {},
  })
  const ids = { projectId, conversationId }
  const fields = [...new Set(routes.flatMap(({ body }) => namesIn(body)))]
  for (const isLast of [false, true]) {
    const tried = routes.filter(({ method, url }) => ENDING.test(`${method} ${url}`) === isLast)
    expect(
      await failing(
        service,
        tried.flatMap((route) => attempts(route, ids, fields)),
      ),
    ).toEqual([])
  }
  expect(await service.call('GET /health')).toEqual({ status: 'ok' })
  expect(await readdir(outside)).toEqual(['data', 'routes.json', 'secret.txt'])
  expect(await readFile(join(outside, 'secret.txt'), 'utf8')).toBe(SECRET)
})

test('every route that is declared for the interface exists', async () => {
  const { routes } = await startRecordedService()
  const registered = new Set(routes.map(({ method, url }) => `${method} ${url}`))
  const declared: string[] = []
  for await (const file of glob('shared/**/*api.ts'))
    for (const [, route] of (await readFile(file, 'utf8')).matchAll(/^ +'([A-Z]+ \/[^']*)':/gm))
      declared.push(route!)
  expect(declared.length).toBeGreaterThan(300)
  expect(declared.filter((route) => !registered.has(route))).toEqual([])
})

/**
 * Hostile names of things that don't exist, then hostile input about things that do. A route that lists no fields of its
 * own gets those of all the others.
 */
function attempts(
  { method, url, ...schemas }: RecordedRoute,
  ids: Record<string, string>,
  fields: string[],
): Attempt[] {
  const [body, query] = [namesIn(schemas.body), namesIn(schemas.query)]
  const path = url.replace(/:(\w+)/g, (_, name: string) => ids[name] ?? 'none')
  const names = url.includes(':')
    ? HOSTILE_PARAMS.map((value) => ({ method, path: url.replace(/:\w+/g, value) }))
    : []
  const queries = HOSTILE.flatMap((value) => {
    const search = [...query, 'path'].map((name) => `${name}=${encodeURIComponent(value)}`).join('&')
    return [search, `${search}&${search}`].map((each) => ({ method, path: `${path}?${each}` }))
  })
  if (method === 'GET') return [...names, ...queries]

  const values = [null, 1, [], {}, ...HOSTILE].map((value) =>
    JSON.stringify(Object.fromEntries((body.length > 0 ? body : fields).map((name) => [name, value]))),
  )
  const texts = ['null', '[]', '"', '{"__proto__":{}}', DEEP]
  return [
    ...names,
    ...(query.length > 0 ? queries : []),
    ...[...new Set([...values, ...texts])].map((text) => ({
      method,
      path,
      body: text,
      type: 'application/json',
    })),
    { method, path, body: HUGE, type: 'application/json' },
    { method, path, body: HUGE, type: 'application/octet-stream' },
  ]
}

const namesIn = (schema: JsonSchema | undefined) => Object.keys(schema?.properties ?? {})

/** The attempts that made the service fail, or tell what lies outside its folder. */
async function failing(service: TestService, all: Attempt[]) {
  const failures: string[] = []
  const waiting = all.values()
  const work = async () => {
    for (const { method, path, body, type } of waiting) {
      const response = await service.request(path, {
        method,
        body,
        headers: type ? { 'content-type': type } : {},
      })
      const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
      const answer = isStream ? '' : await response.text()
      if (isStream) await response.body?.cancel()
      if (response.status === 500 || answer.includes(SECRET))
        failures.push(`${method} ${path.slice(0, 200)} ${String(body).slice(0, 100)}: ${answer}`)
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  return failures
}
