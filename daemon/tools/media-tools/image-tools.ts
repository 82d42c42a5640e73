/*
 * Makes images and removes backgrounds through canvas nodes. Each of the two generating tools
 * supplies a settings function that builds the node's data from the agent's input and, when a node
 * is redone, from what that node already holds; `makeMedia` receives it and gives back the
 * finished output, which becomes the tool's answer. Both kinds of work live in image nodes and are
 * told apart by `backgroundRemoval`, so each settings function refuses a node of the other kind. A
 * third tool lists the models that background removal accepts.
 */
import Type from 'typebox'
import { IMAGE_NODE_PARAM_NAMES, imageModelParams } from '#shared/canvas/canvas-node-params.ts'
import type { CanvasNodeData } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import {
  IMAGE_ASPECT_RATIOS,
  IMAGE_MAX_REFERENCE_IMAGES,
  IMAGE_RESOLUTIONS,
  IMAGE_SIZE_ASPECT_RATIOS,
  IMAGE_SIZES,
} from '#shared/core/contracts.ts'
import { definedOnly } from '#shared/core/record.ts'
import { DEFAULT_IMAGE_NODE_CONFIG } from '#shared/media/generation-config.ts'
import type { ToolRun } from '#shared/media/tool-run.ts'
import { defineTool, textResult } from '../tool-definition.ts'
import type { NodeSettings } from './canvas-run.ts'
import { madeResult, mediaModelParameter, placement, type GenerationContext } from './make-media.ts'

const ImageInput = Type.Object({
  prompt: Type.String({ description: 'A detailed description of the image to generate' }),
  imageModel: Type.Optional(mediaModelParameter()),
  size: Type.Optional(
    Type.Enum(IMAGE_SIZES, {
      description: 'Legacy output size. Do not combine with resolution or aspectRatio.',
    }),
  ),
  resolution: Type.Optional(
    Type.Enum(IMAGE_RESOLUTIONS, {
      description:
        'Output resolution. If omitted with an aspect ratio, Brivalto picks a compatible resolution. Do not combine with size.',
    }),
  ),
  aspectRatio: Type.Optional(
    Type.Enum(IMAGE_ASPECT_RATIOS, {
      description:
        'Output aspect ratio, for example 9:16 for portrait. If omitted with a resolution, Brivalto picks a compatible ratio. Do not combine with size.',
    }),
  ),
  params: Type.Optional(
    Type.Unsafe<Record<string, string | number | boolean>>({
      type: 'object',
      additionalProperties: { type: ['string', 'number', 'boolean'] },
      description:
        "Values for the model's own settings, by key, such as a camera view. inspect_media_models lists a model's settings under params; leave out a setting to use its default. Only for a model that lists settings.",
    }),
  ),
  imagePaths: Type.Optional(
    Type.Array(Type.String(), {
      minItems: 1,
      maxItems: IMAGE_MAX_REFERENCE_IMAGES,
      description:
        'Project images to use as references, such as a character to keep consistent. PNG, JPEG, WebP or GIF (its first frame).',
    }),
  ),
  ...placement,
})
/**
 * Shares its name with the schema and is derived from it, so a parameter added there reaches
 * `imageSettings` and `dimensions` with its type.
 */
type ImageInput = Type.Static<typeof ImageInput>

export function imageTools(context: GenerationContext) {
  return [generateImage(context), listBackgroundRemovalModels(context), removeImageBackground(context)]
}

/** Tells the agent that what was generated isn't quite what it asked for. */
export function pluginChangeNote({ pluginChanges = [], prompt }: ToolRun): string {
  if (pluginChanges.length === 0) return ''
  const changes = pluginChanges.map(
    ({ plugin, version, fields }) => `${plugin} ${version} (${fields.join(', ')})`,
  )
  // The full prompt is repeated only if a plugin changed it. A change to other fields is covered
  // by the list, where fields `prompt` and `size` of plugin `x` 1.0 read as `x 1.0 (prompt,
  // size)`.
  const used = pluginChanges.some(({ fields }) => fields.includes('prompt'))
    ? ` The prompt used was: ${prompt}`
    : ''
  return `\nPlugins in this project changed the request before it was generated: ${changes.join('; ')}.${used}`
}

function generateImage(context: GenerationContext) {
  const { models, makeMedia, onBoard, sourcesFirst } = context
  return defineTool({
    name: 'generate_image',
    label: 'Generate Image',
    description: `Generate an image using the project or global default model and save it into the current project workspace. Call inspect_media_models to check supported dimensions or compare alternatives when needed. A new call starts new work; after an uncertain failure, inspect the provider result before replacing a paid generation. Saved canvas or tool jobs can use their Retry action when the provider supports recovery.${onBoard}${sourcesFirst}`,
    parameters: ImageInput,
    async execute(_callId, input, signal) {
      signal?.throwIfAborted()
      models.assertOn('image')
      // The schema accepts each of these alone and can't express that they exclude each other, so
      // the combination is refused before any work starts.
      if (input.size && (input.resolution || input.aspectRatio))
        throw new Error('Image size cannot be combined with resolution or aspect ratio')

      const made = await makeMedia('image', input, imageSettings(context, input), signal)
      // A redone node keeps its own model, and a plugin may have chosen another.
      const used = { ...input, imageModel: made.run.model }
      // The image exists by now, so a failure to find out which options were ignored must not turn
      // the call into an error; the note is left out instead.
      const ignored = await models.ignoredImageOptions(used, signal).catch(() => [])
      const text = `Generated image saved to ${made.path}${pluginChangeNote(made.run)}`
      return madeResult(made, 'image', text, ignored)
    },
  })
}

function imageSettings({ project, runner }: GenerationContext, input: ImageInput): NodeSettings<'image'> {
  return async (reference, current) => {
    if (current?.backgroundRemoval)
      throw new Error(`Node ${input.nodeId} removes backgrounds; use remove_image_background for it`)
    // Given paths replace the references of a redone node as a whole. Without them the node keeps
    // its own, and a new node has none.
    const images = input.imagePaths
      ? await Promise.all(input.imagePaths.map(reference))
      : (current?.images ?? [])
    const { prompt, imageModel = current?.model } = input
    // The choice of dimensions only needs to know that there are pictures.
    const asked = {
      prompt,
      imageModel,
      ...dimensions(input, current),
      ...(images.length > 0 && { images: [] }),
    }
    const resolved = await runner.resolve('generate-image', asked, project.id)

    // `own` is spread last into `params` below, so a reserved key let through here could silently
    // overwrite a resolved value such as the aspect ratio.
    const reserved = IMAGE_NODE_PARAM_NAMES.find((key) => input.params && key in input.params)
    if (reserved) throw new Error(`${reserved} is its own argument, not one of params`)
    // Given params replace the stored ones and aren't merged: a node with settings a and b, redone
    // with just a, loses b. Without params the node's settings stay, unless the input names a
    // model. They were chosen for the node's earlier model, so the new request then starts from
    // none.
    const own = input.params ?? (current && !input.imageModel ? imageModelParams(current.params) : {})
    const params = {
      resolution: resolved.resolution ?? DEFAULT_IMAGE_NODE_CONFIG.resolution,
      aspectRatio: resolved.aspectRatio ?? DEFAULT_IMAGE_NODE_CONFIG.aspectRatio,
      ...own,
    }
    // The order matters: `current` comes first so that its other fields survive, and
    // `promptSource` is then cleared because the prompt given here takes the place of one linked
    // from another node.
    return definedOnly({
      ...current,
      promptSource: undefined,
      prompt,
      images,
      model: resolved.imageModel,
      params,
    })
  }
}

/** A legacy size stands for its aspect ratio, and leaves the resolution open. */
function dimensions(
  { size, resolution, aspectRatio }: ImageInput,
  current: CanvasNodeData<'image'> | undefined,
) {
  // One given dimension sets aside both stored ones, since the old partner may not fit it. Redoing
  // a node with just `aspectRatio` 9:16 returns an undefined resolution, which is left to
  // `runner.resolve` and, failing that, to the default config. The stored pair is used when the
  // input names no dimension at all.
  if (size || resolution || aspectRatio)
    return { resolution, aspectRatio: aspectRatio ?? (size && IMAGE_SIZE_ASPECT_RATIOS[size]) }
  return { resolution: current?.params.resolution, aspectRatio: current?.params.aspectRatio }
}

function listBackgroundRemovalModels({ runner }: GenerationContext) {
  return defineTool({
    name: 'list_background_removal_models',
    label: 'List Background Removal Models',
    description:
      'List available background removal models and their provider/id selections. Read-only; no image submission or charge. Use these models only for remove_image_background or canvas image nodes with backgroundRemoval:true, not image generation.',
    parameters: Type.Object({}),
    async execute() {
      const models = await runner.backgroundRemovalModels()
      return textResult(JSON.stringify(models), { models })
    },
  })
}

function removeImageBackground({ makeMedia, onBoard }: GenerationContext) {
  return defineTool({
    name: 'remove_image_background',
    label: 'Remove Image Background',
    description: `Remove a project's image background with an explicit model from list_background_removal_models. Preserve original dimensions and colors. This can incur provider charges; do not submit a replacement after an uncertain failure.${onBoard}`,
    parameters: Type.Object({
      sourcePath: Type.String({ minLength: 1 }),
      model: mediaModelParameter(),
      ...placement,
    }),
    async execute(_callId, input, signal) {
      const settings: NodeSettings<'image'> = async (reference, current) => {
        // The counterpart of the check in `imageSettings`. Without it, redoing an ordinary image
        // node would replace its prompt and references with the data below.
        if (current && !current.backgroundRemoval)
          throw new Error(`Node ${input.nodeId} generates images; use generate_image for it`)
        // Unlike `imageSettings`, this doesn't spread `current`: of a redone node only `params` is
        // carried over, and the model and source image come from the input. The prompt is empty
        // because the tool takes none.
        return {
          prompt: '',
          backgroundRemoval: true,
          model: input.model,
          images: [await reference(input.sourcePath)],
          params: current?.params ?? DEFAULT_IMAGE_NODE_CONFIG,
        }
      }
      const made = await makeMedia('image', input, settings, signal)
      return madeResult(made, 'image', `Background removed: ${made.path}`)
    },
  })
}
