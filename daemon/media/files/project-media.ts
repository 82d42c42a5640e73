/*
 * Connects generation tools with a project's files, in both directions. projectToolMedia builds a
 * reader that turns a project id and path into media with a name, and for a 3D model adds what the
 * asset registry knows of it. addCanvasAsset stores a result through addMedia and then records it
 * in that registry.
 */
import { basename } from 'node:path'
import { definedOnly } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  projectAssetAt,
  readProjectAssets,
  registerProjectAsset,
} from '../../projects/asset-registry/index.ts'
import type { MediaOptions, MediaSource } from '../../projects/project-manager/media.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'

export interface MediaProjects {
  addMedia(projectId: string, name: string, source: MediaSource, options?: MediaOptions): Promise<string>
}

export type ToolMediaReader = ReturnType<typeof projectToolMedia>

/** Resolves the project files that a generation request names. */
export function projectToolMedia(projects: { get(projectId: string): ProjectRecord | undefined }) {
  return async (projectId: string, path: string) => {
    const project = projects.get(projectId)
    if (!project) throw new Error('Project not found')
    const { relativePath, ...media } = await getWorkspaceMedia(project.workspacePath, path)
    // Only a model needs the registry. If it can't be read, the model is still returned, just
    // without model3d.
    const registry =
      media.mediaType === 'model'
        ? await readProjectAssets(project.workspacePath).catch(() => undefined)
        : undefined
    const model3d = registry && projectAssetAt(registry.assets, relativePath)?.asset.model3d
    // The model3d key is left out, not set to undefined, when the registry has nothing for this
    // path.
    return { name: basename(relativePath), ...media, ...(model3d && { model3d }) }
  }
}

/** Adds a media file to the project under a free name, and returns its asset id and record. */
export async function addCanvasAsset(
  { id, workspacePath }: Pick<ProjectRecord, 'id' | 'workspacePath'>,
  projects: MediaProjects,
  name: string,
  source: MediaSource,
  { description, ...options }: MediaOptions & { description?: string } = {},
) {
  await readProjectAssets(workspacePath) // fails before the copy, which would otherwise stay unrecorded
  const path = await projects.addMedia(id, name, source, options)
  // The name comes from the returned path, because addMedia may have stored the file under another
  // name than the one asked for.
  return registerProjectAsset(workspacePath, definedOnly({ name: basename(path), path, description }))
}
