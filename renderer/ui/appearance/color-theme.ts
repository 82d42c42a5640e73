import { isRecord } from '#shared/core/record.ts'
import { THEME_TOKENS, type PluginTheme } from '#shared/plugins/theme-tokens.ts'
import { onPluginsChanged } from '../../client/plugin-changes.ts'
import { listPluginThemes } from '../../client/requests/plugins.ts'
import { readStored, writeStored } from '../../local-storage.ts'

export const PALETTES = ['neutral', 'warm', 'contrast'] as const
export type Palette = (typeof PALETTES)[number]

const PALETTE_KEY = 'brivalto:palette'
const PLUGIN_THEME_KEY = 'brivalto:plugin-theme'
const STYLE_ID = 'brivalto-plugin-theme'

export function readPalette(): Palette {
  return PALETTES.find((palette) => palette === readStored(PALETTE_KEY)) ?? 'neutral'
}

/** A palette and a plugin's theme exclude each other. */
export function savePalette(palette: Palette) {
  writeStored(PLUGIN_THEME_KEY, undefined)
  applyPluginThemeStyle(undefined)
  writeStored(PALETTE_KEY, palette === 'neutral' ? undefined : palette)
  applyPalette(palette)
}

export function applyPalette(palette: Palette) {
  if (palette === 'neutral') delete document.documentElement.dataset.palette
  else document.documentElement.dataset.palette = palette
}

export function readPluginTheme(): PluginTheme | undefined {
  try {
    const theme: unknown = JSON.parse(readStored(PLUGIN_THEME_KEY) ?? 'null')
    return isRecord(theme) && typeof theme.id === 'string' ? (theme as unknown as PluginTheme) : undefined
  } catch {
    return undefined // not JSON: as if nothing had been chosen
  }
}

export function savePluginTheme(theme: PluginTheme | undefined) {
  writeStored(PALETTE_KEY, undefined)
  applyPalette('neutral')
  writeStored(PLUGIN_THEME_KEY, theme && JSON.stringify(theme))
  applyPluginThemeStyle(theme)
}

/** What a theme sets for an appearance. Names that a theme may not set are left out. */
export function pluginThemeVariables(theme: PluginTheme, appearance: 'dark' | 'light'): [string, string][] {
  return Object.entries(theme[appearance] ?? {}).filter(
    (entry): entry is [string, string] => THEME_TOKENS.includes(entry[0]) && typeof entry[1] === 'string',
  )
}

/** Writes rules for both appearances, so that switching between them needs no update. */
export function applyPluginThemeStyle(theme: PluginTheme | undefined) {
  document.getElementById(STYLE_ID)?.remove()
  if (!theme) return

  const style = document.createElement('style')
  style.id = STYLE_ID
  document.head.append(style)
  for (const appearance of ['dark', 'light'] as const) {
    const variables = pluginThemeVariables(theme, appearance)
    if (variables.length === 0) continue
    const root = `:root[data-appearance="${appearance}"]`
    const sheet = style.sheet!
    const rule = sheet.cssRules[sheet.insertRule(`${root}, ${root} .workspace-code {}`)] as CSSStyleRule
    for (const [name, value] of variables) rule.style.setProperty(name, value)
  }
}

/** Refreshes the chosen theme now and after every change of the plugins, until the returned function is called. */
export function followPluginThemes(): () => void {
  void refreshPluginTheme(listPluginThemes)
  return onPluginsChanged((removedPlugin) => void refreshPluginTheme(listPluginThemes, removedPlugin))
}

/** Brings the chosen theme in line with what the plugins offer now. */
export async function refreshPluginTheme(
  listThemes: () => Promise<PluginTheme[]>,
  removedPlugin?: string,
): Promise<void> {
  const chosen = readPluginTheme()
  if (!chosen) return
  const before = JSON.stringify(chosen)
  const themes = await listThemes().catch(() => undefined) // the next start of the service asks again
  if (!themes || JSON.stringify(readPluginTheme()) !== before) return

  const offered = themes.find(({ id }) => id === chosen.id)
  if (offered && JSON.stringify(offered) !== before) savePluginTheme(offered)
  else if (!offered && chosen.plugin === removedPlugin) savePluginTheme(undefined)
  else applyPluginThemeStyle(offered) // a plugin that is only off keeps the choice and loses the colours
}
