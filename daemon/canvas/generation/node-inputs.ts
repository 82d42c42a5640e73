import { canvasNodeSourceIds, canvasUpstreamKeys } from '#shared/canvas/canvas-chains.ts'
import { filterCanvasSources } from '#shared/canvas/canvas-core/references.ts'
import { resolveAssetCanvasAssetId } from '#shared/canvas/generation-nodes.ts'
import type { AssetCanvasNode, CanvasReference } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { ownEntry } from '#shared/core/record.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import { readCanvasDocument, revision } from '../canvas-workspace/files.ts'

/** Fingerprints what a run reads from the board: the node's settings and its sources' outputs, but not its place. */
export function nodeReads(nodes: readonly AssetCanvasNode[], nodeId: string): string | undefined {
  const node = nodes.find(({ id }) => id === nodeId)
  return node && JSON.stringify([node.type, node.data, canvasUpstreamKeys(nodes, node)])
}

/** Fingerprints what a node still holds after it was cut and pasted on another board: its settings and library files. */
export function movedNodeRevision(node: AssetCanvasNode): string {
  const { data } = filterCanvasSources(node, ({ type }) => type === 'library')
  return revision([node.type, { ...data, assetId: undefined, text: undefined }])
}

/** Resolves a node's references. Each document is read once, so the request and `upstream` agree on its text. */
export async function readNodeInputs(
  workspace: string,
  nodes: readonly AssetCanvasNode[],
  node: AssetCanvasNode,
) {
  const { assets } = await readProjectAssets(workspace)
  const sourceIds = canvasNodeSourceIds(node)
  const sources = nodes.filter(({ id }) => sourceIds.includes(id))
  const markdown = new Map<string, string>()
  for (const { type, data } of sources) {
    if (type !== 'document' || markdown.has(data.documentId)) continue
    const detail = await readCanvasDocument(workspace, data.documentId)
    markdown.set(data.documentId, detail?.document.markdown ?? '')
  }

  return {
    upstream: canvasUpstreamKeys(nodes, node, (id) => markdown.get(id)),

    /** `undefined` when the reference names something that gives no text. */
    text: (reference: CanvasReference) => {
      const source = sources.find(({ id }) => reference.type === 'node' && id === reference.nodeId)
      if (source?.type === 'document') return markdown.get(source.data.documentId)
      return source?.type === 'text' || source?.type === 'plugin' ? source.data.text : undefined
    },

    file: (reference: CanvasReference) => {
      const assetId = resolveAssetCanvasAssetId(nodes, reference)
      const asset = assetId && ownEntry(assets, assetId)
      if (!asset)
        throw withCode(
          'reference_missing',
          new CanvasError('A referenced node has no saved output. Generate it first.'),
        )
      return { assetId, path: asset.path, source: asset.source }
    },
  }
}
