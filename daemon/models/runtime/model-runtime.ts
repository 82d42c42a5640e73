import { join } from 'node:path'
import type { ModelRuntime } from '@earendil-works/pi-coding-agent'
import { sharedRun } from '../../core/shared-run.ts'
import { guardCredentialsFile } from './credentials-file.ts'
import { noteEndedSignIns } from './ended-sign-ins.ts'
import type { ModelCatalogRefresh } from './model-catalog-refresh.ts'
import type { ModelEndpointSettingsStore } from './model-endpoint-settings.ts'
import { prepareModelRequests } from './model-requests.ts'

type GetAuth = ModelRuntime['getAuth']

interface Collaborators {
  agentDirectory: string
  openAIEndpoint: Pick<ModelEndpointSettingsStore, 'override' | 'isUnreadable' | 'requireReadable'>
  catalogRefresh: Pick<ModelCatalogRefresh, 'schedule' | 'invalidate' | 'refreshInBackground'>
}

/** The process's one model runtime of the agent framework: providers, their models and credentials. */
export class ModelRuntimeHolder {
  #collaborators: Collaborators
  #runtime: Promise<ModelRuntime> | undefined
  /** The person's OpenAI address while the runtime uses it. */
  #openAIOverride: string | undefined

  constructor(collaborators: Collaborators) {
    this.#collaborators = collaborators
  }

  /** The first call loads the framework, which takes most of a second; every call gives the same runtime. */
  get = (): Promise<ModelRuntime> => (this.#runtime ??= this.#create())

  /** The person's own OpenAI address gets API keys only: an account's token never leaves for another host. */
  syncOpenAIEndpoint = async (runtime: ModelRuntime): Promise<void> => {
    const address = this.#collaborators.openAIEndpoint.override()
    const baseUrl = address && !(await hasOpenAIAccount(runtime)) ? address : undefined
    if (baseUrl === this.#openAIOverride) return
    this.#openAIOverride = baseUrl
    if (baseUrl) runtime.registerProvider('openai', { baseUrl })
    else runtime.unregisterProvider('openai')
  }

  /** After a sign-in or sign-out: a connected provider may have other models than before. */
  credentialsChanged = async (runtime: ModelRuntime, provider: string): Promise<void> => {
    await this.syncOpenAIEndpoint(runtime)
    this.#collaborators.catalogRefresh.invalidate(provider)
    this.#collaborators.catalogRefresh.refreshInBackground(runtime, provider, true)
  }

  /** Waits for credentials that are being written, so that a renewed token isn't lost. */
  async close(): Promise<void> {
    await (await this.#runtime?.catch(() => undefined))?.settleCredentialWrites()
  }

  async #create() {
    const { agentDirectory, catalogRefresh } = this.#collaborators
    const framework = await import('@earendil-works/pi-coding-agent')
    const authPath = join(agentDirectory, 'auth.json')
    const modelsPath = join(agentDirectory, 'models.json')
    const runtime = await framework.ModelRuntime.create({ authPath, modelsPath })
    guardCredentialsFile(runtime, authPath)
    this.#guardOpenAIKey(runtime)
    noteEndedSignIns(runtime)
    prepareModelRequests(runtime)
    shareAvailableModels(runtime)
    // Damaged credentials fail requests, not the runtime; each request checks again.
    await this.syncOpenAIEndpoint(runtime).catch(() => {})
    catalogRefresh.schedule(runtime)
    return runtime
  }

  /** A key goes only where the settings say: a conversation may hold its model as it was before a change. */
  #guardOpenAIKey(runtime: ModelRuntime) {
    const getAuth: GetAuth = runtime.getAuth.bind(runtime)
    runtime.getAuth = async (target: Parameters<GetAuth>[0] | string, overrides?: Parameters<GetAuth>[1]) => {
      const isOpenAI = (typeof target === 'string' ? target : target.provider) === 'openai'
      if (isOpenAI) await this.#settleOpenAIEndpoint(runtime)
      if (typeof target === 'string') return getAuth(target, overrides)
      if (!isOpenAI) return getAuth(target, overrides)
      const result = await getAuth(target, overrides)
      const baseUrl = runtime.getModel('openai', target.id)?.baseUrl
      return result && { ...result, auth: { ...result.auth, baseUrl } }
    }
  }

  /** The person may have mended or changed the files by hand. */
  async #settleOpenAIEndpoint(runtime: ModelRuntime) {
    const { openAIEndpoint } = this.#collaborators
    if (openAIEndpoint.isUnreadable && !(await hasOpenAIAccount(runtime)))
      await openAIEndpoint.requireReadable()
    await this.syncOpenAIEndpoint(runtime)
  }
}

/**
 * Shares the model listing, which every turn needs and which takes milliseconds. With concurrent calls the framework
 * returns a current result only to the last one.
 */
function shareAvailableModels(runtime: ModelRuntime) {
  const getAvailable = runtime.getAvailable.bind(runtime)
  const all = sharedRun(() => getAvailable())
  runtime.getAvailable = (provider, options) =>
    provider || options ? getAvailable(provider, options) : all()
}

async function hasOpenAIAccount(runtime: ModelRuntime): Promise<boolean> {
  const credentials = await runtime.listCredentials()
  return credentials.some(({ providerId, type }) => providerId === 'openai' && type === 'oauth')
}
