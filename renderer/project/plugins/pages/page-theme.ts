import { accentTokens, PAGE_TOKENS, type PageTheme } from '#shared/plugins/pages/page-theme.ts'
import type { PluginPanel } from '../plugin-contributions.ts'

/** The interface's tokens as they are now, with the plugin's accent. */
export function readPageTheme(accent: PluginPanel['accent']): PageTheme {
  const style = getComputedStyle(document.documentElement)
  const values = Object.fromEntries(
    PAGE_TOKENS.map((name) => [name, style.getPropertyValue(name).trim()] as const).filter(
      ([, value]) => value,
    ),
  )
  const appearance = currentAppearance()
  return { tokens: { ...values, ...accentTokens(accent, appearance, values) }, appearance }
}

export function currentAppearance(): PageTheme['appearance'] {
  return document.documentElement.dataset.appearance === 'light' ? 'light' : 'dark'
}

/** Returns the function that ends the watch. */
export function watchTheme(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange)
  observer.observe(document.documentElement, { attributeFilter: ['data-appearance', 'style', 'class'] })
  return () => observer.disconnect()
}
