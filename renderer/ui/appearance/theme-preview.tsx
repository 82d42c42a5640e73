import type { CSSProperties } from 'react'
import type { PluginTheme } from '#shared/plugins/theme-tokens.ts'
import { pluginThemeVariables, type Palette } from './color-theme.ts'
import './theme-preview.css'

interface ThemePreviewProps {
  palette: Palette
  theme?: PluginTheme
}

/** A small window in a look of its own, whatever the page has. */
export function ThemePreview({
  appearance,
  palette,
  theme,
}: ThemePreviewProps & { appearance: 'light' | 'dark' }) {
  const colors = theme && (Object.fromEntries(pluginThemeVariables(theme, appearance)) as CSSProperties)
  return (
    <span
      className="theme-preview"
      data-appearance={appearance}
      data-palette={palette}
      style={colors}
      aria-hidden
    >
      <span className="theme-preview-rail">
        <i />
        <i />
        <i />
      </span>
      <span className="theme-preview-sheet">
        <i />
        <i />
        <b />
      </span>
    </span>
  )
}

/** Light and dark side by side: what follows the system. */
export function ThemePreviewPair(props: ThemePreviewProps) {
  return (
    <span className="theme-preview-split" aria-hidden>
      <ThemePreview appearance="light" {...props} />
      <ThemePreview appearance="dark" {...props} />
    </span>
  )
}
