import type { CanvasAsset } from '#shared/canvas/api.ts'
import type { PluginParamValue, PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { CanvasNodeType } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { MediaKind } from '#shared/media/media-files.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { SettingsSection } from '../../navigation/hash-routes.ts'
import type { CanvasCatalogs } from './catalogs.ts'
import type { EditorData, TextEffort } from './editor-node.ts'

/** What every node view takes. The editor draws a view again only when something in `data` may have changed. */
export interface NodeViewProps<T extends CanvasNodeType> {
  data: NodeViewData<T>
  selected: boolean
}

export type NodeViewData<T extends CanvasNodeType> = EditorData<T> & CommonViewData & ViewDataByType[T]

export interface CommonViewData {
  /** Whether the settings panel shows: the node is selected, and not just by a selection box. */
  panelOpen: boolean
  nodeDetails: NodeDetails
  /** Width over height of the node's asset, when both are known. */
  assetAspectRatio?: number
  audioAsset?: CanvasAsset['audio']
}

interface Resizable {
  resizeRuntime: ResizeRuntime
}

/** The document and table views add their own `documentRuntime` and `tableRuntime`. */
interface ViewDataByType {
  group: Resizable
  table: Resizable
  document: Resizable
  text: Resizable & { textRuntime: TextRuntime }
  image: { imageRuntime: ImageRuntime }
  video: { videoRuntime: VideoRuntime }
  audio: { audioRuntime: AudioRuntime }
  'model-3d': { model3DRuntime: Model3DRuntime }
  'animate-3d': { animateRuntime: AnimateRuntime }
  plugin: { pluginRuntime: PluginRuntime }
  file: { fileRuntime: { onReveal?: () => void } }
  asset: {
    name: string
    /** Why the asset can't be shown. */
    assetError?: string
    contentType?: string
    assetDuration?: number
    assetWidth?: number
    assetHeight?: number
    assetSize?: number
  }
}

/** What a node's header shows besides the name of its type. */
export interface NodeDetails {
  title?: string
  description?: string
  /** Starts renaming. */
  edit?: () => void
  /** Present while the node is being renamed. Without a name, renaming just ends. */
  rename?: (name?: string) => void
  /** An input has changed since the output was generated. */
  stale?: { regenerate?: () => void }
  byAgent?: boolean
  versions?: { index: number; count: number; show: (index: number) => void }
  status?: { label: string; tone?: 'danger'; detail?: string }
}

export interface ResizeRuntime {
  /** All changes between `start` and `end` undo as one step. */
  start: () => void
  end: () => void
  /** Back to the type's default size. */
  reset: () => void
  /** Opens the large editor of a text node. */
  open?: () => void
}

export interface RunState {
  generating: boolean
  /** Generating, or about to: every control of the node is disabled. */
  busy: boolean
  error?: string
  /** The settings in which the error's cause can be mended. */
  errorSettings?: SettingsSection
  /** Present only while a job runs. */
  onCancel?: () => void
}

export interface GenerationNodeRuntime<Data = object> extends RunState {
  /** Lays the fields over the node's data; `undefined` removes a field. */
  onChange: (patch: Partial<Data>) => void
  onGenerate: () => void
  /** The text that `promptSource` links in. */
  linkedPrompt?: string
  onDisconnectPrompt?: () => void
}

export interface ReferenceEntry {
  key: string
  name: string
  label: string
  type: MediaKind
  assetId?: string
  duration?: number
}

/** A media file of this or another project. */
export interface MediaSource {
  projectId: string
  path: string
}

/** A row of reference slots. */
export interface ReferenceRuntime {
  busy: boolean
  references: ReferenceEntry[]
  maxReferences: number
  slotLabels?: string[]
  showEmptySlots?: boolean
  uploading: boolean
  /** For the file chooser. Empty when references come only through connections. */
  accept: string
  addLabel: string
  onRemoveReference: (index: number) => void
  onUploadReferences?: (files: File[]) => void
  onAddPickedReference?: (file: MediaSource) => void
  /** The project whose library the picker opens with. */
  pickImagesFrom?: string
}

type Offer<Kind extends 'image' | 'video' | 'audio' | 'model3D'> = Pick<
  CanvasCatalogs[Kind],
  'models' | 'providers'
>

export interface ImageRuntime
  extends GenerationNodeRuntime<EditorData<'image'>>, ReferenceRuntime, Offer<'image'> {
  backgroundRemovalModels: NonNullable<CanvasCatalogs['image']['backgroundRemovalModels']>
}

export interface VideoRuntime
  extends GenerationNodeRuntime<EditorData<'video'>>, ReferenceRuntime, Offer<'video'> {}

export interface AudioRuntime extends GenerationNodeRuntime<EditorData<'audio'>>, Offer<'audio'> {
  defaultModels: NonNullable<CanvasCatalogs['audio']['defaultModels']>
}

/** `models` holds those that offer the node's operation. */
export interface Model3DRuntime
  extends GenerationNodeRuntime<EditorData<'model-3d'>>, ReferenceRuntime, Offer<'model3D'> {
  /** The model to retexture or remesh. */
  sourceRuntime: ReferenceRuntime
}

export interface AnimateRuntime extends GenerationNodeRuntime<EditorData<'animate-3d'>>, ReferenceRuntime {
  models: CanvasCatalogs['model3DOperations']
}

/** The language models, for text, document and table nodes. */
export interface TextModels extends Pick<
  CanvasCatalogs['text'],
  'models' | 'defaultModel' | 'defaultReasoningLevel' | 'defaultNativeReasoningLevel'
> {
  modelStatus: CanvasCatalogs['text']['status']
}

export interface TextReference {
  nodeId: string
  name: string
  type: 'text' | 'document' | 'image'
  text?: string
  assetId?: string
}

/** The nodes that a text or document node reads. */
export interface TextReferences {
  references: TextReference[]
  onRemoveReference: (index: number) => void
}

export interface TextRuntime extends TextModels, TextReferences, RunState {
  onChange: (patch: Partial<EditorData<'text'>>) => void
  onGenerate: (model: ModelRef, effort: TextEffort) => void
}

export interface PluginRuntime extends RunState {
  /** Absent while no active plugin offers the node. */
  definition?: PluginCanvasNode
  /** The media type of the node's asset. */
  output?: MediaKind
  /** By input id, which may be any text: read it with `ownEntry`. */
  sources: Record<string, { name: string; nodeId?: string }[]>
  /** Replaces all settings. */
  onChange: (params: Record<string, PluginParamValue>) => void
  onRemoveInput: (inputId: string, index: number) => void
  onGenerate: () => void
}
