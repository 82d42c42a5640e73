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
