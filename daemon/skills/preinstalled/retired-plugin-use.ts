/*
 * Answers from the plugin services and the project files whether a retired plugin was in use, and
 * removes it. The caller asks off first, calls keepOffWhereInherited if the answer is false, and
 * uninstall once the Skills are in place.
 */
import { ownEntry } from '#shared/core/record.ts'
import { projectTypePlugin } from '#shared/projects/project-file.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { PreinstalledPluginManager } from '../../plugins/market/preinstalled/preinstalled-plugins.ts'
import type { PluginServices } from '../../plugins/runtime/plugin-services.ts'
import { readProjectFile } from '../../projects/project-file.ts'
import { keepRetiredPluginOff } from '../retired-plugins.ts'
import { coreType, type Projects } from '../skill-projects.ts'
import type { RetiredPlugins } from './preinstalled-skills.ts'

interface Services {
  plugins: PluginServices
  preinstalled: Pick<PreinstalledPluginManager, 'wasRemoved'>
  projects: Projects
}

/** How the person used a retired plugin, and its end. Goes with `RETIRED_SKILL_PLUGINS`. */
export function retiredPluginUse({ plugins, preinstalled, projects }: Services): RetiredPlugins {
  // A plugin without a grant record gives undefined, which doesn't count as off.
  const isOffEverywhere = (id: string) => plugins.grants.plugin(id)?.everyProject === false
  const isInstalled = async (id: string) => {
    await plugins.ready()
    return plugins.index.versions(id).length > 0
  }

  return {
    async off(id) {
      // With no version installed there is no use to look up, so a removal by the person decides.
      // It is asked for by the part after the slash, such as game-studio.
      if (!(await isInstalled(id))) return preinstalled.wasRemoved(id.split('/')[1]!)
      if (!isOffEverywhere(id)) return false
      for (const { workspacePath } of projects.list()) {
        const file = await readProjectFile(workspacePath).catch(() => undefined)
        // True or a version counts as use; false, no entry or an unreadable file doesn't.
        if (file?.ok && (ownEntry(file.file.plugins, id) ?? false) !== false) return false
      }
      return true
    },

    async keepOffWhereInherited(id) {
      if (!isOffEverywhere(id)) return
      const starts = projects
        .list()
        .map((project) => ({ folder: project.workspacePath, initial: initialFile(project) }))
      await keepRetiredPluginOff(id, starts)
    },

    async uninstall(id) {
      // If seed uninstalls the plugin but fails to write its receipt, the next start calls this
      // again and finds nothing left to do.
      if (await isInstalled(id)) await plugins.installation.uninstall(id)
    },
  }

  /** As choosing the project's type writes it. */
  function initialFile(project: ProjectRecord) {
    const type = project.pluginType?.id
    const owner = type === undefined ? undefined : projectTypePlugin(type)
    if (type === undefined || !owner) return { type: coreType(project) }
    // An owner that the index doesn't list gets true in place of a version.
    return { type, plugins: { [owner]: plugins.index.get(owner)?.version ?? true } }
  }
}
