import Type from 'typebox'
import type { Bytes, EventStream } from '#shared/core/route-content.ts'
import { MEDIA_CONTENT_TYPES, type MediaKind } from '#shared/media/media-files.ts'
import type { CanvasGenerationJob, StartedJob } from '#shared/media/media-job.ts'
import type { ProjectAsset } from '#shared/projects/project-assets.ts'
import { MAX_CANVAS_NAME_LENGTH } from './canvas-limits.ts'
import type { CanvasBoard } from './schemas/asset-canvas-schema.ts'
import type { CanvasDocument } from './schemas/canvas-document-schema.ts'
import type { CanvasIndex } from './schemas/canvas-index-schema.ts'
import type { CanvasOp } from './schemas/canvas-ops-schema.ts'
import type { CanvasTable } from './schemas/canvas-table-schema.ts'
import { CanvasId, closed, Identifier, Title } from './schemas/value-schemas.ts'

// A revision is opaque. A save names the one it was made from, and is refused with 409 when that is no longer current.

export interface CanvasDocumentDetail {
  document: CanvasDocument
  revision: string
}

export interface CanvasTableDetail {
  table: CanvasTable
  revision: string
}

/** The revision doesn't cover the view. */
export interface CanvasBoardDetail {
  board: CanvasBoard
  revision: string
}

/** A recorded asset whose file can be used. */
export interface CanvasAsset extends ProjectAsset {
  id: string
  contentType: string
  mediaType: MediaKind
  size: number
  /** The file's modification time. */
  createdAt: string
  /** In pixels as shown; only for an image or a video whose header gives them. */
  width?: number
  height?: number
}

export interface CanvasAssetIssue extends ProjectAsset {
  id: string
  status: 'missing' | 'unavailable'
  message: string
}

/** A listed document or table whose file can't be read. */
export interface CanvasFileIssue {
  id: string
  title: string
  source: string
  message: string
}

/** Everything of a canvas but the content of its boards. A `source` is the file's path in the workspace. */
export interface CanvasWorkspace extends Pick<CanvasIndex, 'version' | 'mainDocumentId' | 'boards'> {
  documents: (CanvasDocument & { revision: string; source: string; main: boolean })[]
  tables: (CanvasTable & { revision: string; source: string })[]
  documentIssues: CanvasFileIssue[]
  tableIssues: CanvasFileIssue[]
  assets: CanvasAsset[]
  unavailableAssets: CanvasAssetIssue[]
  revision: string
}

/** What a client reads again: the listing, the open board, or the job list. */
export type CanvasScope = 'workspace' | 'board' | 'jobs'

/** Operations that the service applied to a board. A "board" scope follows for the same write. */
export interface CanvasOpsEvent {
  boardId: string
  /** The board's revision before the operations. */
  from: string
  revision: string
  ops: CanvasOp[]
  /** The name that the sender gave, by which it recognises its own changes. */
  batch?: string
}

/** The stream's first event names all three scopes. It has no replay, and may miss a change: clients also poll. */
export type CanvasEvent = CanvasScope[] | CanvasOpsEvent

/** The ids of the nodes that will run, in order, and the job of the first. The others show in the job list. */
export interface CanvasChain {
  nodes: string[]
  job: CanvasGenerationJob
}

/** One output that a node has generated. */
export interface CanvasNodeVersion extends Pick<CanvasGenerationJob, 'createdAt' | 'by'> {
  jobId: string
  assetId: string
}

export interface CanvasMediaRequest {
  operation:
    | 'split-image-grid'
    | 'compose-image-layers'
    | 'video-frame-strip'
    | 'compose-video'
    | 'crop-image'
    | 'extract-gif-frames'
    | 'compose-gif'
    | 'transcribe-audio'
  /** The compositions use all, in order; the other operations use the first. */
  assetIds: string[]
  /** The board that must have room in an Asset Canvas project; the first one when absent. */
  boardId?: string
  options?: CanvasMediaOptions
}

/** Each operation reads only its own. */
export interface CanvasMediaOptions {
  format?: 'png' | 'jpg' | 'jpeg' | 'webp' | 'mp4' | 'gif'
  columns?: number
  rows?: number
  /** Ascending indices of grid cells or sampled frames; all when absent. */
  selectedFrames?: number[]
  fps?: number
  /** In seconds, like `duration`. */
  startTime?: number
  duration?: number
  left?: number
  top?: number
  /** The width of the crop, or of the picture that layers are drawn on. */
  width?: number
  height?: number
  /** One for each asset, the bottom one first. */
  layers?: { x: number; y: number; scale: number; opacity: number; visible: boolean }[]
  /** The language to transcribe, such as "en-US". */
  language?: string
}

export type CanvasMediaResult =
  | { kind: 'text'; text: string }
  | { kind: 'asset'; asset: CanvasAsset }
  | { kind: 'assets'; assets: CanvasAsset[] }

const FileName = Type.String({ minLength: 1, maxLength: 200 })
const WorkspacePath = Type.String({ minLength: 1, maxLength: 1000 })
const BoardName = Type.String({ minLength: 1, maxLength: MAX_CANVAS_NAME_LENGTH })

export const CanvasUploadQuery = Type.Object(
  { name: FileName, mediaType: Type.Unsafe<string>({ type: 'string', enum: MEDIA_CONTENT_TYPES }) },
  closed,
)
export const CanvasMediaSource = Type.Object(
  { projectId: Type.String({ minLength: 1, maxLength: 200 }), path: WorkspacePath },
  closed,
)
export const CanvasJobsQuery = Type.Object({ boardId: Type.Optional(CanvasId) }, closed)
export const CanvasFileQuery = Type.Object(
  { name: FileName, directory: Type.Optional(WorkspacePath) },
  closed,
)
export const NewCanvasFolder = Type.Object({ name: FileName }, closed)
export const CanvasTitle = Type.Object({ title: Title }, closed)
export const MainDocumentChoice = Type.Object({ documentId: CanvasId }, closed)
export const DocumentImage = Type.Object({ assetId: Identifier }, closed)
export const NewCanvasBoard = Type.Object({ name: BoardName }, closed)
export const CanvasBoardChange = Type.Object(
  { name: Type.Optional(BoardName), direction: Type.Optional(Type.Enum([-1, 1])) },
  { ...closed, oneOf: [{ required: ['name'] }, { required: ['direction'] }] },
)
export const CanvasView = Type.Object(
  { x: Type.Number(), y: Type.Number(), zoom: Type.Number({ exclusiveMinimum: 0, maximum: 10 }) },
  closed,
)
/** The route checks the operations itself: Fastify would strip members while it tries the branches of their union. */
export const CanvasOpsRequest = Type.Object(
  { ops: Type.Array(Type.Unknown()), batch: Type.Optional(Identifier) },
  closed,
)

/** With a `knownRevision` that is still current, a read answers 204 (`undefined`). */
export interface CanvasApi {
  /** Creates the canvas of a project that has none. */
  'GET /projects/:projectId/canvas/workspace': {
    query: { knownRevision?: string }
    answer: CanvasWorkspace | undefined
  }
  'GET /projects/:projectId/canvas/events': { answer: EventStream<CanvasEvent> }

  'POST /projects/:projectId/canvas/assets': {
    query: Type.Static<typeof CanvasUploadQuery>
    body: Bytes
    answer: CanvasAsset
  }
  /** Records a file of this project where it is, or copies one in from another project. */
  'POST /projects/:projectId/canvas/assets/media': {
    body: Type.Static<typeof CanvasMediaSource>
    answer: CanvasAsset
  }
  'POST /projects/:projectId/canvas/files': {
    query: Type.Static<typeof CanvasFileQuery>
    body: Bytes
    answer: { path: string }
  }
  'POST /projects/:projectId/canvas/folders': {
    body: Type.Static<typeof NewCanvasFolder>
    answer: { path: string }
  }

  /** Without a `documentId`, the main document. */
  'GET /projects/:projectId/canvas': { query: { documentId?: string }; answer: CanvasDocumentDetail | null }
  'PUT /projects/:projectId/canvas': {
    query: { documentId?: string }
    body: CanvasDocumentDetail
    answer: CanvasDocumentDetail
  }
  'POST /projects/:projectId/canvas/documents': {
    body: Type.Static<typeof CanvasTitle>
    answer: CanvasDocumentDetail
  }
  'POST /projects/:projectId/canvas/documents/:documentId/images': {
    body: Type.Static<typeof DocumentImage>
    answer: CanvasDocumentDetail
  }
  'PUT /projects/:projectId/canvas/main-document': { body: Type.Static<typeof MainDocumentChoice> }

  'POST /projects/:projectId/canvas/tables': {
    body: Type.Static<typeof CanvasTitle>
    answer: CanvasTableDetail
  }
  'GET /projects/:projectId/canvas/tables/:tableId': { answer: CanvasTableDetail }
  'PUT /projects/:projectId/canvas/tables/:tableId': { body: CanvasTableDetail; answer: CanvasTableDetail }

  'POST /projects/:projectId/canvas/boards': { body: Type.Static<typeof NewCanvasBoard>; answer: CanvasIndex }
  'GET /projects/:projectId/canvas/boards/:boardId': {
    query: { knownRevision?: string }
    answer: CanvasBoardDetail | undefined
  }
  'PUT /projects/:projectId/canvas/boards/:boardId': { body: CanvasBoardDetail; answer: CanvasBoardDetail }
  'PATCH /projects/:projectId/canvas/boards/:boardId': {
    body: { name: string } | { direction: -1 | 1 }
    answer: CanvasIndex
  }
  'DELETE /projects/:projectId/canvas/boards/:boardId': { answer: CanvasIndex }
  'POST /projects/:projectId/canvas/boards/:boardId/ops': {
    body: Pick<CanvasOpsEvent, 'ops' | 'batch'>
    answer: Pick<CanvasOpsEvent, 'from' | 'revision'>
  }
  'PUT /projects/:projectId/canvas/boards/:boardId/view': { body: Type.Static<typeof CanvasView> }

  /**
   * Answers as soon as the run has started, and pays for a new one unless `reuse` accepts what already fits. Follow
   * the "jobs" scope for its end.
   */
  'POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/generate': {
    query: { reuse?: 'true' }
    answer: StartedJob
  }
  /** Also runs the nodes that depend on this one, unless their output already fits. */
  'POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/regenerate': { answer: CanvasChain }
  /** By node id, oldest first. */
  'GET /projects/:projectId/canvas/boards/:boardId/versions': { answer: Record<string, CanvasNodeVersion[]> }
  /**
   * The running jobs, then the 80 newest finished ones. For a board: its own among them, then what made its nodes'
   * outputs before; a copied node has its original's job.
   */
  'GET /projects/:projectId/canvas/jobs': {
    query: Type.Static<typeof CanvasJobsQuery>
    answer: CanvasGenerationJob[]
  }
  'POST /projects/:projectId/canvas/jobs/:jobId/cancel': { answer: CanvasGenerationJob }
  /** Records what it makes as assets and places no node. It answers when the work is done. */
  'POST /projects/:projectId/canvas/media': { body: CanvasMediaRequest; answer: CanvasMediaResult }
}
