import { isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { BinaryDiscovery, ResolvedBinary } from '../discovery/index.ts'
import type { AgentRuntimeSettingsStore } from '../settings.ts'

/** An agent with one of its accounts. */
export interface Account {
  runtime: string
  /** Absent for an agent without accounts. */
  profileId?: string
  /** Absent for the tool's own default folder. */
  configDirectory?: string
  /** Names the account in every cache. */
  key: string
}

export function accountKey(runtime: string, profileId = 'system'): string {
  return profileId === 'system' ? runtime : `${runtime}:${profileId}`
}

/** The variable that points the tool at an account's folder. */
export function configVariable(runtime: string): string {
  return runtime === 'claude-code-cli' ? 'CLAUDE_CONFIG_DIR' : 'CODEX_HOME'
}

/** Chooses an agent's account, and the executable and environment that it runs with. */
export class Accounts {
  readonly #settings: AgentRuntimeSettingsStore
  readonly #discovery: BinaryDiscovery
  readonly #changing = new Set<string>()

  constructor(settings: AgentRuntimeSettingsStore, discovery: BinaryDiscovery) {
    this.#settings = settings
    this.#discovery = discovery
  }

  /** The named account, else the agent's default one. */
  select(runtime: string, wanted?: string): Account {
    if (!isAccountRuntimeId(runtime)) return { runtime, key: runtime }
    const profileId = wanted ?? this.#settings.get(runtime).defaultProfileId ?? 'system'
    const key = accountKey(runtime, profileId)
    if (this.isChanging(key)) throw new Error('Account configuration is being changed')
    const profile = this.#settings.profile(runtime, profileId)
    if (!profile) throw new Error('Account configuration not found')
    return { runtime, profileId, configDirectory: profile.configDirectory, key }
  }

  isChanging(key: string): boolean {
    return this.#changing.has(key)
  }

  /** `select` refuses the account until the change has ended. */
  async whileChanging<T>({ key }: Account, change: () => Promise<T>): Promise<T> {
    this.#changing.add(key)
    try {
      return await change()
    } finally {
      this.#changing.delete(key)
    }
  }

  binary(runtime: string, recheck = false): Promise<ResolvedBinary | undefined> {
    return this.#discovery.resolveBinary(runtime, this.#settings.get(runtime).binaryPath, recheck)
  }

  async environment(
    { runtime, configDirectory }: Account,
    binaryPath: string,
  ): Promise<Record<string, string>> {
    const env = await this.#discovery.environment(runtime, binaryPath)
    if (!configDirectory) return env
    delete env.CLAUDE_CODE_OAUTH_TOKEN // it would override the folder's own sign-in
    return { ...env, [configVariable(runtime)]: configDirectory }
  }
}
