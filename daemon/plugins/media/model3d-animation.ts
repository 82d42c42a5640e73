import { sizeText } from '#shared/core/limit-text.ts'
import { definedOnly } from '#shared/core/record.ts'
import { MAX_ANIMATION_ACTIONS } from '#shared/media/generation-config.ts'
import type { ForwardAxis } from '#shared/media/model3d/model3d-catalog.ts'
import type { PluginProcessingModel3D } from '#shared/plugins/manifest/media-schema.ts'
import { Model3DGenerationError } from '../../media/media-error.ts'
import { inspectModel3D, mergeAnimationClips, modelFacingPositiveZ } from '../../media/model3d/glb/index.ts'
import {
  MAX_MODEL_BYTES,
  type GeneratedModel3D,
  type Model3DAnimationInput,
} from '../../media/model3d/model3d.ts'
import { isActionId } from './animation-library.ts'
import { produce } from './generation/index.ts'
import type { AdapterOutput } from './generation/step-answer.ts'
import { downloadModel3D, GLB, isAxis, model3DResult, requestIdOf } from './model3d-results.ts'
import type { ProviderNeeds } from './needs.ts'
import type { AdapterNetwork } from './network/index.ts'
import { MediaInputFiles } from './network/input-files.ts'
import { modelData, type MediaProviderItem } from './provider-items.ts'

/** All batches of one animation together. */
const MAX_BATCH_BYTES = 200 * 1024 * 1024
const MODEL_SIZE = sizeText(MAX_MODEL_BYTES)
const MESHY_MAX_TRIANGLES = 300_000

interface Animator {
  item: MediaProviderItem
  processing: PluginProcessingModel3D
}

/** Has the person's model rigged and animated. The clips may come in several files, which become one. */
export async function animateModel3D(
  needs: ProviderNeeds,
  { item, processing }: Animator,
  input: Model3DAnimationInput,
  signal?: AbortSignal,
): Promise<GeneratedModel3D> {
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
  const generation = {
    item,
    kind: '3d',
    Failure: Model3DGenerationError,
    input: start,
    signal,
    journal,
    files,
    outputLimit: MAX_ANIMATION_ACTIONS,
  } as const
  return produce(needs, generation, async (outputs, stopped) => {
    const axis = commonAxis(outputs, source.forwardAxis)
    const requestIds = outputs.flatMap((output) => requestIdOf(output) ?? [])
    const batches = await downloadBatches(needs.network, item, outputs, stopped)
    const { bytes: merged, apart } = await mergeAnimationClips(batches)
    if (merged.length > MAX_MODEL_BYTES)
      throw new Model3DGenerationError(`Merged animation exceeds ${MODEL_SIZE}`, 413)
    if (apart.length === 0 && (await inspectModel3D(merged)).animations.length < actionIds.length)
      throw new Model3DGenerationError('The plugin returned fewer animation clips than requested')
    return { ...model3DResult(merged, axis, requestIds.join(',') || undefined), apart }
  })
}

/** The model to animate, facing the way that the vendor expects. */
async function animationSource(processing: PluginProcessingModel3D, input: Model3DAnimationInput) {
  const { model, actionIds, heightMeters, forwardAxis } = input
  if (model.length === 0 || model.length > MAX_MODEL_BYTES)
    throw new Model3DGenerationError(`The source GLB must be between 1 byte and ${MODEL_SIZE}`, 413)
  const isChoice =
    actionIds.length >= 1 &&
    actionIds.length <= MAX_ANIMATION_ACTIONS &&
    new Set(actionIds).size === actionIds.length &&
    actionIds.every(isActionId)
  if (!isChoice) throw refusal(`Choose 1 to ${MAX_ANIMATION_ACTIONS} different animations`)
  if (heightMeters !== undefined && !(heightMeters > 0 && heightMeters <= 100))
    throw refusal('Character height must be between 0 and 100 meters')
  const { textured, triangles } = await inspectModel3D(model)
  if (processing.optionProfile === 'meshy' && (!textured || triangles > MESHY_MAX_TRIANGLES))
    throw refusal(`Meshy rigging requires a textured model with at most ${MESHY_MAX_TRIANGLES} triangles`)

  const { animationSourceAxis } = processing
  if (!animationSourceAxis) return { bytes: model, forwardAxis }
  const bytes = await modelFacingPositiveZ(model, forwardAxis)
  if (bytes.length > MAX_MODEL_BYTES)
    throw new Model3DGenerationError(`The normalized source GLB exceeds ${MODEL_SIZE}`, 413)
  return { bytes, forwardAxis: animationSourceAxis }
}

/** Which way all the batches face: as they say, else as the source does. */
function commonAxis(outputs: AdapterOutput[], sourceAxis: ForwardAxis | undefined): ForwardAxis | undefined {
  const [axis, ...others] = new Set(outputs.map(({ forwardAxis = sourceAxis }) => forwardAxis))
  if (others.length === 0 && (axis === undefined || isAxis(axis))) return axis
  throw new Model3DGenerationError('The plugin returned inconsistent animation axes')
}

async function downloadBatches(
  network: AdapterNetwork,
  item: MediaProviderItem,
  outputs: AdapterOutput[],
  signal: AbortSignal,
): Promise<Buffer[]> {
  const batches: Buffer[] = []
  let left = MAX_BATCH_BYTES
  for (const output of outputs) {
    if (left === 0)
      throw new Model3DGenerationError(`Animation results exceed ${sizeText(MAX_BATCH_BYTES)}`, 413)
    const maxBytes = Math.min(MAX_MODEL_BYTES, left)
    const batch = await downloadModel3D(network, item, output, { maxBytes, signal })
    left -= batch.length
    const { rigged, animations } = await inspectModel3D(batch)
    if (!rigged || animations.length === 0)
      throw new Model3DGenerationError('The plugin returned a model without rigged animation clips')
    batches.push(batch)
  }
  signal.throwIfAborted()
  return batches
}

function refusal(message: string) {
  return new Model3DGenerationError(message, 400)
}
