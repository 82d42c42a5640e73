import { isRecord, ownEntry } from '#shared/core/record.ts'

/** Gives a plugin's process servers its data folder. The application sets it, never the manifest. */
export const PLUGIN_DATA_ENV = 'BRIVALTO_PLUGIN_DATA_DIR'

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost']
const CONFIG_REFERENCE = /\$\{config\.([A-Za-z0-9]+)\}/g
const ENVIRONMENT_REFERENCE = /\$\{\w+\}|\$env:\w|\{env:\w+\}/

/** The settings that a value names anywhere inside it as "${config.name}", each once. */
export function configReferences(value: unknown): string[] {
  if (value === undefined) return []
  return [...new Set(Array.from(JSON.stringify(value).matchAll(CONFIG_REFERENCE), ([, name]) => name!))]
}

/** A copy with the settings filled into every string; keys, and references without a value, stay as written. */
export function fillConfigReferences<T>(value: T, values: Readonly<Record<string, unknown>>): T {
  const fillReference = (reference: string, name: string) => {
    const setting = ownEntry(values, name) ?? reference
    return typeof setting === 'string' ? setting : JSON.stringify(setting)
  }
  const fill = (part: unknown): unknown => {
    if (typeof part === 'string') return part.replace(CONFIG_REFERENCE, fillReference)
    if (Array.isArray(part)) return part.map(fill)
    if (!isRecord(part)) return part
    return Object.fromEntries(Object.entries(part).map(([key, member]) => [key, fill(member)]))
  }
  return fill(value) as T
}

/**
 * The MCP adapter expands environment variables in `args` and `cwd`, which would hand a plugin the application's
 * secrets; `env` it takes literally. Ask again once the settings are filled in.
 */
export function mcpServerSyntaxIssue({
  args = [],
  cwd = '',
}: {
  args?: readonly string[]
  cwd?: string
}): string | undefined {
  const namesVariable = [...args, cwd].some((text) => ENVIRONMENT_REFERENCE.test(text))
  return namesVariable ? "args and cwd can't name environment variables" : undefined
}

/** Why an HTTP server's address may not be used, worded to follow the address. */
export function mcpUrlIssue(address: string, network: readonly string[] | undefined): string | undefined {
  const url = URL.parse(address)
  if (!url) return 'is not a URL'
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname))) {
    return 'must use https, or http on this computer (127.0.0.1 or localhost)'
  }
  if (url.username || url.password) return "can't carry a user name or password"
  return networkCovers(network, url)
    ? undefined
    : `is on ${url.host}, which capabilities.network doesn't list`
}

/** Whether `capabilities.network` allows an address. An entry without a port covers every port of its host. */
export function networkCovers(network: readonly string[] | undefined, url: URL): boolean {
  const port = url.port || (url.protocol === 'https:' ? '443' : '80')
  return (network ?? []).some((entry) => entry === url.hostname || entry === `${url.hostname}:${port}`)
}
