import { createHash } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import { trimmedText } from '#shared/core/outside-values.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import { ANIMATION_ACTIONS_PER_REQUEST, MAX_ANIMATION_ACTIONS } from '#shared/media/generation-config.ts'
import type { Model3DBalance } from '#shared/media/model3d/model3d-catalog.ts'
import type { AnimationAction } from '#shared/media/model3d/model3d-operations.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { MediaError, Model3DGenerationError, Model3DRequestNotSent } from '../../media-error.ts'
import { modelFacingPositiveZ } from '../../model3d/glb/index.ts'
import type {
  GeneratedModel3D,
  Model3DAnimationInput,
  Model3DClient,
  Model3DGenerationInput,
} from '../../model3d/model3d.ts'
import { httpUrl } from '../../requests/download.ts'
import { animateInOrders } from './animation-orders.ts'
import { ClientFrame, type Model3DClientOptions } from './client-frame.ts'
import {
  downloadGlb,
  followTask,
  MESHY,
  MeshyRefusal,
  runTask,
  stateOf,
  statusCall,
  submitTask,
} from './meshy-api.ts'
import { finishFormer, formerModelUrl, formerTask, type FormerResult } from './meshy-former-orders.ts'
import { meshyTask, modelUrl } from './meshy-task.ts'
import { GLB, refused } from './request-checks.ts'
import type { VendorRun } from './vendor-run.ts'

/** A reused rig must last for the animations that come after it. */
const RIG_MARGIN_MS = 60 * 60_000

export class MeshyProvider implements Model3DClient {
  #frame: ClientFrame
  /** Rig task ids by connection and character. A rig costs money, and a character is often animated again. */
  #rigs = new Map<string, string>()
  #rigging = new KeyedQueue()

  constructor(options: Model3DClientOptions) {
    this.#frame = new ClientFrame(MESHY, options)
  }

  async generate(
    input: Model3DGenerationInput,
    signal?: AbortSignal,
    settings?: Model3DUsageSettings,
  ): Promise<GeneratedModel3D> {
    const { model, operation = 'image', execution } = input
    const inForce = this.#frame.settings(model, settings)
    if (!inForce) throw refused(`Meshy does not offer ${model.provider}/${model.id}`)
    const task = meshyTask(input, inForce)
    return this.#frame.run({ signal, execution }, async (run) => {
      const former = await run.recorded('generate', () => formerTask(input, inForce))
      const { taskId, output, missing }: FormerResult = former?.taskId
        ? await finishFormer(run, former.taskId, { input, settings: inForce, signal })
        : await runTask(run, 'generate', { ...task, fallback: 'Meshy generation request failed' })
      const isNew = operation === 'image' || operation === 'text'
      return {
        bytes: await downloadGlb(run, taskId, asRecord(output.model_urls).glb),
        mediaType: GLB,
        requestId: taskId,
        ...(isNew && { metadata: { forwardAxis: '+Z' } }),
        ...(missing && { missing }),
      }
    })
  }

  async animate(input: Model3DAnimationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
    const { actionIds, execution } = input
    if (!actionIds.every((id) => typeof id === 'number' && Number.isInteger(id) && id >= 0))
      throw refused('Meshy actions must be numeric library IDs')
    if (actionIds.length < 1 || actionIds.length > MAX_ANIMATION_ACTIONS)
      throw refused(`Choose 1 to ${MAX_ANIMATION_ACTIONS} animations`)

    return this.#frame.run({ signal, execution }, async (run) => {
      const rigTaskId = await this.#rig(run, input)
      const order = (start: number, index: number) => async () => {
        const { taskId, output } = await runTask(run, `animation-${index}`, {
          endpoint: 'animations',
          body: {
            rig_task_id: rigTaskId,
            action_ids: actionIds.slice(start, start + ANIMATION_ACTIONS_PER_REQUEST),
          },
          fallback: 'Meshy animation request failed',
        })
        return { taskId, bytes: await downloadGlb(run, taskId, output.animation_glb_url) }
      }
      const starts = actionIds.keys().filter((index) => index % ANIMATION_ACTIONS_PER_REQUEST === 0)
      const animated = await animateInOrders(run, [...starts].map(order))
      return { ...animated, metadata: { forwardAxis: '+Z' } }
    })
  }

  animations(signal?: AbortSignal): Promise<AnimationAction[]> {
    return this.#frame.run({ signal }, async (run) => {
      const { json } = await run.send({
        path: 'animations/library',
        fallback: 'Meshy animation library request failed',
      })
      return asList(json).flatMap((item) => libraryEntry(asRecord(item)) ?? [])
    })
  }

  accountBalance(signal?: AbortSignal): Promise<Model3DBalance> {
    return this.#frame.run({ signal }, async (run) => {
      const { balance } = (await run.send({ path: 'balance', fallback: 'Balance request failed' })).body
      if (typeof balance !== 'number') throw new Model3DGenerationError('Meshy returned an invalid balance')
      return { balance }
    })
  }

  /** Animations of one character that begin together wait for the first one's rig. */
  #rig(run: VendorRun, input: Model3DAnimationInput): Promise<string> {
    const { model, heightMeters, forwardAxis } = input
    const key = createHash('sha256')
      .update(run.scope)
      .update(model)
      .update(`\0${heightMeters ?? ''}\0${forwardAxis ?? ''}`)
      .digest('hex')
    return this.#rigging.run(key, () => this.#obtainRig(run, input, key))
  }

  async #obtainRig(
    run: VendorRun,
    { model, heightMeters, forwardAxis }: Model3DAnimationInput,
    key: string,
  ): Promise<string> {
    const endpoint = 'rigging'
    const turned = await modelFacingPositiveZ(model, forwardAxis)
    const body = { model_url: modelUrl(turned), height_meters: heightMeters }
    const former = await run.recorded('rig', () => ({
      endpoint,
      body: { ...body, model_url: formerModelUrl(turned) },
    }))
    let isReused = false
    // A reused rig is a stage too: the animation stages of a resumed run name its id.
    const { taskId } =
      former ??
      (await run.submitted(
        'rig',
        () => ({ endpoint, body }),
        async () => {
          const cached = this.#rigs.get(key)
          if (cached && (await rigAvailable(run, cached))) {
            isReused = true
            return { taskId: cached }
          }
          this.#rigs.delete(key)
          return submitTask(run, { endpoint, body, fallback: 'Meshy rigging request failed' })
        },
      ))
    if (!isReused) await followTask(run, taskId)
    this.#rigs.set(key, taskId)
    return taskId
  }
}

/** False only when Meshy says that the rig is gone or won't outlast the run. When it can't say, the run ends unpaid. */
async function rigAvailable(run: VendorRun, taskId: string) {
  try {
    const { body: task } = await run.ask(statusCall(taskId))
    if (typeof task.id !== 'string') throw new Model3DGenerationError('Meshy status request failed')
    // Meshy answers an id that it doesn't know with another task of the account.
    const { expires_at: end } = task
    const outlastsRun = end === null || (typeof end === 'number' && end > Date.now() + RIG_MARGIN_MS)
    return task.id === taskId && stateOf(task) === 'succeeded' && outlastsRun
  } catch (cause) {
    if (cause instanceof MeshyRefusal && [404, 410].includes(cause.vendorStatus)) return false
    // No rigging request has left, so the journal may forget the stage.
    throw new Model3DRequestNotSent(
      errorMessage(cause),
      cause instanceof MediaError ? cause.statusCode : 502,
      { cause },
    )
  }
}

function libraryEntry(item: Record<string, unknown>): AnimationAction | undefined {
  const { action_id: id } = item
  const name = trimmedText(item.name)
  if (typeof id !== 'number' || !Number.isInteger(id) || !name) return undefined
  const previewUrl = httpUrl(item.preview_url)
  return {
    id,
    name,
    category: trimmedText(item.category) || 'Other',
    subCategory: trimmedText(item.sub_category) || 'Other',
    ...(previewUrl && { previewUrl }),
  }
}
