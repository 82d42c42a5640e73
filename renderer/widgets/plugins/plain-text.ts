import { PLUGIN_DISPLAY_NAME_MAX } from '#shared/plugins/manifest/index.ts'

/** A stranger's text, cut to a length and without the direction controls that would reorder the words around it. */
export function plainText(text: string, maxLength = 1000): string {
  const start = text.length > maxLength ? `${text.slice(0, maxLength).toWellFormed()}…` : text
  return start.replace(/\p{Bidi_Control}/gu, '')
}

export function pluginName({ displayName }: { displayName: string }): string {
  return plainText(displayName, PLUGIN_DISPLAY_NAME_MAX)
}
