/** The colours that a plugin's theme may set. Everything else in the interface derives from them. */
export const THEME_TOKENS: readonly string[] = [
  ...Array.from({ length: 13 }, (_, shade) => `--gray-${shade}`),
  '--color-accent',
  '--color-on-accent',
  '--color-grid-dot',
  ...['audio', 'code', 'data', 'doc', 'image', 'model', 'video', 'danger', 'success', 'warning'].map(
    (hue) => `--hue-${hue}`,
  ),
  ...['comment', 'keyword', 'number', 'string'].map((kind) => `--syntax-${kind}`),
]

/** A colour theme that a plugin adds, as the service lists it. */
export interface PluginTheme {
  id: string
  /** The id of the plugin. */
  plugin: string
  title: string
  dark?: Record<string, unknown>
  light?: Record<string, unknown>
}
