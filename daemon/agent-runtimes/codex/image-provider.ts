import type { AgentAuth } from '#shared/agent/agent-runtimes-api.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { KnownError, KnownErrorCode } from '#shared/core/known-errors.ts'
import { definedOnly } from '#shared/core/record.ts'
import type { ImageCatalog, ImageModel } from '#shared/media/image-models.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { ImageRequest } from '../../media/image/image-generation.ts'
import { CODEX_PROVIDER } from '../../media/image/image-sources.ts'
import { ImageGenerationError } from '../../media/media-error.ts'
import { runImageJob } from './image-job.ts'
import { asImage, decodeBase64, type CodexImage } from './images.ts'
import { dataUrl, textInput } from './protocol.ts'

const GENERATION_TIMEOUT = 10 * 60_000
const STATUS_TTL = 60_000
const NOT_FOUND = 'Codex CLI was not found. Install it or choose its executable in Agents.'
const SIGN_IN = "Sign in to Codex CLI, then check again. Brivalto uses the CLI's saved login."
const PROVIDER = { provider: CODEX_PROVIDER, providerName: 'Codex CLI' }

export const CODEX_IMAGE_MODEL: ImageModel = {
  ...PROVIDER,
  id: 'codex-image',
  name: 'Codex Image',
  protocol: 'codex-cli',
  sizes: [],
  generationOptions: [],
  supportsResolution: false,
  supportsAspectRatio: false,
  supportsReferenceImage: true,
  maxOutputs: 1,
}

export interface CodexConnection {
  path: string
  realPath: string
  env: Record<string, string>
  auth?: Pick<AgentAuth, 'status'>
  error?: string
}

/** Resolves to `undefined` when Codex isn't installed. */
type Connect = (recheck: boolean) => Promise<CodexConnection | undefined>

interface Status {
  authStatus: AgentAuth['status']
  message?: string
  known?: KnownError
}

/** Pictures through the installed Codex and its saved sign-in, whether or not it is on as a conversation agent. */
export class CodexImageProvider {
  readonly #root: string
  readonly #connect: Connect
  #snapshot: Status = { authStatus: 'unknown' }
  #checkedAt = 0
  #checking?: Promise<Status>
  #isClosed = false

  /** `root` is the runtime service's data folder. */
  constructor(root: string, connect: Connect) {
    this.#root = root
    this.#connect = connect
  }

  /** Never waits for Codex: a stale status is refreshed in the background. */
  summarySnapshot(enabled: boolean): ProviderSummary {
    if (enabled && Date.now() - this.#checkedAt >= STATUS_TTL) void this.#status(false)
    return providerSummary(this.#snapshot, enabled)
  }

  async summary(enabled: boolean, recheck = false): Promise<ProviderSummary> {
    return providerSummary(await this.#status(recheck), enabled)
  }

  recheck(enabled: boolean): Promise<ProviderSummary> {
    return this.summary(enabled, true)
  }

  async catalog(signal?: AbortSignal): Promise<ImageCatalog> {
    signal?.throwIfAborted()
    const { authStatus, message, known } = await this.#status(false)
    signal?.throwIfAborted()
    const isReady = authStatus === 'signed-in'
    return {
      models: isReady ? [CODEX_IMAGE_MODEL] : [],
      providers: [definedOnly({ ...PROVIDER, state: isReady ? 'ready' : 'empty', message, known })],
    }
  }

  async generate({ prompt, images = [] }: ImageRequest, signal?: AbortSignal): Promise<CodexImage> {
    signal?.throwIfAborted()
    const input = [textInput(prompt), ...images.map(referenceInput)]
    const connection = await this.#connect(true)
    signal?.throwIfAborted()
    if (!connection) throw new ImageGenerationError('Codex CLI is not installed', 503)
    const { path, realPath, env, auth, error } = connection
    if (error || auth?.status !== 'signed-in') throw new ImageGenerationError(error || SIGN_IN, 503)

    // On macOS, the system's image sandbox can refuse a Codex that was started through a link.
    const binaryPath = process.platform === 'darwin' ? realPath : path
    const limit = AbortSignal.any([AbortSignal.timeout(GENERATION_TIMEOUT), ...(signal ? [signal] : [])])
    return runImageJob({ root: this.#root, binaryPath, env, input }, limit).catch((cause: unknown) => {
      limit.throwIfAborted()
      throw cause instanceof ImageGenerationError
        ? cause
        : new ImageGenerationError(errorMessage(cause), 503, { cause })
    })
  }

  close() {
    this.#isClosed = true
  }

  /** Never rejects. A recheck doesn't share a running check, which may be older than a sign-in. */
  async #status(recheck: boolean): Promise<Status> {
    if (recheck) while (this.#checking) await this.#checking
    if (this.#isClosed) return this.#snapshot
    return (this.#checking ??= this.#check(recheck).then((status) => {
      this.#checking = undefined
      this.#checkedAt = Date.now()
      return (this.#snapshot = this.#isClosed ? { authStatus: 'unknown' } : status)
    }))
  }

  async #check(recheck: boolean): Promise<Status> {
    try {
      const connection = await this.#connect(recheck)
      if (!connection) return { authStatus: 'unknown', message: NOT_FOUND, known: knownAs('codex_missing') }
      const authStatus = connection.auth?.status ?? 'unknown'
      if (authStatus === 'signed-in') return { authStatus }
      if (connection.error) return { authStatus, message: connection.error }
      return { authStatus, message: SIGN_IN, known: knownAs('codex_signed_out') }
    } catch (error) {
      return { authStatus: 'unknown', message: errorMessage(error) }
    }
  }
}

function knownAs(code: KnownErrorCode): KnownError {
  return { code }
}

function providerSummary({ authStatus, message, known }: Status, enabled: boolean): ProviderSummary {
  const configured = authStatus === 'signed-in'
  return {
    id: PROVIDER.provider,
    name: PROVIDER.providerName,
    source: 'local-cli',
    custom: false,
    methods: [],
    configured,
    imageConfigured: configured,
    authStatus,
    enabled,
    status: configured ? 'connected' : 'not_configured',
    capabilities: ['image'],
    ...(message && { error: message }),
    ...(known && { known }),
  }
}

function referenceInput({ data }: { data: string }) {
  const bytes = decodeBase64(data)
  const image = bytes && asImage(bytes)
  if (!image) throw new ImageGenerationError('Invalid Codex reference image', 400)
  return { type: 'image', url: dataUrl(image.mediaType, data) }
}
