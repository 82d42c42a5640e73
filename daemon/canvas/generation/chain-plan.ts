import { canvasChainHasCycle, canvasChainTextStep, canvasDownstream } from '#shared/canvas/canvas-chains.ts'
import type { AssetCanvasNode, CanvasNodeType } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import type { GenerationNodeType } from '../../tools/media-tools/canvas-run.ts'

/** The node types that run, and the tool that each runs as. */
const NODE_TOOLS = {
  image: 'generate-image',
  video: 'generate-video',
  'model-3d': 'image-to-3d',
  'animate-3d': 'animate-3d',
  audio: 'generate-audio',
  plugin: 'plugin-node',
} satisfies Partial<Record<CanvasNodeType, string>>

export type RunnableNode = AssetCanvasNode<GenerationNodeType | 'plugin'>

export function isRunnable(node: AssetCanvasNode): node is RunnableNode {
  return node.type in NODE_TOOLS
}

export function nodeTool(node: RunnableNode): string {
  return node.type === 'image' && node.data.backgroundRemoval
    ? 'remove-image-background'
    : NODE_TOOLS[node.type]
}

/** The nodes that regenerating from one runs, each after those that it reads. */
export function chainPlan(
  nodes: readonly AssetCanvasNode[],
  nodeId: string,
): [RunnableNode, ...RunnableNode[]] {
  const start = nodes.find(({ id }) => id === nodeId)
  if (!start) throw new CanvasError('Node not found', 404)
  if (canvasChainHasCycle(nodes, nodeId))
    throw new CanvasError(
      "The nodes after this one read each other in a loop, so there's no order to run them in.",
      409,
    )
  if (canvasChainTextStep(nodes, nodeId))
    throw new CanvasError(
      'A Text node after this one writes with a model. Generate it on the canvas, then run the nodes after it.',
      409,
    )
  const [first, ...rest] = [start, ...canvasDownstream(nodes, nodeId)].filter(isRunnable)
  if (!first) throw new CanvasError('Nothing here or after it makes anything')
  return [first, ...rest]
}
