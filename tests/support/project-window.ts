import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { Interface } from './browser.ts'
import { startScriptedModelServer, type ScriptedStep } from './scripted-model-server.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { startTestService } from './test-service.ts'

interface ProjectWindowOptions {
  /** What the project's folder holds, by name. */
  files?: Record<string, string>
  /** The model's answers. */
  steps?: ScriptedStep[]
  page?: Parameters<Interface['openPage']>[1]
}

/** The window of a project of the real service, whose agent runs on a scripted model. */
export async function openProjectWindow(
  app: Pick<Interface, 'openPage'>,
  { files = {}, steps = [], page: pageOptions }: ProjectWindowOptions = {},
) {
  const model = await startScriptedModelServer({
    steps,
    aside: 'Leap',
  })
  onTestFinished(() => model.close())
  const service = await startTestService()
  const { ask } = service
  await ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  await ask('/settings/models/providers/custom', model.provider)
  const workspacePath = await temporaryFolder()
  await Promise.all(Object.entries(files).map(([name, text]) => writeFile(join(workspacePath, name), text)))
  const project = await ask<ProjectRecord>('/projects', { workspacePath, type: 'web-game' })
  const { page, errors } = await app.openPage(`#/projects/${project.id}`, { ...pageOptions, service })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.waitFor()
  return { page, errors, prompt, project, workspacePath, model, ask }
}
