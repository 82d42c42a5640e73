/*
 * Checks and installs plugin folders through the services it is given, keeping no state between
 * calls. The check looks at the draft, then compares its chat endpoints with those of the
 * installed version when values are stored under the same id. Installing doesn't run that check,
 * so a caller asks for the problems first.
 */
import { pluginAdds } from '#shared/plugins/plugin-package.ts'
import type { PluginInstaller } from '../../tools/agent-tools/plugin-tools.ts'
import { displayNameOf, localizer } from '../runtime/contributions/views.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { chatEndpoints } from '../runtime/store/grant-strings.ts'
import { inspectPluginDraft } from './plugin-draft/index.ts'

/** Installs a plugin that the agent wrote. It is allowed nothing: that is for the person to do. */
export function agentInstaller(services: PluginServices): PluginInstaller {
  return {
    async problems(folder) {
      const { entry, errors } = await inspectPluginDraft(folder)
      // Without an entry there is no id to look up, and without stored values no key could be
      // sent, so the draft's own errors are the whole answer.
      if (!entry || services.values.count(entry.id) === 0) return errors
      const installed = await services.newest(entry.id)
      // A saved key doesn't block an update that keeps its endpoints.
      if (chatEndpoints(entry.manifest) === chatEndpoints(installed?.manifest)) return errors
      return [
        'This would send the saved key to another address. The person can install it in the Plugin Builder.',
      ]
    },

    async install(folder) {
      const entry = await services.installation.installPersonal(folder, { consent: false })
      const adds = pluginAdds(entry, localizer(entry, 'en'))
      return {
        id: entry.id,
        version: entry.version,
        displayName: displayNameOf(entry, 'en'),
        everyProject: services.onInEveryProject(entry.id),
        needsConsent: services.grants.missing(entry).length > 0,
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
