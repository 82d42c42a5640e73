/*
 * Collects the ids of the assets that nodes refer to and works out a display title for a node.
 * Both jobs switch on the node's type, since each type keeps its references and texts in other
 * fields of `data`. A title comes from the node itself first, then from a look-up by id, a path or
 * a text, and last from a fixed label. The look-up lists are optional.
 */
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
      // A lone `source` may be undefined, hence the `?.`. References to other nodes are skipped
      // here.
      if (reference?.type === 'library') ids.add(reference.assetId)
    }
  }
  return [...ids]
}

const UNTITLED = {
  document: 'Untitled document',
  table: 'Table',
  asset: 'Asset',
  file: 'File',
  text: 'Text',
  audio: 'Audio',
  image: 'Image',
  video: 'Video',
  'model-3d': '3D model',
  'animate-3d': 'Animation',
}

interface TitleSources {
  documents?: Titled
  assets?: Assets
  tables?: Titled
  /** What a node is called that has nothing to take a title from. */
  untitled?: typeof UNTITLED
}

/** The node's own title, or one taken from what it shows. */
export function canvasNodeTitle(
  node: CanvasFileNode,
  { documents = [], assets = [], tables = [], untitled = UNTITLED }: TitleSources = {},
): string {
  const title = node.title?.trim()
  if (title) return title
  switch (node.type) {
    case 'group':
      return node.data.name
    case 'document':
      // `||` instead of `??` lets an empty title fall back to the label too.
      return documents.find(({ id }) => id === node.data.documentId)?.title || untitled.document
    case 'table':
      return tables.find(({ id }) => id === node.data.tableId)?.title || untitled.table
    case 'asset': {
      const { assetId } = node.data
      return (
        ('get' in assets ? assets.get(assetId) : assets.find(({ id }) => id === assetId))?.name ||
        untitled.asset
      )
    }
    case 'file':
      return node.data.path.split('/').at(-1) || untitled.file
    case 'text':
      return firstLine(node.data.text) || untitled.text
    case 'audio':
      return firstLine(node.data.prompt) || untitled.audio
    case 'plugin':
      // Without a colon `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole
      // string; "a:b" gives "b".
      return node.data.node.slice(node.data.node.lastIndexOf(':') + 1)
    case 'image':
    case 'video':
    case 'model-3d':
    case 'animate-3d':
      return untitled[node.type]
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
  // Trimming first keeps leading blank lines from yielding an empty title: "\n Hello\nworld" gives
  // "Hello".
  return textStart(text.trim().split(/\r?\n/, 1)[0]!, MAX_TITLE_LINE)
}
