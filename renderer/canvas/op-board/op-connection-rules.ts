import { canvasNodeSourceIds } from '#shared/canvas/canvas-chains.ts'
import { mergePatch, type MergePatch } from '#shared/canvas/canvas-core/merge-patch.ts'
import {
  canvasReadsAs,
  withCanvasSource,
  withoutCanvasSource,
} from '#shared/canvas/canvas-core/references.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { models3D } from '../board/state/board-session.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { toBoardNode, toEditorNode } from '../rules/board-form.ts'
import type { ConnectionRules, ConnectionScene, ReferenceLink } from '../rules/connection-rules.ts'

/** The rules that the agent's tools follow: they go by node types, whatever a node's model takes. */
export const OP_CONNECTION_RULES: ConnectionRules = {
  edgesOf(editorNode) {
    const node = toBoardNode(editorNode)
    if (node.type !== 'plugin') return canvasNodeSourceIds(node).map((source) => edgeTo(node, source))
    return Object.entries(node.data.inputs).flatMap(([input, held]) =>
      held.flatMap((reference) => (reference.type === 'node' ? [edgeTo(node, reference.nodeId, input)] : [])),
    )
  },

  connection(scene, source, target, handle) {
    const from = toBoardNode(source)
    const input = inputOf(target, handle)
    if (source.id === target.id || !canvasReadsAs(from, toBoardNode(target), input)) return undefined
    return (nodes) =>
      nodes.map((node) =>
        node.id === target.id ? withStoredData(node, scene, (to) => withCanvasSource(to, from, input)) : node,
      )
  },

  disconnect: (scene, { source, target, targetHandle }) =>
    scene.nodes.map((node) =>
      node.id === target
        ? withStoredData(node, scene, (reader) =>
            withoutCanvasSource(reader, source, inputOf(node, targetHandle)),
          )
        : node,
    ),

  remove: (scene, removed) =>
    scene.nodes
      .filter(({ id }) => !removed.has(id))
      .map((node) =>
        canvasNodeSourceIds(toBoardNode(node))
          .filter((id) => removed.has(id))
          .reduce(
            (rest, id) => withStoredData(rest, scene, (reader) => withoutCanvasSource(reader, id)),
            node,
          ),
      ),
}

function edgeTo({ id: target, type }: AssetCanvasNode, source: string, input?: string): ReferenceLink {
  const id = `reads:${target}:${source}${input === undefined ? '' : `:${input}`}`
  const targetHandle = type === 'text' || type === 'document' ? 'references' : input
  return { id, source, sourceHandle: 'out', target, targetHandle }
}

/** Only the ports of a plugin node name inputs. */
function inputOf({ type }: EditorNode, handle: string | null | undefined) {
  return type === 'plugin' ? (handle ?? undefined) : undefined
}

/** The node with a merge patch applied to its data as the file has it. */
export function withStoredData(
  node: EditorNode,
  { catalogs }: ConnectionScene,
  dataPatch: (node: AssetCanvasNode) => MergePatch | undefined,
): EditorNode {
  const stored = toBoardNode(node, models3D(catalogs))
  const data = dataPatch(stored)
  if (!data) return node
  return { ...toEditorNode(mergePatch(stored, { data }).value, catalogs, node), selected: node.selected }
}
