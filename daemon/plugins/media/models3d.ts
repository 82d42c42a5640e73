/*
 * Offers 3D generation, animation, animation lists and balance queries through plugins' providers.
 * Each call that names a provider looks it up again among those offered at that moment. Generation
 * then takes the current declaration, checks the request against its catalog entry, builds the
 * plugin's input and leaves the run to the shared generation code, with a callback that downloads
 * and checks the result. Requests that don't fit are refused with status 400, and a provider that
 * is no longer offered gives 503 for generation and balance.
 */
import { sniffImageType } from '#shared/core/image-type.ts'
import { sizeText } from '#shared/core/limit-text.ts'
import { definedOnly, isRecord } from '#shared/core/record.ts'
import type { Model3DBalance, Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import { remeshPolycountFor } from '#shared/media/model3d/model3d-operations.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { PluginModel3D, PluginProcessingModel3D } from '#shared/plugins/manifest/media-schema.ts'
import { Model3DGenerationError } from '../../media/media-error.ts'
import { isGlb, MAX_MODEL_BYTES, type Model3DGenerationInput } from '../../media/model3d/model3d.ts'
import type { Model3DPlugins } from '../../media/model3d/provider-models3d.ts'
import { animationLibrary } from './animation-library.ts'
import { produce } from './generation/index.ts'
import { listProviders } from './listings.ts'
import { animateModel3D } from './model3d-animation.ts'
import { downloadModel3D, GLB, isAxis, model3DResult, requestIdOf } from './model3d-results.ts'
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

const BALANCE_TIMEOUT_MS = 30_000
const REFERENCE_MAX_BYTES = 20 * 1024 * 1024
const REFERENCE_MAX_BASE64 = Math.ceil(REFERENCE_MAX_BYTES / 3) * 4

type DeclaredModel = PluginModel3D | PluginProcessingModel3D

/** 3D models through plugins' providers: made, retextured, remeshed, rigged and animated. */
export function pluginModels3D(needs: ProviderNeeds): Model3DPlugins {
  const { plugins, models, adapters, network } = needs

  async function find(provider: string) {
    return (await offeredProviders(plugins)).find(({ id }) => id === provider)
  }

  // Gives a result only when the reference names the provider's processing model and that model
  // lists "animate"; a generation model never qualifies.
  async function animator(model: ModelRef) {
    const item = await find(model.provider)
    const processing = item?.media['3d']?.processing
    const animates = processing?.id === model.id && processing.operations.includes('animate')
    return item && animates ? { item, processing } : undefined
  }

  /** The model as it is declared now, since the person may have edited it after the caller read the catalog. */
  async function current(item: MediaProviderItem, { id }: ModelRef, isProcessing: boolean) {
    // The processing model stands apart from the list of usable models, so the operation decides
    // where to look. Its ID is still compared below, or a request to remesh with some other model
    // would silently run on this one.
    const processing = item.media['3d']!.processing
    if (isProcessing && !processing) throw refusal('The selected 3D model does not support this operation')
    const declared: DeclaredModel | undefined = isProcessing
      ? processing
      : (await models.usable(item, '3d')).find((model) => model.id === id)
    if (declared?.id !== id) throw refusal('The selected 3D model is unavailable')
    return declared
  }

  return {
    // The internal item is taken out of each provider before it is returned, and a processing
    // entry is added only where the plugin declares one.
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
      // The default is filled in once here, and both the check and the input get it, so they can't
      // disagree about the operation.
      const { operation = 'image' } = input
      const declared = await current(item, selected, operation === 'retexture' || operation === 'remesh')
      const model = model3DCatalogEntry(item, declared)
      // The check comes before any file is added, so a refused request prepares nothing.
      checkRequest(item, model, { ...input, operation })
      // The same collection goes to the input builder and then to the generation run: the input
      // refers to files that the run has to find there.
      const files = new MediaInputFiles()
      const start = await startInput({ item, declared, model, files }, { ...input, operation })
      return produce(
        needs,
        {
          item,
          kind: '3d',
          Failure: Model3DGenerationError,
          input: start,
          signal,
          journal: input.journal,
          files,
        },
        async ([output], stopped) => {
          const bytes = await downloadModel3D(network, item, output!, {
            maxBytes: MAX_MODEL_BYTES,
            signal: stopped,
          })
          // The plugin's word isn't enough: the downloaded bytes themselves must be a GLB.
          if (!isGlb(bytes))
            throw new Model3DGenerationError(`${providerName(item)} returned a file that isn't a GLB model`)
          // The axis is optional. A missing one is passed on as undefined, while an unknown value
          // fails the generation.
          const { forwardAxis } = output!
          if (forwardAxis !== undefined && !isAxis(forwardAxis))
            throw new Model3DGenerationError('The plugin returned an invalid model axis')
          return model3DResult(bytes, forwardAxis, requestIdOf(output!))
        },
      )
    },

    async animate3D(model, input, signal) {
      const found = await animator(model)
      // Animation also needs a plugin that takes input files; listing the animations does not.
      if (!found?.item.media['3d']!.inputFiles) throw refusal('The selected plugin cannot animate this model')
      return animateModel3D(needs, found, input, signal)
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
      // Only the two known fields are copied, so anything else in the plugin's answer stops here.
      if (isBalance(answer)) return definedOnly({ balance: answer.balance, frozen: answer.frozen })
      throw new Model3DGenerationError('The plugin returned an invalid balance')
    },
  }
}

/**
 * The operation is required here because the caller has already filled in the default.
 */
type Request = Model3DGenerationInput & Required<Pick<Model3DGenerationInput, 'operation'>>

/**
 * Stops at the first rule that fails, so the order decides which message the person sees. Later
 * lines rely on earlier ones: the face range is read only after the operation is known to be
 * supported.
 */
function checkRequest(item: MediaProviderItem, model: Model3DCatalogEntry, request: Request) {
  const { operation, images, source } = request
  const hasPrompt = Boolean(request.prompt?.trim())
  const isProcessing = operation === 'retexture' || operation === 'remesh'
  const { maxReferenceImages } = model
  // Takes any value and tests whether it is truthy, so a chain such as inputFiles, source and
  // length can be passed as it is.
  const check = (holds: unknown, message: string) => {
    if (!holds) throw refusal(message)
  }
  check(model.operations!.includes(operation), 'The selected 3D model does not support this operation')
  // Text takes no pictures, and remesh takes neither pictures nor a prompt. They are refused
  // rather than ignored.
  const isOverfull =
    (operation === 'text' && images.length > 0) ||
    (operation === 'remesh' && (images.length > 0 || hasPrompt))
  check(!isOverfull, 'The selected 3D operation does not accept these references')
  if (operation === 'retexture')
    check(
      images.length <= 1 && (images.length === 1 || hasPrompt),
      'Retexture needs a prompt or one reference image',
    )
  // A source is sent to the plugin only as an input file, so the plugin must declare inputFiles.
  // Generation refuses a source.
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
  const { min, max, default: usual } = faces(model, operation)
  // With a range of 100 to 1000 and a default of 500, a request without a count passes as 500,
  // while 1001 and 500.5 are refused. Retexture skips this rule.
  const count = request.targetPolycount ?? usual
  check(
    operation === 'retexture' || (Number.isInteger(count) && count >= min && count <= max),
    `3D poly count must be between ${min} and ${max}`,
  )
  if (source) {
    check(isGlb(source), 'The source must be a GLB model')
    // Size has its own status, 413, unlike the other refusals here.
    if (source.length > MAX_MODEL_BYTES)
      throw new Model3DGenerationError(`The source GLB must be at most ${sizeText(MAX_MODEL_BYTES)}`, 413)
  }
}

/**
 * Remeshing has a face-count range of its own. The check and the input both ask here, so the
 * default that is sent comes from the range that was checked.
 */
function faces(model: Model3DCatalogEntry, operation: Request['operation']) {
  return operation === 'remesh' ? remeshPolycountFor(model) : model.polycount
}

/**
 * The declaration supplies the ID and the settings that are sent; the catalog entry supplies the
 * defaults and what is supported.
 */
interface Target {
  item: MediaProviderItem
  declared: DeclaredModel
  model: Model3DCatalogEntry
  files: MediaInputFiles
}

async function startInput({ item, declared, model, files }: Target, request: Request) {
  const { operation, prompt, source, options, images } = request
  const { defaults, supportsTexture, supportsPbr } = model
  // An explicit false in the request beats a default of true, since only a missing value falls
  // back. A model without texture support gets false whatever was asked.
  const texture = Boolean(supportsTexture && (request.texture ?? defaults?.texture))
  // References travel as input files where the plugin takes them, and otherwise as base64 inside
  // the input. PBR needs texture: a request with texture off and PBR on sends false for both. The
  // declared settings come last, so they win over an equal name from the model data.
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

/**
 * Encoding again accepts only canonical base64: "QQ" decodes to one byte but encodes as "QQ==", so
 * it is refused, and so is a data URL with its prefix. The type found in the bytes must equal the
 * declared one.
 */
function referenceFile(
  files: MediaInputFiles,
  { mediaType, data }: Model3DGenerationInput['images'][number],
  index: number,
) {
  const bytes = Buffer.from(data.length > REFERENCE_MAX_BASE64 ? '' : data, 'base64')
  // Node's decoder skips what it doesn't know, so the proof is to encode again.
  if (bytes.length === 0 || bytes.toString('base64') !== data)
    throw refusal('Invalid 3D reference image (maximum 20 MB)')
  if (bytes.length > REFERENCE_MAX_BYTES || sniffImageType(bytes) !== mediaType)
    throw refusal('3D reference must be a PNG, JPEG or WebP image up to 20 MB')
  // "image/jpeg" gives "jpg"; other types keep their own ending, so "image/png" gives "png". The
  // index keeps the names of several references apart.
  const extension = mediaType === 'image/jpeg' ? 'jpg' : mediaType.slice('image/'.length)
  return files.add(bytes, mediaType, `reference-${index}.${extension}`)
}

/**
 * A negative balance is accepted, a negative frozen amount is not. Numbers sent as strings fail,
 * since Number.isFinite doesn't convert them.
 */
function isBalance(answer: unknown): answer is Model3DBalance {
  if (!isRecord(answer) || !Number.isFinite(answer.balance)) return false
  return answer.frozen === undefined || (Number.isFinite(answer.frozen) && Number(answer.frozen) >= 0)
}

function refusal(message: string) {
  return new Model3DGenerationError(message, 400)
}
