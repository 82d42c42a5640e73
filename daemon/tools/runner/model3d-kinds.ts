/*
 * Checks and runs the 3D tools: `generateModel3D` makes or reworks a model, `animateModel3D` puts
 * animations on one. Both get a generator for the chosen model, look up what that model supports,
 * and test the request against it before the provider is called, so a bad request fails before it
 * costs anything. Source models are read and inspected by `sourceModel`. Results pass through
 * `modelFiles`, which names and inspects them and keeps the main model first, a position that
 * later steps depend on.
 */
import { readFile } from 'node:fs/promises'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { definedOnly } from '#shared/core/record.ts'
import { MAX_ANIMATION_ACTIONS } from '#shared/media/generation-config.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import { remeshPolycountFor, type Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import { modelRef, type ModelRef } from '#shared/models/model-ref.ts'
import type { ProjectModel3D } from '#shared/projects/project-assets.ts'
import type { Model3DJournal } from '../../media/jobs/model3d-journal.ts'
import type { Model3DGenerationError } from '../../media/media-error.ts'
import { inspectModel3D } from '../../media/model3d/glb/index.ts'
import type { GeneratedModel3D } from '../../media/model3d/model3d.ts'
import type { ProviderModels3D } from '../../media/model3d/provider-models3d.ts'
import { validate3DOptions, validateOperationOptions } from './model3d-options.ts'
import { mediaName, PartialRunError, type RunContent } from './run-store.ts'
import {
  isIntegerWithin,
  isPromptImage,
  isText,
  refuse,
  type Execution,
  type ToolRequest,
} from './tool-request.ts'

/**
 * `animate` is left out on purpose of the check: `generateModel3D` refuses it, and
 * `animateModel3D` handles it with inputs of its own.
 */
export const MODEL3D_GENERATIONS = ['image', 'text', 'retexture', 'remesh'] as const
export const MAX_CHARACTER_HEIGHT_METERS = 100
const MAX_MESHY_RIG_TRIANGLES = 300_000
const MAX_ACTION_ID_LENGTH = 120

export type Model3DGenerator = Pick<ProviderModels3D, 'generate' | 'animate' | 'resolveOperationModel'>

export interface Model3DExecution extends Execution {
  /**
   * Handed to the generator as `execution`, beside the run's own `journal`. The two are different
   * journals and must not be swapped.
   */
  stages: Model3DJournal
  generatorFor: (model: ModelRef | undefined, operation: Model3DOperation) => Promise<Model3DGenerator>
}

export async function generateModel3D(request: ToolRequest, run: Model3DExecution): Promise<RunContent> {
  // The path is taken out of what goes to the generator, which gets the model's bytes as `source`
  // instead.
  const { sourcePath, ...settings } = request
  const { operation = 'image', images, options } = request
  if (!isOneOf(MODEL3D_GENERATIONS, operation)) refuse('Unknown 3D operation')
  if (request.prompt !== undefined && typeof request.prompt !== 'string') refuse('3D prompt must be a string')
  validate3DOptions(options)

  const generator = await run.generatorFor(request.model, operation)
  // The entry gives the concrete model even when the request names none; its limits and protocol
  // drive the checks below.
  const entry = await generator.resolveOperationModel(request.model, operation)
  if (!entry) refuse('The selected model does not support this 3D operation')
  // An empty list passes here, a missing one doesn't; `checkInputs` decides whether pictures are
  // needed. With a limit of 4 in the catalog, two pictures are fine for `image` but refused for
  // `retexture`, which takes one at most.
  if (
    !Array.isArray(images) ||
    images.length > (operation === 'retexture' ? 1 : entry.maxReferenceImages) ||
    !images.every((image) => isPromptImage(image, ['image/png', 'image/jpeg']))
  )
    refuse('Invalid 3D reference images')
  // The prompt is trimmed first, so one of spaces only counts as no prompt.
  checkInputs(operation, trimmedText(request.prompt) !== '', images.length > 0)
  checkSettings(operation, entry, request)
  const takesSource = operation === 'retexture' || operation === 'remesh'
  // A source that would go unused is refused rather than silently ignored. The opposite case, a
  // missing source for retexture or remesh, is refused in `sourceModel`.
  if (!takesSource && sourcePath !== undefined) refuse('Generation does not accept a source model')
  const source = takesSource ? await sourceModel(sourcePath, run) : undefined

  const model = modelRef(entry)
  const { stages: execution, journal, signal } = run
  // `images` and the resolved `model` come after the spread, so they replace what the request
  // held.
  const generated = await generator.generate(
    { ...settings, images, model, ...(source && { source: source.bytes }), execution, journal },
    signal,
  )
  // The first reference picture serves as the preview; without pictures, as in text generation,
  // there is none.
  const [first] = images
  return {
    model,
    files: await modelFiles(generated, source, { provider: model.provider, operation }),
    ...(generated.missing && { missing: generated.missing }),
    preview: first && { bytes: Buffer.from(first.data, 'base64'), mediaType: first.mediaType },
  }
}

export async function animateModel3D(request: ToolRequest, run: Model3DExecution): Promise<RunContent> {
  const { path, actionIds, heightMeters, model, options } = request
  if (!isText(path)) refuse('Choose a 3D model to animate')
  if (!isActionList(actionIds)) refuse(`Choose 1 to ${MAX_ANIMATION_ACTIONS} different animations`)
  if (heightMeters !== undefined && !isHeight(heightMeters))
    refuse('Character height must be a positive number of meters')
  validate3DOptions(options)

  const generator = await run.generatorFor(model, 'animate')
  // The source is read and inspected before the provider is asked for anything, as the rigging
  // check below needs its texture and triangle count.
  const source = await sourceModel(path, run)
  const connection = await generator.resolveOperationModel(model, 'animate')
  if (!connection) refuse('Choose an available animation provider')
  validateOperationOptions('animate', connection.protocol, options)
  // The limit is inclusive and holds for this protocol only: 300,000 triangles pass, 300,001
  // don't. A model without texture is refused at any size.
  if (connection.protocol === 'meshy' && (!source.textured || source.triangles > MAX_MESHY_RIG_TRIANGLES))
    refuse(
      `Meshy rigging requires a textured model with at most ${MAX_MESHY_RIG_TRIANGLES} triangles. Retexture or remesh the model first.`,
    )

  const { stages: execution, journal, signal } = run
  const { bytes, forwardAxis } = source
  // Here `model` is the source's bytes and `providerModel` the chosen model, unlike in `generate`,
  // where `model` is the chosen one. Unset fields such as the height are dropped instead of passed
  // as undefined.
  const generated = await generator.animate(
    definedOnly({
      model: bytes,
      actionIds,
      providerModel: model,
      options,
      forwardAxis,
      execution,
      journal,
      heightMeters,
    }),
    signal,
  )
  // The provider is taken from the resolved connection, while the returned `model` is the
  // request's own.
  const files = await modelFiles(generated, source, { provider: connection.provider, operation: 'animate' })
  return { model, files, ...(generated.missing && { missing: generated.missing }) }
}

/**
 * Settles which of prompt and pictures an operation takes: `image` pictures only, `text` a prompt
 * only, `retexture` at least one of them, `remesh` neither.
 */
function checkInputs(operation: Model3DOperation, hasPrompt: boolean, hasImages: boolean) {
  if (operation === 'image' && hasPrompt) refuse('Use text generation for a prompt')
  if (operation === 'image' && !hasImages) refuse('Provide at least one reference image')
  if (operation === 'text' && (!hasPrompt || hasImages)) refuse('Text-to-3D needs a prompt without images')
  if (operation === 'retexture' && !hasPrompt && !hasImages) refuse('Add a texture prompt or reference image')
  if (operation === 'remesh' && (hasPrompt || hasImages)) refuse('Remesh takes a model and face count only')
}

function checkSettings(operation: Model3DOperation, entry: Model3DCatalogEntry, request: ToolRequest) {
  const { targetPolycount, texture, pbr, options } = request
  // Remesh has a range of its own. For retexture the face count isn't checked at all, and an unset
  // count passes for every operation.
  const { min, max } = operation === 'remesh' ? remeshPolycountFor(entry) : entry.polycount
  if (
    operation !== 'retexture' &&
    targetPolycount !== undefined &&
    !isIntegerWithin(targetPolycount, min, max)
  )
    refuse(`3D poly count must be between ${min} and ${max}`)
  if (![texture, pbr].every((flag) => flag === undefined || typeof flag === 'boolean'))
    refuse('Texture and PBR must be booleans')
  // What options are allowed depends on the protocol, so this can run only after the entry is
  // resolved.
  validateOperationOptions(operation, entry.protocol, options)
}

/**
 * Loads a project's GLB with its inspection results, among them `textured` and `triangles`. A file
 * that can't be inspected throws here, before any provider call.
 */
async function sourceModel(path: string | undefined, { projectFile }: Execution) {
  if (!isText(path)) refuse('Choose a source GLB model')
  const { contentType, absolutePath, model3d } = await projectFile(path)
  if (contentType !== 'model/gltf-binary') refuse('Only GLB models are supported')
  const bytes = await readFile(absolutePath)
  return { bytes, forwardAxis: model3d?.forwardAxis, ...(await inspectModel3D(bytes)) }
}

async function modelFiles(
  { bytes: model, apart = [], mediaType, metadata }: GeneratedModel3D,
  source: Pick<ProjectModel3D, 'forwardAxis'> | undefined,
  origin: Pick<ProjectModel3D, 'provider' | 'operation'>,
) {
  // The axis that the provider reports wins; otherwise the result takes over that of its source.
  const forwardAxis = metadata?.forwardAxis ?? source?.forwardAxis
  // With two separate models the names are `model.glb`, `model-2.glb` and `model-3.glb`.
  const files = [model, ...apart].map((bytes, index) => {
    return { name: index === 0 ? 'model.glb' : `model-${index + 1}.glb`, mediaType, bytes }
  })
  const inspected = files.map(async (file) => {
    // A failure on the main model ends the run but hands over all files in the error. For a
    // separate model the handler returns undefined, so the file is kept, just without inspection
    // results.
    const inspection = await inspectModel3D(file.bytes).catch((cause: Model3DGenerationError) => {
      // Another program may well open a model that the glTF library refuses, and it is paid for.
      if (file === files[0]) throw new PartialRunError({ files }, Object.assign(cause, { isUnfetched: true }))
    })
    // The main model gets no title, so saving falls back to its file name. A separate one is named
    // after its first animation, with the file name passed along as the alternative.
    const title = file === files[0] ? undefined : mediaName(inspection?.animations[0] ?? '', file.name)
    return definedOnly({ ...file, title, model3d: definedOnly({ forwardAxis, ...origin, ...inspection }) })
  })
  return Promise.all(inspected)
}

/**
 * Checks length, duplicates and then the ids themselves. `[3, 3]` fails because its set has size 1
 * against length 2, whereas `3` and `'3'` count as different. Numbers must be whole and not
 * negative, strings at most 120 characters long.
 */
function isActionList(ids: unknown): ids is (number | string)[] {
  return (
    Array.isArray(ids) &&
    isIntegerWithin(ids.length, 1, MAX_ANIMATION_ACTIONS) &&
    new Set(ids).size === ids.length &&
    ids.every((id) => isIntegerWithin(id, 0, Infinity) || isText(id, MAX_ACTION_ID_LENGTH))
  )
}

function isHeight(meters: number) {
  // `Number.isFinite` also turns away NaN and, despite the declared type, a string such as `'2'`.
  // Zero fails, 100 passes and 100.5 fails.
  return Number.isFinite(meters) && meters > 0 && meters <= MAX_CHARACTER_HEIGHT_METERS
}
