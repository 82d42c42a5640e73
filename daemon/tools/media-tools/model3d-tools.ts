/*
 * Defines the two 3D tools: one makes, retextures or remeshes a model, the other rigs and animates
 * one. Both refuse early when 3D is off, then give makeMedia a settings callback that merges the
 * call's input with the node being redone, and word the result through madeResult. What may be
 * carried over from the node differs by setting: some values depend on the operation, others on
 * the provider or the rig. The animation tool also looks up its actions in the provider's library
 * before it places anything.
 */
import Type from 'typebox'
import { model3DOptions } from '#shared/canvas/canvas-node-params.ts'
import type { CanvasNodeData } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { MODEL_3D_OPTION_PROPERTIES } from '#shared/canvas/schemas/node-data-schemas.ts'
import { MODEL_3D_MIN_POLYCOUNT } from '#shared/core/contracts.ts'
import { definedOnly } from '#shared/core/record.ts'
import {
  DEFAULT_ANIMATION_ACTION_IDS,
  DEFAULT_CHARACTER_HEIGHT_METERS,
  MAX_ANIMATION_ACTIONS,
  MODEL_3D_MAX_POLYCOUNT,
  MODEL_3D_MAX_REFERENCE_IMAGES,
  normalizeModel3DConfig,
} from '#shared/media/generation-config.ts'
import type { AnimationAction } from '#shared/media/model3d/model3d-operations.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { apartNotice } from '../runner/media-generation.ts'
import { MAX_CHARACTER_HEIGHT_METERS, MODEL3D_GENERATIONS } from '../runner/model3d-kinds.ts'
import { defineTool } from '../tool-definition.ts'
import type { NodeSettings, Placement } from './canvas-run.ts'
import {
  keepsProvider,
  madeResult,
  mediaModelParameter,
  placement,
  type GenerationContext,
} from './make-media.ts'

/** The starter set of a library whose ids are texts. */
const STARTER_ACTION_NAMES = ['Idle', 'Walk', 'Run', 'Jump', 'Slash', 'Hurt', 'Fall', 'March']
/**
 * Limits the suggestions in the error for an unknown animation.
 */
const MAX_SIMILAR_NAMES = 8

/**
 * Taken from the schema of the stored node, so the tool accepts the same values as the node that
 * will hold them.
 */
const { pose, textureQuality, rigModel, rigType } = MODEL_3D_OPTION_PROPERTIES
const TRIPO_ONLY = { description: 'Tripo only' }
const optionalText = (description: string) => Type.Optional(Type.String({ description }))

export const rigParameters = {
  rigModel: Type.Optional(Type.Enum(rigModel.enum, TRIPO_ONLY)),
  rigType: Type.Optional(Type.Enum(rigType.enum, TRIPO_ONLY)),
}

/**
 * Nearly all fields are optional, since leaving one out means keeping the node's value. The
 * polycount limits here are those of all models together; the chosen model's own range is checked
 * in modelSettings.
 */
const ModelInput = Type.Object({
  operation: Type.Optional(Type.Enum(MODEL3D_GENERATIONS, { description: 'Defaults to image' })),
  imagePath: optionalText(
    'Path to a PNG, JPEG or WebP reference; required for image generation and Hyper3D retexture',
  ),
  imagePaths: Type.Optional(
    Type.Array(Type.String(), {
      maxItems: MODEL_3D_MAX_REFERENCE_IMAGES,
      description: 'Multiple generation views, instead of imagePath',
    }),
  ),
  prompt: optionalText('Object description for text generation, or material/style description for retexture'),
  sourcePath: optionalText('Source GLB path for retexture/remesh'),
  targetPolycount: Type.Optional(
    Type.Integer({ minimum: MODEL_3D_MIN_POLYCOUNT, maximum: MODEL_3D_MAX_POLYCOUNT }),
  ),
  texture: Type.Optional(Type.Boolean()),
  pbr: Type.Optional(Type.Boolean()),
  options: Type.Optional(Type.Object({ pose, textureModel: Type.Optional(Type.String()), textureQuality })),
  model: Type.Optional(mediaModelParameter()),
  ...placement,
})

/**
 * Unlike ModelInput it requires the model's path, also when a node is redone, so the source is
 * always taken from the call.
 */
const AnimationInput = Type.Object({
  modelPath: Type.String({ description: 'Path to a GLB model in the current project workspace' }),
  model: Type.Optional(mediaModelParameter()),
  ...rigParameters,
  animateInPlace: Type.Optional(Type.Boolean(TRIPO_ONLY)),
  actions: Type.Optional(
    Type.Array(Type.String({ minLength: 1 }), {
      minItems: 1,
      maxItems: MAX_ANIMATION_ACTIONS,
      description:
        'Animation names from the provider library, such as Idle, Casual Walk, Run Fast, Regular Jump, Attack, Hit Reaction, or Dead. Defaults to that set.',
    }),
  ),
  heightMeters: Type.Optional(
    Type.Number({
      exclusiveMinimum: 0,
      maximum: MAX_CHARACTER_HEIGHT_METERS,
      description: 'Approximate character height in meters; defaults to 1.7',
    }),
  ),
  ...placement,
})
type AnimationInput = Type.Static<typeof AnimationInput>

export function model3DTools(context: GenerationContext) {
  return [generate3DAsset(context), animate3DAsset(context)]
}

function generate3DAsset(context: GenerationContext) {
  const { models, makeMedia, onBoard, sourcesFirst } = context
  return defineTool({
    name: 'generate_3d_asset',
    label: 'Generate 3D Asset',
    description: `Generate a GLB from images or text, retexture a source GLB, or remesh it with Meshy/Tripo. Choose an available 3D model connection. Hyper3D retexture requires a source model and one image; Meshy/Tripo accept one image or a texture prompt. Cloud supports image generation only.${onBoard}${sourcesFirst}`,
    parameters: ModelInput,
    async execute(_callId, input, signal) {
      signal?.throwIfAborted()
      // Asked here as well as in makeMedia, so that a call is refused before any path or model is
      // looked up.
      models.assertOn('3d')
      if (input.imagePath && input.imagePaths) throw new Error('Use imagePath or imagePaths, not both')
      const made = await makeMedia('model-3d', input, modelSettings(context, input), signal)
      return madeResult(made, 'model', `Generated 3D model saved to ${made.path}`)
    },
  })
}

/**
 * Returns a callback instead of data, because the node's present settings and the way to make
 * references are only there once makeMedia's route calls it.
 */
function modelSettings(
  { project, runner }: GenerationContext,
  input: Type.Static<typeof ModelInput>,
): NodeSettings<'model-3d'> {
  return async (reference, current) => {
    const operation = input.operation ?? current?.operation ?? 'image'
    // The inputs of another operation would be refused.
    const kept = (current?.operation ?? 'image') === operation ? current : undefined
    // The call gives a path that has to become a reference; what the node holds is one already.
    const source = input.sourcePath ? await reference(input.sourcePath) : kept?.source
    const { ref, model } = await runner.model3D(operation, input.model ?? current?.model, project.id)
    // Options in the call replace the node's as a set and aren't merged with them. The node's are
    // used only if the call sets none and the provider stays the same.
    const options = model3DOptions(input.options ?? {}) ?? keptOptions(kept, ref)
    // Read from current and not from kept, so these settings outlast a change of operation: a
    // chair generated with 5000 polygons is also remeshed to 5000.
    const asked = {
      model: ref,
      targetPolycount: input.targetPolycount ?? current?.params.targetPolycount,
      texture: input.texture ?? current?.params.texture,
      pbr: input.pbr ?? current?.params.pbr,
    }
    const { targetPolycount, texture, pbr } = normalizeModel3DConfig(asked, model, operation)
    // Normalizing can move the number into the model's range. A number that the call asked for,
    // such as 48, is refused then, but one inherited from the node is quietly adjusted.
    if (input.targetPolycount !== undefined && input.targetPolycount !== targetPolycount)
      throw new Error(
        `targetPolycount ${input.targetPolycount} is outside what this model makes; inspect_media_models lists its range`,
      )

    // An empty imagePaths still counts as given, so it clears the node's images instead of keeping
    // them.
    const paths = input.imagePaths ?? (input.imagePath ? [input.imagePath] : undefined)
    // promptSource describes the node's own prompt, so it goes as soon as the call brings a new
    // one.
    return definedOnly({
      operation,
      prompt: input.prompt ?? kept?.prompt,
      promptSource: input.prompt === undefined ? kept?.promptSource : undefined,
      source,
      model: ref,
      params: { targetPolycount, texture, pbr, ...options },
      images: paths ? await Promise.all(paths.map(reference)) : (kept?.images ?? []),
    })
  }
}

function animate3DAsset(context: GenerationContext) {
  const { project, models, makeMedia, onBoard } = context
  return defineTool({
    name: 'animate_3d_asset',
    label: 'Animate 3D Asset',
    description: `Rig a project GLB and bake preset animation clips using Meshy or Tripo (including explicitly enabled compatible connections). Meshy needs a textured humanoid up to 300k triangles, facing +Z. Tripo checks riggability and supports humanoid v1, creature v2.5, or v3 rigs (recommended for humanoids). Actions belong to the selected provider and rig version.${onBoard}`,
    parameters: AnimationInput,
    async execute(_callId, input, signal) {
      signal?.throwIfAborted()
      models.assertOn('3d')
      // The file's type is checked before the library is asked for, so a picture passed by mistake
      // fails without a request to the provider.
      const { contentType } = await getWorkspaceMedia(project.workspacePath, input.modelPath)
      if (contentType !== 'model/gltf-binary') throw new Error('Only GLB models can be animated')

      // Chosen before makeMedia, so an unknown animation name is refused while nothing is on the
      // canvas.
      const { model, options, actionIds } = await chooseAnimation(context, input, signal)
      // The node's data comes first and the call's values override it. The model is spread in only
      // if there is one, as an undefined value would wipe the node's. The params are built anew,
      // so options that chooseAnimation dropped don't come back.
      const settings: NodeSettings<'animate-3d'> = async (reference, current) => {
        const heightMeters =
          input.heightMeters ?? current?.params.heightMeters ?? DEFAULT_CHARACTER_HEIGHT_METERS
        const source = await reference(input.modelPath)
        return {
          ...current,
          ...(model && { model }),
          params: { heightMeters, ...options },
          source,
          actionIds,
        }
      }
      const made = await makeMedia('animate-3d', input, settings, signal)
      // By the names that a game plays them by, which aren't those of the library.
      const clips = made.output.model3d?.animations?.join(', ') || 'none'
      // Some clips may have been saved as models of their own; the notice tells the agent where
      // they are.
      const apart = apartNotice(made.run)?.error
      const text = `Animated 3D model saved to ${made.path} with clips: ${clips}${apart ? `\n${apart}` : ''}`
      return madeResult(made, 'model', text)
    },
  })
}

/** Action ids belong to one provider and rig, so a node keeps its actions only while it keeps both. */
async function chooseAnimation(
  context: GenerationContext,
  input: AnimationInput,
  signal: AbortSignal | undefined,
) {
  const current = await animationNode(context, input)
  const { rigModel, rigType, animateInPlace } = input
  // Only the rig settings that the call really gave, since their number decides below whether the
  // node's actions may stay.
  const rig = definedOnly({ rigModel, rigType, animateInPlace })
  const model = input.model ?? current?.model
  // The call's rig settings come last and win. The library is asked for with the merged options,
  // as its actions depend on the rig.
  const options = { ...keptOptions(current, model), ...rig }
  const library = await context.runner.animationActions(model, options, signal)

  // Naming any model drops the node's actions, even if it is the same model again.
  const kept = input.model || Object.keys(rig).length > 0 ? undefined : current?.actionIds
  const named = input.actions?.map((name) => findAnimationAction(library, name).id)
  // Named actions go before the node's own, and those before the starter set. The Set removes
  // repeats: "walk" and " WALK " give one id.
  return { model, options, actionIds: [...new Set(named ?? kept ?? starterActions(library))] }
}

/**
 * Undefined when there is no node or the provider changes, because options such as the pose or rig
 * type are particular to a provider.
 */
function keptOptions(
  node: CanvasNodeData<'model-3d' | 'animate-3d'> | undefined,
  model: ModelRef | undefined,
) {
  return node && keepsProvider(node, model) ? model3DOptions(node.params) : undefined
}

/**
 * Gives undefined without a nodeId, without a canvas and for a node of another type, so the choice
 * of actions then goes on as for a new node.
 */
async function animationNode(
  { project, canvas }: GenerationContext,
  { boardId, nodeId }: Placement,
): Promise<CanvasNodeData<'animate-3d'> | undefined> {
  const node = nodeId === undefined ? undefined : await canvas?.node(project.id, boardId, nodeId)
  return node?.type === 'animate-3d' ? node.data : undefined
}

function starterActions(library: AnimationAction[]) {
  // The first id tells which sort of library this is. An empty one takes the other path and yields
  // no actions.
  if (typeof library[0]?.id === 'string')
    return library.filter(({ name }) => STARTER_ACTION_NAMES.includes(name)).map(({ id }) => id)
  // Keeps the order of the default ids and skips those that this library doesn't offer.
  return DEFAULT_ANIMATION_ACTION_IDS.filter((id) => library.some((action) => action.id === id))
}

/**
 * Only a full name matches, apart from case and outer spaces. A partial match is never used for
 * generating, just suggested in the error.
 */
function findAnimationAction(library: AnimationAction[], name: string) {
  const wanted = name.trim().toLowerCase()
  const found = library.find((action) => action.name.toLowerCase() === wanted)
  if (found) return found
  // Any one word is enough for a suggestion: "slow walk" is split into "slow" and "walk", and the
  // second finds Walk. A blank name has no words and gets no suggestions.
  const words = wanted.split(/\s+/).filter(Boolean)
  const similar = library
    .map((action) => action.name)
    .filter((each) => words.some((word) => each.toLowerCase().includes(word)))
    .slice(0, MAX_SIMILAR_NAMES)
  throw new Error(
    `Unknown animation "${name}".${similar.length > 0 ? ` Similar names: ${similar.join(', ')}.` : ''}`,
  )
}
