import { mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { isAccountRuntimeId, isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { sharedRun } from '../../core/shared-run.ts'

const LIMITS_VERSION = 2

/** Each account's last reported usage windows, kept across restarts. A cache: its file's failures are ignored. */
export class LimitStore {
  readonly #path: string
  readonly #onReported: () => void
  readonly #limits = new Map<string, UsageLimit[]>()
  readonly #write = sharedRun(() => this.#writeFile().catch(() => {}))
  #written = Promise.resolve()

  constructor(path: string, onReported: () => void) {
    this.#path = path
    this.#onReported = onReported
  }

  async load(): Promise<void> {
    const file = asRecord(await readFile(this.#path, 'utf8').then(parseJson, () => undefined))
    const isCurrent = file.version === LIMITS_VERSION
    for (const [key, limits] of Object.entries(isCurrent && isRecord(file.limits) ? file.limits : file)) {
      const isAccount = isAgentRuntimeId(key) || isAccountRuntimeId(/^([^:]+):/.exec(key)?.[1])
      // An older file's System default meant whichever folder the service happened to be started with.
      if (!isAccount || !Array.isArray(limits) || (!isCurrent && isAccountRuntimeId(key))) continue
      this.#limits.set(key, limits.filter(isUsageLimit))
    }
  }

  get(key: string): UsageLimit[] | undefined {
    return this.#limits.get(key)
  }

  record(key: string, limits: UsageLimit[]) {
    this.#limits.set(key, limits)
    this.#written = this.#write()
    this.#onReported()
  }

  forget(key: string): Promise<void> {
    this.#limits.delete(key)
    return (this.#written = this.#write())
  }

  flush(): Promise<void> {
    return this.#written
  }

  async #writeFile() {
    await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 })
    const file = { version: LIMITS_VERSION, limits: Object.fromEntries(this.#limits) }
    await writeFileAtomic(this.#path, `${JSON.stringify(file)}\n`)
  }
}

function isUsageLimit(value: unknown): value is UsageLimit {
  const { id, usedPercent, windowMinutes = 0, resetsAt = 0 } = asRecord(value)
  return (
    typeof id === 'string' && [usedPercent, windowMinutes, resetsAt].every((each) => typeof each === 'number')
  )
}
