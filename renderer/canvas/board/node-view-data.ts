import type { CanvasAsset } from '#shared/canvas/api.ts'
import { canvasNodeTitle } from '#shared/canvas/canvas-assets.ts'
import type { CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import { videoReferenceLimit, videoReferenceMode } from '#shared/media/video-references.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import '../nodes/media/texts.ts'
import '../nodes/model3d/texts.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import type { useAssetLookupById } from '../../ui/images/project-assets.tsx'
import type { ListedDocument } from '../documents/document-store.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import { nodeAssetId, type EditorNode, type TextEffort } from '../model/editor-node.ts'
import '../nodes/texts.ts'
import { nodesById } from '../model/node-tree.ts'
import type {
  GenerationNodeRuntime,
  MediaSource,
  Model3DRuntime,
  PluginRuntime,
  ReferenceEntry,
  ReferenceRuntime,
  RunState,
  TextModels,
  TextReferences,
} from '../model/node-views.ts'
import { untitledNodes } from '../nodes/untitled-nodes.ts'
import { toBoardNode } from '../rules/board-form.ts'
import { pluginDefinitionOf, readingsOf, REFERENCE_IMAGE_TYPES } from '../rules/connections.ts'
import {
  audioModelsFor,
  imageReferenceCapacity,
  isProcessing3D,
  model3DOf,
  model3DReferenceCapacity,
  referenceSlotLabels,
  videoModelOf,
} from '../rules/model-choices.ts'
import {
  assetDuration,
  imageReferenceList,
  linkedPromptText,
  modelReferenceList,
  videoReferenceList,
} from '../rules/reference-lists.ts'
import '../rules/texts.ts'
import '../texts.ts'
import '../documents/texts.ts'
import type { BoardContent } from './board-props.ts'
import './texts.ts'

/** What surrounds a node. */
export interface NodeScene extends Pick<BoardContent, 'documents' | 'tables' | 'assets'> {
  /** At least those that the node reads. */
  nodes: readonly EditorNode[]
  listedDocuments: readonly ListedDocument[]
  catalogs: CanvasCatalogs
}

/** How one node stands, and what its view can ask of the editor. */
export interface NodeControls extends RunState {
  boardId: string
  assetLookup: ReturnType<typeof useAssetLookupById>
  uploading: boolean
  change: (patch: object) => void
  generate: () => void
  writeText: (model: ModelRef, effort: TextEffort) => void
  uploadReferences: (files: File[]) => void
  addPickedReference: (source: MediaSource) => void
  report: (error: unknown) => void
}

/** What a node's view needs besides the node's data, its header details and its resize handle. */
export function nodeViewData(node: EditorNode, scene: NodeScene, controls: NodeControls): object {
  const asset = assetOf(node, scene)
  return {
    assetAspectRatio: asset?.width && asset.height ? asset.width / asset.height : undefined,
    audioAsset: asset?.audio,
    ...viewDataOfType(node, scene, controls),
  }
}

function viewDataOfType(node: EditorNode, scene: NodeScene, controls: NodeControls) {
  const { nodes, assets, catalogs, documents, tables } = scene
  switch (node.type) {
    case 'group':
      return {}
    case 'table':
      return { tableRuntime: { tables, ...textModels(catalogs) } }
    case 'document': {
      const referenceSource = { boardId: controls.boardId, nodeId: node.id }
      const references = textReferences(node, scene, controls.change)
      return {
        documentRuntime: { design: documents, referenceSource, ...textModels(catalogs), ...references },
      }
    }
    case 'text':
      return {
        textRuntime: {
          ...runState(controls),
          ...textModels(catalogs),
          ...textReferences(node, scene, controls.change),
          onChange: controls.change,
          onGenerate: controls.writeText,
        },
      }
    case 'file': {
      const bridge = desktopBridge()
      const onReveal = () =>
        void bridge!.openProjectFile!(documents.projectId, node.data.path, 'reveal').catch(controls.report)
      return { fileRuntime: { onReveal: bridge?.openProjectFile && onReveal } }
    }
    case 'asset': {
      const asset = assetOf(node, scene)
      const known = controls.assetLookup.get(node.data.assetId)
      return {
        name: asset?.name ?? known?.name ?? t('assetCanvas.missingAsset'),
        assetError: known ? known.error : t('assetCanvas.assetFileUnavailable'),
        contentType: asset?.contentType,
        assetDuration: assetDuration(asset),
        assetWidth: asset?.width,
        assetHeight: asset?.height,
        assetSize: asset?.size ?? known?.size,
      }
    }
    case 'image': {
      const { models, providers, backgroundRemovalModels = [] } = catalogs.image
      const slots = imageSlots(node, imageReferenceList(node, nodes, assets), scene, controls)
      return { imageRuntime: { ...slots, models, providers, backgroundRemovalModels } }
    }
    case 'video': {
      const { models, providers } = catalogs.video
      const slots = imageSlots(node, videoReferenceList(node, nodes, assets), scene, controls)
      return { videoRuntime: { ...slots, models, providers } }
    }
    case 'audio': {
      const { models, providers, defaultModels = {} } = catalogs.audio
      const generation = generationRuntime(node, scene, controls)
      return { audioRuntime: { ...generation, models: audioModelsFor(models), providers, defaultModels } }
    }
    case 'model-3d':
      return { model3DRuntime: model3DRuntime(node, scene, controls) }
    case 'animate-3d':
      return {
        animateRuntime: {
          ...generationRuntime(node, scene, controls),
          ...modelSlot(node, scene, controls),
          models: offering(catalogs.model3DOperations, 'animate'),
        },
      }
    case 'plugin':
      return { pluginRuntime: pluginRuntime(node, scene, controls) }
  }
}

function runState({ generating, busy, error, errorSettings, onCancel }: RunState): RunState {
  return { generating, busy, error, errorSettings, onCancel }
}

function generationRuntime(
  node: EditorNode,
  scene: NodeScene,
  controls: NodeControls,
): GenerationNodeRuntime {
  return {
    ...runState(controls),
    onChange: controls.change,
    onGenerate: controls.generate,
    linkedPrompt: linkedPromptText(node, scene.nodes, (id) => markdownOf(id, scene)),
    onDisconnectPrompt: () => controls.change({ promptSource: undefined }),
  }
}

/** How many reference images an image, video or 3D node takes with its model and mode. */
export function referenceCapacity(node: EditorNode, catalogs: CanvasCatalogs): number {
  if (node.type === 'model-3d') return model3DReferenceCapacity(node, models3DFor(node, catalogs))
  if (node.type !== 'video') return imageReferenceCapacity(node, catalogs.image.models)
  const model = videoModelOf(node, catalogs.video.models)
  return videoReferenceLimit(model, videoReferenceMode(model, node.data.referenceMode))
}

function imageSlots(
  node: EditorNode,
  references: ReferenceEntry[],
  scene: NodeScene,
  controls: NodeControls,
) {
  const field = node.type === 'video' ? 'references' : 'images'
  const slots: ReferenceRuntime = {
    busy: controls.busy,
    references,
    maxReferences: referenceCapacity(node, scene.catalogs),
    uploading: controls.uploading,
    accept: REFERENCE_IMAGE_TYPES.join(),
    addLabel: t('assetCanvas.addReferences'),
    onRemoveReference: (index) => controls.change({ [field]: readingsOf(node)[field]!.toSpliced(index, 1) }),
    onUploadReferences: controls.uploadReferences,
    onAddPickedReference: controls.addPickedReference,
    pickImagesFrom: scene.documents.projectId,
  }
  return { ...generationRuntime(node, scene, controls), ...slots }
}

/** The 3D model that a node works on. It comes only through a connection. */
function modelSlot(node: EditorNode, { nodes, assets }: NodeScene, controls: NodeControls): ReferenceRuntime {
  const animates = node.type === 'animate-3d'
  return {
    busy: controls.busy,
    references: modelReferenceList(node, nodes, assets),
    maxReferences: 1,
    slotLabels: [t(animates ? 'assetCanvas.model' : 'assetCanvas.sourceModel')],
    uploading: false,
    accept: '',
    addLabel: t(animates ? 'assetCanvas.connect3d' : 'assetCanvas.connectGlb'),
    onRemoveReference: () => controls.change(animates ? { images: [] } : { model3DSource: undefined }),
  }
}

function model3DRuntime(
  node: EditorNode<'model-3d'>,
  scene: NodeScene,
  controls: NodeControls,
): Model3DRuntime {
  const models = models3DFor(node, scene.catalogs)
  const model = model3DOf(node, models)
  const fromImages = (node.data.model3DOperation ?? 'image') === 'image'
  return {
    ...imageSlots(node, imageReferenceList(node, scene.nodes, scene.assets, models), scene, controls),
    slotLabels: fromImages ? referenceSlotLabels(model) : undefined,
    showEmptySlots: fromImages && model?.referenceImageLabels !== undefined,
    sourceRuntime: modelSlot(node, scene, controls),
    models,
    providers: scene.catalogs.model3D.providers,
  }
}

function models3DFor({ data }: EditorNode<'model-3d'>, { model3D, model3DOperations }: CanvasCatalogs) {
  return offering(isProcessing3D(data) ? model3DOperations : model3D.models, data.model3DOperation ?? 'image')
}

function offering(models: CanvasCatalogs['model3DOperations'], operation: Model3DOperation) {
  return models.filter(({ operations = ['image'] }) => operations.includes(operation))
}

function pluginRuntime(node: EditorNode<'plugin'>, scene: NodeScene, controls: NodeControls): PluginRuntime {
  const { inputs } = node.data
  const { pluginNodes } = scene.catalogs
  const describe = (reference: CanvasReference) => {
    if (reference.type === 'library') {
      return { name: nodesById(scene.assets).get(reference.assetId)?.name ?? t('assetCanvas.missingAsset') }
    }
    return { nodeId: reference.nodeId, name: nodeTitle(reference.nodeId, scene) }
  }
  return {
    ...runState(controls),
    definition: pluginDefinitionOf(node, pluginNodes),
    output: assetOf(node, scene)?.mediaType,
    sources: Object.fromEntries(Object.entries(inputs).map(([id, held]) => [id, held.map(describe)])),
    onChange: (params) => controls.change({ params }),
    onRemoveInput: (id, index) =>
      controls.change({ inputs: { ...inputs, [id]: ownEntry(inputs, id)?.toSpliced(index, 1) ?? [] } }),
    onGenerate: controls.generate,
  }
}

function textModels({ text }: CanvasCatalogs): TextModels {
  const { models, status, defaultModel, defaultReasoningLevel, defaultNativeReasoningLevel } = text
  return { models, modelStatus: status, defaultModel, defaultReasoningLevel, defaultNativeReasoningLevel }
}

export function textReferences(
  { data: { references = [] } }: EditorNode<'text' | 'document'>,
  scene: NodeScene,
  change: (patch: object) => void,
): TextReferences {
  return {
    references: references.map(({ nodeId }) => {
      const source = nodesById(scene.nodes).get(nodeId)
      const named = { nodeId, name: nodeTitle(nodeId, scene) }
      if (source?.type === 'text') return { ...named, type: 'text', text: source.data.text }
      if (source?.type === 'document') {
        return { ...named, type: 'document', text: markdownOf(source.data.documentId, scene) }
      }
      return { ...named, type: 'image', assetId: source && nodeAssetId(source) }
    }),
    onRemoveReference: (index) => change({ references: references.toSpliced(index, 1) }),
  }
}

export function nodeTitle(
  id: string,
  { nodes, listedDocuments, assets, tables, catalogs }: NodeScene,
): string {
  const node = nodesById(nodes).get(id)
  if (!node) return t('assetCanvas.missingNode')
  const table = node.type === 'table' ? tables.storage.sessions.get(node.data.tableId)?.local : undefined
  const pluginTitle = node.title?.trim() ? undefined : pluginDefinitionOf(node, catalogs.pluginNodes)?.title
  return (
    pluginTitle ??
    canvasNodeTitle(toBoardNode(node), {
      documents: listedDocuments,
      assets: nodesById(assets),
      tables: table && [table],
      untitled: untitledNodes(),
    })
  )
}

function markdownOf(documentId: string, { listedDocuments }: NodeScene) {
  return nodesById(listedDocuments).get(documentId)?.markdown
}

function assetOf(node: EditorNode, { assets }: NodeScene): CanvasAsset | undefined {
  const assetId = nodeAssetId(node)
  return assetId === undefined ? undefined : nodesById(assets).get(assetId)
}
