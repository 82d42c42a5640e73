import { redactCredentials } from '#shared/core/redaction/redact-credentials.ts'
import { shortened } from '#shared/core/text-start.ts'
import type { PluginLogEntry } from '#shared/plugins/plugin-views.ts'

export const PLUGIN_LOG_MAX_ENTRIES = 500
export const PLUGIN_LOG_MAX_CHARS = 2000

/** What went wrong with each plugin, and what its code printed, since the service started. In memory only. */
export class PluginLogs {
  #logs = new Map<string, { entries: PluginLogEntry[]; added: number }>()
  #secrets: (id: string) => readonly string[]

  /** `secrets` is asked at every use, so a secret that is saved later is still redacted. */
  constructor(secrets: (id: string) => readonly string[]) {
    this.#secrets = secrets
  }

  add(id: string, { level, source, text }: Omit<PluginLogEntry, 'at'>) {
    // Redact before cutting, or the start of a secret could remain.
    const kept = shortened(this.redact(id, text), PLUGIN_LOG_MAX_CHARS)
    const log = this.#logs.get(id) ?? { entries: [], added: 0 }
    log.entries.push({ at: new Date().toISOString(), level, source, text: kept })
    if (log.entries.length > PLUGIN_LOG_MAX_ENTRIES) log.entries.shift()
    log.added++
    this.#logs.set(id, log)
  }

  /** A position for `since`. */
  added(id: string): number {
    return this.#logs.get(id)?.added ?? 0
  }

  since(id: string, added: number): PluginLogEntry[] {
    const count = this.added(id) - added
    return count > 0 ? this.read(id).slice(-count) : []
  }

  /** Oldest first. */
  read(id: string): PluginLogEntry[] {
    const entries = this.#logs.get(id)?.entries ?? []
    return entries.map((entry) => ({ ...entry, text: this.redact(id, entry.text) }))
  }

  forget(id: string) {
    this.#logs.delete(id)
  }

  /** Removes the plugin's saved secrets, and whatever looks like a credential. */
  redact(id: string, text: string): string {
    return redactCredentials(text, this.#secrets(id))
  }
}
