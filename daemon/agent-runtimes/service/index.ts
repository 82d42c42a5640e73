import { isAbsolute, join } from 'node:path'
import type {
  AccountProfileStatus,
  AgentLogin,
  AgentRuntimeChange,
  AgentRuntimeStatus,
} from '#shared/agent/agent-runtimes-api.ts'
import {
  AGENT_RUNTIME_IDS,
  isAccountRuntimeId,
  isPluginAgentRuntimeId,
  type AccountProfileIds,
  type AccountRuntimeId,
} from '#shared/agent/agent-runtimes.ts'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import { killRunningPrograms } from '../../core/processes/run-program.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { agentRuntimeDefinition, agentRuntimeIds, findAgentRuntimeDefinition } from '../definitions.ts'
import type { Host } from '../discovery/environment.ts'
import { BinaryDiscovery } from '../discovery/index.ts'
import { UNKNOWN_AUTH } from '../discovery/probes.ts'
import { isUnusableScript } from '../discovery/windows.ts'
import type { Drivers } from '../drivers.ts'
import { recoverAgentDirectories, recoverAgentProcesses } from '../processes/process-recovery.ts'
import { stopAgentProcesses } from '../processes/process.ts'
import { AgentRuntimeSettingsStore } from '../settings.ts'
import { AccountProfileManager } from './account-profiles.ts'
import { accountKey, Accounts, type Account } from './accounts.ts'
import { BridgeRegistry } from './bridge-registry.ts'
import { RuntimeChecks } from './checks.ts'
import { AgentLauncher } from './launcher.ts'
import { LimitStore } from './limit-store.ts'
import { SealedRuns, type SealedRequest, type SealedResult } from './sealed-runs.ts'
import { openSession, type SessionRequest } from './sessions.ts'
import { SignIns } from './sign-ins.ts'
import { configuredStatus, notInstalledDiagnostic } from './status.ts'
import { WarmAgents } from './warm-agents.ts'

const MODELS_WAIT_MS = 6000

interface Options {
  dataDirectory: string
  /** The service's base address, once it listens. */
  bridgeUrl: () => string | undefined
  host: Host
  drivers: Drivers
  onLimitsReported: () => void
  warn: (message: string, details: object) => void
}

/** The outside coding agents: their state, their models, and turns on them. Starts nothing until it is asked. */
export class AgentRuntimeService {
  /** The folder "agent-runtimes" of the data folder. */
  readonly root: string
  readonly settings: AgentRuntimeSettingsStore
  readonly profiles: AccountProfileManager
  readonly bridges: BridgeRegistry
  readonly #host: Host
  readonly #warn: Options['warn']
  readonly #accounts: Accounts
  readonly #checks: RuntimeChecks
  readonly #limits: LimitStore
  readonly #signIns: SignIns
  readonly #launcher: AgentLauncher
  readonly #sealed: SealedRuns
  readonly #warm = new WarmAgents()
  readonly #closing = new AbortController()
  #pluginAgents: Promise<unknown> = Promise.resolve()

  constructor({ dataDirectory, bridgeUrl, host, drivers, onLimitsReported, warn }: Options) {
    const root = join(dataDirectory, 'agent-runtimes')
    const settings = new AgentRuntimeSettingsStore(dataDirectory)
    const accounts = new Accounts(settings, new BinaryDiscovery(host))
    const limits = new LimitStore(join(root, 'limits.json'), onLimitsReported)
    const checks = new RuntimeChecks({ root, accounts, limits, drivers, closing: this.#closing.signal, warn })
    const signIns = new SignIns({ root, accounts, checks })
    this.root = root
    this.settings = settings
    this.profiles = new AccountProfileManager({
      root,
      home: host.home,
      settings,
      accounts,
      checks,
      limits,
      signIns,
    })
    this.bridges = new BridgeRegistry(bridgeUrl)
    this.#host = host
    this.#warn = warn
    this.#accounts = accounts
    this.#checks = checks
    this.#limits = limits
    this.#signIns = signIns
    this.#launcher = new AgentLauncher({ root, settings, accounts, checks, bridges: this.bridges, drivers })
    this.#sealed = new SealedRuns({ root, launcher: this.#launcher, limits, warm: this.#warm, warn })
  }

  /** Loads the settings, and reclaims what a service that died left behind, also when the settings can't be read. */
  async load(): Promise<void> {
    try {
      await Promise.all([this.settings.load(), this.#limits.load()])
    } finally {
      await recoverAgentProcesses(join(this.root, 'processes'))
      await recoverAgentDirectories(join(this.root, 'sessions'))
      await recoverAgentDirectories(join(this.root, 'probes'))
    }
  }

  /** Resolves when every tool has stopped. */
  async close(): Promise<void> {
    this.#closing.abort(new Error('Brivalto is closing.'))
    await this.#warm.close()
    this.bridges.clear()
    await Promise.all([stopAgentProcesses(), killRunningPrograms(), this.#limits.flush()])
  }

  /** Whatever concerns the plugins' agents waits for this update of their definitions. */
  pluginAgentsChanging(update: Promise<unknown>) {
    this.#pluginAgents = Promise.allSettled([update])
  }

  has(runtime: string): boolean {
    return findAgentRuntimeDefinition(runtime) !== undefined
  }

  async known(runtime: string): Promise<boolean> {
    await this.#pluginAgents
    return this.has(runtime)
  }

  /** A plugin's agent keeps its settings while the plugin is away, but doesn't count as on. */
  isEnabled(runtime: string): boolean {
    return this.has(runtime) && this.settings.get(runtime).enabled
  }

  /** For an agent whose definition changed. */
  forget(runtime: string) {
    this.#checks.invalidateAgent(runtime)
    this.#warm.dropAll(runtime)
  }

  statuses(recheck = false): Promise<AgentRuntimeStatus[]> {
    return this.#forEachAgent((runtime) => this.status(runtime, recheck))
  }

  async status(runtime: string, recheck = false, profileId?: string): Promise<AgentRuntimeStatus> {
    const account = this.#accounts.select(runtime, profileId)
    if (recheck) this.#checks.invalidateAgent(runtime)
    const isOutdated = this.#checks.watch(account)
    const definition = agentRuntimeDefinition(runtime)
    const binary = await this.#accounts.binary(runtime, recheck)
    const probe = binary && !isOutdated() ? await this.#checks.probe(account, binary, recheck) : undefined
    // Listing the models tries the protocol that conversations use; its failure becomes a diagnostic.
    if (probe && !isOutdated() && this.isEnabled(runtime)) await this.#models(account)
    if (isOutdated()) return this.status(runtime, false, profileId)

    const settings = this.settings.get(runtime)
    const limits = this.#limits.get(account.key)
    const common = { ...configuredStatus(definition, settings), ...(limits?.length && { limits }) }
    if (!binary || !probe) {
      const diagnostics = [notInstalledDiagnostic(definition, settings.binaryPath)]
      return { ...common, installed: false, auth: UNKNOWN_AUTH, diagnostics }
    }
    return {
      ...common,
      installed: true,
      binaryPath: binary.path,
      binarySource: binary.source,
      ...(probe.version && { version: probe.version }),
      ...this.#checks.report(account, probe),
      checkedAt: new Date(probe.checkedAt).toISOString(),
    }
  }

  async update(runtime: string, change: AgentRuntimeChange): Promise<AgentRuntimeStatus> {
    const { enabled, permissionMode, binaryPath, identifyAsBrivalto, defaultProfileId } = change
    if (binaryPath && !isAbsolute(binaryPath)) throw new Error('The executable path must be absolute')
    this.#warm.dropAll(runtime)
    if (binaryPath && isUnusableScript(this.#host, runtime, binaryPath))
      throw new Error('Choose the program itself (.exe); Windows command scripts cannot be started directly')
    if (identifyAsBrivalto !== undefined && runtime !== 'claude-code-cli')
      throw new Error('This setting is only available for Claude Code')
    if (
      defaultProfileId !== undefined &&
      !(isAccountRuntimeId(runtime) && this.settings.profile(runtime, defaultProfileId))
    )
      throw new Error('Choose an existing account configuration')

    await this.settings.update(runtime, change)
    if ((enabled ?? permissionMode ?? binaryPath) !== undefined) this.#checks.invalidateAgent(runtime)
    return this.status(runtime, binaryPath !== undefined)
  }

  accountProfiles(runtime: AccountRuntimeId, recheck = false): Promise<AccountProfileStatus[]> {
    if (recheck) this.#checks.invalidateAgent(runtime)
    return Promise.all(
      this.settings.profiles(runtime).map(async (profile) => {
        const { auth, limits } = await this.status(runtime, false, profile.id)
        const directory = this.profiles.accountDirectory(runtime, profile.id)
        return { ...profile, directory, auth, ...(limits && { limits }) }
      }),
    )
  }

  login(runtime: string, profileId?: string): Promise<AgentLogin> {
    return this.#signIns.login(runtime, profileId)
  }

  /** The models of every agent that is on. `background` answers from the cache at once; otherwise each wait is bounded. */
  async models(
    profiles: AccountProfileIds = {},
    { background = false } = {},
  ): Promise<{ models: CodingAgentModel[]; loading: string[] }> {
    const lists = await this.#forEachAgent(async (runtime) => {
      if (!this.isEnabled(runtime)) return { runtime, models: [], isLoading: false }
      const account = this.#accounts.select(
        runtime,
        isAccountRuntimeId(runtime) ? profiles[runtime] : undefined,
      )
      if (!background) {
        const models = await this.#modelsInTime(account)
        return { runtime, models: models ?? [], isLoading: !models }
      }
      const { models, isFresh } = this.#checks.cachedModels(account.key)
      if (!isFresh) void this.#models(account)
      return { runtime, models, isLoading: !isFresh }
    })
    return {
      models: lists.flatMap(({ models }) => models),
      loading: lists.filter(({ isLoading }) => isLoading).map(({ runtime }) => runtime),
    }
  }

  /** Waits for the catalog as long as it takes. */
  async model(runtime: string, modelId: string, profileId?: string): Promise<CodingAgentModel | undefined> {
    if (isPluginAgentRuntimeId(runtime)) await this.#pluginAgents
    if (!this.isEnabled(runtime)) return undefined
    return (await this.#models(this.#accounts.select(runtime, profileId))).find(({ id }) => id === modelId)
  }

  /** `undefined` when the catalog can't be read in time, so that callers don't judge a model by it. */
  async offeredModels(runtime: string, profileId?: string): Promise<CodingAgentModel[] | undefined> {
    if (!this.isEnabled(runtime)) return undefined
    const models = await this.#modelsInTime(this.#accounts.select(runtime, profileId))
    return models?.length ? models : undefined
  }

  /** Starts nothing and never throws. */
  cachedModel(runtime: string, modelId: string, profileId?: string): CodingAgentModel | undefined {
    const { enabled, defaultProfileId } = this.settings.get(runtime)
    const key = accountKey(runtime, this.settings.resolveProfileId(runtime, profileId ?? defaultProfileId))
    if (!enabled || this.#accounts.isChanging(key)) return undefined
    return this.#checks.cachedModels(key).models.find(({ id }) => id === modelId)
  }

  cachedLimits(runtime: string, profileId?: string): UsageLimit[] | undefined {
    return this.#limits.get(this.#accounts.select(runtime, profileId).key)
  }

  /** The executable, with the environment of its System default account. */
  async cli(runtime: string, recheck = false) {
    const binary = await this.#accounts.binary(runtime, recheck)
    const account = this.#accounts.select(runtime, 'system')
    return binary && { ...binary, env: await this.#accounts.environment(account, binary.path) }
  }

  /** Codex for making pictures, whether or not it is on as a conversation agent. */
  async codexImageConnection(recheck = false) {
    const cli = await this.cli('codex-cli', recheck)
    if (!cli) return undefined
    const account = this.#accounts.select('codex-cli', 'system')
    const probe = await this.#checks.probe(account, cli, recheck)
    const { auth } = this.#checks.report(account, probe)
    return {
      ...cli,
      auth: { ...auth, ...probe.auth }, // pictures need Codex's own sign-in, whichever vendor its turns ask
      ...(probe.requirementError instanceof Error && { error: probe.requirementError.message }),
    }
  }

  async createSession(request: SessionRequest) {
    const needs = {
      settings: this.settings,
      checks: this.#checks,
      limits: this.#limits,
      launcher: this.#launcher,
      warn: this.#warn,
    }
    return openSession(needs, await this.#accountFor(request), request)
  }

  /** One sealed turn. Failures throw. */
  async run(request: SealedRequest): Promise<SealedResult> {
    return this.#sealed.run(await this.#accountFor(request), request)
  }

  async #accountFor({ runtime, profileId }: { runtime: string; profileId?: string }) {
    if (isPluginAgentRuntimeId(runtime)) await this.#pluginAgents
    return this.#accounts.select(runtime, profileId)
  }

  /** The built-in agents start at once, so that a pending plugin change never delays them. */
  async #forEachAgent<T>(work: (runtime: string) => Promise<T>): Promise<T[]> {
    const [builtIn, ofPlugins] = await Promise.all([
      Promise.all(AGENT_RUNTIME_IDS.map(work)),
      this.#pluginAgents.then(() => Promise.all(agentRuntimeIds().filter(isPluginAgentRuntimeId).map(work))),
    ])
    return [...builtIn, ...ofPlugins]
  }

  /** A failed load counts as empty; the status tells why. */
  #models(account: Account): Promise<CodingAgentModel[]> {
    return this.#checks.loadModels(account).catch(() => [])
  }

  /** `undefined` after the timeout; the load goes on and fills the cache. */
  async #modelsInTime(account: Account) {
    const loading = this.#models(account)
    return (await settlesWithin(loading, MODELS_WAIT_MS)) ? loading : undefined
  }
}
