const HIGHLIGHT_LANGUAGES = new Map(
  Object.entries({
    css: 'css',
    html: 'html',
    htm: 'html',
    js: 'javascript',
    mjs: 'javascript',
    jsx: 'jsx',
    json: 'json',
    md: 'markdown',
    py: 'python',
    ts: 'typescript',
    tsx: 'tsx',
    yaml: 'yaml',
    yml: 'yaml',
  }),
)

export function highlightLanguageOf(path: string): string | undefined {
  return HIGHLIGHT_LANGUAGES.get(extensionOf(path))
}

export function isMarkdownFile(path: string): boolean {
  return ['md', 'markdown'].includes(extensionOf(path))
}

/** What follows the last dot, in lower case; the whole text when it has none. */
export function extensionOf(path: string): string {
  return path.slice(path.lastIndexOf('.') + 1).toLowerCase()
}
