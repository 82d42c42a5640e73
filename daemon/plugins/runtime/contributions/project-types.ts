/*
 * Connects the plugin runtime to the code that handles project types. `recognizesFolder` tests a
 * folder for the files that installed plugins name, and `typePlugins` wraps the runtime's services
 * in one object whose functions forward to them when called.
 */
import { ownEntry } from '#shared/core/record.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { projectFolderKey } from '../../../projects/project-file.ts'
import type { TypePlugins } from '../../../projects/project-types/plugins.ts'
import type { PluginServices } from '../plugin-services.ts'
import { activationFiles, isRunnable, newestVersions } from '../project/resolve.ts'
import { createProjectPlugins } from '../project/switches.ts'

/** For versions of these plugins that don't declare `activation`. Legacy: before beta.5.9. */
const ENGINE_FILES_BEFORE_ACTIVATION: Record<string, string[]> = {
  'brivalto/unity': ['ProjectSettings/ProjectVersion.txt'],
  'brivalto/unreal-engine': ['*.uproject'],
  'brivalto/cocos-creator': ['settings/v2/packages/project.json', 'settings/v2/packages/engine.json'],
  'brivalto/godot': ['project.godot'],
}

/** Whether an installed plugin knows the folder as its engine's project. */
export async function recognizesFolder(services: PluginServices, path: string): Promise<boolean> {
  await services.ready()
  // A path for which no key can be made counts as not recognized instead of failing the caller.
  const folder = await projectFolderKey(path).catch(() => undefined)
  if (!folder) return false
  for (const entry of newestVersions(services.index)) {
    // A declared `activation` wins over the table. A plugin with neither leaves `files` undefined
    // and is skipped below.
    const files = entry.manifest.activation
      ? activationFiles(entry)
      : ownEntry(ENGINE_FILES_BEFORE_ACTIVATION, entry.id)
    // The awaited folder lookup comes last, so it runs only for runnable plugins that name files,
    // and the first match ends the loop.
    if (files && isRunnable(services.grants, entry) && (await services.scope.folderHas(folder, files)))
      return true
  }
  return false
}

/** The plugins as project types use them. */
export function typePlugins(services: PluginServices): TypePlugins {
  return {
    // A getter, so `services.ready()` is called at each read and not when this object is built.
    get ready() {
      return services.ready()
    },
    index: services.index,
    native: services.native,
    isEnabled: (id) => services.grants.isEnabled(id),
    missingGrants: (entry: PluginIndexEntry) => services.grants.missing(entry),
    localize: (entry: PluginIndexEntry, text, locale) => localizePluginString(entry, text, locale),
    createProjectPlugins: (project) => createProjectPlugins(services, project),
    carried: (folder, id) => services.copies.carried(folder, id),
    resolve: (folder) => services.resolve(folder),
    // The caller can't wait for this, and a rejection is dropped so that it doesn't surface as
    // unhandled.
    changed: (folder) => void services.changed(folder).catch(() => {}),
  }
}
