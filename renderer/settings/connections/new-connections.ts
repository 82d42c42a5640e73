import { parse, stripComments, type ParseError } from 'jsonc-parser'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

export interface NewServer {
  name: string
  definition: Record<string, unknown>
}

/** Reads the servers of another program's configuration, as their READMEs print it, or such a map by itself. */
export function parseMcpServersJson(text: string): NewServer[] {
  const parsed = parseCommentedJson(text)
  const { mcp } = asRecord(parsed)
  const isAround = isRecord(mcp) && !('command' in mcp || 'url' in withUrl(mcp)) // else it is a server of this name
  const settings = isAround ? mcp : parsed // an editor's other settings stand around it
  const key = isRecord(settings) && ['mcpServers', 'servers'].find((name) => name in settings)
  const servers = key ? settings[key] : settings
  if (!isRecord(servers) || Object.keys(servers).length === 0) throw new Error(t('connections.noServers'))
  return Object.entries(servers).map(([name, definition]) => ({
    name,
    definition: withUrl(asRecord(definition)),
  }))
}

/** Some programs name the address in their own way. */
function withUrl({ serverUrl, httpUrl, ...definition }: Record<string, unknown>) {
  const url = definition.url ?? serverUrl ?? httpUrl
  return url === undefined ? definition : { ...definition, url }
}

export function parseCommentedJson(text: string): unknown {
  const errors: ParseError[] = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  return errors.length === 0 ? value : JSON.parse(stripComments(text, ' ')) // its message names the place
}

export function parseArgumentList(text: string): string[] {
  try {
    const list: unknown = JSON.parse(text.trim() || '[]')
    if (Array.isArray(list) && list.every((item) => typeof item === 'string')) return list
  } catch {
    // A plain command line is the most likely mistake, and the hint answers it better than the parser would.
  }
  throw new Error(t('connections.argsHint'))
}
