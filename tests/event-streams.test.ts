/*
 * Runs a test service, changes projects by request and reads the resulting server-sent events
 * frame by frame. Each `next()` takes one frame off its stream, so the order of the calls matters
 * and opening frames have to be taken before the ones a test is about. Because frames arrive in
 * order, the next one also shows that nothing else was sent in between.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { follow } from './support/follow-stream.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { logShownOnFailure, startTestService, type TestService } from './support/test-service.ts'

test('a window replays what it missed, follows what comes, and learns when it must reload', async () => {
  const log = logShownOnFailure()
  const line = vi.spyOn(log, 'line')
  const service = await startTestService({ log })
  const { id } = await createProject(service, { name: 'First' })
  const rename = (name: string) => service.request(`/projects/${id}`, { method: 'PATCH', body: { name } })
  await rename('Second')
  await rename('Third')
  const { epoch } = (await (await service.request('/agent-notices')).json()) as { epoch: string }

  const url = `/projects/${id}/events`
  // Both renames happened before this stream opened, so they can only reach it by replay. With an
  // epoch and no cursor, the replay includes them both.
  const all = await follow(service, `${url}?epoch=${epoch}`)
  expect(all.headers.get('x-workspace-version')).toBe('0')
  expect((await all.next()).frame).toBe(': connected')
  const [second, third] = [
    await all.next<RuntimeEvent<'project.renamed'>>(),
    await all.next<RuntimeEvent<'project.renamed'>>(),
  ]
  // The frame's `id` line equals the id inside the event, so a window can hand it back as its
  // cursor.
  expect(second.frame.split('\n').slice(0, 2)).toEqual([`id: ${second.data.id}`, 'event: project.renamed'])
  expect([second, third].map(({ data }) => data.data.project.name)).toEqual(['Second', 'Third'])

  // The query's cursor wins over the `Last-Event-ID` header.
  const later = await follow(service, `${url}?cursor=${second.data.id}`, { 'last-event-id': '0' })
  // Takes the connection frame. The cursor names the event last seen, so replay goes on after it:
  // given the id of 'Second', the next frame is 'Third'.
  await later.next()
  expect((await later.next<RuntimeEvent>()).data).toEqual(third.data)
  // Both streams have now been read up to 'Third', so the next frame on each is this live rename.
  await rename('Fourth')
  expect((await all.next<RuntimeEvent>()).data).toEqual((await later.next<RuntimeEvent>()).data)

  // An unknown epoch and an impossible cursor both get 409, apart from the 404 of an unknown
  // project.
  const refusals = await Promise.all(
    [`${url}?epoch=earlier`, `${url}?cursor=-1`, '/projects/none/events'].map(async (path) => {
      const response = await service.request(path)
      return [response.status, await response.json()]
    }),
  )
  expect(refusals).toEqual([
    [409, { error: 'Event cursor expired' }],
    [409, { error: 'Event cursor expired' }],
    [404, { error: 'Project not found' }],
  ])

  // Open windows never hold up the end of the service, or it would be killed.
  await service.stop()
  expect(line).toHaveBeenLastCalledWith('Brivalto service exited (0)')
  // Neither stream was closed by the test, so this one ended from the service's side.
  await expect(all.next()).rejects.toThrow('ended')
})

test('every window hears of changes in all projects, and only of changes', async () => {
  const service = await startTestService()
  const activity = await follow(service, '/projects/activity/events')
  await activity.next()
  expect((await activity.next()).frame).toBe('event: activity\ndata: {"activity":[],"names":[]}')
  const { id } = await createProject(service, { name: 'First' })
  const named = (name: string) => ({ activity: [], names: [{ id, name, nameSource: 'manual' }] })
  expect((await activity.next()).data).toEqual(named('First'))
  // A new appearance must send no frame here. If it did, the next frame would still carry the name
  // 'First' and the comparison below would fail.
  await service.request(`/projects/${id}/appearance`, { method: 'PUT', body: { tone: 1 } })
  await service.request(`/projects/${id}`, { method: 'PATCH', body: { name: 'Second' } })
  expect((await activity.next()).data).toEqual(named('Second'))
})

test('windows learn that a project from elsewhere was played for the first time', async () => {
  const service = await startTestService()
  const workspacePath = await temporaryFolder()
  // The folder holds a page before the project is made from it, so there is something to preview
  // at once.
  await writeFile(join(workspacePath, 'index.html'), '<canvas></canvas>')
  const { id } = await createProject(service, { workspacePath })
  const events = await follow(service, `/projects/${id}/events`)
  await events.next()
  // Asking for the preview is the act that sets `engagedAt`, and the event brings the updated
  // project with it.
  expect((await service.request(`/projects/${id}/preview`, { method: 'POST' })).status).toBe(200)
  expect((await events.next<RuntimeEvent>()).data).toMatchObject({
    type: 'project.updated',
    data: { project: { id, engagedAt: expect.any(String) } },
  })
})

async function createProject(service: TestService, body: { name?: string; workspacePath?: string }) {
  const response = await service.request('/projects', { body })
  return (await response.json()) as ProjectRecord
}
