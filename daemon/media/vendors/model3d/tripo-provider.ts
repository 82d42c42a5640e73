import { trimmedText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'
import { MAX_ANIMATION_ACTIONS } from '#shared/media/generation-config.ts'
import type { Model3DBalance, Model3DRig } from '#shared/media/model3d/model3d-catalog.ts'
import {
  remeshPolycount,
  TRIPO_RIG_V1,
  tripoActions,
  type AnimationAction,
} from '#shared/media/model3d/model3d-operations.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type {
  GeneratedModel3D,
  Model3DAnimationInput,
  Model3DClient,
  Model3DGenerationInput,
} from '../../model3d/model3d.ts'
import { animateInOrders } from './animation-orders.ts'
import { ClientFrame, type Model3DClientOptions } from './client-frame.ts'
import {
  faceCount,
  GLB,
  hasSeveralStyles,
  isTextRequest,
  refused,
  requireImageCount,
  sourceModel,
  textureChoices,
} from './request-checks.ts'
import { downloadGlb, runTask, TRIPO, uploadImage, uploadSource, type TripoTask } from './tripo-api.ts'
import type { VendorRun } from './vendor-run.ts'

const MAX_PROMPT_LENGTH = 1024
const VIEW_NAMES = ['front', 'left', 'back', 'right']
const NEWEST_TEXTURE_MODEL = 'v3.5-20260815'
const TEXTURE_MODELS = [NEWEST_TEXTURE_MODEL, 'v3.0-20250812', 'v2.5-20250123']
const RIG_MODELS = [TRIPO_RIG_V1, 'v2.5-20260210', 'v3.0-20260909']
const RIG_TYPES = ['biped', 'quadruped', 'hexapod', 'octopod', 'serpentine', 'aquatic']

interface Choices {
  faces: number
  texture: boolean
  pbr: boolean
}

export class TripoProvider implements Model3DClient {
  #frame: ClientFrame

  constructor(options: Model3DClientOptions) {
    this.#frame = new ClientFrame(TRIPO, options)
  }

  async generate(
    input: Model3DGenerationInput,
    signal?: AbortSignal,
    settings?: Model3DUsageSettings,
  ): Promise<GeneratedModel3D> {
    const { operation = 'image', execution } = input
    const choices = checkedChoices(input, this.#frame.settings(input.model, settings))
    const prepare = {
      image: generationTask,
      text: generationTask,
      remesh: remeshTask,
      retexture: retextureTask,
    }[operation]
    return this.#frame.run({ signal, execution }, async (run) => {
      const task = await runTask(run, 'generate', await prepare(run, input, choices))
      const model = { bytes: await downloadGlb(run, task), mediaType: GLB, requestId: task.taskId } as const
      return prepare === generationTask ? { ...model, metadata: { forwardAxis: '+X' } } : model
    })
  }

  async animate(input: Model3DAnimationInput, signal?: AbortSignal): Promise<GeneratedModel3D> {
    const { actionIds, options, execution } = input
    const { rigModel, rigType } = checkedRig(options)
    const available = new Set(tripoActions(rigModel, rigType).map(({ id }) => id))
    if (
      actionIds.length < 1 ||
      actionIds.length > MAX_ANIMATION_ACTIONS ||
      !actionIds.every((id) => available.has(id))
    )
      throw refused("Choose actions from the selected Tripo rig's presets")

    return this.#frame.run({ signal, execution }, async (run) => {
      const source = await uploadSource(run, input.model)
      const { output } = await runTask(run, 'rig-check', {
        endpoint: 'animations/rig-check',
        body: { input: source },
        isFree: true,
      })
      if (output.riggable !== true || output.rig_type !== rigType)
        throw refused(
          `Tripo rig check requires ${trimmedText(output.rig_type) || 'a riggable model'}; choose the matching rig type`,
        )
      const rig = await runTask(run, 'rig', {
        endpoint: 'animations/rig',
        body: { input: source, model: rigModel, rig_type: rigType, spec: 'tripo', out_format: 'glb' },
      })
      const order = (stage: string, animations: unknown[]) => async () => {
        const task = await runTask(run, stage, {
          endpoint: 'animations/retarget',
          body: {
            input: rig.taskId,
            animations,
            out_format: 'glb',
            bake_animation: true,
            export_with_geometry: true,
            animate_in_place: options?.animateInPlace ?? false,
          },
        })
        return { taskId: task.taskId, bytes: await downloadGlb(run, task) }
      }
      // Legacy: before 0.2.0 all moves were one order.
      if (await run.recorded('animation')) return animateInOrders(run, [order('animation', actionIds)])
      // Tripo takes up to five moves in one order, but its file then lacks or distorts all but the first. The price is
      // by the move.
      return animateInOrders(
        run,
        actionIds.map((id, index) => order(`animation-${index}`, [id])),
      )
    })
  }

  /** Tripo's API has no listing, so this sends nothing and needs no key. */
  async animations(_signal?: AbortSignal, _model?: ModelRef, rig?: Model3DRig): Promise<AnimationAction[]> {
    const { rigModel, rigType } = checkedRig(rig)
    return tripoActions(rigModel, rigType)
  }

  accountBalance(signal?: AbortSignal): Promise<Model3DBalance> {
    return this.#frame.run({ signal }, async (run) => {
      const { balance, frozen } = asRecord((await run.send({ path: 'account/balance' })).body.data)
      if (typeof balance !== 'number') throw new Model3DGenerationError('Tripo returned an invalid balance')
      return { balance, ...(typeof frozen === 'number' && { frozen }) }
    })
  }
}

function checkedChoices(input: Model3DGenerationInput, settings: Model3DUsageSettings | undefined): Choices {
  const { operation = 'image', options: { textureQuality, textureModel = NEWEST_TEXTURE_MODEL } = {} } = input
  if (!settings) throw refused('The selected Tripo model is unavailable')
  if (textureQuality === 'fast' && textureModel !== NEWEST_TEXTURE_MODEL)
    throw refused('Fast textures require Tripo v3.5')
  if (operation === 'image')
    requireImageCount(input, Math.min(settings.maxReferenceImages, VIEW_NAMES.length))
  if (operation === 'text' && !isTextRequest(input, MAX_PROMPT_LENGTH))
    throw refused(`Tripo text generation needs a prompt up to ${MAX_PROMPT_LENGTH} characters`)
  const faces = faceCount(
    'Tripo',
    input,
    operation === 'remesh' ? remeshPolycount('tripo') : settings.polycount,
  )
  return { faces, ...textureChoices(input, settings) }
}

function checkedRig({ rigModel = TRIPO_RIG_V1, rigType = 'biped' }: Model3DRig = {}) {
  const types = rigModel === TRIPO_RIG_V1 ? ['biped'] : RIG_TYPES
  if (!RIG_MODELS.includes(rigModel) || !types.includes(rigType))
    throw refused('Unsupported Tripo rig version or type')
  return { rigModel, rigType }
}

async function generationTask(
  run: VendorRun,
  { model, images, prompt }: Model3DGenerationInput,
  { faces, texture, pbr }: Choices,
): Promise<TripoTask> {
  const tokens: string[] = []
  for (const image of images) tokens.push(await uploadImage(run, `image-upload-${tokens.length}`, image))
  const body = { model: model.id, face_limit: faces, texture, pbr }
  if (tokens.length === 0) return { endpoint: 'generation/text-to-model', body: { ...body, prompt } }
  if (tokens.length === 1)
    return { endpoint: 'generation/image-to-model', body: { ...body, input: tokens[0] } }
  const inputs = tokens.map((token, index) => ({ [VIEW_NAMES[index]!]: token }))
  return { endpoint: 'generation/multiview-to-model', body: { ...body, inputs } }
}

async function remeshTask(
  run: VendorRun,
  input: Model3DGenerationInput,
  { faces }: Choices,
): Promise<TripoTask> {
  const source = await uploadSource(run, sourceModel(input))
  return {
    endpoint: 'mesh/decimate',
    body: { input: source, model: 'v3.0', face_limit: faces, quad: false, bake: true },
  }
}

async function retextureTask(run: VendorRun, input: Model3DGenerationInput): Promise<TripoTask> {
  const {
    images: [image],
    prompt,
    pbr = false,
  } = input
  const { textureModel = NEWEST_TEXTURE_MODEL, textureQuality = 'standard' } = input.options ?? {}
  const source = await uploadSource(run, sourceModel(input))
  if (hasSeveralStyles(input)) throw refused('Choose one texture image or a prompt')
  if (!TEXTURE_MODELS.includes(textureModel)) throw refused('Unsupported Tripo texture version')
  const style = image ? { image: await uploadImage(run, 'texture-upload', image) } : { text: prompt }
  return {
    endpoint: 'models/texture',
    body: { input: source, model: textureModel, pbr, texture_prompt: style, texture_quality: textureQuality },
  }
}
