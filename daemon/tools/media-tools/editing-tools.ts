/*
 * Cuts and joins images, GIFs and videos of a project with the local media service and saves what
 * comes out as generated assets. Each tool is built from the helpers of `editing`, which are bound
 * to one project: they turn a workspace path into a checked absolute path, run the work as a media
 * task and save the output. Cropping and the two GIF tools hand their whole operation to
 * `saveMedia`. The other three check their sources first, then enter the queue and save a single
 * file, a ZIP for the grid and strip tools.
 */
import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import Type from 'typebox'
import { MAX_MEDIA_FRAMES } from '#shared/media/media-tools.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { MediaOutput } from '../../media/local/media-limits.ts'
import { FPS_RANGE } from '../../media/local/video-strip.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { defineTool, textResult } from '../tool-definition.ts'
import type { MediaToolServices } from './index.ts'

const sourcePath = Type.String({ minLength: 1 })
/**
 * The order is the playing order, and a path may be repeated, since uniqueness isn't asked for.
 */
const framePaths = Type.Array(sourcePath, { minItems: 1, maxItems: MAX_MEDIA_FRAMES })
const imageFormat = Type.Optional(Type.Enum(['png', 'jpeg', 'webp']))
const fpsRange = { minimum: FPS_RANGE[0], maximum: FPS_RANGE[1] }
const gridCount = Type.Integer({ minimum: 1, maximum: MAX_MEDIA_FRAMES })

/**
 * Derived from the helpers themselves, so a tool can destructure a new helper as soon as `editing`
 * returns it.
 */
type Editing = ReturnType<typeof editing>

/** The tools that cut and join media on this computer, at no cost. */
export function mediaEditingTools(project: ProjectRecord, services: MediaToolServices) {
  const tools = [cropImage, extractGifFrames, composeGif, imageGridSplit, videoFrameStrip, videoComposeFrames]
  return tools.map((tool) => tool(editing(project, services)))
}

function editing({ id, workspacePath }: ProjectRecord, { local, projects }: MediaToolServices) {
  // Checks the kind by the prefix of the content type, so `image/png` passes for `image` and
  // `video/mp4` doesn't. The caller supplies the refusal because it names the tool or the frame at
  // fault.
  async function source(path: string, kind: 'image' | 'video', refusal: string) {
    const { contentType, absolutePath } = await getWorkspaceMedia(workspacePath, path)
    if (!contentType.startsWith(`${kind}/`)) throw new Error(refusal)
    return absolutePath
  }

  // The signal is checked twice because time can pass between asking for a media task and its
  // start: work that was cancelled in between must not begin.
  async function inQueue<Result>(signal: AbortSignal | undefined, work: () => Promise<Result>) {
    signal?.throwIfAborted()
    return local.withMediaTask(async () => {
      signal?.throwIfAborted()
      return work()
    })
  }

  const save = (name: string, bytes: Uint8Array) => projects.addGeneratedAsset(id, name, bytes)

  return {
    local,
    source,
    inQueue,
    save,
    imageSource: (path: string) => source(path, 'image', 'This tool requires an image file'),

    // The operation runs inside the media task, and so do the source checks that callers put into
    // it. It may give one output or a list, which `flat` makes into a list either way.
    saveMedia: (
      tool: string,
      signal: AbortSignal | undefined,
      operation: () => Promise<MediaOutput | MediaOutput[]>,
    ) =>
      inQueue(signal, async () => {
        const outputs = [await operation()].flat()
        // The last point at which an abort leaves nothing behind: once saving starts, the loop
        // doesn't look at the signal again.
        signal?.throwIfAborted()
        // One id for the whole call keeps the files of a batch recognisable as a group and apart
        // from those of an earlier call with the same output names.
        const batch = randomUUID()
        const artifacts = []
        // Saved one by one, so `artifacts` keeps the order of the outputs and the single
        // `artifact` below is the first of them.
        for (const { name, bytes, mediaType } of outputs)
          artifacts.push({ type: 'image', path: await save(`${tool}-${batch}-${name}`, bytes), mediaType })
        const text = artifacts.map(({ path }) => `Saved ${path}`).join('\n')
        return textResult(text, { artifact: artifacts[0], artifacts })
      }),

    // The count takes in image outputs only, because the list can also hold a manifest: twelve
    // images and one JSON file give a `frameCount` of 12. Callers run this inside `inQueue`, so
    // zipping belongs to the same media task.
    saveZip: async (stem: string, outputs: MediaOutput[]) => {
      const path = await save(`${stem}-${randomUUID()}.zip`, await local.zipMediaOutputs(outputs))
      const frameCount = outputs.filter(({ mediaType }) => mediaType.startsWith('image/')).length
      return { path, mediaType: 'application/zip', frameCount }
    },
  }
}

function cropImage({ local, imageSource, saveMedia }: Editing) {
  return defineTool({
    name: 'crop_image',
    label: 'Crop Image',
    description: 'Extract a rectangle in source pixels.',
    parameters: Type.Object({
      sourcePath,
      format: imageFormat,
      left: Type.Integer({ minimum: 0 }),
      top: Type.Integer({ minimum: 0 }),
      width: Type.Integer({ minimum: 1 }),
      height: Type.Integer({ minimum: 1 }),
    }),
    // The schema sets just the lower bounds of the rectangle; the size of the image isn't known at
    // this point. `inputPath` is the checked absolute path, added beside the workspace path that
    // the agent gave.
    execute: (_callId, input, signal) =>
      saveMedia('crop_image', signal, async () =>
        local.cropImage({ ...input, inputPath: await imageSource(input.sourcePath) }),
      ),
  })
}

function extractGifFrames({ local, imageSource, saveMedia }: Editing) {
  return defineTool({
    name: 'extract_gif_frames',
    label: 'Extract GIF Frames',
    description: 'Extract all GIF frames as numbered PNG images.',
    parameters: Type.Object({ sourcePath }),
    execute: (_callId, input, signal) =>
      saveMedia('extract_gif_frames', signal, async () =>
        local.extractGifFrames({ inputPath: await imageSource(input.sourcePath) }),
      ),
  })
}

function composeGif({ local, imageSource, saveMedia }: Editing) {
  return defineTool({
    name: 'compose_gif',
    label: 'Compose GIF',
    description: 'Compose ordered frames into a looping GIF; normalize dimensions without cropping.',
    parameters: Type.Object({ framePaths, fps: Type.Optional(Type.Number(fpsRange)) }),
    // `map` also passes an index, which `imageSource` ignores. `source` couldn't be passed this
    // way, as the index would land in its `kind`. `Promise.all` keeps the frames in the order
    // given.
    execute: (_callId, input, signal) =>
      saveMedia('compose_gif', signal, async () =>
        local.composeGif(await Promise.all(input.framePaths.map(imageSource)), input.fps, signal),
      ),
  })
}

function imageGridSplit({ local, source, inQueue, saveZip }: Editing) {
  return defineTool({
    name: 'image_grid_split',
    label: 'Split Image Grid',
    description:
      'Split a sprite sheet into row-major grid cells. The result is a ZIP containing numbered frame images and a manifest.',
    parameters: Type.Object({
      sourcePath: Type.String({
        minLength: 1,
        description: 'Sprite sheet image path in the current project workspace',
      }),
      columns: gridCount,
      rows: gridCount,
      format: imageFormat,
      includeManifest: Type.Optional(Type.Boolean()),
    }),
    async execute(_callId, { sourcePath, columns, rows, format, includeManifest }, signal) {
      // Checked before the queue is entered, so a file of the wrong kind is refused without taking
      // a media task.
      const inputPath = await source(sourcePath, 'image', 'image_grid_split requires an image file')
      const media = await inQueue(signal, async () =>
        saveZip(
          'sprite-sheet',
          await local.splitImageGrid({ inputPath, columns, rows, format, includeManifest }),
        ),
      )
      return textResult(`Split ${media.frameCount} cells into ${media.path}`, { media })
    },
  })
}

function videoFrameStrip({ local, source, inQueue, saveZip }: Editing) {
  return defineTool({
    name: 'video_frame_strip',
    label: 'Pull Video Strip',
    description:
      'Create an ordered frame strip from a video for animation inspection, using FFmpeg and returning a ZIP of frames.',
    parameters: Type.Object({
      sourcePath,
      fps: Type.Optional(Type.Number({ ...fpsRange, description: 'Sampling rate' })),
      startTime: Type.Optional(Type.Number({ minimum: 0, maximum: 86_400 })),
      duration: Type.Optional(Type.Number({ minimum: 0.01, maximum: 300 })),
      format: Type.Optional(Type.Enum(['png', 'jpg'])),
      includeManifest: Type.Optional(
        Type.Boolean({ description: 'Include a JSON frame index in the ZIP; defaults to true' }),
      ),
    }),
    async execute(_callId, { sourcePath, fps, startTime, duration, format, includeManifest }, signal) {
      const inputPath = await source(sourcePath, 'video', 'video_frame_strip requires a video file')
      // The signal goes along with the request, so that the extraction itself can react to an
      // abort and not just the queue around it.
      const request = { inputPath, fps, startTime, duration, format, includeManifest, signal }
      const media = await inQueue(signal, async () =>
        saveZip('video-strip', await local.extractVideoStrip(request)),
      )
      return textResult(`Created a ${media.frameCount}-frame strip at ${media.path}`, { media })
    },
  })
}

function videoComposeFrames({ local, source, inQueue, save }: Editing) {
  return defineTool({
    name: 'video_compose_frames',
    label: 'Compose Video',
    description: 'Compose project image frames into an MP4 or looping GIF using FFmpeg.',
    parameters: Type.Object({
      framePaths,
      fps: Type.Optional(Type.Number(fpsRange)),
      format: Type.Optional(Type.Enum(['mp4', 'gif'])),
    }),
    // The default is set here and not left to `composeVideo`, because the result below also
    // depends on the format.
    async execute(_callId, { framePaths, fps, format = 'mp4' }, signal) {
      const frames = await Promise.all(
        framePaths.map((path) => source(path, 'image', `Frame is not an image: ${path}`)),
      )
      const media = await inQueue(signal, async () => {
        const { name, bytes, mediaType } = await local.composeVideo({
          framePaths: frames,
          fps,
          format,
          signal,
        })
        // The extension comes from the composed file's own name, so an output called `out.gif` is
        // saved as `composed-`, a new id and `.gif`.
        return { path: await save(`composed-${randomUUID()}${extname(name)}`, bytes), mediaType }
      })
      // Only an MP4 is announced as a video artifact. For a GIF the spread of `false` adds
      // nothing, and the result carries `media` alone.
      return textResult(`Composed ${format} saved to ${media.path}`, {
        ...(format === 'mp4' && { artifact: { type: 'video', ...media } }),
        media,
      })
    },
  })
}
