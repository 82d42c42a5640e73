import { join } from 'node:path'
import { optionalText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import { ImageGenerationError } from '../../media/media-error.ts'
import { privateFolder } from '../processes/process-recovery.ts'
import { CodexAppServer, requireCodexPermissionProfile } from './app-server.ts'
import { readCodexImage, type CodexImage } from './images.ts'
import { idOf, type Params } from './protocol.ts'
import { scriptMode } from './script-mode.ts'
import { sealedCodexConfig } from './sealed.ts'

const REQUEST_TIMEOUT = 10_000
const PROFILE = 'brivalto-image'
const INSTRUCTIONS =
  'Generate exactly one image using your built-in image generation tool. Use the supplied reference images in their given order if present. Do not ask questions, run commands, edit files, use external tools or delegate. Do not substitute SVG, code, text or an API script for a generated image. If image generation is unavailable, report that failure.'

interface ImageJob {
  /** The runtime service's data folder. */
  root: string
  binaryPath: string
  env: Record<string, string>
  input: object[]
}

/** Makes one image in a server of its own, on a thread that can do nothing else. */
export async function runImageJob(
  { root, binaryPath, env, input }: ImageJob,
  signal: AbortSignal,
): Promise<CodexImage> {
  const folder = await privateFolder(join(root, 'sessions'), 'codex-image')
  const turn = new ImageTurn(env)
  const server = new CodexAppServer(
    { binaryPath, cwd: folder.path, env },
    {
      processDirectory: join(root, 'processes'),
      notification: (method, params) => turn.notification(method, params),
      exit: (failure) => turn.fail(new ImageGenerationError(failure)),
    },
  )
  const start = async () => {
    await server.initialize(REQUEST_TIMEOUT)
    turn.threadId = await startImageThread(server, folder.path)
    // No model is named: the person's Codex configuration chooses it.
    await server.request('turn/start', { threadId: turn.threadId, input })
  }
  try {
    signal.throwIfAborted()
    start().catch((error: unknown) => turn.fail(error))
    return await untilAborted(turn.outcome, signal)
  } finally {
    const reads = turn.finish()
    await server.stop()
    await reads
    await folder.remove().catch(() => {}) // no reason to lose the image: the next start removes what is left
  }
}

async function startImageThread(server: CodexAppServer, cwd: string): Promise<string> {
  const { config } = asRecord(await server.request('config/read', { cwd }, REQUEST_TIMEOUT))
  // Codex's sandbox on Windows doesn't accept ":minimal".
  const system = process.platform === 'win32' ? ':root' : ':minimal'
  const profile = {
    filesystem: { [system]: 'read', ':workspace_roots': { '.': 'read' } },
    network: { enabled: true },
  }
  const started = await server.request('thread/start', {
    cwd,
    ephemeral: true,
    approvalPolicy: 'never',
    permissions: PROFILE,
    config: {
      default_permissions: PROFILE,
      permissions: { [PROFILE]: profile },
      ...sealedCodexConfig(config, { imageGeneration: true }),
      ...scriptMode(server, { isSealed: true }),
    },
    developerInstructions: INSTRUCTIONS,
    dynamicTools: [],
  })
  requireCodexPermissionProfile(started, PROFILE)
  const threadId = idOf(asRecord(started).thread)
  if (!threadId) throw new ImageGenerationError('Codex did not start an image thread')
  return threadId
}

/** Succeeds with the first image that is read: Codex's closing message can take minutes of retries, and adds nothing. */
class ImageTurn {
  threadId?: string
  readonly #env: Record<string, string>
  readonly #outcome = Promise.withResolvers<CodexImage>()
  /** By item id. */
  readonly #reads = new Map<string, Promise<CodexImage>>()
  #isFinished = false

  constructor(env: Record<string, string>) {
    this.#env = env
    this.outcome.catch(() => {}) // a job that is cancelled early never awaits it
  }

  get outcome(): Promise<CodexImage> {
    return this.#outcome.promise
  }

  fail(error: unknown) {
    this.#outcome.reject(error)
  }

  /** Ignores later notifications. Resolves when every read has settled. */
  async finish(): Promise<void> {
    this.#isFinished = true
    await Promise.allSettled(this.#reads.values())
  }

  notification(method: string, params: Params) {
    const { threadId } = this
    if (this.#isFinished || !threadId || params.threadId !== threadId) return
    if (method === 'item/completed') this.#itemCompleted(asRecord(params.item), threadId)
    if (method === 'turn/completed')
      this.#turnCompleted(asRecord(params.turn)).catch((error: unknown) => this.fail(error))
  }

  #itemCompleted(item: Params, threadId: string) {
    const id = idOf(item)
    if (item.type !== 'imageGeneration' || !id || this.#reads.has(id)) return
    const read = this.#read(item, threadId)
    this.#reads.set(id, read)
    read.then(this.#outcome.resolve, () => {}) // Codex may try again, so only the turn's end fails the job
  }

  async #read(item: Params, threadId: string) {
    if (item.status === 'completed' && !item.failure) return readCodexImage(item, threadId, this.#env)
    throw new ImageGenerationError('Codex image generation failed. Check account access and usage limits.')
  }

  async #turnCompleted({ status, error }: Params) {
    this.#isFinished = true
    if (status !== 'completed')
      throw new ImageGenerationError(
        optionalText(asRecord(error).message) || 'Codex could not finish image generation',
      )
    if ((await Promise.all(this.#reads.values())).length > 0) return
    throw new ImageGenerationError(
      'Codex returned no image. Built-in image generation may be unavailable for this account or model.',
    )
  }
}
