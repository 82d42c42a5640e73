import { randomBytes } from 'node:crypto'
import { mkdir, realpath, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AccountProfile, AccountProfileChange } from '#shared/agent/agent-runtimes-api.ts'
import type { AccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { systemConfigDirectory } from '../discovery/environment.ts'
import { runCli } from '../discovery/probes.ts'
import { canonicalPath } from '../paths.ts'
import { absoluteFolder, profileName, type AgentRuntimeSettingsStore } from '../settings.ts'
import type { Account, Accounts } from './accounts.ts'
import type { RuntimeChecks } from './checks.ts'
import type { LimitStore } from './limit-store.ts'
import type { SignIns } from './sign-ins.ts'

/** Without it, all Codex accounts would share the system's credential store. */
const MANAGED_CODEX_CONFIG = 'cli_auth_credentials_store = "file"\n'

/** Stops the conversations' sessions of the account, and fails while one of them works. */
type ReleaseSessions = () => Promise<void>

interface Needs {
  root: string
  home: string
  settings: AgentRuntimeSettingsStore
  accounts: Accounts
  checks: RuntimeChecks
  limits: LimitStore
  signIns: SignIns
}

/** Adds, changes and removes the accounts of Claude Code and Codex, with their folders. */
export class AccountProfileManager {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  accountDirectory(runtime: AccountRuntimeId, profileId: string): string {
    const { settings, home } = this.#needs
    return settings.profile(runtime, profileId)?.configDirectory ?? systemConfigDirectory(runtime, home)
  }

  /** Without a folder, a managed one is created. Nothing is ever written into a connected one. */
  async addAccountProfile(
    runtime: AccountRuntimeId,
    name: string,
    directory?: string,
  ): Promise<AccountProfile> {
    const { settings } = this.#needs
    const trimmed = profileName(name)
    if (directory !== undefined)
      return settings.addProfile(runtime, trimmed, await this.#connectableDirectory(runtime, directory))

    const folder = join(settings.managedFolder(runtime), randomBytes(12).toString('hex'))
    try {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      if (runtime === 'codex-cli')
        await writeFile(join(folder, 'config.toml'), MANAGED_CODEX_CONFIG, { mode: 0o600, flag: 'wx' })
      return await settings.addProfile(runtime, trimmed, folder, true)
    } catch (error) {
      await removeFolder(folder)
      throw error
    }
  }

  async updateAccountProfile(
    { runtimeId: runtime, profileId }: { runtimeId: AccountRuntimeId; profileId: string },
    change: AccountProfileChange,
    release: ReleaseSessions,
  ): Promise<AccountProfile> {
    const { settings, accounts } = this.#needs
    if (profileId === 'system') throw new Error('System default cannot be changed')
    const profile = settings.storedProfile(runtime, profileId)
    const name = change.name === undefined ? undefined : profileName(change.name)
    if (change.configDirectory === undefined) return settings.updateProfile(runtime, profileId, { name })

    if (profile.managed) throw new Error("A managed account's directory cannot be changed")
    const configDirectory = await this.#connectableDirectory(runtime, change.configDirectory)
    if (configDirectory === profile.configDirectory)
      return settings.updateProfile(runtime, profileId, { name })
    return this.#whileProfileStopped(accounts.select(runtime, profileId), release, () =>
      settings.updateProfile(runtime, profileId, { name, configDirectory }),
    )
  }

  async removeAccountProfile(
    runtime: AccountRuntimeId,
    profileId: string,
    release: ReleaseSessions,
  ): Promise<void> {
    const { settings, accounts } = this.#needs
    if (profileId === 'system') throw new Error('System default cannot be deleted')
    const { managed, configDirectory } = settings.storedProfile(runtime, profileId)
    const account = accounts.select(runtime, profileId)
    await this.#whileProfileStopped(account, release, async () => {
      if (managed) {
        if (dirname(configDirectory) !== settings.managedFolder(runtime))
          throw new Error('Managed account directory is outside its reserved folder')
        await this.#signOut(account)
        await removeFolder(configDirectory)
      }
      await settings.removeProfile(runtime, profileId)
    })
  }

  async #connectableDirectory(runtime: AccountRuntimeId, directory: string) {
    const { root, home } = this.#needs
    const status = await stat(absoluteFolder(directory)).catch(() => undefined)
    if (!status?.isDirectory()) throw new Error('Choose an existing configuration directory')
    const folder = await realpath(directory)
    if (isInside(folder, canonicalPath(join(root, 'account-profiles'))))
      throw new Error('Managed account directories cannot be imported')
    // Naming the default folder would give Claude Code a second keychain entry and a second global configuration.
    if (folder === canonicalPath(systemConfigDirectory(runtime, home)))
      throw new Error('System default already uses this configuration directory')
    return folder
  }

  #whileProfileStopped<T>(account: Account, release: ReleaseSessions, change: () => Promise<T>): Promise<T> {
    const { accounts, checks, limits, signIns } = this.#needs
    return accounts.whileChanging(account, async () => {
      const running = checks.settled(account)
      await release()
      await signIns.stop(account)
      await running
      checks.invalidate(account) // after the running probes, so that nothing of the old folder stays cached
      const result = await change()
      await limits.forget(account.key)
      return result
    })
  }

  /** On macOS, Claude Code keeps a sign-in in a keychain entry that removing the folder would leave behind. */
  async #signOut(account: Account) {
    const { root, accounts } = this.#needs
    const binary = await accounts.binary(account.runtime).catch(() => undefined)
    if (!binary) return
    const args = account.runtime === 'claude-code-cli' ? ['auth', 'logout'] : ['logout']
    await runCli(binary.path, args, await accounts.environment(account, binary.path), root)
  }
}
