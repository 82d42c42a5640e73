import { combineAssetCanvasPrompt } from '#shared/canvas/generation-nodes.ts'
import type { CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { asRecord } from '#shared/core/record.ts'
import type { Model3DCatalogEntry } from '#shared/media/model3d/model3d-catalog.ts'
import { t } from '../../i18n/translate.ts'
import { nodeAssetId, type EditorNode } from '../model/editor-node.ts'
import type { ReferenceEntry } from '../model/node-views.ts'
import {
  nodeMediaKind,
  readingsOf,
  referencedAsset,
  videoReferenceKind,
  type LibraryAsset,
} from './connections.ts'
import { model3DOf, referenceSlotLabels } from './model-choices.ts'
import './texts.ts'

type Nodes = readonly EditorNode[]
type Assets = readonly LibraryAsset[]

export function imageReferenceList(
  node: EditorNode,
  nodes: Nodes,
  assets: Assets,
  model3DModels?: readonly Model3DCatalogEntry[],
): ReferenceEntry[] {
  if (node.type !== 'image' && node.type !== 'model-3d') return []
  const views = node.type === 'model-3d' ? referenceSlotLabels(model3DOf(node, model3DModels)) : undefined
  return node.data.images.map((reference, index) => {
    const number = index + 1
    const label = views
      ? (views[index] ?? t('assetCanvas.viewNumber', { number }))
      : t('assetCanvas.imageNumber', { number })
    const entry = { key: keyOf(reference, index), label, type: 'image' as const }
    const assetName = referencedAsset(reference, nodes, assets)?.name
    if (reference.type === 'library') {
      return { ...entry, assetId: reference.assetId, name: assetName ?? t('assetCanvas.missingImage') }
    }
    const source = sourceOf(reference, nodes)
    if (!source || nodeMediaKind(source) !== 'image')
      return { ...entry, name: t('assetCanvas.missingImageNode') }
    const name = source.type === 'image' ? source.data.prompt.trim() : assetName
    return { ...entry, assetId: source && nodeAssetId(source), name: name || t('assetCanvas.connectedImage') }
  })
}

/** The source model of a 3D or animation node, as a list of at most one. */
export function modelReferenceList(node: EditorNode, nodes: Nodes, assets: Assets): ReferenceEntry[] {
  const reference = node.type === 'animate-3d' ? node.data.images[0] : readingsOf(node).model3DSource
  if (!reference) return []
  const name = referencedAsset(reference, nodes, assets)?.name
  const entry = { label: t('assetCanvas.model'), type: 'model' as const }
  if (reference.type === 'library') {
    const { assetId } = reference
    return [{ ...entry, key: `library:${assetId}`, assetId, name: name ?? t('assetCanvas.missingModel') }]
  }
  const source = sourceOf(reference, nodes)
  const unnamed = t(source ? 'assetCanvas.connected3d' : 'assetCanvas.missingModelNode')
  return [
    { ...entry, key: keyOf(reference, 0), assetId: source && nodeAssetId(source), name: name ?? unnamed },
  ]
}

/** Images, videos and sounds are numbered separately. */
export function videoReferenceList(node: EditorNode, nodes: Nodes, assets: Assets): ReferenceEntry[] {
  if (node.type !== 'video') return []
  const counts = { image: 0, video: 0, audio: 0 }
  return node.data.references.map((reference, index) => {
    const asset = referencedAsset(reference, nodes, assets)
    const source = sourceOf(reference, nodes)
    const type = videoReferenceKind(asset)
    const prompt = source?.type === 'image' || source?.type === 'video' ? source.data.prompt.trim() : ''
    return {
      key: keyOf(reference, index),
      assetId: reference.type === 'library' ? reference.assetId : source && nodeAssetId(source),
      name: asset?.name ?? (prompt || t(`assetCanvas.ref.${type}.${source ? 'connected' : 'missing'}`)),
      label: t(`assetCanvas.ref.${type}.label`, { number: ++counts[type] }),
      type,
      duration: assetDuration(asset),
    }
  })
}

/** The text that a node reads through its `promptSource`. */
export function linkedPromptText(
  node: EditorNode,
  nodes: Nodes,
  readDocument: (documentId: string) => string | undefined,
): string | undefined {
  const source = sourceOf(readingsOf(node).promptSource, nodes)
  if (source?.type === 'document') return readDocument(source.data.documentId)
  return source?.type === 'text' ? source.data.text : undefined
}

/** The prompt that a media node sends. */
export function promptWithLink({ prompt }: { prompt: string }, linkedPrompt: string | undefined): string {
  return combineAssetCanvasPrompt(linkedPrompt, prompt)
}

/** In seconds. Only a sound's length is recorded. */
export function assetDuration(asset: LibraryAsset | undefined): number | undefined {
  const { durationMs } = asRecord(asset?.audio?.metadata)
  return typeof durationMs === 'number' ? durationMs / 1000 : undefined
}

function sourceOf(reference: CanvasReference | undefined, nodes: Nodes) {
  return reference?.type === 'node' ? nodes.find(({ id }) => id === reference.nodeId) : undefined
}

function keyOf(reference: CanvasReference, index: number) {
  return reference.type === 'node' ? `node:${reference.nodeId}` : `library:${reference.assetId}:${index}`
}
