import { definedOnly, ownEntry } from '#shared/core/record.ts'
import {
  BUILTIN_CLOUD_CATALOG,
  type CloudCatalog,
  type CloudConnectionState,
  type CloudQuotaSnapshot,
} from '#shared/media/model3d/cloud-models.ts'
import type { Model3DCatalog } from '#shared/media/model3d/model3d-catalog.ts'
import type { CloudSession } from '#shared/media/providers-api.ts'
import type { ProviderCapability, ProviderSummary } from '#shared/models/provider-views.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import { POLL_INTERVAL_MS } from '../../requests/paid-task.ts'
import { pause } from '../../requests/throttle.ts'
import type { GeneratedModel3D, Model3DGenerationInput } from '../model3d.ts'
import { CloudApi, type CloudAccount } from './cloud-api.ts'
import { runCloudJob, type Wait } from './cloud-job.ts'

/** Where a cloud runs on a developer's own computer. */
export const LOCAL_CLOUD_API_URL = 'http://127.0.0.1:43130'
const SNAPSHOT_MAX_AGE = 15_000
const SIGN_IN_WAIT = 2 * 60_000
const SIGN_IN = 'Sign in to use free cloud models'
const AVAILABILITY_MESSAGES: Record<string, string> = {
  ready: 'Free cloud generation',
  sign_in_required: SIGN_IN,
  unavailable: 'Free cloud generation is temporarily unavailable',
  personal_exhausted: 'Your daily free quota is exhausted',
}

interface Session extends CloudAccount {
  /** Ends the session's requests and the waits of its jobs. */
  controller: AbortController
}

interface CloudModelsOptions {
  request?: typeof fetch
  /** Between two status requests of a job. */
  wait?: Wait
  /** Before a failed status request or download is tried again. */
  retryMs?: number
}

export class CloudModelsClient {
  #api: CloudApi
  #wait: Wait
  #session?: Session
  #firstSignIn = Promise.withResolvers<void>()
  /** Outlives a session. */
  #metadata: CloudCatalog = BUILTIN_CLOUD_CATALOG
  #snapshot?: CloudQuotaSnapshot
  #fetchedAt = 0
  #error?: string
  #quotaRevision = 0
  #refreshPending?: Promise<void>

  /** Throws for an address that would expose the token. */
  constructor(
    apiUrl: string,
    { request = fetch, wait = pause, retryMs = POLL_INTERVAL_MS }: CloudModelsOptions = {},
  ) {
    this.#api = new CloudApi(apiUrl, request, retryMs)
    this.#wait = wait
  }

  /** Changes the identity at once, and resolves when it has been verified or refused. */
  async setSession(next: CloudSession): Promise<void> {
    const session = this.#session
    if (session && session.userId === next?.userId) {
      if (session.token === next.accessToken) return this.refresh()
      session.token = next.accessToken
      await this.#refreshPending
      return this.refresh(true)
    }
    this.#endSession()
    this.#error = undefined
    if (next) {
      this.#session = { token: next.accessToken, userId: next.userId, controller: new AbortController() }
      this.#firstSignIn.resolve()
    }
    return this.refresh(true)
  }

  /** Waits for the window to bring the session back after a start, but not for ever: the person may be signed out. */
  async signedIn(signal?: AbortSignal): Promise<void> {
    const limit = new AbortController()
    const waiting = signal ? AbortSignal.any([signal, limit.signal]) : limit.signal
    await Promise.race([this.#firstSignIn.promise, pause(SIGN_IN_WAIT, waiting)]).finally(() => limit.abort())
  }

  /** Never fails: a failure shows in `connection`. Overlapping callers share one refresh. */
  async refresh(force = false): Promise<void> {
    if (!this.#session) return
    if (!force && this.#snapshot && Date.now() - this.#fetchedAt < SNAPSHOT_MAX_AGE) return
    if (!this.#refreshPending) {
      const pending = this.#verify(this.#session).finally(() => {
        if (this.#refreshPending === pending) this.#refreshPending = undefined
      })
      this.#refreshPending = pending
    }
    return this.#refreshPending
  }

  async quotas(): Promise<CloudQuotaSnapshot | null> {
    await this.refresh(true)
    return this.#snapshot ?? null
  }

  hasProvider(id: string): boolean {
    return this.#metadata.providers.some((provider) => provider.id === id)
  }

  connection(provider: string): CloudConnectionState {
    const quota = this.#snapshot?.quotas.find((quota) => quota.provider === provider)
    const availability = quota && !this.#error ? quota.availability : 'unavailable'
    return definedOnly({
      availability: this.#session ? availability : 'sign_in_required',
      userId: this.#session?.userId,
      quota,
      message: this.#error ?? quota?.message,
    })
  }

  availableProviderIds(): string[] {
    const quotas = this.#snapshot?.quotas ?? []
    return quotas.filter(({ availability }) => availability !== 'unavailable').map(({ provider }) => provider)
  }

  /** For the settings pages, which never wait for the cloud. */
  providersSnapshot(isEnabled: (provider: string) => boolean): ProviderSummary[] {
    return this.#metadata.providers.map(({ id, name, capabilities }) => {
      const configured = this.availableProviderIds().includes(id)
      const status = configured ? 'connected' : 'not_configured'
      return {
        id,
        name: freeName(name),
        managed: 'free_cloud',
        custom: false,
        configured,
        cloud: this.connection(id),
        enabled: isEnabled(id),
        status: this.#error ? 'error' : status,
        capabilities: capabilities as ProviderCapability[],
        methods: [],
      }
    })
  }

  /** For the settings pages. Until a new session is verified it shows every model. */
  catalogSnapshot(): CloudCatalog {
    const isVerifying = this.#session && !this.#snapshot && !this.#error
    return isVerifying ? this.#metadata : { ...this.#metadata, models: this.#availableModels() }
  }

  /** The cloud's part of the 3D catalog. */
  async catalog(): Promise<Model3DCatalog> {
    await this.refresh()
    const { providers } = this.#metadata
    return {
      providers: providers
        .filter(({ capabilities }) => capabilities.includes('3d'))
        .map(({ id, name }) => {
          const cloud = this.connection(id)
          const state = cloud.availability === 'ready' ? 'ready' : 'empty'
          const status = { provider: id, providerName: freeName(name), cloud, message: cloudMessage(cloud) }
          const isSignedOut = cloud.availability === 'sign_in_required'
          return { ...status, state, ...(isSignedOut && { known: { code: 'authentication_required' } }) }
        }),
      models: this.#availableModels().flatMap((model) => {
        const { provider, capability, polycount, maxReferenceImages } = model
        if (capability !== '3d' || !polycount || !maxReferenceImages) return []
        const name = providers.find(({ id }) => id === provider)?.name ?? provider
        return { ...model, polycount, maxReferenceImages, providerName: freeName(name) }
      }),
    }
  }

  /** The account's jobs, as the cloud lists them. */
  async jobs(): Promise<unknown> {
    const session = this.#signedIn()
    return this.#api.jobs(session, session.controller.signal)
  }

  /** The GLB of a finished job. */
  async result(jobId: string, signal?: AbortSignal): Promise<Buffer> {
    const session = this.#signedIn()
    const signedOut = session.controller.signal
    return this.#api.result(session, jobId, signal ? AbortSignal.any([signedOut, signal]) : signedOut)
  }

  async generate(input: Model3DGenerationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
    const account = this.#signedIn()
    const invalidate = () => this.#invalidateQuotas(account)
    const signedOut = account.controller.signal
    try {
      return await runCloudJob(
        { api: this.#api, account, signedOut, wait: this.#wait, onAccepted: invalidate },
        input,
        signal,
      )
    } finally {
      invalidate() // also after a failed submission: the cloud may have reserved allowance for it
    }
  }

  /** A slow answer for an old token, another user or the allowance before a job never overwrites newer state. */
  async #verify(session: Session) {
    const { token } = session
    const revision = this.#quotaRevision
    const isCurrent = () =>
      this.#session === session && session.token === token && this.#quotaRevision === revision
    try {
      const { catalog, snapshot } = await this.#api.verify(session, session.controller.signal)
      if (!isCurrent()) return
      this.#metadata = catalog
      this.#snapshot = snapshot
      this.#fetchedAt = Date.now()
      this.#error = undefined
    } catch (error) {
      if (!isCurrent()) return
      const isRefusal = error instanceof Model3DGenerationError
      this.#error = isRefusal ? error.message : 'Free cloud models are temporarily unavailable'
      if (isRefusal && error.statusCode === 401) this.#endSession()
    }
  }

  #invalidateQuotas(session: Session) {
    if (this.#session !== session) return
    this.#quotaRevision++
    this.#snapshot = undefined
    // The pending refresh's answer will be dropped, so a catalog that waited for it would list no cloud models.
    this.#refreshPending = undefined
  }

  #endSession() {
    this.#session?.controller.abort(new Model3DGenerationError(SIGN_IN, 401))
    this.#session = undefined
    this.#snapshot = undefined
    this.#refreshPending = undefined
  }

  #signedIn(): Session {
    if (!this.#session) throw new Model3DGenerationError(SIGN_IN, 401)
    return this.#session
  }

  #availableModels() {
    const available = this.availableProviderIds()
    return this.#metadata.models.filter(({ provider }) => available.includes(provider))
  }
}

export function cloudMessage({ message, availability }: CloudConnectionState): string | undefined {
  return message || ownEntry(AVAILABILITY_MESSAGES, availability)
}

function freeName(providerName: string) {
  return `${providerName} · Free`
}
