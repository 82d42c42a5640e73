import { canvasNodeLayouts } from '#shared/canvas/canvas-node-layout.ts'
import { createCanvasBoard } from '#shared/canvas/canvas-workspace.ts'
import type {
  AssetCanvasEdge,
  AssetCanvasNode,
  CanvasBoard,
  CanvasBoardFile,
  CanvasNodeData,
  CanvasNodeType,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'

const LEAST_DATA: { [T in CanvasNodeType]: CanvasNodeData<T> } = {
  group: { name: 'Heroes' },
  table: { tableId: 'stats' },
  file: { path: 'assets/pack' },
  document: { documentId: 'design' },
  text: { text: '', instruction: '' },
  image: { prompt: '', params: { resolution: '1K', aspectRatio: '1:1' }, images: [] },
  video: { prompt: '', params: { resolution: '720p', aspectRatio: 'adaptive', duration: 6 }, references: [] },
  audio: { prompt: '' },
  'model-3d': { params: { targetPolycount: 4000, texture: true, pbr: false }, images: [] },
  'animate-3d': { params: { heightMeters: 1.7 }, actionIds: [] },
  plugin: { node: 'acme/tools:blur', params: {}, inputs: {} },
  asset: { assetId: 'picture', mediaType: 'image' },
}

export const NODE_TYPES = Object.keys(LEAST_DATA) as CanvasNodeType[]

/** A valid node, with `data` and `envelope` laid over it unchecked, so that a test can also make a bad one. */
export function node(
  id: string,
  type: CanvasNodeType,
  data: object = {},
  envelope: object = {},
): AssetCanvasNode {
  const size = type === 'group' && { width: 500, height: 400 }
  const position = { x: 0, y: 0 }
  return {
    id,
    type,
    position,
    ...size,
    ...envelope,
    data: { ...LEAST_DATA[type], ...data },
  } as AssetCanvasNode
}

export const nodeRef = (nodeId: string) => ({ type: 'node', nodeId }) as const
export const libraryRef = (assetId: string) => ({ type: 'library', assetId }) as const
export const edge = (id: string, source: string, target: string): AssetCanvasEdge => ({ id, source, target })

/** A board as it is held, with the layout of its nodes. */
export function board(nodes: AssetCanvasNode[], edges: AssetCanvasEdge[] = []): CanvasBoard {
  const empty = createCanvasBoard('main')
  return { ...empty, nodes, edges, editorLayout: { ...empty.editorLayout, nodes: canvasNodeLayouts(nodes) } }
}

export function boardFile(nodes: AssetCanvasNode[], edges: AssetCanvasEdge[] = []): CanvasBoardFile {
  return { id: 'main', version: 2, viewport: { width: 1280, height: 720 }, nodes, edges }
}

/** The largest board there can be: 2,000 generated images, each reading the one before, and 8,000 edges. */
export function longChainBoard(): CanvasBoard {
  const nodes = Array.from({ length: 2000 }, (_, at) =>
    node(
      `n${at}`,
      'image',
      { prompt: `A knight, pose ${at}`, assetId: `a${at}`, images: at > 0 ? [nodeRef(`n${at - 1}`)] : [] },
      { position: { x: at * 560, y: 96 } },
    ),
  )
  const edges = Array.from({ length: 8000 }, (_, at) =>
    edge(`e${at}`, `n${at % 2000}`, `n${(at * 7 + 1) % 2000}`),
  )
  return board(nodes, edges)
}

/** JSON that parses, but overflows the stack of anything that recurses into it. */
export function deeplyNested(): Record<string, unknown> {
  return JSON.parse(`${'{"a":'.repeat(100_000)}1${'}'.repeat(100_000)}`)
}
