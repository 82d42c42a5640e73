import { asRecord, isRecord } from '#shared/core/record.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

export interface NewServer {
  name: string
  definition: Record<string, unknown>
}

/** Reads the `mcpServers` of another program's configuration, or such a map by itself. */
export function parseMcpServersJson(text: string): NewServer[] {
  const parsed: unknown = JSON.parse(text)
  const servers = isRecord(parsed) && 'mcpServers' in parsed ? parsed.mcpServers : parsed
  if (!isRecord(servers) || Object.keys(servers).length === 0) throw new Error(t('connections.noServers'))
  return Object.entries(servers).map(([name, definition]) => ({ name, definition: asRecord(definition) }))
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
