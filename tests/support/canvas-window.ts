import type { AssetCanvasNode, CanvasBoardFile } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { Interface } from './browser.ts'
import { canvasFolder } from './canvas/canvas-store.ts'
import { connectModel } from './connected-model.ts'
import type { ScriptedModelOptions } from './scripted-model-server.ts'
import { startTestService, type TestService } from './test-service.ts'

interface CanvasWindowOptions {
  /** The nodes of the board "main". Without them the project has no canvas yet. */
  nodes?: AssetCanvasNode[]
  /** Each document's Markdown by its id, which is also its title. */
  documents?: Record<string, string>
  type?: 'asset-canvas' | 'web-game'
  /** What the model answers outside the agent's work. */
  aside?: ScriptedModelOptions['aside']
  service?: TestService
  /** Runs before the page opens. */
  prepare?: (service: TestService, project: ProjectRecord) => Promise<unknown>
  page?: Parameters<Interface['openPage']>[1]
}

/** The window of a project of the real service, whose agent runs on a scripted model. An asset canvas shows its board. */
export async function openCanvasWindow(app: Pick<Interface, 'openPage'>, options: CanvasWindowOptions = {}) {
  const { nodes, documents = {}, type = 'asset-canvas', service = await startTestService() } = options
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const model = await connectModel(service, { aside: options.aside ?? 'Fox' })
  const project = await service.ask<ProjectRecord>('/projects', { name: 'Fox', type })

  const folder = canvasFolder(project.workspacePath)
  for (const [id, markdown] of Object.entries(documents)) await folder.write(`documents/${id}.md`, markdown)
  if (nodes)
    await folder.writeBoard(nodes, { documents: Object.keys(documents).map((id) => ({ id, title: id })) })
  await options.prepare?.(service, project)

  const { page, errors } = await app.openPage(`#/projects/${project.id}`, {
    permissions: ['clipboard-read', 'clipboard-write'],
    ...options.page,
    service,
  })
  const prompt = page.getByRole('textbox', { name: 'Prompt', exact: true })
  const surface = page.locator('.canvas-flow:not(.is-hidden)')
  await (type === 'asset-canvas' ? surface : prompt).waitFor()

  return {
    ...folder,
    page,
    errors,
    service,
    project,
    model,
    surface,
    nodeOf: (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`),
    savedNodes: async () => (JSON.parse(await folder.read('boards/main.json')) as CanvasBoardFile).nodes,
    /** Sends a message, which the agent answers with these `canvas_edit` edits. */
    askAgent: async (...edits: object[]) => {
      model.reply({ calls: [{ name: 'canvas_edit', args: { edits } }] }, { text: 'Edited.' })
      await prompt.fill('Change the board')
      await prompt.press('Enter')
    },
  }
}
