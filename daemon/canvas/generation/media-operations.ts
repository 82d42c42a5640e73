import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import Type from 'typebox'
import type { CanvasMediaOptions, CanvasMediaRequest, CanvasMediaResult } from '#shared/canvas/api.ts'
import { MAX_ASSET_CANVAS_NODES } from '#shared/canvas/canvas-limits.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { asRecord, ownEntry } from '#shared/core/record.ts'
import { MAX_MEDIA_FRAMES } from '#shared/media/media-tools.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { ProviderAudio } from '../../media/audio/audio-generation.ts'
import { MAX_INPUT_PIXELS } from '../../media/local/image-input.ts'
import { isFrameSelection, type MediaOutput } from '../../media/local/media-limits.ts'
import type { MediaTools } from '../../media/local/media-tools.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'
import { canvasAssetCatalog } from '../canvas-assets.ts'
import { ensureCanvasIndex } from '../canvas-workspace/creation.ts'
import type { CanvasStore } from '../canvas-workspace/index.ts'

const DEFAULT_GRID_COUNT = 2
const MAX_SIDE = 16_384
const LANGUAGE_CODE = /^[A-Za-z]{2,3}(?:[-_][A-Za-z0-9]{2,8})?$/

const checkAssetIds = jsonCheck(
  Type.Array(Type.String({ minLength: 1 }), { minItems: 1, maxItems: MAX_MEDIA_FRAMES }),
)
const Offset = Type.Integer({ minimum: -MAX_SIDE, maximum: MAX_SIDE })
const Side = Type.Integer({ minimum: 1, maximum: MAX_SIDE })
const checkLayers = jsonCheck(
  Type.Object({
    width: Side,
    height: Side,
    layers: Type.Array(
      Type.Object({
        x: Offset,
        y: Offset,
        scale: Type.Number({ minimum: 0.05, maximum: 8 }),
        opacity: Type.Number({ minimum: 0, maximum: 1 }),
        visible: Type.Boolean(),
      }),
    ),
  }),
)

export interface MediaOperationServices {
  store: CanvasStore
  writes: { write<T>(projectId: string, operation: () => Promise<T>): Promise<T> }
  mediaTools: MediaTools
  audio: Pick<ProviderAudio, 'transcribe'>
}

interface Source {
  absolutePath: string
  contentType: string
}

/** The options are as the client sent them: each operation, or the tool behind it, checks those that it uses. */
type Operation = (
  tools: MediaTools,
  sources: Source[],
  options: CanvasMediaOptions,
) => Promise<MediaOutput | MediaOutput[]>

const OPERATIONS: Record<Exclude<CanvasMediaRequest['operation'], 'transcribe-audio'>, Operation> = {
  'split-image-grid': (tools, sources, options) => {
    const { columns = DEFAULT_GRID_COUNT, rows = DEFAULT_GRID_COUNT, selectedFrames, format } = options
    const inputPath = first(sources, 'image').absolutePath
    if (
      ![columns, rows].every((count) => Number.isInteger(count) && count >= 1) ||
      columns * rows > MAX_MEDIA_FRAMES
    )
      throw new CanvasError('Invalid grid size')
    if (!isSelection(selectedFrames, columns * rows)) throw new CanvasError('Invalid selected frames')
    const cellFormat = format === 'jpeg' || format === 'webp' ? format : 'png'
    return tools.splitImageGrid({ inputPath, columns, rows, selectedFrames, format: cellFormat })
  },

  'compose-image-layers': (tools, sources, options) => {
    const inputPaths = imagePaths(sources, 'Layer composition requires image assets')
    const { value } = checkLayers(options)
    if (value?.layers.length !== sources.length || value.width * value.height > MAX_INPUT_PIXELS)
      throw new CanvasError('Invalid layer settings or canvas dimensions')
    return tools.composeImageLayers({ ...value, inputPaths })
  },

  'video-frame-strip': (tools, sources, { fps, startTime, duration, selectedFrames, format }) => {
    const inputPath = first(sources, 'video').absolutePath
    if (!isSelection(selectedFrames, MAX_MEDIA_FRAMES)) throw new CanvasError('Invalid selected video frames')
    const sampling = { fps, startTime, duration, selectedFrames }
    return tools.extractVideoStrip({ inputPath, ...sampling, format: format === 'jpg' ? 'jpg' : 'png' })
  },

  'compose-video': (tools, sources, { fps, format }) => {
    const framePaths = imagePaths(sources, 'Video composition requires image frame assets')
    return tools.composeVideo({ framePaths, fps, format: format === 'gif' ? 'gif' : 'mp4' })
  },

  'crop-image': (tools, sources, { left = 0, top = 0, width, height, format }) => {
    const inputPath = first(sources, 'image').absolutePath
    if (width === undefined || height === undefined)
      throw new CanvasError('Crop width and height are required')
    const imageFormat = (format === 'jpg' ? 'jpeg' : format) as 'png' | 'jpeg' | 'webp' | undefined
    return tools.cropImage({ inputPath, left, top, width, height, format: imageFormat })
  },

  'extract-gif-frames': (tools, sources) => {
    const { absolutePath, contentType } = first(sources, 'image')
    if (contentType !== 'image/gif') throw new CanvasError('GIF extraction requires a GIF asset')
    return tools.extractGifFrames({ inputPath: absolutePath })
  },

  'compose-gif': (tools, sources, { fps }) =>
    tools.composeGif(imagePaths(sources, 'GIF composition requires image frame assets'), fps),
}

/** Runs a local tool on selected assets and records what it makes. The client places the nodes. */
export async function runCanvasMedia(
  { store, writes, mediaTools, audio }: MediaOperationServices,
  projectId: string,
  { operation, assetIds, boardId, options: given }: Record<string, unknown>,
): Promise<CanvasMediaResult> {
  const project = store.project(projectId)
  const requireRoom = await roomCheck(store, project, boardId)
  const sources = await readSources(project, assetIds)
  const options: CanvasMediaOptions = asRecord(given)
  await requireRoom(expectedNodes(operation, options))

  if (operation === 'transcribe-audio')
    return { kind: 'text', text: await transcribe(audio, first(sources, 'audio'), options.language) }
  const run = typeof operation === 'string' && ownEntry(OPERATIONS, operation)
  if (!run) throw new CanvasError('Unsupported media operation')
  const result = await run(mediaTools, sources, options)
  const outputs = [result].flat().filter(({ mediaType }) => /^(?:image|video)\//.test(mediaType)) // without the manifest
  if (outputs.length === 0) throw new CanvasError('Media operation produced no frame assets', 500)
  await requireRoom(outputs.length)

  const ids: string[] = []
  await writes.write(projectId, async () => {
    for (const { name, bytes } of outputs)
      ids.push((await store.addAsset(projectId, name, { bytes }, { origin: 'generated' })).id)
  })
  const assets = await canvasAssetCatalog(
    project.workspacePath,
    await readProjectAssets(project.workspacePath),
    ids,
  )
  return Array.isArray(result) ? { kind: 'assets', assets } : { kind: 'asset', asset: assets[0]! }
}

/** An Asset Canvas shows its assets only as nodes, so it takes none that its board has no room for. */
async function roomCheck(store: CanvasStore, project: ProjectRecord, named: unknown) {
  const firstBoard = () =>
    store.locked(
      project.id,
      async ({ workspacePath }) => (await ensureCanvasIndex(workspacePath)).boards[0]?.id,
    )
  const boardId = typeof named === 'string' ? named : await firstBoard()
  if (boardId === undefined) throw new CanvasError('Canvas board not found', 404)

  return async (nodeCount: number) => {
    if (project.type !== 'asset-canvas') return
    const { board } = await store.board(project.id, boardId)
    if (nodeCount > MAX_ASSET_CANVAS_NODES - board.nodes.length)
      throw withCode('canvas_full', new CanvasError('Canvas is full', 409))
  }
}

async function readSources({ workspacePath }: ProjectRecord, assetIds: unknown): Promise<Source[]> {
  const { value: ids } = checkAssetIds(assetIds)
  if (!ids) throw new CanvasError('Choose at least one canvas asset')
  const { assets } = await readProjectAssets(workspacePath)
  return Promise.all(
    ids.map(async (id) => {
      const asset = ownEntry(assets, id)
      if (!asset) throw new CanvasError(`Canvas asset not found: ${id}`, 404)
      return getWorkspaceMedia(workspacePath, asset.path)
    }),
  )
}

function expectedNodes(operation: unknown, options: CanvasMediaOptions) {
  const { columns = DEFAULT_GRID_COUNT, rows = DEFAULT_GRID_COUNT, selectedFrames } = options
  if (operation === 'split-image-grid') return selectedFrames?.length ?? columns * rows
  return operation === 'video-frame-strip' ? (selectedFrames?.length ?? 1) : 1
}

async function transcribe(
  audio: MediaOperationServices['audio'],
  source: Source,
  language: string | undefined,
) {
  if (language !== undefined && (typeof language !== 'string' || !LANGUAGE_CODE.test(language)))
    throw new CanvasError('Invalid language code')
  const { text } = await audio.transcribe({
    bytes: await readFile(source.absolutePath),
    mediaType: source.contentType,
    name: basename(source.absolutePath),
    ...(language && { language }),
  })
  if (!text) throw withCode('speech_missing', new CanvasError('No speech was found in this audio', 422))
  return text
}

function first([source]: Source[], kind: 'image' | 'video' | 'audio') {
  if (!source?.contentType.startsWith(`${kind}/`)) throw new CanvasError(`This operation requires a ${kind}`)
  return source
}

function imagePaths(sources: Source[], refusal: string) {
  if (!sources.every(({ contentType }) => contentType.startsWith('image/'))) throw new CanvasError(refusal)
  return sources.map(({ absolutePath }) => absolutePath)
}

/** Absent, or ascending indices below `count`. */
function isSelection(frames: number[] | undefined, count: number) {
  return frames === undefined || (Array.isArray(frames) && isFrameSelection(frames, count))
}
