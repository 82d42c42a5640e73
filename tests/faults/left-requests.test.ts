/*
 * Sends requests to the recorded routes of a project, abandons them or leaves them open, and
 * checks that a conversation can still run, be stopped and be undone beside them. The inputs are
 * made from the schemas of the routes: `sample` builds the least value, and `send` puts it into
 * the path, the query and the body. Each route is tried twice, first left as soon as it is sent
 * and then held open during the turns. The model and the scripts of the project are held as well,
 * so that some requests can't finish by themselves.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { endOf, joinConversation } from '../outside-agents/conversation.ts'
import { connectModel } from '../support/connected-model.ts'
import type { JsonSchema, RecordedRoute } from '../support/record-routes.ts'
import { startRecordedService } from '../support/recorded-service.ts'
import type { TestService } from '../support/test-service.ts'

/** These start agents or take the project for themselves, and then others are refused. */
const TAKING = /\/(conversations|checkpoints|plugin-changes|tuning\/save)\b|\/fork$/
/** More than a connection holds while nobody reads from it. */
const FILM = randomBytes(8_000_000)
/**
 * Runs until a file named `enough` appears in its working directory. `node -e` offers built-in
 * modules such as `fs` as globals, so nothing is imported.
 */
const UNTIL_TOLD = `node -e "setInterval(() => fs.existsSync('enough') && process.exit(), 50)"`

type Known = Record<string, string>

test('requests that are left or take long keep no message, no Stop and no undo waiting', async () => {
  const { service, routes } = await startRecordedService()
  const forever = Promise.withResolvers<void>()
  // Lets go of the held answers even when the test fails midway.
  onTestFinished(() => forever.resolve())
  const model = await connectModel(service, {
    // Requests without tools are held until the test ends. For those with tools this gives
    // `undefined`, and the scripted steps answer.
    aside: ({ body }) => (body.tools?.length ? undefined : { text: 'Once', until: forever.promise }),
    steps: [
      { calls: [{ name: 'write', args: { path: 'fox.txt', content: 'Fox' } }] },
      { text: 'Done.' },
      { text: 'Working', until: forever.promise },
    ],
  })
  const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
  const { id: projectId, workspacePath } = project
  const params = { projectId }
  const { id } = await service.call('POST /projects/:projectId/conversations', { params, body: {} })
  const conversation = await joinConversation(service, project, id)
  const { document, revision } = await service.call('POST /projects/:projectId/canvas/documents', {
    params,
    body: { title: 'Levels' },
  })
  const scripts = { dev: UNTIL_TOLD, build: UNTIL_TOLD }
  await writeFile(join(workspacePath, 'film.mp4'), FILM)
  await writeFile(join(workspacePath, 'package.json'), JSON.stringify({ scripts }))

  // Real values by the names that paths and schemas use. They let requests reach things that
  // exist, where invented input would be turned down early.
  const known = { projectId, path: 'film.mp4', id: document.id, documentId: document.id, revision }
  const tried = routes.filter(
    ({ method, url }) => url.startsWith('/projects/:projectId/') && method !== 'DELETE' && !TAKING.test(url),
  )
  const leftAtOnce = tried.map(async (route) => {
    const sent = send(service, route, known)
    // Once `finish` fires the whole request has been handed to the system, so the service can get
    // a complete request whose sender is gone, rather than a broken one.
    await once(sent, 'finish')
    sent.destroy()
  })
  await Promise.all(leftAtOnce)
  // What has no answer yet stays open.
  const open = tried.map((route) =>
    send(service, route, known).on('response', (answer) => answer.once('data', () => answer.destroy())),
  )

  const turn = await conversation.turn('Draw a fox')
  expect(endOf(turn)).toEqual({ status: 'completed', text: 'Done.' })
  const { turnId } = await conversation.send('Draw another')
  // Waits for the first piece of the answer, so that the stop meets a turn that is under way. That
  // is why the cancelled turn still has the text "Working".
  await conversation.next('item.agentMessage.delta')
  await conversation.stop(turnId)
  expect(endOf(await conversation.finished())).toEqual({ status: 'cancelled', text: 'Working' })

  await writeFile(join(workspacePath, 'enough'), '') // an undo is refused during a build
  for (const sent of open) sent.destroy()
  // A refusal becomes a string, which doesn't match, and so the undo is tried again until the
  // build has ended.
  await expect.poll(() => conversation.undo(turn).catch(String)).toMatchObject({ undone: true })
  expect(conversation.hasFile('fox.txt')).toBe(false)
  // Proves that a request without tools did reach the model and was held. Otherwise the turns
  // above would have had nothing to wait for.
  expect(model.requests.some(({ body }) => !body.tools?.length)).toBe(true)
})

/**
 * Sends a request and returns it unanswered, so that the caller decides when to leave it.
 * Placeholders without a known value become `none`: `/projects/:projectId/jobs/:jobId` ends in
 * `/jobs/none`. With `agent: false` each request has a connection of its own, and destroying one
 * doesn't touch the others.
 */
function send({ url, token }: TestService, route: RecordedRoute, known: Known) {
  const { method, body = {}, query = {} } = route
  const path = route.url.replace(/:(\w+)/g, (_, name: string) => known[name] ?? 'none')
  const search = new URLSearchParams(sample(query, known) as Known).toString()
  const sent = request(`${url}${path}?${search}`, {
    method,
    agent: false,
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
  })
  // Destroying a request can raise an `error` event, which would end the test process if nobody
  // listened.
  sent.on('error', () => {})
  return sent.end(method === 'GET' ? undefined : JSON.stringify(sample(body, known)))
}

/** The least input that a schema allows, with the known values where a member has their name. */
function sample(schema: JsonSchema, known: Known): unknown {
  const { type, anyOf, properties = {}, required = [], items = {}, minItems = 0, minimum = 1 } = schema
  // Tested by presence, not by value, so that a constant `false` or `null` is used as well. This
  // and the next two come before `type`, since they narrow it.
  if ('const' in schema) return schema.const
  if (schema.enum) return schema.enum[0]
  if (anyOf) return sample(anyOf[0]!, known)
  if (type === 'array') return Array.from({ length: minItems }, () => sample(items, known))
  if (type === 'string') return 'x'
  if (type === 'boolean') return false
  if (type === 'integer' || type === 'number') return minimum
  // Optional members are left out unless their name is known. A schema that requires `title` and
  // allows `revision` and `note` gives `{ title: 'x', revision }` with the real revision.
  const members = Object.entries(properties).filter(([name]) => required.includes(name) || name in known)
  return Object.fromEntries(members.map(([name, member]) => [name, known[name] ?? sample(member, known)]))
}
