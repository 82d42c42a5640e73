// Keeps documents and boards in step when the project registry renames or deletes media files.
import type { CanvasDocumentDetail } from '#shared/canvas/api.ts'
import { canvasNodeAssetIds } from '#shared/canvas/canvas-assets.ts'
import { filterCanvasSources } from '#shared/canvas/canvas-core/references.ts'
import type {
  AssetCanvasNode,
  CanvasBoard,
  CanvasReference,
} from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasIndex } from '#shared/canvas/schemas/canvas-index-schema.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { ProjectAsset } from '#shared/projects/project-assets.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { heldBoard } from '../../projects/canvas-boards.ts'
import { CanvasError, writeCanvasFile } from '../../projects/canvas-files.ts'
import { readCanvasBoard } from './board-loader.ts'
import { documentFile, MAX_DOCUMENT_BYTES, readCanvasIndex, readListedDocument } from './files.ts'
import { inspectListedBoard, migrateLegacyBoard } from './opening.ts'
import { retryIfBoardChanged, writeCanvasBoard } from './writes.ts'

/** Appends the image as a paragraph of its own. */
export function withImageLink(markdown: string, { name, path }: ProjectAsset): string {
  return `${markdown.trimEnd()}\n\n![${name.replace(/[[\]\n]/g, '')}](${documentLink(path)})\n`
}

/** Follows a file, or a folder with what it holds, in links of every kind. */
export async function renameCanvasDocumentLinks(workspace: string, from: string, to: string): Promise<void> {
  const index = await readCanvasIndex(workspace)
  if (!index) return
  const [before, after] = [`](${documentLink(from)}`, `](${documentLink(to)}`]
  await rewriteDocuments(workspace, await readPresentDocuments(workspace, index), (markdown) =>
    markdown.replaceAll(before, (found, at: number) => {
      const next = markdown[at + found.length]
      return next === ')' || next === '/' ? after : found
    }),
  )
}

/** Call this while the assets are still recorded. A file that can't be read fails it before anything is written. */
export async function removeCanvasAssetReferences(project: ProjectRecord, assetIds: string[]): Promise<void> {
  const { workspacePath } = project
  const index = await readCanvasIndex(workspacePath)
  if (!index) return
  const { assets } = await readProjectAssets(workspacePath)
  const boards = await Promise.all(index.boards.map(({ id }) => readCanvasBoard(workspacePath, id)))

  const paths = assetIds.flatMap((id) => ownEntry(assets, id)?.path ?? [])
  if (paths.length > 0) {
    await rewriteDocuments(workspacePath, await readPresentDocuments(workspacePath, index), (markdown) =>
      paths.map(documentLink).reduce(withoutImageLinks, markdown),
    )
  }
  const removed = new Set(assetIds)
  for (const { board } of boards.filter((stored) => stored !== undefined)) {
    if (!canvasNodeAssetIds(board.nodes).some((id) => removed.has(id))) continue
    await retryIfBoardChanged(async () => {
      const stored = await migrateLegacyBoard(project, await inspectListedBoard(workspacePath, board.id))
      await writeCanvasBoard(workspacePath, withoutAssets(stored.detail.board, removed), stored)
    })
  }
}

/** Whoever deletes a document by hand leaves it in the index. */
async function readPresentDocuments(workspace: string, index: CanvasIndex): Promise<CanvasDocumentDetail[]> {
  const read = index.documents.map((entry) =>
    readListedDocument(workspace, entry).catch(ifMissing(undefined)),
  )
  return (await Promise.all(read)).filter((stored) => stored !== undefined)
}

/** A workspace path as a link from `canvas/documents/`. */
export function documentLink(path: string): string {
  return `../../${path.toWellFormed().split('/').map(encodeURIComponent).join('/')}`
}

export async function rewriteDocuments(
  workspace: string,
  details: CanvasDocumentDetail[],
  rewrite: (markdown: string) => string,
): Promise<void> {
  const changed = details.flatMap(({ document }) => {
    const markdown = rewrite(document.markdown)
    return markdown === document.markdown ? [] : [{ id: document.id, markdown }]
  })
  if (changed.some(({ markdown }) => Buffer.byteLength(markdown) > MAX_DOCUMENT_BYTES))
    throw withCode('canvas_too_large', new CanvasError('Canvas document is too large'))
  for (const { id, markdown } of changed) await writeCanvasFile(workspace, documentFile(id), markdown)
}

/** Searches backwards from each target: a pattern that starts at "![" takes quadratic time on a long run of them. */
function withoutImageLinks(markdown: string, link: string) {
  const target = `](${link})`
  const pieces = markdown.split(target)
  const rest = pieces.pop()!
  const kept = pieces.map((piece) => {
    const start = piece.indexOf('![', Math.max(piece.lastIndexOf(']'), piece.lastIndexOf('\n')) + 1)
    return start < 0 ? piece + target : piece.slice(0, start)
  })
  return kept.join('') + rest
}

function withoutAssets(board: CanvasBoard, assetIds: ReadonlySet<string>) {
  const removed = new Set(
    board.nodes
      .filter((node) => node.type === 'asset' && assetIds.has(node.data.assetId))
      .map(({ id }) => id),
  )
  const stays = (reference: CanvasReference) =>
    reference.type === 'library' ? !assetIds.has(reference.assetId) : !removed.has(reference.nodeId)
  const nodes = board.nodes
    .filter(({ id }) => !removed.has(id))
    .map((node) => filterCanvasSources(withoutOutput(node, assetIds), stays))
  const edges = board.edges.filter(({ source, target }) => !removed.has(source) && !removed.has(target))
  return heldBoard({ ...board, nodes, edges }, board.editorLayout)
}

function withoutOutput(node: AssetCanvasNode, assetIds: ReadonlySet<string>) {
  if (!('assetId' in node.data && node.data.assetId && assetIds.has(node.data.assetId))) return node
  return { ...node, data: definedOnly({ ...node.data, assetId: undefined }) } as AssetCanvasNode
}
