import { sniffImageType } from '#shared/core/image-type.ts'
import { definedOnly, isRecord } from '#shared/core/record.ts'
import { MAX_ANIMATION_ACTIONS } from '#shared/media/generation-config.ts'
import type { ForwardAxis, Model3DBalance, Model3DCatalogEntry } from '#shared/media/model3d-catalog.ts'
import { remeshPolycountFor } from '#shared/media/model3d-operations.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { PluginModel3D, PluginProcessingModel3D } from '#shared/plugins/manifest/media-schema.ts'
import { Model3DGenerationError } from '../../media/media-error.ts'
import { inspectModel3D, mergeAnimationClips, modelFacingPositiveZ } from '../../media/model3d/glb/index.ts'
import {
  MAX_MODEL_BYTES,
  type Model3DAnimationInput,
  type Model3DGenerationInput,
} from '../../media/model3d/model3d.ts'
import type { Model3DPlugins } from '../../media/model3d/provider-models3d.ts'
import { animationLibrary, isActionId } from './animation-library.ts'
import { produce } from './generation/index.ts'
import { outputBytes } from './generation/outputs.ts'
import type { AdapterOutput } from './generation/step-answer.ts'
import { listProviders } from './listings.ts'
import { model3DCatalogEntry } from './models/catalog-models.ts'
import type { ProviderNeeds } from './needs.ts'
import { MediaInputFiles } from './network/input-files.ts'
import {
  modelData,
  offeredProviders,
  providerName,
  providersWaitingForKey,
  type MediaProviderItem,
} from './provider-items.ts'

const MODEL3D_LIMIT_MS = 15 * 60_000
const DOWNLOAD_TIMEOUT_MS = 5 * 60_000
const BALANCE_TIMEOUT_MS = 30_000
/** All animation batches of one run together. */
const MAX_BATCH_BYTES = 200 * 1024 * 1024
const REFERENCE_MAX_BYTES = 20 * 1024 * 1024
const REFERENCE_MAX_BASE64 = Math.ceil(REFERENCE_MAX_BYTES / 3) * 4
const MESHY_MAX_TRIANGLES = 300_000
const GLB = 'model/gltf-binary'

type DeclaredModel = PluginModel3D | PluginProcessingModel3D

/** 3D models through plugins' providers: made, retextured, remeshed, rigged and animated. */
export function pluginModels3D(needs: ProviderNeeds): Model3DPlugins {
  const { plugins, models, adapters, network } = needs

  async function find(provider: string) {
    return (await offeredProviders(plugins)).find(({ id }) => id === provider)
  }

  async function animator(model: ModelRef) {
    const item = await find(model.provider)
    const processing = item?.media['3d']?.processing
    const animates = processing?.id === model.id && processing.operations.includes('animate')
    return item && animates ? { item, processing } : undefined
  }

  /** The model as it is declared now, since the person may have edited it after the caller read the catalog. */
  async function current(item: MediaProviderItem, { id }: ModelRef, isProcessing: boolean) {
    const processing = item.media['3d']!.processing
    if (isProcessing && !processing) throw refusal('The selected 3D model does not support this operation')
    const declared: DeclaredModel | undefined = isProcessing
      ? processing
      : (await models.usable(item, '3d')).find((model) => model.id === id)
    if (declared?.id !== id) throw refusal('The selected 3D model is unavailable')
    return declared
  }

  function generation(item: MediaProviderItem) {
    const { maxMinutes } = item.media['3d']!
    const limitMs = maxMinutes ? maxMinutes * 60_000 : MODEL3D_LIMIT_MS
    return { item, kind: '3d', limitMs, Failure: Model3DGenerationError } as const
  }

  function download(item: MediaProviderItem, output: AdapterOutput, maxBytes: number, signal: AbortSignal) {
    const limits = { maxBytes, timeoutMs: DOWNLOAD_TIMEOUT_MS }
    return outputBytes(network, item, output, { ...limits, Failure: Model3DGenerationError, signal })
  }

  return {
    async model3DProviders() {
      const providers = await listProviders(needs, '3d', model3DCatalogEntry)
      return providers.map(({ item, ...provider }) => {
        const processing = item.media['3d']!.processing
        return { ...provider, ...(processing && { processing: model3DCatalogEntry(item, processing) }) }
      })
    },
    waitingForKey: (kind) => providersWaitingForKey(plugins, kind),

    async generate3D(selected, input, signal) {
      const item = await find(selected.provider)
      if (!item?.media['3d'])
        throw new Model3DGenerationError(
          'The selected 3D provider is unavailable. Check its plugin and key.',
          503,
        )
      const { operation = 'image' } = input
      const declared = await current(item, selected, operation === 'retexture' || operation === 'remesh')
      const model = model3DCatalogEntry(item, declared)
      checkRequest(item, model, { ...input, operation })
      const files = new MediaInputFiles()
      const start = await startInput({ item, declared, model, files }, { ...input, operation })
      return produce(
        needs,
        { ...generation(item), input: start, signal, journal: input.journal, files },
        async ([output], stopped) => {
          const bytes = await download(item, output!, MAX_MODEL_BYTES, stopped)
          if (!isGlb(bytes))
            throw new Model3DGenerationError(`${providerName(item)} returned a file that isn't a GLB model`)
          const { forwardAxis } = output!
          if (forwardAxis !== undefined && !isAxis(forwardAxis))
            throw new Model3DGenerationError('The plugin returned an invalid model axis')
          return result(bytes, forwardAxis, requestIdOf(output!))
        },
      )
    },

    async animate3D(model, input, signal) {
      const found = await animator(model)
      if (!found?.item.media['3d']!.inputFiles) throw refusal('The selected plugin cannot animate this model')
      const { item, processing } = found
      const { actionIds, heightMeters, options, journal } = input
      const source = await animationSource(processing, input)
      const files = new MediaInputFiles()
      const start = definedOnly({
        model: processing.id,
        operation: 'animate',
        source: await files.add(source.bytes, GLB, 'source.glb'),
        actionIds,
        heightMeters,
        options,
        forwardAxis: source.forwardAxis,
        ...modelData(processing),
      })
      return produce(
        needs,
        { ...generation(item), input: start, signal, journal, files, outputLimit: MAX_ANIMATION_ACTIONS },
        async (outputs, stopped) => {
          const axisOf = ({ forwardAxis = source.forwardAxis }: AdapterOutput) => forwardAxis
          const axis = axisOf(outputs[0]!)
          const batches: Buffer[] = []
          const requestIds: string[] = []
          let left = MAX_BATCH_BYTES
          for (const output of outputs) {
            if ((axis !== undefined && !isAxis(axis)) || axisOf(output) !== axis)
              throw new Model3DGenerationError('The plugin returned inconsistent animation axes')
            requestIds.push(requestIdOf(output) ?? '')
            if (left === 0) throw new Model3DGenerationError('Animation results exceed 200 MB', 413)
            const batch = await download(item, output, Math.min(MAX_MODEL_BYTES, left), stopped)
            left -= batch.length
            const { rigged, animations } = await inspectModel3D(batch)
            if (!rigged || animations.length === 0)
              throw new Model3DGenerationError('The plugin returned a model without rigged animation clips')
            batches.push(batch)
          }
          stopped.throwIfAborted()
          const merged = await mergeAnimationClips(batches)
          if (merged.length > MAX_MODEL_BYTES)
            throw new Model3DGenerationError('Merged animation exceeds 100 MB', 413)
          if ((await inspectModel3D(merged)).animations.length < actionIds.length)
            throw new Model3DGenerationError('The plugin returned fewer animation clips than requested')
          return result(
            merged,
            axis as ForwardAxis | undefined,
            requestIds.filter(Boolean).join(',') || undefined,
          )
        },
      )
    },

    async animationActions(model, rig, signal) {
      const found = await animator(model)
      if (!found) throw refusal('The selected plugin has no animation library')
      return animationLibrary(needs, { ...found, rig }, signal)
    },

    async balance3D(provider, signal): Promise<Model3DBalance> {
      const item = await find(provider)
      if (!item)
        throw new Model3DGenerationError(
          'The selected plugin provider is unavailable. Check its key and permissions.',
          503,
        )
      if (!item.media['3d']?.balance) throw refusal('The selected plugin does not declare a balance query')
      const query = {
        kind: '3d',
        step: 'balance',
        input: {},
        names: { query: 'balance query', answer: 'balance' },
        timeoutMs: BALANCE_TIMEOUT_MS,
        readOnly: 'Balance queries must be read-only',
        Failure: Model3DGenerationError,
      } as const
      const answer = await adapters.ask(item, query, signal)
      if (isBalance(answer)) return definedOnly({ balance: answer.balance, frozen: answer.frozen })
      throw new Model3DGenerationError('The plugin returned an invalid balance')
    },
  }
}

type Request = Model3DGenerationInput & Required<Pick<Model3DGenerationInput, 'operation'>>

function checkRequest(item: MediaProviderItem, model: Model3DCatalogEntry, request: Request) {
  const { operation, images, source } = request
  const hasPrompt = Boolean(request.prompt?.trim())
  const isProcessing = operation === 'retexture' || operation === 'remesh'
  const { maxReferenceImages } = model
  const check = (holds: unknown, message: string) => {
    if (!holds) throw refusal(message)
  }
  check(model.operations!.includes(operation), 'The selected 3D model does not support this operation')
  const isOverfull =
    (operation === 'text' && images.length > 0) ||
    (operation === 'remesh' && (images.length > 0 || hasPrompt))
  check(!isOverfull, 'The selected 3D operation does not accept these references')
  if (operation === 'retexture')
    check(
      images.length <= 1 && (images.length === 1 || hasPrompt),
      'Retexture needs a prompt or one reference image',
    )
  if (isProcessing)
    check(
      item.media['3d']!.inputFiles && source && source.length > 0,
      'Processing needs a source GLB and inputFiles',
    )
  else check(!source, 'Generation does not take a source GLB')
  if (operation === 'image')
    check(
      images.length >= 1 && images.length <= maxReferenceImages,
      `The selected 3D model takes 1 to ${maxReferenceImages} pictures`,
    )
  if (operation === 'text') check(hasPrompt, 'Text-to-3D needs a prompt')
  const { min, max } = faces(model, operation)
  const count = request.targetPolycount ?? min
  check(
    operation === 'retexture' || (Number.isInteger(count) && count >= min && count <= max),
    `3D poly count must be between ${min} and ${max}`,
  )
  if (source) {
    check(isGlb(source), 'The source must be a GLB model')
    if (source.length > MAX_MODEL_BYTES)
      throw new Model3DGenerationError('The source GLB must be at most 100 MB', 413)
  }
}

function faces(model: Model3DCatalogEntry, operation: Request['operation']) {
  return operation === 'remesh' ? remeshPolycountFor(model) : model.polycount
}

interface Target {
  item: MediaProviderItem
  declared: DeclaredModel
  model: Model3DCatalogEntry
  files: MediaInputFiles
}

async function startInput({ item, declared, model, files }: Target, request: Request) {
  const { operation, prompt, source, options, images } = request
  const { defaults, supportsTexture, supportsPbr } = model
  const texture = Boolean(supportsTexture && (request.texture ?? defaults?.texture))
  return definedOnly({
    model: declared.id,
    operation,
    prompt: prompt?.trim() || undefined,
    source: source && (await files.add(source, GLB, 'source.glb')),
    options,
    references: item.media['3d']!.inputFiles
      ? await Promise.all(images.map((image, index) => referenceFile(files, image, index)))
      : images.map(({ mediaType, data }) => ({ mediaType, base64: data })),
    targetPolycount: request.targetPolycount ?? faces(model, operation).default,
    texture,
    pbr: Boolean(texture && supportsPbr && (request.pbr ?? defaults?.pbr)),
    ...modelData(declared),
    modelSettings: 'modelSettings' in declared ? declared.modelSettings : undefined,
  })
}

function referenceFile(
  files: MediaInputFiles,
  { mediaType, data }: Model3DGenerationInput['images'][number],
  index: number,
) {
  if (data.length > REFERENCE_MAX_BASE64 || !/^[A-Za-z\d+/]*={0,2}$/.test(data))
    throw refusal('Invalid 3D reference image (maximum 20 MB)')
  const bytes = Buffer.from(data, 'base64')
  if (bytes.length > REFERENCE_MAX_BYTES || sniffImageType(bytes) !== mediaType)
    throw refusal('3D reference must be a PNG, JPEG or WebP image up to 20 MB')
  const extension = mediaType === 'image/jpeg' ? 'jpg' : mediaType.slice('image/'.length)
  return files.add(bytes, mediaType, `reference-${index}.${extension}`)
}

/** The model to animate, facing the way that the vendor expects. */
async function animationSource(processing: PluginProcessingModel3D, input: Model3DAnimationInput) {
  const { model, actionIds, heightMeters = 1, forwardAxis } = input
  if (model.length === 0 || model.length > MAX_MODEL_BYTES)
    throw new Model3DGenerationError('The source GLB must be between 1 byte and 100 MB', 413)
  const isChoice =
    actionIds.length >= 1 &&
    actionIds.length <= MAX_ANIMATION_ACTIONS &&
    new Set(actionIds).size === actionIds.length &&
    actionIds.every(isActionId)
  if (!isChoice) throw refusal('Choose 1 to 30 different animations')
  if (!(heightMeters > 0 && heightMeters <= 100))
    throw refusal('Character height must be between 0 and 100 meters')
  const { textured, triangles } = await inspectModel3D(model)
  if (processing.optionProfile === 'meshy' && (!textured || triangles > MESHY_MAX_TRIANGLES))
    throw refusal(`Meshy rigging requires a textured model with at most ${MESHY_MAX_TRIANGLES} triangles`)

  const { animationSourceAxis } = processing
  if (!animationSourceAxis) return { bytes: model, forwardAxis }
  const bytes = await modelFacingPositiveZ(model, forwardAxis)
  if (bytes.length > MAX_MODEL_BYTES)
    throw new Model3DGenerationError('The normalized source GLB exceeds 100 MB', 413)
  return { bytes, forwardAxis: animationSourceAxis }
}

function requestIdOf({ requestId }: AdapterOutput): string | undefined {
  if (requestId === undefined) return undefined
  if (typeof requestId === 'string' && requestId !== '' && requestId.length <= 512) return requestId
  throw new Model3DGenerationError('The plugin returned an invalid request ID')
}

function result(bytes: Uint8Array, forwardAxis: ForwardAxis | undefined, requestId: string | undefined) {
  return {
    bytes,
    mediaType: GLB,
    ...(forwardAxis && { metadata: { forwardAxis } }),
    ...(requestId && { requestId }),
  } as const
}

function isAxis(axis: unknown): axis is ForwardAxis {
  return axis === '+X' || axis === '+Z'
}

function isGlb(bytes: Uint8Array): boolean {
  if (bytes.length < 12) return false
  const header = Buffer.from(bytes.buffer, bytes.byteOffset, 12)
  return header.toString('latin1', 0, 4) === 'glTF' && header.readUInt32LE(4) === 2
}

function isBalance(answer: unknown): answer is Model3DBalance {
  if (!isRecord(answer) || !Number.isFinite(answer.balance)) return false
  return answer.frozen === undefined || (Number.isFinite(answer.frozen) && Number(answer.frozen) >= 0)
}

function refusal(message: string) {
  return new Model3DGenerationError(message, 400)
}
