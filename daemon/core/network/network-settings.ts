import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import type {
  NetworkProxy,
  NetworkSettings,
  NetworkState,
  NetworkTestResult,
} from '#shared/core/network-settings.ts'
import { writeFileAtomic } from '../files/atomic-file.ts'
import { isMissing } from '../files/if-missing.ts'
import { KeyedQueue } from '../keyed-queue.ts'
import { SettingsFileError } from '../settings/settings-file.ts'
import {
  createNetworkDispatcher,
  normalizeProxyUrl,
  proxyUrlsFromEnvironment,
  publicNetworkProxy,
  resolveNetworkProxy,
} from './proxy.ts'

export const DEFAULT_NETWORK_SETTINGS: NetworkSettings = { mode: 'direct', proxyUrl: '', noProxy: '' }
export const SYSTEM_PROXY_TARGET = 'https://api.openai.com'
const NETWORK_TEST_URL = `${SYSTEM_PROXY_TARGET}/v1/models`
const TEST_TIMEOUT = 10_000
const MAX_PROXY_URL_LENGTH = 2000
const MAX_NO_PROXY_LENGTH = 4000
const MODES: readonly unknown[] = ['auto', 'manual', 'direct']

export function normalizeNetworkSettings(input: unknown): NetworkSettings {
  const { mode, proxyUrl, noProxy } = (input ?? {}) as Partial<NetworkSettings>
  if (!mode || !MODES.includes(mode) || typeof proxyUrl !== 'string' || typeof noProxy !== 'string') {
    throw new Error('Invalid network settings')
  }
  if (proxyUrl.length > MAX_PROXY_URL_LENGTH || noProxy.length > MAX_NO_PROXY_LENGTH) {
    throw new Error('Network settings are too long')
  }
  const url = normalizeDraft(proxyUrl, mode)
  if (mode === 'manual' && !url) throw new Error('Enter a proxy URL for Manual proxy')
  const entries = noProxy
    .split(',')
    .map((entry) => entry.trim())
    .filter(Boolean)
  const hosts = [...new Set(entries)].join(',')
  if (/[\r\n;]/.test(hosts)) throw new Error('Separate bypass hosts with commas')
  return { mode, proxyUrl: url, noProxy: hosts }
}

function normalizeDraft(proxyUrl: string, mode: NetworkSettings['mode']) {
  if (!proxyUrl.trim()) return ''
  try {
    return normalizeProxyUrl(proxyUrl)
  } catch (error) {
    if (mode === 'manual') throw error
    return ''
  }
}

export class NetworkSettingsStore {
  readonly filePath: string
  #dataDirectory: string
  #settings = DEFAULT_NETWORK_SETTINGS
  #writes = new KeyedQueue()
  /** Set while the file is damaged. The application then connects directly and leaves the file alone. */
  problem: string | undefined

  constructor(dataDirectory: string) {
    this.#dataDirectory = dataDirectory
    this.filePath = join(dataDirectory, 'network-settings.json')
  }

  async load() {
    try {
      const file = JSON.parse(await readFile(this.filePath, 'utf8')) as { version?: unknown } | null
      if (file?.version !== 1) throw new Error('Unsupported network settings version')
      this.#settings = normalizeNetworkSettings(file)
    } catch (error) {
      if (isMissing(error)) return this.#chooseFirst()
      const reason = error instanceof SyntaxError ? 'it is not valid JSON' : errorMessage(error)
      this.problem = `Network settings cannot be read (${reason}). Fix or remove network-settings.json before changing them.`
    }
  }

  get(): NetworkSettings {
    return { ...this.#settings }
  }

  async update(input: unknown): Promise<NetworkSettings> {
    const settings = normalizeNetworkSettings(input)
    if (this.problem) throw new SettingsFileError(this.problem)
    return await this.#writes.run(this.filePath, async () => {
      await writeFileAtomic(this.filePath, `${JSON.stringify({ version: 1, ...settings }, null, 2)}\n`)
      this.#settings = settings
      return this.get()
    })
  }

  /** Installations from before "direct" became the default keep "automatic". */
  async #chooseFirst() {
    // Not the agent's folder: the profile lock has just made it.
    const isOlder = ['projects', 'onboarding.json'].some((name) =>
      existsSync(join(this.#dataDirectory, name)),
    )
    this.#settings = isOlder ? { ...DEFAULT_NETWORK_SETTINGS, mode: 'auto' } : DEFAULT_NETWORK_SETTINGS
    await this.update(this.#settings).catch(() => {}) // chosen again at the next start
  }
}

interface NetworkSettingsServiceOptions {
  environment: Record<string, string | undefined>
  initialSystemProxy?: string
  /** Asks the desktop shell for the system's proxy rules. */
  resolveSystemProxy?: () => Promise<string>
}

/** How this process reaches the internet. The route is fixed at the start; a saved change asks for a restart. */
export class NetworkSettingsService {
  readonly store: NetworkSettingsStore
  #environment: Record<string, string | undefined>
  #systemProxy: string | undefined
  #resolveSystemProxy: (() => Promise<string>) | undefined
  #loading: Promise<void> | undefined
  #active: NetworkProxy | undefined
  #routeProblem: string | undefined

  constructor(dataDirectory: string, options: NetworkSettingsServiceOptions) {
    this.store = new NetworkSettingsStore(dataDirectory)
    this.#environment = { ...options.environment }
    this.#systemProxy = options.initialSystemProxy
    this.#resolveSystemProxy = options.resolveSystemProxy
  }

  load(): Promise<void> {
    return (this.#loading ??= this.#load())
  }

  async #load() {
    await this.store.load()
    try {
      this.#active = this.#resolve(this.store.get())
    } catch (error) {
      // A malformed inherited proxy variable must not keep the service from starting.
      this.#routeProblem = errorMessage(error)
      this.#active = resolveNetworkProxy(DEFAULT_NETWORK_SETTINGS, this.#environment, undefined)
    }
  }

  get(): NetworkState {
    const active = publicNetworkProxy(this.runtime())
    const problem = this.store.problem ?? this.#routeProblem
    const detected = problem ? active : publicNetworkProxy(this.#resolve(this.store.get()))
    return {
      settings: this.store.get(),
      active,
      detected,
      requiresRestart: (['httpProxy', 'httpsProxy', 'noProxy'] as const).some(
        (key) => active[key] !== detected[key],
      ),
      systemProxyAvailable: this.#resolveSystemProxy !== undefined,
      ...(problem && { problem }),
    }
  }

  /** The route in force, with its credentials. */
  runtime(): NetworkProxy {
    if (!this.#active) throw new Error('Network settings have not been loaded')
    return this.#active
  }

  /** Whether the environment names a proxy that the settings leave unused. */
  ignoresProxy(): boolean {
    return this.runtime().source === 'direct' && proxyUrlsFromEnvironment(this.#environment) !== undefined
  }

  async update(input: unknown): Promise<NetworkState> {
    const settings = normalizeNetworkSettings(input)
    if (settings.mode === 'auto' && this.store.get().mode !== 'auto') {
      this.#systemProxy = await this.#freshSystemProxy()
    }
    this.#resolve(settings)
    await this.store.update(settings)
    this.#routeProblem = undefined
    return this.get()
  }

  async detect(): Promise<NetworkState> {
    if (this.store.get().mode === 'auto') this.#systemProxy = await this.#freshSystemProxy()
    return this.get()
  }

  /** Tests proxy settings without saving them. Any HTTP response counts as reachable. */
  async test(input: unknown): Promise<NetworkTestResult> {
    const settings = normalizeNetworkSettings(input)
    const systemProxy = settings.mode === 'auto' ? await this.#freshSystemProxy() : this.#systemProxy
    const proxy = resolveNetworkProxy(settings, this.#environment, systemProxy)
    const { request } = await import('undici')
    const dispatcher = await createNetworkDispatcher(proxy)
    const result = { target: NETWORK_TEST_URL, route: publicNetworkProxy(proxy) }
    const started = performance.now()
    const elapsedMs = () => Math.round(performance.now() - started)
    try {
      const signal = AbortSignal.timeout(TEST_TIMEOUT)
      const { statusCode, body } = await request(NETWORK_TEST_URL, { method: 'HEAD', dispatcher, signal })
      await body.dump()
      return { reachable: true, ...result, statusCode, elapsedMs: elapsedMs() }
    } catch (error) {
      return { reachable: false, ...result, elapsedMs: elapsedMs(), error: connectionProblem(error) }
    } finally {
      await dispatcher.close()
    }
  }

  #resolve(settings: NetworkSettings) {
    return resolveNetworkProxy(settings, this.#environment, this.#systemProxy)
  }

  async #freshSystemProxy() {
    if (!this.#resolveSystemProxy || proxyUrlsFromEnvironment(this.#environment)) return this.#systemProxy
    return await this.#resolveSystemProxy()
  }
}

function connectionProblem(error: unknown): string {
  const { name, code: ownCode, cause } = error as { name?: string; code?: string; cause?: { code?: string } }
  const code = cause?.code ?? ownCode ?? ''
  if (name === 'TimeoutError' || code.includes('TIMEOUT')) {
    return 'The connection timed out. Check the proxy and its routing rules.'
  }
  if (code === 'ECONNREFUSED') {
    return 'The connection was refused. Check that the proxy is running and its port is correct.'
  }
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') {
    return 'The hostname could not be resolved. Check the proxy address and DNS settings.'
  }
  if (code.includes('CERT') || code.includes('TLS')) {
    return 'The TLS connection failed. Check the proxy and certificate settings.'
  }
  return `Could not reach ${new URL(NETWORK_TEST_URL).hostname}. Check the proxy connection and routing rules.`
}
