import { mkdir } from 'node:fs/promises'
import { pluginApiIssue } from '#shared/plugins/manifest/compatibility.ts'
import { projectTypePlugin, type ProjectFile } from '#shared/projects/project-file.ts'
import { projectFolderKey, readProjectFile, writeProjectFile } from '../../../projects/project-file.ts'
import { capabilityGrants, wasSeen } from '../store/grant-strings.ts'
import {
  isDetected,
  kindOf,
  onInEveryProject,
  projectPluginSuits,
  type PluginResolutionScope,
} from './resolve.ts'

export interface PluginSwitch {
  folder: string
  id: string
  on: boolean
  /** What the person saw that it asks for. */
  seen?: string[]
  /** The type to write when the folder has no project file yet. */
  initialType?: string
}

/**
 * Turns a plugin on or off in a project; turning it on allows what it asks for, unless that is more than was seen. The
 * project file keeps only what differs from the default. Returns that file, unless there is none and none was needed.
 */
export async function setProjectPlugin(
  scope: PluginResolutionScope,
  change: PluginSwitch,
): Promise<ProjectFile | undefined> {
  const { id, on, seen } = change
  const folder = await projectFolderKey(change.folder)
  const { entries, problems } = await scope.copies(folder)
  const copy = entries.find((entry) => entry.id === id)
  const entry = scope.index.get(id)
  const isOnByDefault =
    onInEveryProject(scope, id) || (entry !== undefined && (await isDetected(scope, folder, entry)))
  if (copy || problems.some((problem) => problem.id === id)) {
    if (copy && on && wasSeen(copy.manifest, seen)) await (await scope.copyGrants(folder))?.allow(copy)
    // A copy is on by default. The installed plugin, which takes its place once it is deleted, may not be.
    return writeSwitch(scope, change, { isOnByDefault: !on || !entry || isOnByDefault })
  }

  const read = await readProjectFile(folder)
  if (!on) return read || isOnByDefault ? writeSwitch(scope, change, { isOnByDefault }) : undefined

  if (!entry) throw new Error(`${id} is not installed`)
  const issue = pluginApiIssue(entry.manifest)
  if (issue) throw new Error(issue.message)
  const file = read?.ok ? read.file : undefined
  const kind = await kindOf(scope, folder, file)
  if (!projectPluginSuits(entry, kind, file?.type))
    throw new Error(`${id} doesn't work in ${kind.pluginType?.id ?? kind.type} projects`)

  if (wasSeen(entry.manifest, seen)) await scope.grants.consent(id, capabilityGrants(entry.manifest))
  const isUnnamed = !read || (file !== undefined && file.plugins?.[id] === undefined)
  return isOnByDefault && isUnnamed ? file : writeSwitch(scope, change, { isOnByDefault })
}

function writeSwitch(
  { index }: PluginResolutionScope,
  { folder, id, on, initialType }: PluginSwitch,
  { isOnByDefault }: { isOnByDefault: boolean },
) {
  const update: Parameters<typeof writeProjectFile>[1] = (file) => {
    const isOwner = projectTypePlugin(file.type) === id
    if (isOwner && !on) throw new Error(`${id} provides the project's type and can't be turned off`)
    delete file.plugins[id]
    if (isOwner || on !== isOnByDefault) file.plugins[id] = on
    return file
  }
  return writeProjectFile(folder, update, initialType ? { type: initialType } : undefined, index)
}

/** Writes a new project's file. Choosing its type and plugins (id to version) allowed what they ask for. */
export async function createProjectPlugins(
  { index, grants }: Pick<PluginResolutionScope, 'index' | 'grants'>,
  { folder, type, plugins }: { folder: string; type: string; plugins: Record<string, string> },
): Promise<ProjectFile> {
  const chosen = Object.entries(plugins).map(([id, version]) => {
    const entry = index.get(id, version)
    if (!entry) throw new Error(`${id}@${version} is not installed`)
    return entry
  })
  await mkdir(folder, { recursive: true })
  const switches = Object.fromEntries(chosen.map(({ id }) => [id, true]))
  const file = await writeProjectFile(
    folder,
    (base) => ({ ...base, type, plugins: switches }),
    { type },
    index,
  )
  for (const { id, manifest } of chosen) await grants.consent(id, capabilityGrants(manifest))
  return file
}
