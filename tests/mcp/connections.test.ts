/*
 * Exercises the MCP connections of a service through its HTTP routes: naming, editing, testing and
 * deleting them, and what happens when stored data is damaged. Each test starts a service of its
 * own. The damage tests prepare the data folder while no service runs on it, then start one and
 * compare its answers. Servers that have to run are small Node scripts, so nothing needs to be
 * installed.
 */
import { randomBytes } from 'node:crypto'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isProcessRunning } from '../support/processes.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

const SECRET = 'hunter-two-4711'

const add = (service: TestService, displayName: string, definition: Record<string, unknown>) =>
  service.call('POST /connections', { body: { displayName, definition } })

/**
 * Puts status and body into one value, so that a refusal is compared as a whole.
 */
const answerOf = async (response: Response) => [response.status, await response.json()]

test('ids are made of names, and what breaks the rules is refused', async () => {
  const service = await startTestService()
  const definition = { command: 'node', env: { KEY: SECRET } }
  // Added one after another, because the number in `github-2` depends on which came first. A name
  // without Latin letters falls back to `connection`. `Constructor` is a property every plain
  // object inherits, so a careless lookup would take that id for used.
  for (const name of ['GitHub', ' GitHub ', '游戏', 'Constructor']) await add(service, name, definition)
  const ids = (await service.call('GET /connections')).map(({ id }) => id)
  expect(ids.toSorted()).toEqual(['connection', 'constructor', 'github', 'github-2'])

  const params = { id: 'github' }
  // Renaming changes the display name alone; the id stays `github`, and later calls go on using
  // it.
  const renamed = await service.call('PATCH /connections/:id', { params, body: { displayName: 'Hub' } })
  expect(renamed).toEqual({
    id: 'github',
    displayName: 'Hub',
    transport: 'stdio',
    enabled: true,
    status: 'enabled',
    configurationStatus: 'ready',
  })
  // A new variable gets a field of its own, and a dropped one takes its secret along.
  const next = { command: 'node', env: { OTHER: 'o' }, disabled: true }
  const saved = await service.call('PUT /connections/:id/definition', { params, body: { definition: next } })
  expect(saved.status).toBe('disabled')
  // The whole answer is compared, so a leftover field for `KEY` would fail here. `OTHER` is
  // reported as configured, but its value does not appear under `values`.
  expect(await service.call('GET /connections/:id/configuration', { params })).toEqual({
    fields: { 'server-env-other': { type: 'secret', label: 'server / env / OTHER', required: true } },
    values: {},
    configuredSecrets: ['server-env-other'],
    missing: [],
  })

  const refused = async (path: string, body: unknown, method = 'POST') =>
    answerOf(await service.request(path, { body, method }))
  // Invalid because the default `b` is not among the options.
  const field = { type: 'select', label: 'S', options: ['a'], default: 'b' }
  expect(await refused('/connections', { displayName: ' ', definition })).toEqual([
    400,
    { error: 'Name the connection', code: 'name_required' },
  ])
  expect(await refused('/connections', { displayName: 'A', definition: {} })).toEqual([
    400,
    { error: 'Invalid MCP server definition' },
  ])
  expect(
    await refused('/connections', { displayName: 'A', definition, configuration: { a: field } }),
  ).toEqual([400, { error: 'Invalid connection configuration' }])
  // `toString` exists on every object too, and must still count as unknown.
  expect(await refused('/connections/toString', { enabled: false }, 'PATCH')).toEqual([
    404,
    { error: 'Connection not found' },
  ])
  await Promise.all(ids.map((id) => service.call('DELETE /connections/:id', { params: { id } })))
  const stored = await readFile(join(service.dataDirectory, 'plugin-configuration.json'), 'utf8')
  expect(JSON.parse(stored)).toMatchObject({ plugins: {}, credentials: {} })
})

test('an added server has its adapter compiled before a message waits for it', async () => {
  const service = await startTestService()
  await add(service, 'GitHub', { command: 'node' })
  // The folder does not exist until something is compiled, and until then it counts as empty.
  const compiled = () => readdir(join(service.dataDirectory, 'cache/mcp-adapter')).catch(() => [])
  // Nothing has tested or used the connection, so adding it must have been enough to start the
  // compiling.
  await expect.poll(compiled, { timeout: 60_000 }).not.toEqual([])
})

test('what a server prints is shown without its secret', async () => {
  const service = await startTestService()
  const run = (script: string) => ({ command: process.execPath, args: ['-e', script], env: { KEY: SECRET } })
  // The secret has 15 characters, so 9,000 copies make 135,000, far more than the 4,000 that a
  // message may have.
  await add(service, 'Leaky', run('console.error(process.env.KEY.repeat(9000))'))
  const result = await service.call('POST /connections/:id/test', { params: { id: 'leaky' }, body: {} })
  expect(result).toMatchObject({ status: 'failed', message: expect.stringMatching(/"Leaky".*\[redacted\]/s) })
  expect(result.message!.length).toBeLessThanOrEqual(4000)
  // Looks for the first six characters only: where the long output is cut, a piece of the secret
  // could remain that no longer matches the whole.
  expect(result.message).not.toContain(SECRET.slice(0, 6))
})

test('a server that hangs in its test ends with the service', async () => {
  const service = await startTestService()
  const file = join(service.dataDirectory, 'pid')
  // With `-e` the first extra argument is `process.argv[1]`, here the file for the process id. The
  // interval keeps the process alive without ever answering.
  const script = `fs.writeFileSync(process.argv[1], String(process.pid)); setInterval(() => {}, 1000)`
  await add(service, 'Hanging', { command: process.execPath, args: ['-e', script, file] })
  // Not awaited yet, since the server never answers and the request stays open until the service
  // stops.
  const result = service.request('/connections/hanging/test', { body: {} })
  const written = () => readFile(file, 'utf8').catch(() => '')
  // A written id proves that the server is running, so that stopping the service has something to
  // end.
  await expect.poll(written, { timeout: 60_000 }).not.toBe('')
  const pid = Number(await written())
  await service.stop()
  await result // rejects when the service was killed
  await expect.poll(() => isProcessRunning(pid)).toBe(false)
})

test('a lost definition or secret leaves the other connections alone, and can be replaced', async () => {
  const dataDirectory = await temporaryFolder()
  const first = await startTestService({ dataDirectory })
  await add(first, 'Lost', { url: 'http://127.0.0.1:9/mcp' })
  await first.stop()
  // Replaced between two runs: the second service finds a key that does not fit what the first one
  // stored.
  await writeFile(join(dataDirectory, 'plugin-credentials.key'), randomBytes(32))

  const service = await startTestService({ dataDirectory })
  await add(service, 'Fine', { url: 'http://127.0.0.1:9/mcp' })
  const statuses = async () => (await service.call('GET /connections')).map(({ id, status }) => [id, status])
  // The new connection works with the new key while the old one fails by itself, without taking
  // the list down.
  expect(await statuses()).toEqual([
    ['fine', 'enabled'],
    ['lost', 'failed'],
  ])
  const params = { id: 'lost' }
  const { definition } = await service.call('GET /connections/:id/definition', { params })
  // The address went with the unreadable secret. What is left is still a definition that can be
  // filled in and saved again.
  expect(definition).toEqual({ disabled: false })
  await service.call('PUT /connections/:id/definition', {
    params,
    body: { definition: { ...definition, url: 'http://127.0.0.1:9/mcp' } },
  })
  expect(await statuses()).toContainEqual(['lost', 'enabled'])
})

test('a damaged list of connections is left as it is, and said', async () => {
  const dataDirectory = await temporaryFolder()
  const file = join(dataDirectory, 'connections.json')
  await writeFile(file, '{"version":2}')
  const service = await startTestService({ dataDirectory })
  // Reading and adding must both give this answer, for a new list would otherwise replace the one
  // that could not be read.
  const problem = [
    409,
    { error: 'MCP connections cannot be read. Fix or remove connections.json before changing them.' },
  ]
  expect(await answerOf(await service.request('/connections'))).toEqual(problem)
  const body = { displayName: 'A', definition: { command: 'node' } }
  expect(await answerOf(await service.request('/connections', { body }))).toEqual(problem)
  // Compares the text itself, so even a rewrite with the same meaning would be noticed.
  expect(await readFile(file, 'utf8')).toBe('{"version":2}')
})
