// Files that came with a message stay on this computer, and are deleted when their project is removed. What boards and
// documents of older versions, or of agents, show of them is copied to the project's media.
import type { CanvasDocumentDetail } from '#shared/canvas/api.ts'
import { canvasNodeAssetIds } from '#shared/canvas/canvas-assets.ts'
import type { AssetCanvasNode, CanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isDenied, isMissing } from '../../core/files/if-missing.ts'
import { readProjectAssets, updateProjectAssets } from '../../projects/asset-registry/index.ts'
import { heldBoard } from '../../projects/canvas-boards.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import { ProjectAssetError } from '../../projects/errors.ts'
import { lastingPath } from '../../projects/project-manager/media.ts'
import { WorkspaceError } from '../../projects/workspace/resolve.ts'
import { documentLink, rewriteDocuments } from './asset-links.ts'
import { readCanvasIndex, readListedDocument } from './files.ts'
import { inspectListedBoard, migrateLegacyBoard } from './opening.ts'
import { retryIfBoardChanged, writeCanvasBoard } from './writes.ts'

/** Its name may hold brackets, in pairs. */
const MESSAGE_FILE_LINK = /\]\(\.\.\/\.\.\/(\.brivalto\/local\/(?:[^()\s]|\([^()\s]*\))+)/g

/** For a project that is copied or removed. Each board and document that can't be read stays as it is. */
export async function keepMessageFiles(project: ProjectRecord): Promise<void> {
  const { workspacePath } = project
  const index = await readCanvasIndex(workspacePath).catch(unlessUnreadable)
  if (!index) return
  for (const { id } of index.boards) {
    const stored = await inspectListedBoard(workspacePath, id).catch(unlessUnreadable)
    if (stored) await keepMessageFilesOf(project, stored.detail.board).catch(unlessRefused)
  }
  for (const entry of index.documents) {
    const stored = await readListedDocument(workspacePath, entry).catch(unlessUnreadable)
    if (stored) await keepLinkedFiles(workspacePath, stored).catch(unlessRefused)
  }
}

/** Says whether the board's own file had to change. */
export async function keepMessageFilesOf(project: ProjectRecord, board: CanvasBoard): Promise<boolean> {
  const { workspacePath } = project
  const { assets } = await readProjectAssets(workspacePath)
  const shown = canvasNodeAssetIds(board.nodes).flatMap((id) => ownEntry(assets, id)?.path ?? [])
  const named = board.nodes.flatMap((node) => (node.type === 'file' ? node.data.path : []))
  const moved = await lastingPaths(workspacePath, [...shown, ...named])
  if (moved.size === 0) return false

  await updateProjectAssets(workspacePath, (current) => {
    for (const asset of Object.values(current)) {
      const path = moved.get(asset.path)
      if (path) Object.assign(asset, { path, source: asset.path })
    }
  })
  if (!named.some((path) => moved.has(path))) return false
  await retryIfBoardChanged(async () => {
    const stored = await migrateLegacyBoard(project, await inspectListedBoard(workspacePath, board.id))
    const { editorLayout, ...content } = stored.detail.board
    const nodes = content.nodes.map((node) => withPath(node, moved))
    await writeCanvasBoard(workspacePath, heldBoard({ ...content, nodes }, editorLayout), stored)
  })
  return true
}

function withPath(node: AssetCanvasNode, moved: ReadonlyMap<string, string>): AssetCanvasNode {
  const path = node.type === 'file' && moved.get(node.data.path)
  return path ? { ...node, data: { ...node.data, path } } : node
}

async function keepLinkedFiles(workspace: string, stored: CanvasDocumentDetail) {
  const links = [...stored.document.markdown.matchAll(MESSAGE_FILE_LINK)]
  const moved = await lastingPaths(
    workspace,
    links.map(([, link]) => decoded(link!)),
  )
  await rewriteDocuments(workspace, [stored], (markdown) =>
    markdown.replace(MESSAGE_FILE_LINK, (found, link: string) => {
      const path = moved.get(decoded(link))
      return path ? `](${documentLink(path)}` : found
    }),
  )
}

function decoded(link: string) {
  try {
    return decodeURIComponent(link)
  } catch {
    return link
  }
}

/** The new path of each file that isn't where it stays. */
async function lastingPaths(workspace: string, paths: string[]): Promise<Map<string, string>> {
  const moved = new Map<string, string>()
  for (const path of new Set(paths)) {
    const lasting = await lastingPath(workspace, path).catch(unlessRefused)
    if (lasting !== undefined && lasting !== path) moved.set(path, lasting)
  }
  return moved
}

/** For reading alone: a folder that can't be written must stop a removal. */
function unlessUnreadable(error: unknown) {
  return isMissing(error) || isDenied(error) ? undefined : unlessRefused(error)
}

/** A full disk must stop a removal, which would delete the only copy. */
function unlessRefused(error: unknown) {
  const isRefusal = [CanvasError, ProjectAssetError, WorkspaceError].some((kind) => error instanceof kind)
  if (!isRefusal) throw error
  return undefined
}
