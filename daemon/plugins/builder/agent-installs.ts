import { isAppWidePlugin } from '#shared/plugins/manifest/index.ts'
import { pluginAdds } from '#shared/plugins/plugin-package.ts'
import type { PluginInstaller } from '../../tools/agent-tools/plugin-tools.ts'
import { displayNameOf, localizer } from '../runtime/contributions/views.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { inspectPluginDraft } from './plugin-draft/index.ts'

/** Installs a plugin that the agent wrote. It is allowed nothing: that is for the person to do. */
export function agentInstaller({ installation }: PluginServices): PluginInstaller {
  return {
    problems: async (folder) => (await inspectPluginDraft(folder)).errors,

    async install(folder) {
      const entry = await installation.installPersonal(folder, { consent: false })
      const adds = pluginAdds(entry, localizer(entry, 'en'))
      return {
        id: entry.id,
        version: entry.version,
        displayName: displayNameOf(entry, 'en'),
        isAppWide: isAppWidePlugin(entry.manifest),
        adds: {
          skills: adds.skills,
          panels: adds.panels.length,
          commands: adds.commands.length,
          tools: adds.tools,
          hooks: adds.hooks?.length ?? 0,
          mcpServers: adds.mcpServers.length,
          projectTypes: adds.projectTypes.length,
          modelProviders: adds.modelProviders.length,
          agents: adds.agents.length,
        },
      }
    },
  }
}
