/*
 * Checks which Skills the agent is told of at the moment of each request, by reading them out of
 * what the scripted model receives. The first test keeps one conversation open and changes the
 * library between turns: it installs a Skill for everyone, then for the project, removes, switches
 * off and moves it, and asks again after each group of changes. The steps build on one another, so
 * their order matters. The second test asks the service directly and repeats the question after a
 * restart on the same data.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { connectModel } from '../support/connected-model.ts'
import { follow } from '../support/follow-stream.ts'
import { startTestService } from '../support/test-service.ts'

const preinstalledPluginsDirectory = join(import.meta.dirname, '../../.runtime/preinstalled-plugins')
/** The Skills for web games that come with the application. */
const FOR_WEB_GAMES = ['game-ui-frontend', 'web-game-studio']

test("the agent's next request has the Skills as they are now", async () => {
  const service = await startTestService({ preinstalledPluginsDirectory })
  const model = await connectModel(service, { aside: 'Fox' })
  const project = await service.ask<ProjectRecord>('/projects', { name: 'Fox' })
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const events = await follow(service, `/projects/${project.id}/events`)

  /** The Skills that the agent is told of, without the one for making plugins. */
  const offered = async () => {
    // The answer has to be lined up before the turn starts, since the turn is what makes the agent
    // call the model.
    model.reply({ text: 'Hello.' })
    await service.ask(`/projects/${project.id}/conversations/${id}/turns`, { prompt: 'Hi' })
    // Reads the followed events up to the end of this turn. The stream is shared by every call of
    // `offered`, so a completion left unread here would end the wait of the next call too early.
    while ((await events.next<RuntimeEvent | undefined>()).data?.type !== 'agent.completed');
    // Requests without tools are passed over, and the last one with tools is the turn that just
    // ended.
    const { messages } = model.requests.findLast(({ body }) => body.tools)!.body
    const names = Array.from(
      JSON.stringify(messages[0]).matchAll(/<name>([^<]+)<\/name>/g),
      ([, name = '']) => name,
    )
    return names.filter((name) => name !== 'plugin-creator').toSorted()
  }
  expect(await offered()).toEqual(FOR_WEB_GAMES)

  const path = join(service.dataDirectory, 'art')
  await mkdir(path)
  await writeFile(join(path, 'SKILL.md'), '---\nname: art\ndescription: Draws.\n---\n')
  const target = { scope: 'global' as const }
  await service.call('POST /skills', { body: { source: { type: 'directory', path }, ...target } })
  expect(await offered()).toEqual(['art', ...FOR_WEB_GAMES])

  // Both copies are called "art", so the list of names can't tell them apart. Only the new
  // description shows which one the agent got.
  await writeFile(join(path, 'SKILL.md'), '---\nname: art\ndescription: Paints.\n---\n')
  const query = { project: project.id }
  await service.call('POST /skills', {
    body: { source: { type: 'directory', path }, scope: 'project', ...query },
  })
  expect(await offered()).toEqual(['art', ...FOR_WEB_GAMES])
  const { messages } = model.requests.findLast(({ body }) => body.tools)!.body
  expect(JSON.stringify(messages[0])).toContain('Paints.') // the project's copy wins
  const ofProject = { scope: 'project', name: 'art' }
  await service.call('DELETE /skills/:scope/:name', { params: ofProject, query })

  const inProject = { projectId: project.id, name: 'art' }
  // The project's own copy is gone by now, so this switches off the global one for this project
  // alone.
  await service.call('PUT /projects/:projectId/skills/:name', { params: inProject, body: { on: false } })
  expect(await offered()).toEqual(FOR_WEB_GAMES)

  const params = { scope: 'global', name: 'art' }
  await service.call('POST /skills/:scope/:name/move', { params, body: { project: project.id } })
  // The move makes "art" the project's own, and it is offered again although it was switched off a
  // step earlier.
  expect(await offered()).toEqual(['art', ...FOR_WEB_GAMES])

  await service.call('DELETE /skills/:scope/:name', { params: ofProject, query })
  expect(await offered()).toEqual(FOR_WEB_GAMES)
})

test('Home offers them too, and one that was removed stays away after a restart', async () => {
  const service = await startTestService({ preinstalledPluginsDirectory })
  const names = async ({ call }: Pick<typeof service, 'call'>) =>
    (await call('GET /composer/capabilities')).skills.map(({ name }) => name)
  expect(await names(service)).toEqual(
    expect.arrayContaining(['game-studio', 'game-ui-frontend', 'web-game-studio']),
  )
  await service.call('DELETE /skills/:scope/:name', { params: { scope: 'global', name: 'game-studio' } })
  await service.stop()
  const { dataDirectory } = service
  // The folder of preinstalled plugins is the same as before, so only the data directory can carry
  // over that "game-studio" was removed.
  const restarted = await startTestService({ dataDirectory, preinstalledPluginsDirectory })
  expect(await names(restarted)).not.toContain('game-studio')
})
