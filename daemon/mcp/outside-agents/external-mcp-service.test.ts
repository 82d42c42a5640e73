/*
 * Checks the service for outside agents and the two classes under it, sessions and jobs, without
 * an HTTP server. Most tests build a service over a temporary folder, give it a URL with
 * `listening`, turn it on, and then read the published files or send messages straight to
 * `handle`. Promises that a test resolves itself hold generations open, and folders put in place
 * of files make writes fail, so the order of events is fixed by the test.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { CANCEL_GENERATION } from '../../tools/media-tools/canvas-run.ts'
import { textResult, type ToolDefinition } from '../../tools/tool-definition.ts'
import { ClientSessions } from './client-sessions.ts'
import { ExternalMcpService, type ExternalMcpOptions } from './external-mcp-service.ts'
import { GenerationJobs } from './generation-jobs.ts'
import { textOutcome, type Outcome } from './outcomes.ts'

/**
 * It is only written to the endpoint file; no test connects to it.
 */
const URL = 'http://127.0.0.1:1/external-mcp'

async function start(options: Partial<ExternalMcpOptions> = {}) {
  const dataDirectory = options.dataDirectory ?? (await temporaryFolder())
  const service = new ExternalMcpService({
    dataDirectory,
    projects: () => [],
    tools: async () => [],
    pluginTools: async () => [],
    toolHooks: () => ({ before: async () => {}, after() {} }),
    catalogue: () => [],
    release: async () => {},
    warn() {},
    ...options,
  })
  const file = (name: string) => join(dataDirectory, 'external-mcp', name)
  const token = async () => JSON.parse(await readFile(file('endpoint.json'), 'utf8')).token as string
  // By default the token is read from the endpoint file, which exists only while the service is
  // on. A test that posts after turning off must pass an `authorization` that it read earlier.
  const post = async (body: object, sessionId?: string, authorization?: string) =>
    service.handle({
      authorization: authorization ?? `Bearer ${await token()}`,
      sessionId,
      roots: undefined,
      body,
      signal: new AbortController().signal,
    })
  return { service, file, token, post }
}

/** Nothing can be written over a folder. */
async function block(path: string) {
  await rm(path, { force: true })
  // The inner folder `x` keeps the path from being an empty folder. `recursive` also creates the
  // parent, which a service that has saved nothing yet doesn't have. The returned function removes
  // the obstacle again.
  await mkdir(join(path, 'x'), { recursive: true })
  return () => rm(path, { recursive: true })
}

test('turning off ends access even when it can’t be saved, and can be tried again', async () => {
  const { service, file, token, post } = await start()
  await service.load()
  await service.listening(URL)
  await service.setEnabled(true)
  // Read now, because turning off removes the endpoint file even when saving fails.
  const authorization = `Bearer ${await token()}`
  const unblock = await block(file('settings.json'))
  await expect(service.setEnabled(false)).rejects.toThrow()
  expect(await post({}, undefined, authorization)).toMatchObject({ status: 401 })
  await unblock()
  // The switch is already off, but the last saved state is still on. The service compares both, so
  // this second call writes the file instead of returning early.
  await service.setEnabled(false)
  expect(JSON.parse(await readFile(file('settings.json'), 'utf8'))).toEqual({ version: 1, enabled: false })
})

test('turning on counts only once the endpoint is published', async () => {
  const { service, file } = await start()
  await service.listening(URL)
  const unblock = await block(file('endpoint.json'))
  await expect(service.setEnabled(true)).rejects.toThrow()
  expect(service.enabled).toBe(false)
  // Turning on saves `true` before it publishes, so the failed publication must have put `false`
  // back. Otherwise the next start would read the switch as on.
  expect(JSON.parse(await readFile(file('settings.json'), 'utf8')).enabled).toBe(false)
  await unblock()
  await service.setEnabled(true)
  expect([service.enabled, existsSync(file('endpoint.json'))]).toEqual([true, true])
})

test('with damaged settings the switch is off until it is changed', async () => {
  const { service, file } = await start()
  // Nothing has been saved yet, so the service hasn't made its folder.
  await mkdir(join(file('settings.json'), '..'))
  await writeFile(file('settings.json'), '{"vers')
  await expect(service.load()).rejects.toThrow('JSON')
  await service.listening(URL)
  expect([service.enabled, existsSync(file('endpoint.json'))]).toEqual([false, false])
  await service.setEnabled(true)
  expect(service.enabled).toBe(true)
})

test('waiting for a job takes at least a second', async () => {
  // With a default wait of 0, `start` answers at once with the job's id instead of the result.
  const jobs = new GenerationJobs(Date.now, 0)
  const generation = Promise.withResolvers<Outcome>()
  const { result } = await jobs.start('generate_image', () => generation.promise)
  const [, jobId] = /as job (\S+)\./.exec(JSON.stringify(result))!
  // The 0 is raised to 1 second, which leaves time for the generation resolved on the next line. A
  // wait of 0 would only report that the job is still running.
  const waiting = jobs.call('wait_job', { jobId, timeoutSeconds: 0 })
  generation.resolve(textOutcome('Made'))
  expect(await waiting).toEqual(textOutcome('Made'))
})

test('a project that the client opens by name stays, while another request looks at its folders', async () => {
  const [fox, owl] = await Promise.all([temporaryFolder(), temporaryFolder()])
  const projects = [
    { id: 'fox', workspacePath: fox },
    { id: 'owl', workspacePath: owl },
  ]
  const sessions = new ClientSessions({
    projects: () => projects as never,
    release: async () => {},
    now: Date.now,
  })
  const session = sessions.open('a')
  // Not awaited on purpose: the call stops at its first look at the disk, and the client opens the
  // other project in that gap. When it resumes it must see `isExplicit` and leave the session
  // alone, or it would bind `fox`.
  const following = sessions.followRoots(session, JSON.stringify([fox]))
  session.isExplicit = true
  await sessions.bind(session, 'owl')
  await following
  expect(session.projectId).toBe('owl')
})

test('a generation outlives its request, and plugin tools that fail are a failed call', async () => {
  const finish = Promise.withResolvers<void>()
  let reason: unknown
  const generate: ToolDefinition = {
    name: 'generate_image',
    label: 'Image',
    description: '',
    parameters: { type: 'object' },
    async execute(_callId, { prompt }, signal) {
      // Records why the signal aborted but doesn't stop, so a cancelled generation still finishes
      // later with a result.
      signal!.addEventListener('abort', () => (reason = signal!.reason))
      await finish.promise
      return textResult(`Made ${prompt}`)
    },
  }
  const project = { id: 'fox', name: 'Fox', type: 'web-game', workspacePath: '/fox' }
  const { service, post } = await start({
    projects: () => [project] as never,
    tools: async () => [generate],
    pluginTools: () => Promise.reject(new Error('The plugins are being indexed')),
    waitMs: 20,
  })
  await service.listening(URL)
  await service.setEnabled(true)
  // The reply to `initialize` carries the id of the new session, which the later calls send back.
  const { headers } = await post({ id: 0, method: 'initialize' })
  const call = async (name: string, args: object) => {
    const answer = await post(
      { id: 1, method: 'tools/call', params: { name, arguments: args } },
      headers!['mcp-session-id'],
    )
    return (answer.body as { result: { content: [{ text: string }]; isError?: true } }).result
  }
  const textOf = async (name: string, args: object) => (await call(name, args)).content[0].text

  // The requests carry no roots, so the session has no project until `open_project`.
  expect(await textOf('generate_image', { prompt: 'a' })).toContain('No Brivalto project is selected')
  await call('open_project', { project: 'fox' })
  expect(await call('acme__kit__look', {})).toMatchObject({
    content: [{ text: 'The plugins are being indexed' }],
    isError: true,
  })
  // The generation is held open, so after the 20 ms wait the answer is a text with the job's id.
  const jobOf = async (prompt: string) =>
    /as job (\S+)\./.exec(await textOf('generate_image', { prompt }))![1]!
  // The jobs start one after the other, and both are still running when the second is cancelled.
  const [made, cancelled] = [await jobOf('a fox'), await jobOf('an owl')]
  expect(await textOf('cancel_job', { jobId: cancelled })).toBe(`Job ${cancelled} was cancelled`)
  expect(reason).toBe(CANCEL_GENERATION)
  finish.resolve()
  expect(await textOf('wait_job', { jobId: made })).toBe('Made a fox')
  // The cancelled generation has finished by now as well, but its late result must not replace the
  // cancellation.
  expect(await textOf('get_job', { jobId: cancelled })).toBe(`Job ${cancelled} was cancelled`)
  // Cancelling a finished job changes nothing and returns its result.
  expect(await textOf('cancel_job', { jobId: made })).toBe('Made a fox')
})
