/*
 * Turns the manifests of installed plugins into the shapes that the application's agent and model
 * provider code takes. `agentsOf` flattens the contributed agents of the given entries and gives
 * them their runtime ids, so the definitions and the icon lookup agree on which agent an id means.
 * `providerPlugin` handles a single entry instead and returns functions that look up names, texts
 * and secrets when they are called.
 */
import { pluginAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { isGatewayPlugin } from '#shared/plugins/plugin-roles.ts'
import type { ProviderPlugin } from '../../../models/plugin-model-providers.ts'
import type { PluginValues } from '../store/values.ts'
import { displayNameOf } from './views.ts'

// What plugins add to the application itself, whatever projects turn on. Entries are `PluginServices.installed`.

/** The plugin only says how to start its agent; the service starts it and speaks the Agent Client Protocol. */
export function pluginAgentDefinitions(entries: readonly PluginIndexEntry[]) {
  return agentsOf(entries).map(({ id, entry, agent }) => {
    // With `args: ['acp']` and `sealed: {}`, the sealed start is `{ args: ['acp'], env: {} }`.
    // Without `sealed`, the `acp` object has no such key at all.
    const { args = [], sealed } = agent
    return definedOnly({
      id,
      name: localizePluginString(entry, agent.title, 'en'),
      binaries: [agent.command],
      versionArgs: ['--version'],
      loginCommand: agent.loginCommand,
      installUrl: agent.installUrl,
      acp: {
        plugin: entry.id,
        args,
        ...(sealed && { sealed: { args: sealed.args ?? args, env: sealed.env ?? {} } }),
      },
      iconRevision: agent.icon && entry.digest,
    })
  })
}

/**
 * Gives undefined both for an unknown id and for an agent that declares no icon. The path stays as
 * the manifest writes it, next to the plugin's root.
 */
export function pluginAgentIconFile(entries: readonly PluginIndexEntry[], runtimeId: string) {
  const found = agentsOf(entries).find(({ id }) => id === runtimeId)
  return found?.agent.icon ? { root: found.entry.root, path: found.agent.icon } : undefined
}

function agentsOf(entries: readonly PluginIndexEntry[]) {
  return entries.flatMap((entry) =>
    (entry.manifest.contributes?.agents ?? []).map((agent) => ({
      id: pluginAgentRuntimeId(entry.id, agent.id),
      entry,
      agent,
    })),
  )
}

export function providerPlugin(entry: PluginIndexEntry, values: PluginValues): ProviderPlugin {
  const { id, version, root, digest, manifest } = entry
  return {
    id,
    version,
    root,
    digest,
    providers: manifest.contributes?.providers ?? [],
    isGateway: isGatewayPlugin(manifest.categories),
    displayName: (locale) => displayNameOf(entry, locale),
    localize: (text, locale) => localizePluginString(entry, text, locale),
    settingDescription(name, locale) {
      const description = ownEntry(manifest.configuration, name)?.description
      return description && localizePluginString(entry, description, locale)
    },
    // The secret is read on request, so the returned object holds no copy of it.
    secret: (name) => values.secret(entry, name),
  }
}
