import { networkCovers } from '#shared/plugins/manifest/mcp-servers.ts'
import type { MediaProviderItem } from './provider-items.ts'

const ADDRESS_MAX_CHARACTERS = 2048

interface Preview {
  address: unknown
  protocols: readonly string[]
  /** What it belongs to, for the log. */
  of: string
}

/** Keeps a preview's address only on a host that the plugin declares. A bad one never fails the list that it is in. */
export function previewUrl(
  { entry }: MediaProviderItem,
  { address, protocols, of }: Preview,
  log: (pluginId: string, line: string) => void,
): string | undefined {
  if (address === undefined) return undefined
  const text = typeof address === 'string' && address.length <= ADDRESS_MAX_CHARACTERS ? address : ''
  const url = URL.parse(text)
  const isPlain = url && protocols.includes(url.protocol) && !url.username && !url.password
  if (isPlain && networkCovers(entry.manifest.capabilities?.network, url)) return text
  const reason = url ? `${url.protocol}//${url.host} isn't a host the plugin declares` : 'not a valid URL'
  log(entry.id, `Left out the preview of ${of}: ${reason}`)
  return undefined
}
