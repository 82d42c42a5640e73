import { expect, test } from 'vitest'
import { node } from '../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../support/canvas/canvas-store.ts'
import { startMediaAgent } from '../support/media/media-agent.ts'
import { startMediaProviders } from '../support/media/media-providers.ts'
import { startTestService } from '../support/test-service.ts'

const NODE = '/projects/:projectId/canvas/boards/:boardId/nodes/:nodeId'
const STATUS = 'GET /v1/videos/job-1'

/** A board with a film, and the vendor that it is ordered from. */
async function startFilm() {
  const vendor = await startMediaProviders()
  const service = await startTestService()
  const { project } = await startMediaAgent(service)
  const { id: provider } = await service.ask<{ id: string }>(
    '/settings/models/providers/custom',
    vendor.customProvider,
  )
  const film = node('film', 'video', {
    prompt: 'A fox runs',
    model: { provider, id: 'openrouter-videos' },
    params: { resolution: '720p', aspectRatio: '16:9', duration: 6 },
  })
  await canvasFolder(project.workspacePath).writeBoard([film])
  const params = { projectId: project.id, boardId: 'main', nodeId: 'film' }
  return { vendor, service, params }
}

test.each(['killed', 'closed'] as const)(
  'a film that is ordered when the application is $0 arrives after the next start, paid once',
  async (end) => {
    const { vendor, service, params } = await startFilm()
    const asked = Promise.withResolvers<void>()
    vendor.answer(STATUS, () => asked.resolve())
    await service.call(`POST ${NODE}/generate`, { params })
    await asked.promise
    await (end === 'killed' ? service.kill() : service.stop())

    const restarted = await startTestService({ dataDirectory: service.dataDirectory })
    const jobs = () => restarted.call('GET /projects/:projectId/canvas/jobs', { params })
    await expect.poll(async () => (await jobs()).map(({ status }) => status)).toEqual(['succeeded'])
    expect(vendor.paid()).toHaveLength(1)
  },
)
