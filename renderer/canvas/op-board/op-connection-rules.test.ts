import { expect, test } from 'vitest'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { toEditorNode } from '../rules/board-form.ts'
import { OP_CONNECTION_RULES as rules } from './op-connection-rules.ts'

const catalogs = { model3D: { models: [] }, model3DOperations: [] } as unknown as CanvasCatalogs
const position = { x: 0, y: 0 }
const words = { type: 'node', nodeId: 'words' } as const
const stored: AssetCanvasNode[] = [
  { id: 'words', type: 'text', position, data: { text: '', instruction: '' } },
  {
    id: 'tool',
    type: 'plugin',
    position,
    data: { node: 'a/b:c', params: {}, inputs: { left: [words], right: [words] } },
  },
]
const nodes = stored.map((node) => toEditorNode(node, catalogs))
const scene = { nodes, catalogs, assets: [] }
const edgeIds = (all: readonly EditorNode[]) => all.flatMap((node) => rules.edgesOf(node)).map(({ id }) => id)

test('each input of a plugin node has its own edge; removing the source removes them all', () => {
  const [left] = rules.edgesOf(nodes[1]!)
  expect(edgeIds(rules.disconnect(scene, left!))).toEqual(['reads:tool:words:right'])
  expect(edgeIds(rules.remove(scene, new Set(['words'])))).toEqual([])
  expect(edgeIds(rules.connection(scene, nodes[0]!, nodes[1]!, 'top')!(nodes))).toContain(
    'reads:tool:words:top',
  )
  expect(rules.connection(scene, nodes[0]!, nodes[1]!)).toBeUndefined()
  expect(rules.connection(scene, nodes[0]!, nodes[0]!)).toBeUndefined()
})
