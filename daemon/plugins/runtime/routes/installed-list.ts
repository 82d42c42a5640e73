/*
 * Builds the view objects for installed plugins, one per index entry. Each is the manifest's data,
 * localized, combined with the grants, quarantine and settings state held by the services, and
 * then with the provenance that the caller's function supplies. The index is read only after the
 * services report ready. The helper that gives Skills their ids is exported, because the package
 * routes must work with the same ids as this list.
 */
import { posix } from 'node:path'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { definedOnly } from '#shared/core/record.ts'
import { pluginAppOnly } from '#shared/plugins/manifest/index.ts'
import type { PluginProvenance } from '#shared/plugins/market/sources.ts'
import { pluginAdds, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { pluginSettingsView } from '#shared/plugins/plugin-settings.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { mcpServerViews } from '../contributions/mcp-servers.ts'
import { identity, localizer } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'
import { capabilityGrants } from '../store/grant-strings.ts'
import { isStrictlyInside } from '../store/package-folders.ts'

/** Every installed version, as the Plugins page shows it. */
export async function installedList(
  services: PluginServices,
  locale: InterfaceLocale,
  provenance: (entry: PluginIndexEntry) => Promise<PluginProvenance>,
): Promise<InstalledPluginView[]> {
  await services.ready()
  // Provenance is spread last, so its keys win over equal ones from the installed view.
  const view = async (entry: PluginIndexEntry) => ({
    ...(await installedView(services, entry, locale)),
    ...(await provenance(entry)),
  })
  // Entries are worked on concurrently, but the result keeps the index order. One failing entry
  // rejects the whole list.
  return Promise.all(services.index.entries().map(view))
}

async function installedView(
  services: PluginServices,
  entry: PluginIndexEntry,
  locale: InterfaceLocale,
): Promise<InstalledPluginView> {
  const { id, manifest } = entry
  const text = localizer(entry, locale)
  // An undefined or empty text comes back as it is, without a call to the localizer.
  const optionalText = (value: string | undefined) => value && text(value)
  const mcpServers = mcpServerViews(services, entry, text)
  // Flags written with `|| undefined` are either true or undefined, not false. `grants` is null
  // when nothing is stored for the plugin, except in safe mode, where a switched-off record is
  // made up. `runnable` compares object identity: of several installed versions, only the very
  // entry that settingsPlugin picks gets it.
  return definedOnly({
    ...identity(entry, locale),
    version: entry.version,
    capabilities: capabilityGrants(manifest),
    revision: entry.digest,
    grants: services.grants.plugin(id) ?? null,
    missing: services.grants.missing(entry),
    bundled: isStrictlyInside(entry.root, services.bundled),
    everyProject: services.onInEveryProject(id),
    quarantined: services.native.quarantined(id) || undefined,
    categories: manifest.categories,
    appliesTo: manifest.appliesTo,
    keywords: manifest.keywords?.map(text),
    beta: manifest.beta || undefined,
    longDescription: optionalText(manifest.longDescription),
    examples: manifest.examples?.map(text) ?? [],
    screenshots:
      manifest.screenshots?.map(({ caption }) => (caption ? { caption: text(caption) } : {})) ?? [],
    homepage: manifest.links?.homepage,
    skills: storeSkills(entry),
    settings: Object.entries(manifest.configuration ?? {}).map(([name, field]) =>
      definedOnly({
        name,
        type: field.type,
        title: text(field.title),
        description: optionalText(field.description),
        required: field.required || undefined,
        options: field.options,
      }),
    ),
    settingsView: pluginSettingsView(manifest, text),
    runnable: (await services.settingsPlugin(id)) === entry || undefined,
    mcpServers: mcpServers.length > 0 ? mcpServers : undefined,
    adds: pluginAdds(entry, text),
    appOnly: pluginAppOnly(manifest) || undefined,
  })
}

/**
 * The normalized path serves as the id, so './skills//draw' becomes 'skills/draw'.
 */
export function storeSkills({ skills }: PluginIndexEntry): InstalledPluginView['skills'] {
  return skills.map(({ path, name, description }) => ({ id: posix.normalize(path), name, description }))
}
