/*
 * Turns a canvas generation node into a tool request and stores what the run made as project
 * assets. `nodeRecipe` picks a recipe by node type and refuses incomplete input; a recipe holds
 * workspace paths, not picture bytes. `mediaRequest` then reads the pictures in, converting
 * formats where the tool needs it, and gives the request to run. After the run,
 * `saveGeneratedMedia` adds the files to the project and writes `assetId` and titles back onto the
 * run's own entries, so `apartNotice` should be called after it to name the stored files.
 */
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { imageModelParams, model3DOptions } from '#shared/canvas/canvas-node-params.ts'
import { combineAssetCanvasPrompt } from '#shared/canvas/generation-nodes.ts'
import type {
  CanvasFileNode,
  CanvasNodeData,
  CanvasNodeReference,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { ToolId } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { KnownErrorCode } from '#shared/core/known-errors.ts'
import { isOneOf } from '#shared/core/outside-values.ts'
import { definedOnly } from '#shared/core/record.ts'
import { audioSettings } from '#shared/media/audio/audio.ts'
import { buildModel3DToolRequest } from '#shared/media/generation-config.ts'
import type { MediaJob } from '#shared/media/media-job.ts'
import { runOutput, type ToolRun, type ToolRunFile } from '#shared/media/tool-run.ts'
import { resolveVideoMentions } from '#shared/media/video-references.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { addCanvasAsset, type MediaProjects } from '../../media/files/project-media.ts'
import { IMAGE_MEDIA_TYPES, type ReferenceImage } from '../../media/image/image-generation.ts'
import { openImage } from '../../media/local/image-input.ts'
import { ToolRunError } from '../../media/media-error.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import type { ToolRunner } from './index.ts'
import { refuse, type ToolRequest } from './tool-request.ts'

/**
 * The order of a request's fields must never change, that of an `undefined` one included. The canvas recognises a
 * repeated request by the hash of its JSON, and would pay for every stored node again.
 */
export interface GenerationRecipe {
  toolId: ToolId
  /** Without its pictures. */
  request: ToolRequest
  /** The workspace paths of the reference pictures. */
  images?: string[]
}

/** The workspace path of the file that a reference gives. */
type PathOf = (reference: CanvasReference) => string
/** The text that a prompt source adds. */
type LinkedText = (source: CanvasNodeReference) => string | undefined

/** What a generation node asks of which tool. */
export function nodeRecipe(node: CanvasFileNode, path: PathOf, linked: LinkedText): GenerationRecipe {
  // The linked text is passed ahead of the node's own prompt, and `linked` is asked only when the
  // node has a prompt source. Background removal and animation never call this, so a prompt on
  // those nodes has no effect.
  const fullPrompt = ({ prompt, promptSource }: { prompt?: string; promptSource?: CanvasNodeReference }) =>
    combineAssetCanvasPrompt(promptSource && linked(promptSource), prompt)

  switch (node.type) {
    case 'image':
      // Must come before `imageRecipe`: both are `image` nodes, and only this flag tells them
      // apart.
      if (node.data.backgroundRemoval) return backgroundRecipe(node.data, path)
      return imageRecipe(node.data, fullPrompt(node.data), path)
    case 'video':
      return videoRecipe(node.data, fullPrompt(node.data), path)
    case 'audio':
      return audioRecipe(node.data, fullPrompt(node.data))
    case 'model-3d':
      return model3DRecipe(node.data, fullPrompt(node.data), path)
    case 'animate-3d':
      return animationRecipe(node.data, path)
    default:
      return refuse('Unsupported generation node')
  }
}

/** The recipe's request with its pictures read in. */
export async function mediaRequest(workspace: string, { toolId, request, images: paths }: GenerationRecipe) {
  // Stays undefined for recipes without `images`, but an empty list stays an empty list:
  // `generateModel3D` refuses a request whose `images` is not an array, even for text.
  // `Promise.all` keeps the order of the paths, so picture order survives.
  const images =
    paths &&
    (await Promise.all(paths.map((path) => referenceImage(workspace, path, toolId === 'image-to-3d'))))
  // Video references stay paths in the request. `videoRecipe` labels them as images without
  // looking, so the file's real media type is checked here. A request without `references` skips
  // the loop.
  for (const { path } of request.references ?? [])
    if ((await projectMedia(workspace, path)).mediaType !== 'image')
      refuse('Video generation currently accepts image references only')

  if (!images) return { toolId, request }
  // `backgroundRecipe` lets exactly one path through, so the first picture is the only one, and
  // this tool takes it as `image` rather than a list.
  if (toolId === 'remove-image-background') return { toolId, request: { ...request, image: images[0] } }
  // Pictures go first for 3D and last for image generation. Keep both positions, since the order
  // of fields shows in the JSON.
  return { toolId, request: toolId === 'image-to-3d' ? { images, ...request } : { ...request, images } }
}

/** A media file of the workspace. A failure names the path. */
export function projectMedia(workspace: string, file: string) {
  // Whatever went wrong, the caller gets a 400 with the path in front of the message; the first
  // error stays reachable as `cause`.
  return getWorkspaceMedia(workspace, file).catch((cause: unknown) => {
    throw new ToolRunError(`${file}: ${errorMessage(cause)}`, 400, { cause })
  })
}

/**
 * Adds a run's output to the project, and sets `assetId` on the run's entry. When that fails the run must stay: the
 * error says where its file is.
 */
export async function saveGeneratedMedia(
  project: ProjectRecord,
  needs: SaveNeeds,
  made: { run: ToolRun; prompt: string | undefined },
  signal?: AbortSignal,
) {
  // The main output goes first and is the only one that `signal` can stop. Once it is saved, the
  // separate models follow one by one without the signal, so a late abort doesn't leave them out.
  const saved = await saveFile(project, needs, { ...made, output: runOutput(made.run) }, signal)
  // The title becomes the base name of the stored path, which is what `apartNotice` later shows to
  // the user.
  for (const output of modelsApart(made.run))
    output.title = basename((await saveFile(project, needs, { ...made, output })).path)
  return saved
}

interface SaveNeeds {
  projects: MediaProjects
  tools: Pick<ToolRunner, 'locate' | 'keptFailure'>
}

/** Animations that don't fit onto the bones of the run's output. */
function modelsApart({ files }: ToolRun) {
  // Position decides: the first file is the main output. Of the rest, only entries with `model3d`
  // count, so of a model, a second model and a file without `model3d`, just the second is
  // returned.
  return files.slice(1).filter(({ model3d }) => model3d)
}

/** What to say of a run whose output lacks animations that are saved beside it. */
export function apartNotice(run: ToolRun): Pick<MediaJob, 'error' | 'known'> | undefined {
  // Titles `walk.glb` and `run.glb` become `walk.glb, run.glb`. The same string goes into the
  // message and into the values of the known error.
  const names = modelsApart(run)
    .map(({ title }) => title)
    .join(', ')
  if (!names) return undefined
  const code: KnownErrorCode = 'animations_apart'
  const error = `Some animations don't fit onto this model's bones, so each is a model of its own: ${names}`
  return { error, known: { code, values: { names } } }
}

/**
 * Finds one file of the run, adds it to the project and marks its entry. Failures of finding and
 * adding both pass through `kept`, so their errors can tell where the file still is.
 */
async function saveFile(
  project: ProjectRecord,
  { projects, tools }: SaveNeeds,
  { run, prompt, output }: { run: ToolRun; prompt: string | undefined; output: ToolRunFile | undefined },
  signal?: AbortSignal,
) {
  // Returns a rejected promise rather than a value, so `.catch(kept)` swaps the error and still
  // fails.
  const kept = (error: unknown) => Promise.reject(tools.keptFailure(run, error))
  // A run without output skips the lookup and ends in the 502 below.
  const file = output && (await tools.locate(run.id, output.name).catch(kept))
  if (!file) throw new ToolRunError('Generation returned no file', 502)
  // The last point at which a cancel takes effect: nothing has been added yet, and
  // `addCanvasAsset` doesn't get the signal. The abort reason is thrown as it is, without `kept`.
  signal?.throwIfAborted()

  const { path, preview } = file
  // A title wins over the file name, and the run's own prompt over the caller's. A preview that is
  // not PNG is stored with the extension `jpg`.
  const { id, asset } = await addCanvasAsset(
    project,
    projects,
    output.title ?? output.name,
    { file: path },
    {
      origin: 'generated',
      prompt: run.prompt ?? prompt,
      audio: output.audio,
      model3d: output.model3d,
      preview: preview && {
        bytes: preview.bytes,
        extension: preview.mediaType === 'image/png' ? 'png' : 'jpg',
      },
    },
  ).catch(kept)
  // Set only once the asset exists, so a failed save leaves the entry without an `assetId`.
  output.assetId = id
  return { id, path: asset.path, output }
}

function backgroundRecipe({ images, model }: CanvasNodeData<'image'>, path: PathOf): GenerationRecipe {
  // Zero or two pictures are refused alike; `mediaRequest` relies on there being exactly one.
  if (images.length !== 1 || !model) refuse('Choose one source image and a background removal provider')
  return { toolId: 'remove-image-background', request: { model }, images: images.map(path) }
}

function imageRecipe(data: CanvasNodeData<'image'>, prompt: string, path: PathOf): GenerationRecipe {
  const { images, model, params, transparentBackground } = data
  // Either one is enough: a picture without a prompt passes, and so does a prompt without
  // pictures.
  if (!prompt && images.length === 0) refuse('Add a prompt or reference image before generating')
  // The prompt already includes the linked text, so a placeholder left in the prompt source is
  // caught too.
  if (prompt.includes('{USER_ACTION}'))
    refuse('Replace {USER_ACTION} in the prompt with the action before generating')
  // These parameters are sent only along with a chosen model, and only when there are any. Without
  // a model, neither `imageModel` nor `params` appears as a key.
  const own = imageModelParams(params)
  const request = {
    prompt,
    resolution: params.resolution,
    aspectRatio: params.aspectRatio,
    ...(model && { imageModel: model }),
    ...(model && Object.keys(own).length > 0 && { params: own }),
    ...(transparentBackground && { transparentBackground }),
  }
  return { toolId: 'generate-image', request, images: images.map(path) }
}

function videoRecipe(data: CanvasNodeData<'video'>, prompt: string, path: PathOf): GenerationRecipe {
  const { model, params, referenceMode } = data
  if (!prompt) refuse('Add a prompt or reference image before generating')
  // Only paths are stored here; `mediaRequest` checks the files behind them without reading them
  // into the request.
  const references = data.references.map((reference) => ({ type: 'image' as const, path: path(reference) }))
  const request = {
    prompt: withMentions(prompt, data),
    model,
    resolution: params.resolution,
    aspectRatio: params.aspectRatio,
    duration: params.duration,
    references,
    ...(referenceMode && { referenceMode }),
  }
  return { toolId: 'generate-video', request }
}

/**
 * Resolves the prompt's mentions against the node's references. An error on the way becomes a
 * refusal with the same message.
 */
function withMentions(prompt: string, { references, referenceMentions }: CanvasNodeData<'video'>) {
  try {
    return resolveVideoMentions(prompt, references, referenceMentions)
  } catch (error) {
    return refuse(errorMessage(error))
  }
}

function audioRecipe(
  { kind, model, params = {} }: CanvasNodeData<'audio'>,
  prompt: string,
): GenerationRecipe {
  if (!prompt) refuse('Add a prompt before generating audio')
  const { durationSeconds, loop, instrumental } = params
  // The named fields come after the spread, so they win over settings of the same name.
  // `definedOnly` then drops those that are unset.
  const request = { ...audioSettings(params), prompt, kind, model, durationSeconds, loop, instrumental }
  return { toolId: 'generate-audio', request: definedOnly(request) }
}

function model3DRecipe(data: CanvasNodeData<'model-3d'>, prompt: string, path: PathOf): GenerationRecipe {
  const { operation = 'image', images, model, params, source } = data
  // A node without an operation counts as `image`, the one case that is checked here.
  // `checkInputs` in the runner decides what the other operations need.
  if (operation === 'image' && images.length === 0) refuse('Add a reference image before generating')
  // An empty prompt is turned into undefined so that `definedOnly` removes it. The fields after
  // the spread replace any of the same name from the built request.
  const request = definedOnly({
    ...buildModel3DToolRequest({ ...params, model }, operation),
    operation,
    prompt: prompt || undefined,
    sourcePath: source && path(source),
    options: model3DOptions(params),
  })
  return { toolId: 'image-to-3d', request, images: images.map(path) }
}

function animationRecipe(data: CanvasNodeData<'animate-3d'>, path: PathOf): GenerationRecipe {
  const { source, actionIds, model, params } = data
  // Only a missing source or an empty list is refused here; `isActionList` checks duplicates and
  // the upper limit when the tool runs.
  if (!source || actionIds.length === 0) refuse('Choose a source model and animation actions first')
  const { heightMeters } = params
  // The source model goes as a path and the recipe has no `images`, so `mediaRequest` passes this
  // request on unchanged.
  const request = { model, options: model3DOptions(params), path: path(source), actionIds, heightMeters }
  return { toolId: 'animate-3d', request }
}

/** No provider takes GIF, and 3D providers take no WebP: both go as PNG, a GIF with its first frame only. */
async function referenceImage(workspace: string, file: string, model3d: boolean): Promise<ReferenceImage> {
  const { contentType, absolutePath } = await projectMedia(workspace, file)
  // GIF is converted for every tool, WebP only for 3D, because `generateModel3D` accepts just PNG
  // and JPEG. Both must be handled before the type check below, which leaves the remaining types
  // unconverted.
  if (contentType === 'image/gif') return asPng(absolutePath, 'Could not read the GIF reference image')
  if (contentType === 'image/webp' && model3d)
    return asPng(absolutePath, 'Could not convert the WebP reference image to PNG')
  if (!isOneOf(IMAGE_MEDIA_TYPES, contentType))
    refuse(
      model3d
        ? '3D generation requires PNG, JPEG or WebP reference images'
        : 'Reference images must be PNG, JPEG, WebP or GIF',
    )
  return { mediaType: contentType, data: await readFile(absolutePath, 'base64') }
}

/**
 * One message covers both a file that can't be opened and one that can't be encoded; the
 * underlying error is dropped.
 */
async function asPng(path: string, failure: string): Promise<ReferenceImage> {
  const bytes = await openImage(path)
    .then((image) => image.png().toBuffer())
    .catch(() => refuse(failure))
  return { mediaType: 'image/png', data: bytes.toString('base64') }
}
