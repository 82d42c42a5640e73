import { canvasNodeTitle } from '#shared/canvas/canvas-assets.ts'
import { resolveAssetCanvasImageAssetId } from '#shared/canvas/generation-nodes.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { ProjectAsset } from '#shared/projects/project-assets.ts'
import { FileTooLargeError, readFileBounded } from '../core/files/bounded-read.ts'
import { ifMissing } from '../core/files/if-missing.ts'
import { readProjectAssets } from '../projects/asset-registry/index.ts'
import { CanvasError } from '../projects/canvas-files.ts'
import { getWorkspaceMedia } from '../projects/workspace/resolve.ts'
import type { Reference } from '../text/text-generation/references.ts'
import { readCanvasBoard } from './canvas-workspace/board-loader.ts'
import { readCanvasDocument } from './canvas-workspace/files.ts'

/** The pictures that language models and image models take as references. */
export const REFERENCE_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']
const MAX_REFERENCE_IMAGE_BYTES = 10 * 1024 * 1024

/** What a text node, or the node of the given document, refers to directly, as texts and pictures for a model. */
export async function resolveCanvasTextReferences(
  workspace: string,
  { boardId, nodeId }: { boardId: string; nodeId: string },
  documentId?: string,
): Promise<Reference[]> {
  const board = (await readCanvasBoard(workspace, boardId))?.board
  const node = board?.nodes.find(({ id }) => id === nodeId)
  if (!board || !node || !isWriter(node, documentId))
    throw new CanvasError('The generation node is missing or does not match the requested document')
  if (!node.data.references?.length) return []

  const { assets } = await readProjectAssets(workspace)
  return Promise.all(
    node.data.references.map(async (reference): Promise<Reference> => {
      const source = board.nodes.find(({ id }) => id === reference.nodeId)!
      if (source.type === 'text')
        return { type: 'text', label: canvasNodeTitle(source), text: source.data.text }
      if (source.type === 'document') return documentReference(workspace, source)

      const id = resolveAssetCanvasImageAssetId(board.nodes, reference)
      const asset = id && ownEntry(assets, id)
      if (!asset)
        throw withCode(
          'reference_missing',
          new CanvasError('A referenced image node has no saved output. Generate it first.'),
        )
      const label = canvasNodeTitle(source, { assets: [{ id, name: asset.name }] })
      return { type: 'image', label, image: await readPicture(workspace, asset) }
    }),
  )
}

function isWriter(node: AssetCanvasNode, documentId?: string): node is AssetCanvasNode<'text' | 'document'> {
  if (documentId === undefined) return node.type === 'text'
  return node.type === 'document' && node.data.documentId === documentId
}

async function documentReference(workspace: string, node: AssetCanvasNode<'document'>): Promise<Reference> {
  const { documentId } = node.data
  const detail = await readCanvasDocument(workspace, documentId).catch(ifMissing(undefined))
  if (!detail) throw new CanvasError(`Referenced document ${documentId} is unavailable`)
  return {
    type: 'text',
    label: canvasNodeTitle(node, { documents: [detail.document] }),
    text: detail.document.markdown,
  }
}

async function readPicture(workspace: string, { path }: ProjectAsset) {
  const { absolutePath, contentType } = await getWorkspaceMedia(workspace, path)
  if (!REFERENCE_IMAGE_TYPES.includes(contentType))
    throw new CanvasError('Reference images must be PNG, JPEG, WebP or GIF')
  const bytes = await readFileBounded(absolutePath, MAX_REFERENCE_IMAGE_BYTES).catch((error: unknown) => {
    if (!(error instanceof FileTooLargeError)) throw error
    throw new CanvasError('Each reference image must be no larger than 10 MB')
  })
  return { mediaType: contentType, data: bytes.toString('base64') }
}
