/*
 * Decides which canvas node may feed which other node and through which input, and rewrites the
 * node list when such a link is made, cut, or loses its source. Asking and changing are separate
 * steps: `connectionHandleFor` checks kind, room and duplicates and answers with a handle, and
 * `connectNodeReference` then writes the reference for that handle without checking again. Cutting
 * a link starts from a relation, which names the field that the drawn edge stands for. The changes
 * go through `withReadings`, which copies the changed node and leaves the list that was passed in
 * untouched.
 */
import type { CanvasAsset } from '#shared/canvas/api.ts'
import { MAX_TEXT_NODE_REFERENCES } from '#shared/canvas/canvas-limits.ts'
import type { CanvasNodeInputKind, PluginCanvasNode } from '#shared/canvas/canvas-plugin-nodes.ts'
import type { CanvasNodeReference, CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { MediaKind } from '#shared/media/media-files.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import { nodeAssetId, type EditorNode } from '../model/editor-node.ts'
import { imageReferenceCapacity, isProcessing3D, model3DReferenceCapacity } from './model-choices.ts'

type PluginInput = `plugin-input:${string}`

/** The input of a target through which it would read a source. */
export type ConnectionHandle =
  | PluginInput
  | 'text-reference'
  | 'image-reference'
  | 'model-reference'
  | 'video-reference'
  | 'prompt'

/** The field that a drawn reference edge stands for. */
export type ReferenceRelation =
  | PluginInput
  | 'media-image'
  | 'media-model'
  | 'media-prompt'
  | 'video-reference'
  | 'text-reference'

export type LibraryAsset = Pick<CanvasAsset, 'id' | 'name' | 'mediaType' | 'contentType' | 'audio'>

export interface ConnectionContext {
  /**
   * Needed to find the asset behind a node that a video already references.
   */
  nodes: readonly EditorNode[]
  assets: readonly LibraryAsset[]
  catalogs: CanvasCatalogs
}

export const REFERENCE_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp']
/**
 * Starts plugin handles and plugin relations alike. Whatever follows it is the input's id, so
 * `plugin-input:mask` addresses the input `mask`.
 */
const PLUGIN_INPUT = 'plugin-input:'
/**
 * Holds for an input declared `multiple`; other inputs take one source.
 */
const MAX_PLUGIN_INPUT_SOURCES = 14
/**
 * Counts only the references that `videoReferenceKind` takes for images.
 */
const MAX_VIDEO_IMAGES = 9

/** `undefined` when the source can't feed the target. `input` is the plugin input that the person dropped onto. */
export function connectionHandleFor(
  source: EditorNode,
  target: EditorNode,
  context: ConnectionContext,
  input?: string | null,
): ConnectionHandle | undefined {
  if (source.id === target.id) return undefined
  const { nodes, assets, catalogs } = context
  // A node may be referenced once per field. Library references don't count here, even if they
  // show the same asset as the source.
  const isNew = (...held: (CanvasReference | undefined)[]) => !held.some((each) => namesNode(each, source.id))

  // Plugin targets are settled first, because their own declarations decide what they accept, not
  // the rules by node type below.
  if (target.type === 'plugin') return pluginInputFor(source, target, context, input)
  if (target.type === 'text' || target.type === 'document') {
    const { references = [] } = target.data
    const fits = references.length < MAX_TEXT_NODE_REFERENCES && isNew(...references)
    return fits && givesTextReference(source, target, assets) ? 'text-reference' : undefined
  }
  // An image source ends here for these two targets: when the images are full or already hold it,
  // the answer is `undefined` and no later rule is tried. An image dropped on a video passes on to
  // the last line.
  if ((target.type === 'image' || target.type === 'model-3d') && givesReferenceImage(source, assets)) {
    const capacity =
      target.type === 'image'
        ? imageReferenceCapacity(target, catalogs.image.models)
        : model3DReferenceCapacity(target, catalogs.model3D.models)
    const { images } = target.data
    return images.length < capacity && isNew(...images) ? 'image-reference' : undefined
  }
  // There is no test for room, since a target holds one model and a new one replaces it. A 3D node
  // takes a model only while it retextures or remeshes; when it generates, it has nothing to read
  // the model for.
  if (givesModel3D(source, assets)) {
    const takesIt =
      target.type === 'model-3d'
        ? isProcessing3D(target.data) && isNew(target.data.model3DSource)
        : target.type === 'animate-3d' && isNew(target.data.images[0])
    return takesIt ? 'model-reference' : undefined
  }
  // A text can replace the prompt source that the target has, but connecting the same text again
  // gives `undefined`.
  if (source.type === 'text' || source.type === 'document') {
    return takesPrompt(target) && isNew(target.data.promptSource) ? 'prompt' : undefined
  }
  return acceptsVideoReference(target, source, nodes, assets) ? 'video-reference' : undefined
}

function pluginInputFor(
  source: EditorNode,
  target: EditorNode<'plugin'>,
  { assets, catalogs: { pluginNodes } }: ConnectionContext,
  asked: string | null | undefined,
): PluginInput | undefined {
  // Stays `undefined` for a source without a known output, such as a plugin node whose definition
  // isn't in the catalog.
  const kind = nodeOutputKind(source, assets, pluginNodes)
  // The first declared input that fits wins. With two single inputs `a` and `b` that both accept
  // images, a second image goes to `b`, because `a` is full. If the person dropped onto `a`, the
  // second image is refused instead of moving on to `b`.
  const input = pluginDefinitionOf(target, pluginNodes)?.inputs.find(({ id, accepts, multiple }) => {
    const held = ownEntry(target.data.inputs, id) ?? []
    const hasRoom = held.length < (multiple ? MAX_PLUGIN_INPUT_SOURCES : 1)
    return (
      (!asked || id === asked) &&
      accepts === kind &&
      hasRoom &&
      !held.some((each) => namesNode(each, source.id))
    )
  })
  return input && `${PLUGIN_INPUT}${input.id}`
}

/**
 * Two nodes can show the same document, so the document ids are compared as well: a document must
 * not become its own reference.
 */
function givesTextReference(source: EditorNode, target: EditorNode, assets: readonly LibraryAsset[]) {
  if (source.type === 'document')
    return target.type !== 'document' || target.data.documentId !== source.data.documentId
  // Text targets also read GIFs, which the image, 3D and video targets refuse.
  return source.type === 'text' || givesImageOf(source, assets, [...REFERENCE_IMAGE_TYPES, 'image/gif'])
}

/**
 * An image node that removes a background has no use for a prompt. A 3D node without an operation
 * counts as `image`, which works from pictures, so it takes none either.
 */
function takesPrompt(node: EditorNode): node is EditorNode<'image' | 'video' | 'audio' | 'model-3d'> {
  if (node.type === 'image') return !node.data.backgroundRemoval
  if (node.type === 'model-3d') return ['text', 'retexture'].includes(node.data.model3DOperation ?? 'image')
  return node.type === 'video' || node.type === 'audio'
}

export function givesReferenceImage(node: EditorNode, assets: readonly LibraryAsset[]): boolean {
  return givesImageOf(node, assets, REFERENCE_IMAGE_TYPES)
}

/**
 * A node of type `image` passes by its type alone, so it can be connected before it has a picture.
 * The content types are checked only for asset nodes.
 */
function givesImageOf(node: EditorNode, assets: readonly LibraryAsset[], contentTypes: string[]) {
  if (node.type !== 'asset') return node.type === 'image'
  return node.data.mediaType === 'image' && contentTypes.includes(assetOf(node, assets)?.contentType ?? '')
}

/**
 * Generated and animated models pass by node type. An asset must also be found in the library and
 * be a binary glTF file.
 */
export function givesModel3D(node: EditorNode, assets: readonly LibraryAsset[]): boolean {
  if (node.type !== 'asset') return node.type === 'model-3d' || node.type === 'animate-3d'
  return node.data.mediaType === 'model' && assetOf(node, assets)?.contentType === 'model/gltf-binary'
}

/**
 * Images are the one kind a new video reference can have; other sources give `undefined`, which
 * `acceptsVideoReference` turns into a refusal.
 */
export function videoReferenceSourceKind(node: EditorNode, assets: readonly LibraryAsset[]) {
  return givesReferenceImage(node, assets) ? ('image' as const) : undefined
}

export function acceptsVideoReference(
  video: EditorNode,
  source: EditorNode,
  nodes: readonly EditorNode[],
  assets: readonly LibraryAsset[],
): boolean {
  const kind = videoReferenceSourceKind(source, assets)
  if (video.type !== 'video' || !kind) return false
  const { references } = video.data
  // Only references of the source's kind use up its room. With 8 images and 3 audio files held, a
  // ninth image still fits; the tenth doesn't.
  const ofKind = references.filter(
    (each) => videoReferenceKind(referencedAsset(each, nodes, assets)) === kind,
  )
  return ofKind.length < MAX_VIDEO_IMAGES && !references.some((each) => namesNode(each, source.id))
}

/** A reference without a known asset counts as an image. */
export function videoReferenceKind(asset: LibraryAsset | undefined): 'image' | 'video' | 'audio' {
  return asset && asset.mediaType !== 'model' ? asset.mediaType : 'image'
}

export function referencedAsset(
  reference: CanvasReference,
  nodes: readonly EditorNode[],
  assets: readonly LibraryAsset[],
): LibraryAsset | undefined {
  // A library reference names its asset directly, while a node reference leads to whatever asset
  // that node holds now. A deleted node or an empty one gives `undefined`.
  if (reference.type === 'library') return assets.find(({ id }) => id === reference.assetId)
  return assetOf(
    nodes.find(({ id }) => id === reference.nodeId),
    assets,
  )
}

function assetOf(node: EditorNode | undefined, assets: readonly LibraryAsset[]) {
  const assetId = node && nodeAssetId(node)
  return assetId ? assets.find(({ id }) => id === assetId) : undefined
}

export function nodeOutputKind(
  node: EditorNode,
  assets: readonly LibraryAsset[],
  pluginNodes: readonly PluginCanvasNode[],
): CanvasNodeInputKind | undefined {
  if (node.type === 'text' || node.type === 'document') return 'text'
  if (node.type === 'plugin') return pluginDefinitionOf(node, pluginNodes)?.output
  // An asset node is settled by its media type, so the model test matters only for generated and
  // animated 3D nodes.
  return nodeMediaKind(node) ?? (givesModel3D(node, assets) ? 'model' : undefined)
}

/** What the media toolbar takes the node for. */
export function nodeMediaKind(node: EditorNode): MediaKind | undefined {
  if (node.type === 'asset') return node.data.mediaType
  return node.type === 'image' || node.type === 'video' || node.type === 'audio' ? node.type : undefined
}

export function pluginDefinitionOf(node: EditorNode, pluginNodes: readonly PluginCanvasNode[]) {
  return node.type === 'plugin' ? pluginNodes.find(({ id }) => id === node.data.node) : undefined
}

/**
 * `undefined` means that the declaration isn't known, which `connectNodeReference` takes as a
 * reason to keep every held input.
 */
export function pluginNodeInputIds(node: EditorNode, pluginNodes: readonly PluginCanvasNode[]) {
  return pluginDefinitionOf(node, pluginNodes)?.inputs.map(({ id }) => id)
}

/** The reference fields of every node type together. */
interface Readings {
  /**
   * For an `animate-3d` node this list holds the model to animate, as its single entry.
   */
  images?: CanvasReference[]
  references?: CanvasReference[]
  inputs?: Record<string, CanvasReference[]>
  promptSource?: CanvasNodeReference
  model3DSource?: CanvasReference
  assetId?: string
}

export function readingsOf(node: EditorNode): Readings {
  // The cast lets one piece of code read any node type. A field that the type doesn't have simply
  // reads as `undefined`.
  return node.data as Readings
}

/**
 * The handle should come fresh from `connectionHandleFor`: a stale one can add a duplicate or
 * exceed the target's capacity.
 */
interface Connection {
  sourceId: string
  targetId: string
  handle: ConnectionHandle
  /** For a plugin's node, its `pluginNodeInputIds`. Inputs that it no longer declares are dropped. */
  inputIds?: readonly string[]
}

export function connectNodeReference<Node extends EditorNode>(
  nodes: readonly Node[],
  { sourceId, targetId, handle, inputIds }: Connection,
): Node[] {
  const reference = { type: 'node', nodeId: sourceId } as const
  // Each branch returns only the fields that change; `withReadings` lays them over the rest of the
  // data.
  return changeNode(nodes, targetId, ({ images = [], references = [], inputs = {} }, type) => {
    if (handle.startsWith(PLUGIN_INPUT)) {
      const input = handle.slice(PLUGIN_INPUT.length)
      // With `{ a: [x], b: [y] }` held, `['b']` declared and a drop onto `b`, the result is `{ b:
      // [y, new] }`. Without `inputIds`, `a` would stay.
      const declared = Object.entries(inputs).filter(([id]) => inputIds?.includes(id) ?? true)
      return {
        inputs: { ...Object.fromEntries(declared), [input]: [...(ownEntry(inputs, input) ?? []), reference] },
      }
    }
    if (handle === 'image-reference') return { images: [...images, reference] }
    if (handle === 'prompt') return { promptSource: reference }
    // Text and video references share the `references` field, so both handles end here.
    if (handle !== 'model-reference') return { references: [...references, reference] }
    // The animated model takes the place of the earlier one, and the asset that the node held is
    // cleared with it.
    return type === 'animate-3d' ? { images: [reference], assetId: undefined } : { model3DSource: reference }
  })
}

export function disconnectNodeReference<Node extends EditorNode>(
  nodes: readonly Node[],
  { sourceId, targetId, relation }: { sourceId: string; targetId: string; relation: ReferenceRelation },
): Node[] {
  // The default covers a target whose field was never set, and leaves it with an empty list.
  const without = (list: CanvasReference[] = []) => list.filter((each) => !namesNode(each, sourceId))
  return changeNode(nodes, targetId, ({ images, references, inputs }) => {
    if (relation === 'media-image') return { images: without(images) }
    // The model and the prompt are single fields, so they are cleared without looking at
    // `sourceId`.
    if (relation === 'media-model') return { model3DSource: undefined }
    if (relation === 'media-prompt') return { promptSource: undefined }
    if (!relation.startsWith(PLUGIN_INPUT)) return { references: without(references) }
    const input = relation.slice(PLUGIN_INPUT.length)
    return { inputs: { ...inputs, [input]: without(ownEntry(inputs, input)) } }
  })
}

/** The nodes that remain. One that read none of the removed is returned as it is. */
export function dropReferencesTo<Node extends EditorNode>(
  nodes: readonly Node[],
  removed: ReadonlySet<string>,
): Node[] {
  // Library references survive, because removing nodes takes nothing out of the library.
  const isGone = (reference?: CanvasReference) => reference?.type === 'node' && removed.has(reference.nodeId)
  const clean = (list: CanvasReference[]) => list.filter((each) => !isGone(each))
  return nodes
    .filter(({ id }) => !removed.has(id))
    .map((node) => {
      const { images, references, inputs, promptSource, model3DSource } = readingsOf(node)
      // Lists and single references are flattened into one array. Unset fields add `undefined`,
      // which `isGone` answers with false.
      const all = [images, references, ...Object.values(inputs ?? {}), promptSource, model3DSource].flat()
      if (!all.some(isGone)) return node
      // If `a` is removed, images `[a, b]` become `[b]`. A plugin input that loses its last source
      // keeps its id with an empty list.
      return withReadings(node, {
        images: images && clean(images),
        references: references && clean(references),
        inputs: inputs && Object.fromEntries(Object.entries(inputs).map(([id, list]) => [id, clean(list)])),
        promptSource: isGone(promptSource) ? undefined : promptSource,
        model3DSource: isGone(model3DSource) ? undefined : model3DSource,
      })
    })
}

/**
 * The other nodes keep their identity. An id that isn't in the list changes nothing, but still
 * gives a new array.
 */
function changeNode<Node extends EditorNode>(
  nodes: readonly Node[],
  id: string,
  change: (held: Readings, type: EditorNode['type']) => Readings,
) {
  return nodes.map((node) =>
    node.id === id ? withReadings(node, change(readingsOf(node), node.type)) : node,
  )
}

function withReadings<Node extends EditorNode>(node: Node, changes: Readings): Node {
  // The changes come last, so an explicit `undefined` overrides the held value. The branches above
  // rely on this to clear a field.
  return { ...node, data: definedOnly({ ...node.data, ...changes }) }
}

function namesNode(reference: CanvasReference | undefined, nodeId: string) {
  return reference?.type === 'node' && reference.nodeId === nodeId
}
