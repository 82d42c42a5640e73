import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { listProjects } from '../../client/requests/projects.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** A folder for a project, or the project that has it already. */
export type ProjectFolder = { path: string } | { owner: ProjectRecord }

/** Asks for a folder. `undefined` when the person changes their mind. */
export async function pickProjectFolder(): Promise<ProjectFolder | undefined> {
  const bridge = desktopBridge()
  if (!bridge) throw new Error(t('createDialog.restartForFolders'))
  if (!bridge.selectProjectDirectory) throw new Error(t('createDialog.noFolderChooser'))
  const path = await bridge.selectProjectDirectory()
  return path ? resolveProjectFolder(path) : undefined
}

export async function resolveProjectFolder(path: string): Promise<ProjectFolder> {
  const owner = (await listProjects()).find(({ workspacePath }) => workspacePath === path)
  return owner ? { owner } : { path }
}
