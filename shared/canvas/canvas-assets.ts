import { textStart } from '#shared/core/text-start.ts'
import type { CanvasFileNode, CanvasReference } from './schemas/asset-canvas-schema.ts'

const MAX_TITLE_LINE = 80

type Titled = readonly { id: string; title: string }[]
type Assets = ReadonlyMap<string, { name?: string }> | readonly { id: string; name?: string }[]

/** The distinct assets that the nodes hold as outputs or take from the library, in the order first met. */
export function canvasNodeAssetIds(nodes: readonly CanvasFileNode[]): string[] {
  const ids = new Set<string>()
  for (const node of nodes) {
    if ('assetId' in node.data && node.data.assetId) ids.add(node.data.assetId)
    for (const reference of mediaReferences(node)) {
      if (reference?.type === 'library') ids.add(reference.assetId)
    }
  }
  return [...ids]
}

/** The node's own title, or one taken from what it shows. */
export function canvasNodeTitle(
  node: CanvasFileNode,
  documents: Titled = [],
  assets: Assets = [],
  tables: Titled = [],
): string {
  const title = node.title?.trim()
  if (title) return title
  switch (node.type) {
    case 'group':
      return node.data.name
    case 'document':
      return documents.find(({ id }) => id === node.data.documentId)?.title || 'Untitled document'
    case 'table':
      return tables.find(({ id }) => id === node.data.tableId)?.title || 'Table'
    case 'asset': {
      const { assetId } = node.data
      return (
        ('get' in assets ? assets.get(assetId) : assets.find(({ id }) => id === assetId))?.name || 'Asset'
      )
    }
    case 'file':
      return node.data.path.split('/').at(-1) || 'File'
    case 'text':
      return firstLine(node.data.text) || 'Text'
    case 'audio':
      return firstLine(node.data.prompt) || 'Audio'
    case 'plugin':
      return node.data.node.slice(node.data.node.lastIndexOf(':') + 1)
    case 'image':
      return 'Image'
    case 'video':
      return 'Video'
    case 'model-3d':
      return '3D model'
    case 'animate-3d':
      return 'Animation'
  }
}

function mediaReferences({ type, data }: CanvasFileNode): (CanvasReference | undefined)[] {
  switch (type) {
    case 'image':
      return data.images
    case 'model-3d':
      return [data.source, ...data.images]
    case 'video':
      return data.references
    case 'animate-3d':
      return [data.source]
    case 'plugin':
      return Object.values(data.inputs).flat()
    default:
      return []
  }
}

function firstLine(text: string) {
  return textStart(text.trim().split(/\r?\n/, 1)[0]!, MAX_TITLE_LINE)
}
