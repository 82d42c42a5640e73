/*
 * Runs the rules that compare parts of a manifest with each other and yields what they find.
 * `manifestFindings` is the way in: it hands each section to a generator that knows only paths
 * relative to that section, and `under` puts the section's prefix before them.
 * `contributionFindings` does the same for the contributed lists, through `eachItem`, which adds
 * the list's path and the item's index. The findings come lazily and in the order of the calls, so
 * a caller must iterate to the end to have them all.
 */
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import { compileInputMap, type InputMap } from '#shared/preview/preview-input.ts'
import { isPluginVersion } from '../../plugin-version.ts'
import type { ManifestAssetSource, ManifestCanvasNode } from '../contributions-schema.ts'
import type { Finding } from '../index.ts'
import { isReservedName, pluginParamIssues } from '../params.ts'
import type { PluginManifest } from '../schema.ts'
import { commandFindings, toolFindings } from './actions.ts'
import {
  eachItem,
  isNative,
  NEEDS_NATIVE,
  programFindings,
  under,
  uniqueId,
  whenFindings,
} from './findings.ts'
import { mcpServerFindings } from './mcp-servers.ts'
import { gameUseFindings, readyFindings } from './project-types.ts'
import { providerFindings } from './providers.ts'
import { configurationFindings, settingsRowFindings } from './settings.ts'
import { themeFindings } from './themes.ts'

/**
 * Each of these lists gets the repeated-id check in `contributionFindings`. Tools aren't here
 * because `toolFindings` compares them by name.
 */
const LISTS_WITH_IDS = [
  'projectTypes',
  'commands',
  'themes',
  'providers',
  'agents',
  'panels',
  'mcpServers',
  'previewDevices',
  'previewFilters',
  'inputMaps',
  'canvasNodes',
  'assetSources',
  'browserShortcuts',
] as const

/** Every rule runs, whatever the earlier ones found. */
export function* manifestFindings(
  manifest: PluginManifest,
  { project }: { project: boolean },
): Generator<Finding> {
  if (!isPluginVersion(manifest.version)) yield ['/version', 'must be a semantic version']
  // An empty path from the generator stands for the section itself, here `/ui/projectModules`.
  yield* under('/ui/projectModules', projectModuleFindings(manifest))
  yield* under('/capabilities', capabilityFindings(manifest))
  yield* under('/configuration', configurationFindings(manifest))
  yield* under('/contributes', contributionFindings(manifest))
  // With `project` set, panels without an icon are accepted.
  if (manifest.contributes?.panels && !manifest.icon && !project) {
    yield ['/icon', 'a plugin with panels needs an icon for their tabs']
  }
}

function* projectModuleFindings({ ui, capabilities, contributes }: PluginManifest): Generator<Finding> {
  if (!ui?.projectModules) return
  // The empty path puts this on the whole list, as the capability matters to every folder in it.
  if (!capabilities?.['project.files']) {
    yield ['', "pages import the project's modules with the project.files capability"]
  }
  if (!contributes?.panels) yield ['', 'only pages import modules, and the plugin has no panels']
  for (const [index, folder] of ui.projectModules.entries()) {
    // Every part of the path is tested, so `src/.cache/x` is refused. A lone dot is let through,
    // which keeps `./src` valid, but `..` counts as hidden.
    const isHidden = folder.split('/').some((name) => name.startsWith('.') && name !== '.')
    if (isHidden) yield [`/${index}`, "pages can't import modules from a hidden folder"]
  }
}

function* capabilityFindings(manifest: PluginManifest): Generator<Finding> {
  const { native, sessions, game } = manifest.capabilities ?? {}
  // With a native entrypoint only the native capability itself can be wrong. The return skips the
  // rules below, which refuse capabilities that need native code.
  if (isNative(manifest)) {
    if (!native) yield ['/native', 'a native entrypoint needs the native capability']
    return
  }
  if (native) yield ['/native', 'the native capability needs a native entrypoint']
  if (sessions) yield ['/sessions', 'only native code accesses app sessions']
  if (game) yield ['/game', 'only native code plays the game']
}

function* contributionFindings(manifest: PluginManifest): Generator<Finding> {
  const { contributes: added = {} } = manifest
  // Ids are compared within one list, so a panel and a command may share one.
  for (const list of LISTS_WITH_IDS) yield* eachItem(`/${list}`, added[list], uniqueId('id'))
  yield* eachItem('/browserShortcuts', added.browserShortcuts, shortcutFindings)
  yield* toolFindings(manifest)
  // Two passes over the same list: what is wrong with `gameUse` in any type comes before what is
  // wrong with `ready`.
  yield* eachItem('/projectTypes', added.projectTypes, (type) => gameUseFindings(manifest, type))
  yield* eachItem('/projectTypes', added.projectTypes, (type) => readyFindings(manifest, type))
  // `earlier` goes along because a slash name may not repeat that of a command before it.
  yield* eachItem('/commands', added.commands, (command, earlier) =>
    commandFindings(manifest, command, earlier),
  )
  yield* eachItem('/inputMaps', added.inputMaps, inputMapFindings)
  yield* eachItem('/assetSources', added.assetSources, (source) => assetSourceFindings(manifest, source))
  yield* eachItem('/canvasNodes', added.canvasNodes, (node) => canvasNodeFindings(manifest, node))
  yield* eachItem('/panels', added.panels, whenFindings)
  // The two calls nest, and so do their paths: an unknown field in the second row of the first
  // group ends up at `/contributes/settings/groups/0/rows/1/field`.
  yield* eachItem('/settings/groups', added.settings?.groups, ({ rows }) =>
    eachItem('/rows', rows, (row) => settingsRowFindings(manifest, row)),
  )
  yield* eachItem('/themes', added.themes, themeFindings)
  yield* eachItem('/providers', added.providers, (provider) => providerFindings(manifest, provider))
  // An agent is held to the same rule as a process MCP server: its command must be listed in
  // `capabilities.processes`.
  yield* eachItem('/agents', added.agents, (agent) => programFindings(manifest, agent))
  yield* eachItem('/mcpServers', added.mcpServers, (server) => mcpServerFindings(manifest, server))
}

function shortcutFindings({ url }: { url: string }): Finding[] {
  return isBrowserUrl(url) ? [] : [['/url', 'must be a web address without credentials']]
}

function inputMapFindings(map: InputMap): Finding[] {
  const { buttons, axes } = compileInputMap(map)
  // The compiled map is counted, not the written one, so a map whose entries compile to no button
  // and no axis is refused as a whole.
  return buttons.length + axes.length > 0 ? [] : [['', 'presses no keys']]
}

function* assetSourceFindings(manifest: PluginManifest, source: ManifestAssetSource): Generator<Finding> {
  if (!isNative(manifest)) yield ['/search', NEEDS_NATIVE]
  // A collection's id has to be unique within its own source; another source may use it again.
  yield* eachItem('/collections', source.collections, uniqueId('collection'))
}

function* canvasNodeFindings(manifest: PluginManifest, node: ManifestCanvasNode): Generator<Finding> {
  if (!isNative(manifest)) yield ['/run/native', NEEDS_NATIVE]
  // Both checks run for each input, so a reserved name used twice gives two findings on the second
  // input.
  yield* eachItem('/inputs', node.inputs, function* (input, earlier) {
    yield* uniqueId('input')(input, earlier)
    if (isReservedName(input.id)) yield ['/id', `${input.id} is a reserved name`]
  })
  // A node without params is checked as one with an empty set.
  yield* under('/params', pluginParamIssues(node.params ?? {}))
}
