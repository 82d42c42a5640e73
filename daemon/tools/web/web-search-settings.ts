import { join } from 'node:path'
import Type from 'typebox'
import type { WebSearchSettingsUpdate } from '#shared/agent/api.ts'
import type { WebSearchSettings } from '#shared/agent/web-search.ts'
import { definedOnly } from '#shared/core/record.ts'
import { isProtected, type KeyProtection } from '../../core/settings/key-protection.ts'
import { SettingsFile } from '../../core/settings/settings-file.ts'

const filled = Type.String({ pattern: '\\S' })
/** The keys are protected in the file, or plain text in one that an older version wrote. */
const StoredSettings = Type.Object({
  version: Type.Literal(1),
  enabled: Type.Boolean(),
  provider: Type.Enum(['auto', 'exa', 'parallel', 'custom']),
  fallback: Type.Boolean(),
  exaApiKey: Type.Optional(Type.String()),
  parallelApiKey: Type.Optional(Type.String()),
  custom: Type.Optional(
    Type.Object({
      name: filled,
      endpoint: Type.String({ minLength: 1 }),
      toolName: filled,
      apiKey: Type.Optional(Type.String()),
    }),
  ),
})
export type StoredWebSearch = Type.Static<typeof StoredSettings>

const DEFAULT_SETTINGS: StoredWebSearch = { version: 1, enabled: true, provider: 'auto', fallback: true }

/** How the agent searches the web, with the person's keys. These never leave the service. */
export class WebSearchSettingsStore {
  #file: SettingsFile<typeof StoredSettings>
  #keys: Pick<KeyProtection, 'protect' | 'open'>

  constructor(dataDirectory: string, keys: Pick<KeyProtection, 'protect' | 'open'>) {
    this.#keys = keys
    this.#file = new SettingsFile({
      path: join(dataDirectory, 'web-search-settings.json'),
      schema: StoredSettings,
      initial: DEFAULT_SETTINGS,
      label: 'Web search settings',
    })
  }

  load(): Promise<void> {
    return this.#file.load()
  }

  get(): WebSearchSettings {
    const { provider, fallback, exaApiKey, parallelApiKey, custom } = this.#file.value
    const { problem } = this.#file
    return {
      enabled: this.enabled,
      provider,
      fallback,
      exaApiKeyConfigured: Boolean(exaApiKey),
      parallelApiKeyConfigured: Boolean(parallelApiKey),
      ...(custom && {
        custom: {
          name: custom.name,
          endpoint: custom.endpoint,
          toolName: custom.toolName,
          apiKeyConfigured: Boolean(custom.apiKey),
        },
      }),
      ...(problem && { problem }),
    }
  }

  /** While the file is unreadable, search is off: the file may well say so. */
  get enabled(): boolean {
    return this.#file.value.enabled && !this.#file.problem
  }

  /** The settings with their keys opened. One that can't be opened now is left out. */
  async runtime(): Promise<StoredWebSearch> {
    const { exaApiKey, parallelApiKey, custom } = this.#file.value
    const isOlder = [exaApiKey, parallelApiKey, custom?.apiKey].some((key) => key && !isProtected(key))
    // What can't be written now is tried again at the next search.
    if (isOlder) await this.#file.update((stored) => this.#protected(stored)).catch(() => {})
    return withKeys(this.#file.value, (key) => this.#keys.open(key))
  }

  async update(update: WebSearchSettingsUpdate): Promise<WebSearchSettings> {
    await this.#file.update((stored) => this.#protected(updatedSettings(stored, update)))
    return this.get()
  }

  #protected(settings: StoredWebSearch) {
    return withKeys(settings, async (key) => (isProtected(key) ? key : this.#keys.protect(key)))
  }
}

async function withKeys(
  settings: StoredWebSearch,
  change: (key: string) => Promise<string | undefined>,
): Promise<StoredWebSearch> {
  const { exaApiKey, parallelApiKey, custom } = settings
  const changed = async (key: string | undefined) => (key ? change(key) : undefined)
  return definedOnly({
    ...settings,
    exaApiKey: await changed(exaApiKey),
    parallelApiKey: await changed(parallelApiKey),
    custom: custom && definedOnly({ ...custom, apiKey: await changed(custom.apiKey) }),
  })
}

function updatedSettings(stored: StoredWebSearch, update: WebSearchSettingsUpdate): StoredWebSearch {
  const custom = update.custom ? updatedCustom(stored.custom, update.custom) : stored.custom
  if (update.provider === 'custom' && !custom) throw new Error('Custom provider configuration is required')
  return definedOnly({
    version: 1 as const,
    enabled: update.enabled,
    provider: update.provider,
    fallback: update.fallback,
    exaApiKey: updatedKey(stored.exaApiKey, update.exaApiKey),
    parallelApiKey: updatedKey(stored.parallelApiKey, update.parallelApiKey),
    custom,
  })
}

function updatedCustom(
  stored: StoredWebSearch['custom'],
  update: NonNullable<WebSearchSettingsUpdate['custom']>,
) {
  const name = update.name.trim()
  if (!name) throw new Error('Custom provider name is required')
  const endpoint = URL.parse(update.endpoint.trim())
  const isValid =
    endpoint &&
    /^https?:$/.test(endpoint.protocol) &&
    !endpoint.username &&
    !endpoint.password &&
    !endpoint.hash
  if (!isValid) throw new Error('Custom MCP endpoint is not valid')
  const toolName = update.toolName.trim()
  if (!toolName) throw new Error('Custom MCP tool name is required')
  const apiKey = updatedKey(stored?.apiKey, update.apiKey)
  return definedOnly({ name, endpoint: endpoint.href, toolName, apiKey })
}

function updatedKey(stored: string | undefined, update: string | null | undefined) {
  return update === undefined ? stored : update?.trim() || undefined
}
