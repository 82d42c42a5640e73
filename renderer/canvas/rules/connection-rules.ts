import type { EditorNode } from '../model/editor-node.ts'
import {
  connectionHandleFor,
  connectNodeReference,
  disconnectNodeReference,
  dropReferencesTo,
  pluginNodeInputIds,
} from './connections.ts'
import { referenceEdgesOf, type DerivedEdge } from './reference-edges.ts'

type Nodes = readonly EditorNode[]
export type ConnectionScene = Parameters<typeof connectionHandleFor>[2]
export type ReferenceLink = Omit<DerivedEdge, 'data'>

/** What an editor lets a node read, and how it writes that down. */
export interface ConnectionRules {
  /** The edges that end at this node. */
  edgesOf(node: EditorNode): ReferenceLink[]
  /** Gives the change that connects the two; `undefined` when they can't be connected. */
  connection(
    scene: ConnectionScene,
    source: EditorNode,
    target: EditorNode,
    input?: string | null,
  ): ((nodes: Nodes) => Nodes) | undefined
  disconnect(scene: ConnectionScene, edge: ReferenceLink): Nodes
  /** The other nodes, without their references to the removed ones. */
  remove(scene: ConnectionScene, removed: ReadonlySet<string>): Nodes
}

/** A node takes only what its model can use. */
export const MODEL_CONNECTION_RULES: ConnectionRules = {
  edgesOf: referenceEdgesOf,
  connection({ nodes, assets, catalogs }, source, target, input) {
    const handle = connectionHandleFor(source, target, { nodes, assets, catalogs }, input)
    if (!handle) return undefined
    const inputIds = pluginNodeInputIds(target, catalogs.pluginNodes)
    return (latest) =>
      connectNodeReference(latest, { sourceId: source.id, targetId: target.id, handle, inputIds })
  },
  disconnect({ nodes }, edge) {
    const { source, target, data } = edge as DerivedEdge // it came from `edgesOf`
    return disconnectNodeReference(nodes, { sourceId: source, targetId: target, relation: data.relation })
  },
  remove: ({ nodes }, removed) => dropReferencesTo(nodes, removed),
}
