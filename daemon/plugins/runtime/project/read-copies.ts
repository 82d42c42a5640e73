/*
 * Walks the publisher/name folders below a project's plugins directory and sorts each into an
 * indexed entry or a problem with its issues. Refusals and exceptions from indexing both end as a
 * result with `ok: false`, so the walk goes on to the next copy.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { isPluginId } from '#shared/plugins/plugin-id.ts'
import type { PluginPackageResult } from '#shared/plugins/plugin-package.ts'
import { PROJECT_PLUGINS_DIRECTORY } from '#shared/projects/project-layout.ts'
import { realFolders } from '../../../core/files/contained-path.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import type { CarriedPlugins } from './resolve.ts'

/** The plugin copies in a project's folder. Links are passed over, and a bad copy never keeps the others out. */
export async function readProjectPlugins(folder: string): Promise<CarriedPlugins> {
  const carried: CarriedPlugins = { entries: [], problems: [] }
  // readdir follows links in the path it is given, so the way down to the directory is tested
  // first; if that fails, the project counts as having no copies.
  if (!(await realFolders(folder, PROJECT_PLUGINS_DIRECTORY))) return carried
  const root = join(folder, PROJECT_PLUGINS_DIRECTORY)
  for (const publisher of await subfolders(root)) {
    for (const name of await subfolders(join(root, publisher))) {
      const id = `${publisher}/${name}`
      const result = await readCopy(root, id)
      if (result.ok) carried.entries.push(result.entry)
      else carried.problems.push({ id, issues: result.issues })
    }
  }
  return carried
}

async function subfolders(folder: string) {
  // A missing or unreadable folder counts as empty. The entry types describe links themselves, so
  // a link to a folder isn't a directory here.
  const children = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return children.flatMap((child) => (child.isDirectory() ? [child.name] : [])).sort()
}

async function readCopy(root: string, id: string): Promise<PluginPackageResult> {
  if (!isPluginId(id)) {
    const rule = 'publisher/name in lowercase letters, digits and hyphens'
    return refused('', `${PROJECT_PLUGINS_DIRECTORY}/${id} isn't named as a plugin id, ${rule}`)
  }
  const result = await indexPluginPackage(join(root, id), { project: true }).catch((error: unknown) =>
    refused('', errorMessage(error)),
  )
  // Otherwise a folder acme/misplaced whose manifest says acme/kit could yield a second entry for
  // acme/kit.
  if (!result.ok || result.entry.id === id) return result
  const named = result.entry.id
  return refused('/id', `the manifest says ${named}, so it belongs in ${PROJECT_PLUGINS_DIRECTORY}/${named}`)
}

function refused(path: string, message: string): PluginPackageResult {
  return { ok: false, issues: [{ path, message }] }
}
