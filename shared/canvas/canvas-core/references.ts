import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { AssetCanvasNode, CanvasFileNode, CanvasReference } from '../schemas/asset-canvas-schema.ts'
import type { MergePatch } from './merge-patch.ts'

/** The fields of a node's data through which it reads other nodes. No node type has them all. */
export interface ReferenceFields {
  promptSource?: CanvasReference
  source?: CanvasReference
  images?: CanvasReference[]
  references?: CanvasReference[]
  inputs?: Record<string, CanvasReference[]>
  referenceMentions?: Record<string, CanvasReference>
}

export type CanvasReadField = 'promptSource' | 'source' | 'images' | 'references' | `inputs.${string}`

type SourceKind = 'text' | 'image' | 'video' | 'model'

/** By node type, or by an asset node's media type. */
const SOURCE_KINDS: Partial<Record<string, SourceKind>> = {
  text: 'text',
  document: 'text',
  image: 'image',
  video: 'video',
  model: 'model',
  'model-3d': 'model',
  'animate-3d': 'model',
}

/** By the reader's type, then by the kind of its source. */
const READ_FIELDS: Partial<Record<string, Partial<Record<SourceKind, CanvasReadField>>>> = {
  text: { text: 'references', image: 'references' },
  document: { text: 'references', image: 'references' },
  image: { text: 'promptSource', image: 'images' },
  video: { text: 'promptSource', image: 'references', video: 'references' },
  audio: { text: 'promptSource' },
  'model-3d': { text: 'promptSource', image: 'images', model: 'source' },
  'animate-3d': { model: 'source' },
}

export function referenceFields(node: CanvasFileNode): ReferenceFields {
  return node.data as ReferenceFields
}

/** The field through which `to` would read `from`; `undefined` when it can't. A plugin node needs an input name. */
export function canvasReadsAs(
  from: CanvasFileNode,
  to: CanvasFileNode,
  input?: string,
): CanvasReadField | undefined {
  if (to.type === 'plugin') return input ? `inputs.${input}` : undefined
  const kind = ownEntry(SOURCE_KINDS, from.type === 'asset' ? from.data.mediaType : from.type)
  return kind && READ_FIELDS[to.type]?.[kind]
}

/** The patch of `to`'s data that makes it read `from`; `undefined` when it can't, or already does. */
export function withCanvasSource(
  to: CanvasFileNode,
  from: CanvasFileNode,
  input?: string,
): MergePatch | undefined {
  const field = canvasReadsAs(from, to, input)
  if (!field) return undefined
  const data = referenceFields(to)
  const reference: CanvasReference = { type: 'node', nodeId: from.id }
  if (field === 'promptSource' || field === 'source') {
    return namesNode(data[field], from.id) ? undefined : { [field]: reference }
  }
  const isOwnList = field === 'images' || field === 'references'
  const list = (isOwnList ? data[field] : ownEntry(data.inputs, input!)) ?? []
  if (list.some((each) => namesNode(each, from.id))) return undefined
  return isOwnList ? { [field]: [...list, reference] } : { inputs: { [input!]: [...list, reference] } }
}

/**
 * The patch of a node's data that drops every reading of `nodeId`, or only that through one input of a plugin
 * node; `undefined` when there is none.
 */
export function withoutCanvasSource(
  node: CanvasFileNode,
  nodeId: string,
  input?: string,
): MergePatch | undefined {
  const { promptSource, source, images, references, inputs, referenceMentions } = referenceFields(node)
  if (input) return changesOnly({ inputs: dropFromEach({ [input]: ownEntry(inputs, input) }, nodeId) })
  return changesOnly({
    ...dropFromEach({ promptSource, source, images, references }, nodeId),
    inputs: dropFromEach({ ...inputs }, nodeId),
    referenceMentions: dropFromEach({ ...referenceMentions }, nodeId),
  })
}

/** The node without the sources that don't stay. */
export function filterCanvasSources(
  node: AssetCanvasNode,
  stays: (reference: CanvasReference) => boolean,
): AssetCanvasNode {
  const { promptSource, source, images, references, inputs } = referenceFields(node)
  const data = definedOnly({
    ...node.data,
    promptSource: promptSource && stays(promptSource) ? promptSource : undefined,
    source: source && stays(source) ? source : undefined,
    images: images?.filter(stays),
    references: references?.filter(stays),
    inputs:
      inputs && Object.fromEntries(Object.entries(inputs).map(([id, list]) => [id, list.filter(stays)])),
  })
  return { ...node, data } as AssetCanvasNode
}

function dropFromEach(
  fields: Record<string, CanvasReference | CanvasReference[] | undefined>,
  nodeId: string,
) {
  const changes = Object.entries(fields).map(([name, held]) => {
    if (!Array.isArray(held)) return [name, namesNode(held, nodeId) ? null : undefined] as const
    const rest = held.filter((reference) => !namesNode(reference, nodeId))
    return [name, rest.length < held.length ? rest : undefined] as const
  })
  return changesOnly(Object.fromEntries(changes))
}

function changesOnly(patch: MergePatch) {
  const changes = Object.entries(patch).filter(([, change]) => change !== undefined)
  return changes.length > 0 ? Object.fromEntries(changes) : undefined
}

function namesNode(reference: CanvasReference | undefined, nodeId: string) {
  return reference?.type === 'node' && reference.nodeId === nodeId
}
