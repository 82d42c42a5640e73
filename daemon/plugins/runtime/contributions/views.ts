/*
 * Turns plugin manifests into plain view objects with localized text. `entryCommands` and
 * `entryPanels` handle one package, `commands` and `panels` run them over a list, and `starters`
 * narrows the command views further. Several other kinds go through `items`, which adds the shared
 * fields while a callback picks the rest. Nothing is cached here, so each call reads the manifests
 * again.
 */
import { pluginParamViews, type PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { definedOnly } from '#shared/core/record.ts'
import { libraryEmbedHosts } from '#shared/media/library-embeds.ts'
import type { LibrarySource } from '#shared/media/library-sources.ts'
import type { PluginCapabilities } from '#shared/plugins/manifest/schema.ts'
import { localizePluginString, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { isPluginSettingsCommand } from '#shared/plugins/plugin-settings.ts'
import type {
  PluginBrowserShortcut,
  PluginCommandView,
  PluginPageCapabilities,
  PluginPanelView,
  PluginPreview,
  PluginStarter,
} from '#shared/plugins/plugin-views.ts'
import type { PluginTheme } from '#shared/plugins/theme-tokens.ts'
import { compileInputMap } from '#shared/preview/preview-input.ts'

// What plugins add, as the interface shows it. `entries` are a project's active plugins (`PluginServices.active`) or
// one of the app-wide sets; items keep that order, and the manifest's within a plugin.

type Entries = readonly PluginIndexEntry[]

export function localizer(entry: PluginIndexEntry, locale: InterfaceLocale) {
  return (text: string) => localizePluginString(entry, text, locale)
}

export function displayNameOf(entry: PluginIndexEntry, locale: InterfaceLocale): string {
  return localizePluginString(entry, entry.manifest.displayName, locale)
}

/** How every list shows a plugin. */
export function identity(entry: PluginIndexEntry, locale: InterfaceLocale) {
  // The icon and its revision come together or not at all. The revision is the package digest, so
  // it can change while the icon's path stays the same.
  const { icon, description } = entry.manifest
  return {
    id: entry.id,
    displayName: displayNameOf(entry, locale),
    description: localizePluginString(entry, description, locale),
    ...(icon && { icon: { type: 'asset' as const, path: icon }, iconRevision: entry.digest }),
  }
}

/** `plugin` is the id that the package goes by, which for a draft isn't its own. Settings commands are left out. */
export function entryCommands(entry: PluginIndexEntry, locale: InterfaceLocale, plugin = entry.id) {
  return (entry.manifest.contributes?.commands ?? [])
    .filter(({ id }) => !isPluginSettingsCommand(entry.manifest, id))
    .map(({ id, title, slash, slots = [], run }): PluginCommandView => {
      const shown = localizePluginString(entry, title, locale)
      // `build` in `acme/tools` becomes `acme/tools:build`. `slots` is an empty list when
      // undeclared, which lets `starters` filter it without a check, while an undeclared `slash`
      // is dropped.
      return definedOnly({ id: `${plugin}:${id}`, plugin, title: shown, slash, slots, run })
    })
}

/**
 * Unlike commands, a panel keeps its bare id, with `plugin` beside it. `commands` holds bare ids
 * too, and it includes the settings commands that `entryCommands` leaves out.
 */
export function entryPanels(entry: PluginIndexEntry, locale: InterfaceLocale, plugin = entry.id) {
  const { contributes = {}, capabilities = {}, ui } = entry.manifest
  return (contributes.panels ?? []).map(({ id, title, area, when, opens }): PluginPanelView =>
    definedOnly({
      id,
      plugin,
      version: entry.version,
      revision: entry.digest,
      title: localizePluginString(entry, title, locale),
      area,
      when,
      opens,
      capabilities: pageCapabilities(capabilities),
      commands: contributes.commands?.map((command) => command.id) ?? [],
      accent: ui?.accent,
    }),
  )
}

/**
 * A list of what may pass from the manifest to a page's view. Apart from `network`, a capability
 * missing here doesn't show up in `PluginPageCapabilities`, even if the manifest asks for it.
 */
const PAGE_CAPABILITIES = [
  'project.selection',
  'composer',
  'project.files',
  'project.history',
  'project.usage',
  'models',
  'media',
  'library',
] as const

/**
 * Keeps the declared value of each listed capability, not just a flag. `network` is handled apart:
 * it is copied under the name `net`, and an empty list gives no `net` key at all.
 */
function pageCapabilities(asked: PluginCapabilities): PluginPageCapabilities {
  const names = PAGE_CAPABILITIES.filter((name) => asked[name])
  const { network = [] } = asked
  return {
    ...Object.fromEntries(names.map((name) => [name, asked[name]])),
    ...(network.length > 0 && { net: [...network] }),
  }
}

export function commands(entries: Entries, locale: InterfaceLocale): PluginCommandView[] {
  return entries.flatMap((entry) => entryCommands(entry, locale))
}

export function panels(entries: Entries, locale: InterfaceLocale): PluginPanelView[] {
  return entries.flatMap((entry) => entryPanels(entry, locale))
}

export function starters(entries: Entries, locale: InterfaceLocale): PluginStarter[] {
  return commands(entries, locale).flatMap(({ id, plugin, title, run, slots: all }) => {
    // Settings commands are already gone at this point. A command with `home.starters` and one
    // other slot is returned with the first alone, and one whose `run` has no `prompt` is dropped.
    const slots = all.filter(({ slot }) => slot === 'home.starters')
    return slots.length > 0 && 'prompt' in run ? [{ id, plugin, title, slots, run }] : []
  })
}

export function themes(entries: Entries, locale: InterfaceLocale): PluginTheme[] {
  return items(entries, 'themes', locale, ({ dark, light }) => ({ dark, light }))
}

/**
 * Input maps are compiled on each call, so an exception from one of them would end the whole
 * preview and not just skip that map.
 */
export function preview(entries: Entries, locale: InterfaceLocale): PluginPreview {
  return {
    devices: items(entries, 'previewDevices', locale, ({ width, height }) => ({ width, height })),
    filters: items(entries, 'previewFilters', locale, ({ source, colorSpace, matrix, offset }, entry) => ({
      source: localizePluginString(entry, source, locale),
      colorSpace,
      matrix,
      offset,
    })),
    inputMaps: items(entries, 'inputMaps', locale, (map) => ({ map: compileInputMap(map) })),
  }
}

/**
 * Built without `items`, since a shortcut's view has no id and carries the plugin's display name
 * as `pluginTitle`.
 */
export function browserShortcuts(entries: Entries, locale: InterfaceLocale): PluginBrowserShortcut[] {
  return entries.flatMap((entry) =>
    (entry.manifest.contributes?.browserShortcuts ?? []).map(({ title, url }) => ({
      plugin: entry.id,
      pluginTitle: displayNameOf(entry, locale),
      title: localizePluginString(entry, title, locale),
      url,
    })),
  )
}

/**
 * Each input is copied before its title is replaced, which leaves the manifest's own object
 * unchanged for the next call, perhaps in another locale.
 */
export function canvasNodes(entries: Entries, locale: InterfaceLocale): PluginCanvasNode[] {
  return items(entries, 'canvasNodes', locale, ({ description, inputs = [], params, output }, entry) => {
    const text = localizer(entry, locale)
    return {
      pluginName: displayNameOf(entry, locale),
      description: description && text(description),
      inputs: inputs.map((input) => ({ ...input, title: text(input.title) })),
      params: pluginParamViews(params, text),
      output,
    }
  })
}

export function assetSources(entries: Entries, locale: InterfaceLocale): LibrarySource[] {
  return items(
    entries,
    'assetSources',
    locale,
    ({ description, media, cacheSeconds, collections }, entry) => {
      const text = localizer(entry, locale)
      // The hosts are derived from the plugin's network capability. When none result, `embedHosts`
      // is set to `undefined` below, and `items` then removes the key.
      const embedHosts = libraryEmbedHosts(entry.manifest.capabilities?.network ?? [])
      return {
        pluginName: displayNameOf(entry, locale),
        description: description && text(description),
        media: [...media],
        cacheSeconds,
        collections: collections?.map(({ id, title }) => ({ id, title: text(title) })),
        embedHosts: embedHosts.length > 0 ? embedHosts : undefined,
      }
    },
  )
}

type Contributes = Required<NonNullable<PluginIndexEntry['manifest']['contributes']>>
/**
 * The union of contribution kinds whose items all have a string `id` and `title`. Any other kind
 * maps to `never` and falls out, so passing it to `items` doesn't compile. `Required` matters
 * here: without it, an optional list would include `undefined` and fail the test.
 */
type ItemKind = {
  [Kind in keyof Contributes]: Contributes[Kind] extends { id: string; title: string }[] ? Kind : never
}[keyof Contributes]

/** Every item of one kind, with its qualified id, plugin and title, and what `rest` adds. */
function items<Kind extends ItemKind, Rest extends object>(
  entries: Entries,
  kind: Kind,
  locale: InterfaceLocale,
  rest: (item: Contributes[Kind][number], entry: PluginIndexEntry) => Rest,
) {
  // The callback's fields are spread last, so a key such as `title` returned by `rest` would
  // replace the shared one. `definedOnly` runs before the spread, so an undefined field neither
  // appears nor overwrites anything.
  return entries.flatMap((entry) => {
    const declared: Contributes[Kind][number][] = entry.manifest.contributes?.[kind] ?? []
    return declared.map((item) => ({
      id: `${entry.id}:${item.id}`,
      plugin: entry.id,
      title: localizePluginString(entry, item.title, locale),
      ...definedOnly(rest(item, entry)),
    }))
  })
}
