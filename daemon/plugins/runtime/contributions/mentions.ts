/*
 * Builds the list of plugins that a person can mention in the composer, and checks the mentions
 * that come back. Both lists start from `runnable` and get their shape from `mentionable`: a
 * project keeps the plugins active in its folder, while home also keeps ones that are off and
 * marks them. `validateMentions` goes the other way, from a submitted publisher and name to the
 * index, and returns freshly built mentions.
 */
import type { PluginMention } from '#shared/agent/turns.ts'
import { PROJECT_TYPE_IDS } from '#shared/core/contracts.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import { BRIVALTO_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { PLUGIN_LOCALES, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { manifestAdds, pluginRoles } from '#shared/plugins/plugin-roles.ts'
import { pluginAppliesTo } from '#shared/projects/project-runtime.ts'
import type { PluginServices } from '../plugin-services.ts'
import { isRunnable, newestVersions } from '../project/resolve.ts'
import { displayNameOf, identity } from './views.ts'

/** A project offers the installed plugins that are on in it; an active one suits it too. */
export async function mentionablePlugins(services: PluginServices, folder: string, locale: InterfaceLocale) {
  // Only the ids are taken from the active set. The entries shown, and their order, come from
  // `runnable`, so an active plugin that isn't runnable is left out.
  const active = new Set((await services.active(folder)).map(({ id }) => id))
  return runnable(services)
    .filter(({ id }) => active.has(id))
    .map((entry) => mentionable(entry, locale))
}

/** Home also offers what is off. Plugins with project types are offered by the type menu instead. */
export async function mentionablePluginsOnHome(services: PluginServices, locale: InterfaceLocale) {
  await services.ready()
  return runnable(services)
    .filter(({ manifest }) => !manifest.contributes?.projectTypes?.length)
    .map((entry): ComposerPlugin => {
      const asks = services.grants.missing(entry)
      // Being switched on isn't enough: a plugin that is on in every project but has one grant
      // missing gets both `off: true` and `asks`. One with nothing missing gets neither key.
      const isOn = services.onInEveryProject(entry.id) && asks.length === 0
      return { ...mentionable(entry, locale), ...(!isOn && { off: true }), ...(asks.length > 0 && { asks }) }
    })
}

/** Each plugin once, under a name that is really its own. Throws a sentence for the person. */
export async function validateMentions(services: PluginServices, mentions: readonly PluginMention[]) {
  await services.ready()
  const accepted = new Map<string, PluginMention>()
  for (const { name, marketplaceId, displayName } of mentions) {
    const id = `${marketplaceId}/${name}`
    const entry = services.index.get(id)
    if (!entry) throw new Error(`Plugin ${displayName} is not installed`)
    if (!services.grants.isEnabled(id)) throw new Error(`Plugin ${displayName} is disabled`)
    // The first mention of a plugin wins, along with its display name; the map keeps the order of
    // first mentions.
    if (accepted.has(id)) continue
    // For the label "Tools" of `acme/tools`, this accepts "Tools", "Tools (acme)" and "Tools
    // (acme/tools)", in every plugin locale and not only the person's own.
    const labels = PLUGIN_LOCALES.map((locale) => displayNameOf(entry, locale)).flatMap((label) => [
      label,
      `${label} (${marketplaceId})`,
      `${label} (${id})`,
    ])
    // An unknown label isn't an error; it is replaced by the English name.
    const settled = labels.includes(displayName) ? displayName : displayNameOf(entry, 'en')
    accepted.set(id, { name, marketplaceId, displayName: settled })
  }
  return [...accepted.values()]
}

function runnable({ index, grants }: PluginServices) {
  return newestVersions(index).filter((entry) => isRunnable(grants, entry))
}

function mentionable(entry: PluginIndexEntry, locale: InterfaceLocale): ComposerPlugin {
  const { contributes, categories, appliesTo } = entry.manifest
  const [publisher, name] = entry.id.split('/') as [string, string]
  return {
    ...identity(entry, locale),
    name,
    roles: pluginRoles({ adds: manifestAdds(contributes), categories }),
    marketplaceId: publisher,
    marketplaceDisplayName: publisher === BRIVALTO_PUBLISHER ? 'Brivalto' : publisher,
    ...(appliesTo && {
      appliesTo,
      projectTypes: PROJECT_TYPE_IDS.filter((type) => pluginAppliesTo(appliesTo, type)),
    }),
  }
}
