import { randomUUID } from 'node:crypto'
import { readFile, rename } from 'node:fs/promises'
import { dirname, isAbsolute, join, normalize } from 'node:path'
import type { AccountProfile, AccountProfileChange } from '#shared/agent/agent-runtimes-api.ts'
import {
  ACCOUNT_RUNTIME_IDS,
  fullAccessPermissionMode,
  isAccountProfileId,
  isAccountRuntimeId,
  isAgentPermissionMode,
  isAgentRuntimeId,
  type AgentPermissionMode,
} from '#shared/agent/agent-runtimes.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { ifMissing } from '../core/files/if-missing.ts'
import { KeyedQueue } from '../core/keyed-queue.ts'

const VERSION = 2
const MAX_NAME_LENGTH = 80
const SYSTEM_PROFILE: AccountProfile = { id: 'system', name: 'System default' }
/** What the former mode "standard" means for each agent. */
const STANDARD_MODES: Record<string, AgentPermissionMode> = {
  'claude-code-cli': 'acceptEdits',
  'codex-cli': ':workspace',
  'opencode-cli': 'default',
}

export interface AgentRuntimeSettings {
  enabled: boolean
  /** Conversations go on by themselves once a usage limit has reset. */
  autoContinue: boolean
  /** Claude Code only: its environment names this application as its client. */
  identifyAsBrivalto: boolean
  permissionMode: AgentPermissionMode
  /** Without one, the agent is searched for. */
  binaryPath?: string
  /** The account of new conversations; absent means "system". */
  defaultProfileId?: string
}

export interface AgentDefaultModel {
  model: ModelRef
  nativeReasoningLevel?: string
}

type StoredProfile = Required<AccountProfile>

/** The person's choices for each coding agent. A change takes effect in memory at once and resolves once written. */
export class AgentRuntimeSettingsStore {
  readonly #path: string
  readonly #dataDirectory: string
  readonly #runtimes = new Map<string, AgentRuntimeSettings>()
  readonly #profiles = new Map<string, StoredProfile[]>()
  readonly #writes = new KeyedQueue()
  #defaultModel: AgentDefaultModel | undefined
  /** The file exists but couldn't be read, so it is set aside before the first write replaces it. */
  #isDamaged = false

  constructor(dataDirectory: string) {
    this.#dataDirectory = dataDirectory
    this.#path = join(dataDirectory, 'agent-runtimes.json')
  }

  /** Text that isn't a JSON object leaves the defaults in force; a failure to read is thrown. */
  async load(): Promise<void> {
    this.#isDamaged = true
    const file = await readFile(this.#path, 'utf8').then(parseJson, ifMissing({}))
    if (!isRecord(file)) return
    this.#isDamaged = false

    this.#defaultModel = readDefaultModel(file.defaultModel)
    for (const runtime of ACCOUNT_RUNTIME_IDS) {
      const stored = asList(asRecord(file.accountProfiles)[runtime])
      this.#profiles.set(runtime, readProfiles(stored, this.managedFolder(runtime)))
    }
    const isOld = typeof file.version !== 'number' || file.version < VERSION
    for (const [id, stored] of Object.entries(asRecord(file.runtimes))) {
      if (isAgentRuntimeId(id) && isRecord(stored))
        this.#runtimes.set(id, this.#readSettings(id, stored, isOld))
    }
  }

  get(id: string): AgentRuntimeSettings {
    const permissionMode = fullAccessPermissionMode(id)
    return {
      enabled: false,
      autoContinue: true,
      identifyAsBrivalto: true,
      permissionMode,
      ...this.#runtimes.get(id),
    }
  }

  async update(id: string, change: Partial<AgentRuntimeSettings>): Promise<AgentRuntimeSettings> {
    const mode: string | undefined = change.permissionMode
    if (mode !== undefined && !isAgentPermissionMode(id, mode))
      throw new Error(`${mode} is not a permission mode of this coding agent`)
    const settings = { ...this.get(id), ...definedOnly(change) }
    if (!settings.binaryPath) delete settings.binaryPath
    this.#runtimes.set(id, settings)
    await this.#save()
    return this.get(id)
  }

  defaultModel(): AgentDefaultModel | undefined {
    return structuredClone(this.#defaultModel)
  }

  setDefaultModel(value: AgentDefaultModel | undefined): Promise<void> {
    this.#defaultModel = structuredClone(value)
    return this.#save()
  }

  /** Holds the account folders that the application creates for an agent. */
  managedFolder(runtime: string): string {
    return join(this.#dataDirectory, 'agent-runtimes', 'account-profiles', runtime)
  }

  /** The System default comes first. */
  profiles(runtime: string): AccountProfile[] {
    return [SYSTEM_PROFILE, ...this.#stored(runtime)].map((profile) => ({ ...profile }))
  }

  profile(runtime: string, profileId: string): AccountProfile | undefined {
    return this.profiles(runtime).find(({ id }) => id === profileId)
  }

  /** Throws for an unknown id and for the System default, which is never stored. */
  storedProfile(runtime: string, profileId: string): StoredProfile {
    const profile = this.#stored(runtime).find(({ id }) => id === profileId)
    if (!profile) throw new Error('Account configuration not found')
    return { ...profile }
  }

  /** A profile that no longer exists counts as "system". */
  resolveProfileId(runtime: string, profileId: string | undefined): string {
    return this.profile(runtime, profileId ?? 'system')?.id ?? 'system'
  }

  async addProfile(
    runtime: string,
    name: string,
    configDirectory: string,
    managed = false,
  ): Promise<AccountProfile> {
    const profile = {
      id: randomUUID(),
      name: profileName(name),
      configDirectory: absoluteFolder(configDirectory),
      managed,
    }
    this.#requireUnused(runtime, profile)
    await this.#setProfiles(runtime, [...this.#stored(runtime), profile])
    return { ...profile }
  }

  async updateProfile(
    runtime: string,
    profileId: string,
    change: AccountProfileChange,
  ): Promise<AccountProfile> {
    const profile = { ...this.storedProfile(runtime, profileId), ...definedOnly(change) }
    if (change.configDirectory !== undefined) this.#requireUnused(runtime, profile)
    await this.#setProfiles(
      runtime,
      this.#stored(runtime).map((each) => (each.id === profileId ? profile : each)),
    )
    return { ...profile }
  }

  async moveProfile(runtime: string, profileId: string, direction: -1 | 1): Promise<void> {
    const profile = this.storedProfile(runtime, profileId)
    const list = this.#stored(runtime)
    const index = list.findIndex(({ id }) => id === profileId)
    const neighbour = list[index + direction]
    if (neighbour)
      await this.#setProfiles(runtime, list.with(index, neighbour).with(index + direction, profile))
  }

  async removeProfile(runtime: string, profileId: string): Promise<void> {
    if (profileId === 'system') throw new Error('System default cannot be deleted')
    this.storedProfile(runtime, profileId)
    const settings = this.get(runtime)
    if (settings.defaultProfileId === profileId)
      this.#runtimes.set(runtime, { ...settings, defaultProfileId: 'system' })
    await this.#setProfiles(
      runtime,
      this.#stored(runtime).filter(({ id }) => id !== profileId),
    )
  }

  #stored(runtime: string) {
    return this.#profiles.get(runtime) ?? []
  }

  #requireUnused(runtime: string, { id, configDirectory }: StoredProfile) {
    if (this.#stored(runtime).some((other) => other.id !== id && other.configDirectory === configDirectory))
      throw new Error('This configuration directory is already connected')
  }

  #setProfiles(runtime: string, profiles: StoredProfile[]) {
    this.#profiles.set(runtime, profiles)
    return this.#save()
  }

  #save() {
    const file = {
      version: VERSION,
      runtimes: Object.fromEntries(this.#runtimes),
      accountProfiles: Object.fromEntries(this.#profiles),
      defaultModel: this.#defaultModel,
    }
    const text = `${JSON.stringify(file, null, 2)}\n`
    return this.#writes.run('', async () => {
      if (this.#isDamaged) await rename(this.#path, `${this.#path}.damaged`).catch(ifMissing(undefined))
      this.#isDamaged = false
      await writeFileAtomic(this.#path, text, { mode: 0o666 })
    })
  }

  #readSettings(id: string, stored: Record<string, unknown>, isOld: boolean): AgentRuntimeSettings {
    const { permissionMode, binaryPath, defaultProfileId } = stored
    // Version 1 wrote "standard" with every save, so there it was no choice of the person's. May go after 2026-11-28.
    const standardMode = permissionMode === 'standard' && !isOld ? STANDARD_MODES[id] : undefined
    const hasProfile = isAccountRuntimeId(id) && typeof defaultProfileId === 'string'
    return {
      enabled: stored.enabled === true,
      autoContinue: stored.autoContinue !== false,
      identifyAsBrivalto: stored.identifyAsBrivalto !== false,
      permissionMode: isAgentPermissionMode(id, permissionMode)
        ? permissionMode
        : (standardMode ?? fullAccessPermissionMode(id)),
      ...(typeof binaryPath === 'string' && isAbsolute(binaryPath) && { binaryPath }),
      ...(hasProfile && this.profile(id, defaultProfileId) && { defaultProfileId }),
    }
  }
}

/** The trimmed name; throws when it is empty or too long. */
export function profileName(name: string): string {
  const trimmed = name.trim()
  if (!trimmed || trimmed.length > MAX_NAME_LENGTH)
    throw new Error('Choose an account configuration name (1–80 characters)')
  return trimmed
}

/** The normalised folder; throws when it is relative. */
export function absoluteFolder(path: string): string {
  if (!isAbsolute(path)) throw new Error('The configuration directory must be absolute')
  return normalize(path)
}

function readProfiles(stored: unknown[], managedFolder: string): StoredProfile[] {
  const profiles: StoredProfile[] = []
  for (const { id, name, configDirectory: folder, managed } of stored.map(asRecord)) {
    if (!isAccountProfileId(id) || id === 'system' || profiles.some((kept) => kept.id === id)) continue
    if (typeof name !== 'string' || !name.trim() || typeof folder !== 'string' || !isAbsolute(folder))
      continue
    const configDirectory = normalize(folder)
    // A managed folder is deleted with its profile, so the flag counts only inside the reserved folder.
    profiles.push({
      id,
      name,
      configDirectory,
      managed: managed === true && dirname(configDirectory) === managedFolder,
    })
  }
  return profiles
}

function readDefaultModel(stored: unknown): AgentDefaultModel | undefined {
  const { model, nativeReasoningLevel } = asRecord(stored)
  const { provider, id } = asRecord(model)
  if (!isAgentRuntimeId(provider) || typeof id !== 'string' || !id) return undefined
  return {
    model: { provider, id },
    ...(typeof nativeReasoningLevel === 'string' && nativeReasoningLevel && { nativeReasoningLevel }),
  }
}
