/*
 * Turns what a plugin adds into flat rows of a kind and a title, and draws such rows grouped by
 * kind. Two sources feed the same row shape: a package, whose titles are known, and a market
 * listing, which has just counts. Labels are translated while the rows are built, so the list
 * component needs to know nothing about the parts of a plugin. Titles stay raw until they are
 * drawn, where plainText handles them.
 */
import { ownEntry } from '#shared/core/record.ts'
import type { PluginAdds } from '#shared/plugins/plugin-package.ts'
import { t } from '../../../i18n/translate.ts'
import './catalog.css'
import { plainText } from '../../../widgets/plugins/plain-text.ts'
import './texts.ts'

export interface AddsRow {
  /**
   * For a package this is the translated kind plus the title, so two equal titles of one kind
   * share an id. The list below therefore keys its entries by position.
   */
  id: string
  /**
   * Already translated. Rows with the same text land under one heading.
   */
  kind: string
  title: string
  /** The title is a text of many lines. */
  block?: true
}

const PLUGIN_HOOK_LABELS = {
  'asset.added': 'pluginHooks.assetAdded',
  'turn.completed': 'pluginHooks.turnCompleted',
  'build.started': 'pluginHooks.buildStarted',
  'build.completed': 'pluginHooks.buildCompleted',
  'files.changed': 'pluginHooks.filesChanged',
  'image.beforeGenerate': 'pluginHooks.imageBeforeGenerate',
  'tool.beforeCall': 'pluginHooks.toolBeforeCall',
  'tool.afterCall': 'pluginHooks.toolAfterCall',
}

export function pluginHookLabel(hook: string): string {
  const key = ownEntry<string>(PLUGIN_HOOK_LABELS, hook)
  // A hook that the table doesn't list still gets a row, under its raw name.
  return key ? t(key) : hook
}

/** What an installed or reviewed package adds, with its titles. */
export function pluginAddsRows(adds: PluginAdds): AddsRow[] {
  // An empty list gives no rows, so its kind doesn't appear at all.
  const rows = (key: string, titles: readonly string[]) =>
    titles.map((title) => ({ id: `${t(key)}:${title}`, kind: t(key), title }))
  // Fits a bare count into `rows`: 3 skills become one title that states the count, and 0 becomes
  // no title and so no row.
  const counted = (key: string, count: number) => (count > 0 ? [t(key, { count })] : [])
  return [
    ...rows('pluginStore.addsType', adds.projectTypes),
    ...rows('pluginStore.addsPanel', adds.panels),
    ...rows('pluginStore.addsCommand', adds.commands),
    ...rows('pluginStore.addsMcpServer', adds.mcpServers),
    ...rows('pluginStore.addsInstructions', adds.instructions ? [adds.instructions] : []).map((row) => ({
      ...row,
      block: true as const,
    })),
    ...rows('pluginStore.addsHook', (adds.hooks ?? []).map(pluginHookLabel)),
    ...rows('pluginStore.addsModelProvider', adds.modelProviders),
    ...rows('pluginStore.addsAgent', adds.agents),
    ...rows('plugins.skills', counted('plugins.skillCount', adds.skills)),
    ...rows('pluginStore.tools', counted('pluginStore.toolCount', adds.tools)),
  ]
}

/**
 * The order here is the order of the rows, and a count under a name that isn't listed here is not
 * shown.
 */
const CATALOG_ADDS = {
  projectTypes: 'pluginStore.addsType',
  panels: 'pluginStore.addsPanel',
  commands: 'pluginStore.addsCommand',
  mcpServers: 'pluginStore.addsMcpServer',
  providers: 'pluginStore.addsModelProvider',
  agents: 'pluginStore.addsAgent',
  tools: 'pluginStore.tools',
  skills: 'plugins.skills',
  themes: 'pluginCatalog.adds.themes',
  canvasNodes: 'pluginCatalog.adds.canvasNodes',
  previewDevices: 'pluginCatalog.adds.previewDevices',
  previewFilters: 'pluginCatalog.adds.previewFilters',
  inputMaps: 'pluginCatalog.adds.inputMaps',
}

/** What a listed plugin adds: the market only has counts. */
export function catalogAddsRows(adds: Readonly<Record<string, number>>): AddsRow[] {
  // A missing count and a zero are both dropped: `{ panels: 2, tools: 0 }` gives a single row,
  // with the title "2".
  return Object.entries(CATALOG_ADDS)
    .filter(([kind]) => adds[kind])
    .map(([kind, key]) => ({ id: kind, kind: t(key), title: String(adds[kind]) }))
}

/**
 * Map.groupBy keeps the kinds in the order of their first row, so the order chosen by the row
 * builders is what the person sees.
 */
export function PluginAddsList({ rows }: { rows: readonly AddsRow[] }) {
  return (
    <ul className="plugin-adds">
      {[...Map.groupBy(rows, ({ kind }) => kind)].map(([kind, ofKind]) => (
        <li key={kind}>
          <span>{kind}</span>
          <div>
            {ofKind.map(({ title, block }, at) =>
              block ? (
                // Instructions steer the agent, so none of them is cut off.
                <blockquote key={at}>{plainText(title, Infinity)}</blockquote>
              ) : (
                <div key={at}>{plainText(title)}</div>
              ),
            )}
          </div>
        </li>
      ))}
    </ul>
  )
}
