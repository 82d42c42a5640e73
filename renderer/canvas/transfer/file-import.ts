import type { CanvasAsset } from '#shared/canvas/api.ts'
import { MAX_ASSET_CANVAS_NODES, MAX_TABLE_TEXT_LENGTH } from '#shared/canvas/canvas-limits.ts'
import { isResizableCanvasNodeType } from '#shared/canvas/canvas-node-layout.ts'
import { importCanvasCsv } from '#shared/canvas/canvas-table/delimited-text.ts'
import type { AssetCanvasNode, CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasTable } from '#shared/canvas/schemas/canvas-table-schema.ts'
import { countText, sizeText } from '#shared/core/limit-text.ts'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { errorText } from '../../client/api-error.ts'
import {
  createCanvasFolder,
  uploadCanvasAsset,
  uploadCanvasFile,
} from '../../client/requests/project-files.ts'
import { t } from '../../i18n/translate.ts'
import type { PickedFile } from '../../widgets/composer/attachments/attachment-drafts.ts'
import { nodeBox, nodeSize, placeBelowOverlaps, snapPosition, type Size } from '../model/board-layout.ts'
import type { TreeNode } from '../model/node-tree.ts'
import { ownDecimalSign } from '../tables/cell-text.ts'
import '../texts.ts'
import {
  classifyImportFile,
  groupDroppedFolders,
  importTitle,
  isIgnoredImportPath,
  type DroppedFolder,
  type ImportKind,
} from './import-rules.ts'
import { readTextFile } from './text-file.ts'
import '../tables/texts.ts'
import './texts.ts'

export type FolderAnswer = 'folder' | 'files' | undefined

export interface ImportContext {
  projectId: string
  documents: {
    add: () => Promise<string | undefined>
    fill: (id: string, content: { title: string; markdown: string }) => void
  }
  tables: {
    add: () => Promise<string | undefined>
    has: (id: string) => boolean
    update: (table: CanvasTable) => void
  }
  /** The board's nodes now: the person goes on working during an import. */
  nodes: () => readonly TreeNode[]
  onAssetsAdded: (assets: CanvasAsset[]) => void
  askFolders: (folders: DroppedFolder[]) => Promise<FolderAnswer>
}

export const FOLDER_IMPORT_MAX_FILES = 5000
export const FOLDER_IMPORT_MAX_BYTES = 2 * 1024 ** 3
const MAX_LOOSE_FILES = 1000
const MAX_TEXT_BYTES = 1_000_000
const UPLOADS_AT_ONCE = 4
const SLOTS = { columns: 3, width: 480, height: 560 }

/** Never rejects. A file that fails adds a line to `failures`, and the others go on. */
export async function importFilesAsNodes(
  dropped: Promise<readonly PickedFile[]>,
  target: CanvasPosition,
  context: ImportContext,
): Promise<{ nodes: AssetCanvasNode[]; failures: string[] }> {
  const failures: string[] = []
  try {
    const { loose, folders } = await sortDropped(await dropped, context)
    checkLimits(loose, folders, context.nodes().length)

    const nodes: AssetCanvasNode[] = []
    const attempt = async (name: string, work: () => Promise<unknown>) => {
      await work().catch((failure: unknown) => failures.push(`${name}: ${errorText(failure)}`))
    }
    let slot = 0
    for (const folder of folders) {
      await attempt(folder.name, async () => {
        const path = await uploadFolder(context.projectId, folder, attempt)
        const position = slotPosition(target, slot++)
        nodes.push({ id: crypto.randomUUID(), type: 'file', position, data: { path, directory: true } })
      })
    }
    for (const file of loose) {
      const position = slotPosition(target, slot++)
      const kind = classifyImportFile(file.name)
      await attempt(file.name, async () => nodes.push(await fileToNode(file, kind, position, context)))
    }

    const board = context.nodes()
    if (board.length + nodes.length > MAX_ASSET_CANVAS_NODES) throw new Error(t('assetCanvas.canvasFull'))
    return { nodes: placeBelowOthers(nodes, board), failures }
  } catch (failure) {
    return { nodes: [], failures: [...failures, errorText(failure)] }
  }
}

async function sortDropped(dropped: readonly PickedFile[], { askFolders }: ImportContext) {
  const entries = dropped.filter(({ file, relativePath }) => !isIgnoredImportPath(relativePath || file.name))
  const grouped = groupDroppedFolders(entries)
  const answer = grouped.folders.length > 0 ? await askFolders(grouped.folders) : 'folder'
  if (answer === 'folder') return grouped
  return { loose: answer === 'files' ? entries.map(({ file }) => file) : [], folders: [] }
}

function checkLimits(loose: File[], folders: DroppedFolder[], nodeCount: number) {
  const files = folders.reduce((sum, folder) => sum + folder.files.length, 0)
  const bytes = folders.reduce((sum, folder) => sum + folder.bytes, 0)
  if (files > FOLDER_IMPORT_MAX_FILES)
    throw new Error(t('assetCanvas.folderFileLimit', { files: countText(FOLDER_IMPORT_MAX_FILES) }))
  if (bytes > FOLDER_IMPORT_MAX_BYTES)
    throw new Error(t('assetCanvas.folderSizeLimit', { size: sizeText(FOLDER_IMPORT_MAX_BYTES) }))
  if (loose.length > MAX_LOOSE_FILES)
    throw new Error(t('assetCanvas.importLimit', { files: countText(MAX_LOOSE_FILES) }))
  if (nodeCount + loose.length + folders.length > MAX_ASSET_CANVAS_NODES)
    throw new Error(t('assetCanvas.nodeLimit'))
}

function slotPosition({ x, y }: CanvasPosition, slot: number) {
  const { columns, width, height } = SLOTS
  return snapPosition({ x: x + (slot % columns) * width, y: y + Math.floor(slot / columns) * height })
}

async function uploadFolder(
  projectId: string,
  { name, files }: DroppedFolder,
  attempt: (name: string, work: () => Promise<unknown>) => Promise<void>,
) {
  const { path } = await createCanvasFolder(projectId, name)
  const join = (...parts: string[]) => parts.filter(Boolean).join('/')
  const queue = files.values() // one iterator, shared by the workers
  const work = async () => {
    for (const { file, directory } of queue) {
      await attempt(join(name, directory, file.name), () =>
        uploadImportFile(projectId, file, join(path, directory)),
      )
    }
  }
  await Promise.all(Array.from({ length: UPLOADS_AT_ONCE }, work))
  return path
}

export async function fileToNode(
  file: File,
  kind: ImportKind,
  position: CanvasPosition,
  { projectId, documents, tables, onAssetsAdded }: ImportContext,
): Promise<AssetCanvasNode> {
  const id = crypto.randomUUID()
  switch (kind.kind) {
    case 'table':
      return {
        id,
        type: 'table',
        position,
        data: { tableId: await importTableFile(file, kind.delimiter, tables) },
      }
    case 'document':
      return {
        id,
        type: 'document',
        position,
        data: { documentId: await importDocumentFile(file, documents) },
      }
    case 'media': {
      checkUploadSize(file)
      const asset = await uploadCanvasAsset(projectId, file, kind.contentType)
      onAssetsAdded([asset])
      return { id, type: 'asset', position, data: { assetId: asset.id, mediaType: asset.mediaType } }
    }
    case 'file':
      return { id, type: 'file', position, data: { path: await uploadImportFile(projectId, file) } }
  }
}

/** Resolves to the stored file's path. */
export async function uploadImportFile(projectId: string, file: File, folder?: string): Promise<string> {
  checkUploadSize(file)
  return (await uploadCanvasFile(projectId, file, folder)).path
}

export function checkUploadSize({ size }: File) {
  if (size > LIBRARY_UPLOAD_MAX_BYTES) throw new Error(t('assetCanvas.uploadSize'))
}

/** Resolves to the new table's id. The text is parsed first, so that a bad file leaves no empty table behind. */
export async function importTableFile(
  file: File,
  delimiter: '\t' | undefined,
  tables: ImportContext['tables'],
) {
  if (file.size > MAX_TABLE_TEXT_LENGTH) throw new Error(t('tableNode.tooLarge'))
  const empty: CanvasTable = { version: 1, id: 'import', title: importTitle(file), columns: [], rows: [] }
  const table = importCanvasCsv(empty, await readTextFile(file), delimiter, { usual: [ownDecimalSign()] })
  const id = await tables.add()
  if (!id || !tables.has(id)) throw new Error(t('assetCanvas.tableCreateFailed'))
  tables.update({ ...table, id })
  return id
}

async function importDocumentFile(file: File, documents: ImportContext['documents']) {
  if (file.size > MAX_TEXT_BYTES) throw new Error(t('assetCanvas.textTooLarge'))
  const markdown = await readTextFile(file)
  const id = await documents.add()
  if (!id) throw new Error(t('assetCanvas.documentCreateFailed'))
  documents.fill(id, { title: importTitle(file), markdown })
  return id
}

function placeBelowOthers(nodes: AssetCanvasNode[], board: readonly TreeNode[]) {
  const obstacles = board.map((node) => nodeBox(node, board, placementSize(node)))
  return nodes.map((node) => {
    const size = placementSize(node)
    const position = placeBelowOverlaps(node.position, size, obstacles)
    obstacles.push({ ...position, ...size })
    return { ...node, position }
  })
}

/** The room that a node is given before it has been measured. */
export function placementSize(node: TreeNode): Size {
  return isResizableCanvasNodeType(node.type) ? nodeSize(node) : { width: 440, height: 520 }
}
