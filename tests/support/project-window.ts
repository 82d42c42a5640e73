import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { Interface } from './browser.ts'
import { startScriptedModelServer, type ScriptedStep } from './scripted-model-server.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { startTestService } from './test-service.ts'

interface ProjectWindowOptions {
  /** What the project's folder holds, by path. */
  files?: Record<string, string | Uint8Array>
  /** The model's answers. */
  steps?: ScriptedStep[]
  /** Added to the service's variables. */
  environment?: NodeJS.ProcessEnv
  page?: Parameters<Interface['openPage']>[1]
}

/** The window of a project of the real service, whose agent runs on a scripted model. */
export async function openProjectWindow(
  app: Pick<Interface, 'openPage'>,
  { files = {}, steps = [], environment, page: pageOptions }: ProjectWindowOptions = {},
) {
  const model = await startScriptedModelServer({
    steps,
    aside: 'Leap',
  })
  onTestFinished(() => model.close())
  const service = await startTestService({ environment })
  const { ask } = service
  await ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  await ask('/settings/models/providers/custom', model.provider)
  const workspacePath = await temporaryFolder()
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(workspacePath, path)), { recursive: true })
    await writeFile(join(workspacePath, path), content)
  }
  const project = await ask<ProjectRecord>('/projects', { workspacePath, type: 'web-game' })
  const { page, errors } = await app.openPage(`#/projects/${project.id}`, { ...pageOptions, service })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.waitFor()
  return { page, errors, prompt, project, workspacePath, model, service, ask }
}

/** Brings a panel forward through the command palette. */
export async function showPanel(page: Page, name: string) {
  await page.keyboard.press('Control+k')
  await page.keyboard.type(`Show ${name}`)
  await page.getByRole('option', { name: `Show ${name}` }).click()
}
