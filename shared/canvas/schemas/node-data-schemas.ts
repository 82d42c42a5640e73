import Type from 'typebox'
import {
  AGENT_REASONING_LEVELS,
  IMAGE_ASPECT_RATIOS,
  IMAGE_MAX_REFERENCE_IMAGES,
  IMAGE_RESOLUTIONS,
  MODEL_3D_MIN_POLYCOUNT,
  VIDEO_ASPECT_RATIOS,
  VIDEO_REFERENCE_MODES,
  VIDEO_RESOLUTIONS,
} from '#shared/core/contracts.ts'
import { AUDIO_KINDS } from '#shared/media/audio/audio-kinds.ts'
import { AUDIO_SETTINGS_PROPERTIES } from '#shared/media/audio/audio-schema.ts'
import { AUDIO_PROMPT_MAX_LENGTH } from '#shared/media/audio/audio.ts'
import {
  MAX_ANIMATION_ACTIONS,
  MODEL_3D_MAX_POLYCOUNT,
  MODEL_3D_MAX_REFERENCE_IMAGES,
} from '#shared/media/generation-config.ts'
import { MAX_MODEL_ID_LENGTH } from '#shared/models/model-id.ts'
import { MAX_CANVAS_NAME_LENGTH, MAX_TEXT_NODE_REFERENCES } from '../canvas-limits.ts'
import { CanvasId, closed, Identifier } from './value-schemas.ts'

const SETTING_KEY = '^[a-z][a-zA-Z0-9]{0,63}$'
const SLUG = '[a-z0-9]+(?:-[a-z0-9]+)*'
const PROJECT_PATH = String.raw`^(?!/)(?![A-Za-z]:)(?!.*(?:^|/)\.{0,2}(?:/|$))(?!.*\\).+`

export const LibraryReference = Type.Object({ type: Type.Literal('library'), assetId: Identifier }, closed)
export const NodeReference = Type.Object({ type: Type.Literal('node'), nodeId: Identifier }, closed)
const Reference = Type.Union([LibraryReference, NodeReference])
const NodeReferences = Type.Array(NodeReference, { maxItems: MAX_TEXT_NODE_REFERENCES, uniqueItems: true })

const Flag = Type.Optional(Type.Literal(true))
const ModelId = Type.String({ minLength: 1, maxLength: MAX_MODEL_ID_LENGTH })
const model = Type.Optional(Type.Object({ provider: Identifier, id: ModelId }, closed))
const promptSource = Type.Optional(NodeReference)
const assetId = Type.Optional(Identifier)
const settings = { ...closed, description: "Settings for the node's model." }

const TextParams = Type.Object(
  {
    reasoningLevel: Type.Optional(Type.Enum(AGENT_REASONING_LEVELS)),
    nativeReasoningLevel: Type.Optional(
      Type.String({
        minLength: 1,
        maxLength: 100,
        description: "A coding agent model's own effort, instead of reasoningLevel.",
      }),
    ),
  },
  settings,
)

const ImageSize = Type.Object(
  { resolution: Type.Enum(IMAGE_RESOLUTIONS), aspectRatio: Type.Enum(IMAGE_ASPECT_RATIOS) },
  {
    maxProperties: 18,
    propertyNames: { pattern: SETTING_KEY },
    additionalProperties: Type.Union([Type.String(), Type.Number(), Type.Boolean()]),
    description:
      "resolution and aspectRatio, then the selected model's own settings by key, as inspect_media_models lists them; only those changed from their defaults.",
  },
)
const ImageParams = Type.Unsafe<Type.Static<typeof ImageSize> & Record<string, string | number | boolean>>(
  ImageSize,
)

const VideoParams = Type.Object(
  {
    resolution: Type.Enum(VIDEO_RESOLUTIONS),
    aspectRatio: Type.Enum(VIDEO_ASPECT_RATIOS),
    duration: Type.Integer({ minimum: 1, maximum: 30 }),
  },
  settings,
)

const AudioParams = Type.Object(
  {
    ...AUDIO_SETTINGS_PROPERTIES,
    // Requests take whole numbers, but speech nodes stored fractional speeds.
    speed: Type.Optional(Type.Number({ minimum: -50, maximum: 100 })),
    durationSeconds: Type.Optional(Type.Number({ minimum: 0.1, maximum: 600 })),
    loop: Type.Optional(Type.Boolean()),
    instrumental: Type.Optional(Type.Boolean()),
  },
  settings,
)

export const MODEL_3D_OPTION_PROPERTIES = {
  pose: Type.Optional(Type.Enum(['a-pose', 't-pose'])),
  textureModel: Type.Optional(Identifier),
  textureQuality: Type.Optional(Type.Enum(['fast', 'standard', 'detailed', 'extreme'])),
  rigModel: Type.Optional(Type.Enum(['v1.0-20240301', 'v2.5-20260210', 'v3.0-20260909'])),
  rigType: Type.Optional(Type.Enum(['biped', 'quadruped', 'hexapod', 'octopod', 'serpentine', 'aquatic'])),
  animateInPlace: Type.Optional(Type.Boolean()),
}

const Model3DParams = Type.Object(
  {
    targetPolycount: Type.Integer({ minimum: MODEL_3D_MIN_POLYCOUNT, maximum: MODEL_3D_MAX_POLYCOUNT }),
    texture: Type.Boolean(),
    pbr: Type.Boolean(),
    ...MODEL_3D_OPTION_PROPERTIES,
  },
  settings,
)

const AnimationParams = Type.Object(
  { heightMeters: Type.Number({ exclusiveMinimum: 0, maximum: 100 }), ...MODEL_3D_OPTION_PROPERTIES },
  settings,
)

/** The members of each node type's `data`, in the order in which the board schema lists the types. */
export const NODE_DATA = {
  group: { name: Type.String({ minLength: 1, maxLength: MAX_CANVAS_NAME_LENGTH }) },
  table: { tableId: CanvasId },
  file: {
    path: Type.String({
      minLength: 1,
      maxLength: 1000,
      pattern: PROJECT_PATH,
      description: 'Project-relative path of a file that is not a document, table or media asset.',
    }),
    directory: Type.Optional(Type.Literal(true, { description: 'The path is a folder.' })),
  },
  document: { documentId: Identifier, references: Type.Optional(NodeReferences) },
  text: {
    text: Type.String(),
    instruction: Type.String(),
    model,
    params: Type.Optional(TextParams),
    references: Type.Optional(NodeReferences),
  },
  image: {
    prompt: Type.String(),
    params: ImageParams,
    images: Type.Array(Reference, { maxItems: IMAGE_MAX_REFERENCE_IMAGES }),
    backgroundRemoval: Flag,
    transparentBackground: Flag,
    generationMode: Type.Optional(Type.Enum(['character-asset', 'continuous-actions', 'all-actions'])),
    promptSource,
    model,
    assetId,
  },
  video: {
    prompt: Type.String(),
    params: VideoParams,
    references: Type.Array(Reference, { maxItems: 30 }),
    promptSource,
    model,
    referenceMode: Type.Optional(Type.Enum(VIDEO_REFERENCE_MODES)),
    referenceMentions: Type.Optional(keyedBy('^Image[1-9][0-9]*$', Reference)),
    assetId,
  },
  audio: {
    prompt: Type.String({ maxLength: AUDIO_PROMPT_MAX_LENGTH }),
    kind: Type.Optional(Type.Enum(AUDIO_KINDS)),
    promptSource,
    model,
    params: Type.Optional(AudioParams),
    assetId,
  },
  'model-3d': {
    params: Model3DParams,
    images: Type.Array(Reference, { maxItems: MODEL_3D_MAX_REFERENCE_IMAGES }),
    operation: Type.Optional(Type.Enum(['image', 'text', 'retexture', 'remesh'])),
    prompt: Type.Optional(Type.String()),
    source: Type.Optional(Reference),
    promptSource,
    model,
    assetId,
  },
  'animate-3d': {
    params: AnimationParams,
    actionIds: Type.Array(Type.Union([Type.Integer({ minimum: 0 }), Identifier]), {
      maxItems: MAX_ANIMATION_ACTIONS,
      uniqueItems: true,
    }),
    source: Type.Optional(Reference),
    model,
    assetId,
  },
  plugin: {
    node: Type.String({
      maxLength: 200,
      pattern: `^${SLUG}/${SLUG}:${SLUG}$`,
      description: "publisher/name:node of the plugin's canvas node.",
    }),
    params: keyedBy(
      SETTING_KEY,
      Type.Union([Type.String({ maxLength: 4000 }), Type.Number(), Type.Boolean()]),
      { maxProperties: 16 },
    ),
    inputs: keyedBy(SETTING_KEY, Type.Array(Reference, { maxItems: 14 }), { maxProperties: 8 }),
    assetId,
    text: Type.Optional(Type.String({ maxLength: 100_000 })),
  },
  asset: { assetId: Identifier, mediaType: Type.Enum(['image', 'video', 'audio', 'model']) },
}

function keyedBy<Value extends Type.TSchema>(pattern: string, value: Value, options?: Type.TObjectOptions) {
  return Type.Record(Type.String({ pattern }), value, { ...closed, ...options })
}
