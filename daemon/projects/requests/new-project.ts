import { readdir } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { PROJECT_FILE_NAME } from '#shared/projects/project-file.ts'
import type { ProjectRecord, ProjectType } from '#shared/projects/project-record.ts'
import { PLUGIN_PROJECT_KINDS, projectTypeForCreation } from '#shared/projects/project-runtime.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { ProjectWorkspaceError } from '../errors.ts'
import type { ExampleStore } from '../examples/index.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import {
  availableProjectTypes,
  projectKind,
  recognizedType,
  type PluginProjectTypes,
} from '../project-types/index.ts'
import { projectFolderType } from '../records/folder-type.ts'

export interface NewProjectServices {
  projects: ProjectManager
  examples: ExampleStore
  /** The types of project that plugins add. */
  pluginTypes: PluginProjectTypes
}

interface ProjectRequest {
  name?: string
  type?: ProjectType
  exampleId?: string
  /** The folder that the person chose. */
  workspacePath?: string
  /** A plugin's type, "publisher/name:type". */
  projectType?: string
}

/** Creates the requested project, or returns the existing project of that folder. */
export async function startProject(
  services: NewProjectServices,
  request: ProjectRequest,
  signal: AbortSignal,
): Promise<{ project: ProjectRecord; isNew: boolean }> {
  const { projects, examples } = services
  const { name, type = 'web-game', exampleId, workspacePath } = request
  if (exampleId !== undefined)
    return { project: await examples.createProject(projects, exampleId, request), isNew: true }

  const existing = workspacePath && (await projects.findByWorkspace(workspacePath))
  if (existing) return { project: existing, isNew: false }

  const creationType = projectTypeForCreation(type)
  const pluginType = request.projectType ?? (creationType === type ? undefined : creationType)
  const project = pluginType
    ? await createOfPluginType(services, pluginType, request, signal)
    : await projects.create(name, type, workspacePath)
  return { project, isNew: true }
}

async function createOfPluginType(
  { projects, pluginTypes }: NewProjectServices,
  type: string,
  { name, workspacePath }: ProjectRequest,
  signal: AbortSignal,
): Promise<ProjectRecord> {
  const option = (await availableProjectTypes(pluginTypes)).find(({ id }) => id === type)
  if (!option?.plugin) throw new ProjectWorkspaceError(`${type} is not an available plugin project type`)

  const isAdopted = workspacePath !== undefined && (await hasFiles(workspacePath))
  if (isAdopted) await sayingWhy(pluginTypes.adopt({ folder: workspacePath, type }))
  const found = isAdopted ? await pluginTypes.kindAt(workspacePath) : undefined
  const { kind, pluginType } = found ?? projectKind(option)
  const project = await projects.create(name, kind, workspacePath, pluginType)
  if (!isAdopted) {
    const { id: plugin, version } = option.plugin
    const files = { folder: project.workspacePath, type, name: project.name, plugins: { [plugin]: version } }
    try {
      await sayingWhy(pluginTypes.create({ ...files, signal }))
    } catch (error) {
      await projects.delete(project.id, { registrationOnly: true })
      throw error
    }
  }
  await projects.storeSettings(project.id)
  return project
}

async function hasFiles(folder: string) {
  const names = await readdir(folder).catch(() => [])
  return names.some((name) => name !== '.DS_Store')
}

/** Passes a plugin's own error message on to the person. */
async function sayingWhy(work: Promise<void>) {
  await work.catch((cause: Error) => {
    throw new ProjectWorkspaceError(cause.message, undefined, { cause })
  })
}

/** What the new-project dialog preselects for a folder that the person chose. */
export async function suggestedType(
  folder: string,
  pluginTypes: PluginProjectTypes,
): Promise<string | undefined> {
  if (!isAbsolute(folder))
    throw withCode('folder_path_relative', new ProjectWorkspaceError('Workspace path must be absolute'))
  const named = await projectFolderType(folder)
  if (named || (await entryStatus(join(folder, PROJECT_FILE_NAME)))) return named
  const recognized = await recognizedType(pluginTypes, folder)
  const kind = Object.keys(PLUGIN_PROJECT_KINDS).find((key) => PLUGIN_PROJECT_KINDS[key] === recognized)
  return kind ?? recognized
}
