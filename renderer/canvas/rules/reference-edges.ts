import type { CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { readingsOf, type ReferenceRelation } from './connections.ts'

type ReferenceKind = 'image' | 'model' | 'reference' | 'plugin' | 'prompt'

/** A node reference, drawn as an edge from the source's "out" port. */
export type DerivedEdge = {
  id: string
  source: string
  sourceHandle: 'out'
  target: string
  targetHandle?: string
  data: { relation: ReferenceRelation }
}

export function referenceEdgeId(kind: ReferenceKind, nodeId: string, source: string): string {
  return `asset:${kind}:${nodeId}:${source}`
}

/** The edges that end at this node. */
export function referenceEdgesOf(node: EditorNode): DerivedEdge[] {
  const { images, references, inputs, promptSource, model3DSource } = readingsOf(node)
  const edges = (
    kind: ReferenceKind,
    relation: ReferenceRelation,
    held: readonly (CanvasReference | undefined)[] = [],
    targetHandle?: string,
  ) =>
    held.flatMap((reference): DerivedEdge[] => {
      if (reference?.type !== 'node') return []
      const source = reference.nodeId
      const id = referenceEdgeId(kind, node.id, kind === 'plugin' ? `${targetHandle}:${source}` : source)
      return [{ id, source, sourceHandle: 'out', target: node.id, targetHandle, data: { relation } }]
    })
  return [
    ...edges('image', 'media-image', images),
    ...edges('model', 'media-model', [model3DSource]),
    ...(node.type === 'video'
      ? edges('reference', 'video-reference', references)
      : edges('reference', 'text-reference', references, 'references')),
    ...Object.entries(inputs ?? {}).flatMap(([id, held]) => edges('plugin', `plugin-input:${id}`, held, id)),
    ...edges('prompt', 'media-prompt', [promptSource]),
  ]
}
