import { isRecord, ownEntry } from '#shared/core/record.ts'
import type { McpServer } from '../../plugins/mcp/adapter-config.ts'
import { referencedFields, type ConfigurationFields } from '../../plugins/mcp/plugin-configuration.ts'
import { PluginConfigurationError } from '../../plugins/runtime/store/values.ts'
import { isSecretAddress, isSecretArgument } from './secret-texts.ts'

const REFERENCE = /\$\{config\.([a-z0-9_.-]+)\}/g
const ONE_REFERENCE = /^\$\{config\.([a-z0-9_.-]+)\}$/
const REFERENCE_START = '${config.'
const FLAG_START = /^--?[^=]+=/

const SECRET_KEYS = new Set(['bearertoken', 'clientsecret'])
/** Whatever else stands in these objects counts as a credential. */
const HARMLESS: Record<string, ReadonlySet<string>> = {
  env: new Set(
    'NODE_ENV PATH HOME TMPDIR TEMP TMP LANG LC_ALL TZ PORT LOG_LEVEL DEBUG'.toLowerCase().split(' '),
  ),
  headers: new Set(['accept', 'accept-language', 'content-type', 'user-agent']),
}

type Values = Record<string, string | boolean>

export function isMcpServerDefinition(value: unknown): value is McpServer {
  if (!isRecord(value)) return false
  const { command, url, args, env, headers } = value
  return (
    isFilled(command) !== isFilled(url) &&
    (args === undefined || (Array.isArray(args) && args.every(isText))) &&
    [env, headers].every((texts) => texts === undefined || isTextRecord(texts)) &&
    (!isFilled(url) || url.includes(REFERENCE_START) || /^https?:$/.test(URL.parse(url)?.protocol ?? ''))
  )
}

/** A copy with its references filled in. A string that is nothing but a reference takes the value's type. */
export function substitute(value: unknown, values: Readonly<Values>): unknown {
  const valueOf = (key: string) => {
    const found = ownEntry(values, key)
    if (found === undefined) throw new PluginConfigurationError(`Missing configuration: ${key}`)
    return found
  }
  const fill = (part: unknown): unknown => {
    if (isText(part)) {
      const [, only] = ONE_REFERENCE.exec(part) ?? []
      return only ? valueOf(only) : part.replace(REFERENCE, (_, key: string) => String(valueOf(key)))
    }
    if (Array.isArray(part)) return part.map(fill)
    if (!isRecord(part)) return part
    return Object.fromEntries(Object.entries(part).map(([key, member]) => [key, fill(member)]))
  }
  return fill(value)
}

/**
 * A copy of the servers with references in place of their credentials. Adds a secret field and its value for each
 * credential to `fields` and `values`.
 */
export function protectDefinitions(
  servers: Record<string, McpServer>,
  fields: ConfigurationFields,
  values: Values,
): Record<string, McpServer> {
  // A field that is still referenced keeps its value, also when its text has moved and another took its place.
  const referenced = new Set(referencedFields(JSON.stringify(servers)))

  const addSecret = (path: string[], secret: string) => {
    const label = path.join(' / ')
    const isTaken = (key: string) => {
      const field = ownEntry(fields, key)
      return referenced.has(key) || (field && (field.type !== 'secret' || field.label !== label))
    }
    let key = fieldKey(path)
    while (isTaken(key)) key += '-value'
    fields[key] = { type: 'secret', label, required: true }
    values[key] = secret
    return `\${config.${key}}`
  }

  const protect = (value: unknown, path: string[], isSecret: boolean): unknown => {
    const name = path.at(-1)?.toLowerCase()
    if (isText(value)) {
      if (value.includes(REFERENCE_START)) return value
      return isSecret || (name === 'url' && isSecretAddress(value)) ? addSecret(path, value) : value
    }
    if (Array.isArray(value)) {
      return value.map((item: unknown, index) => {
        const place = [...path, String(index)]
        const isArgument = name === 'args' && isText(item) && !item.includes(REFERENCE_START)
        if (!isArgument || !(isSecret || isSecretArgument(item, value[index - 1])))
          return protect(item, place, isSecret)
        const [flag = ''] = FLAG_START.exec(item) ?? []
        return flag + addSecret(place, item.slice(flag.length))
      })
    }
    if (!isRecord(value)) return value
    const harmless = ownEntry(HARMLESS, name ?? '')
    const members = Object.entries(value).map(([key, member]) => {
      const lower = key.toLowerCase()
      const isSecretMember = isSecret || SECRET_KEYS.has(lower) || (harmless && !harmless.has(lower))
      return [key, protect(member, [...path, key], isSecretMember ?? false)]
    })
    return Object.fromEntries(members)
  }
  return protect(servers, [], false) as Record<string, McpServer>
}

function fieldKey(path: string[]) {
  return path
    .join('-')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isFilled(value: unknown): value is string {
  return isText(value) && value.trim() !== ''
}

function isTextRecord(value: unknown) {
  return isRecord(value) && Object.values(value).every(isText)
}
