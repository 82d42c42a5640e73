import type { CanvasAsset } from '#shared/canvas/api.ts'
import { formatRows, parseCopiedCells } from '#shared/canvas/canvas-table/delimited-text.ts'
import type { CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { addCanvasAssetFromMedia, uploadCanvasAsset } from '../../../client/requests/project-files.ts'
import { t } from '../../../i18n/translate.ts'
import { closeGuardRegistry } from '../../../shell/window/close-guard.ts'
import { isCommandKey } from '../../../ui/behavior/key-presses.ts'
import type { PickedFile } from '../../../widgets/composer/attachments/attachment-drafts.ts'
import { snapPosition } from '../../model/board-layout.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import type { MediaSource } from '../../model/node-views.ts'
import { toEditorNode } from '../../rules/board-form.ts'
import { checkUploadSize, importFilesAsNodes, type FolderAnswer } from '../../transfer/file-import.ts'
import type { DroppedFolder } from '../../transfer/import-rules.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import '../../tables/texts.ts'
import { addNodes, hasRoomFor } from './selection.ts'

/** Makes nodes of files and folders. One import runs at a time. */
export function importEntries(
  session: BoardSession,
  entries: Promise<readonly PickedFile[]> | readonly PickedFile[],
  position: CanvasPosition,
) {
  if (session.currentImport) return session.set({ transferError: t('assetCanvas.importRunning') })
  const letGo = holdPage(session)
  session.currentImport = runImport(session, Promise.resolve(entries), position).finally(() => {
    session.currentImport = undefined
    letGo()
  })
}

/** Also once the board is left: the window closes when everything is in, and a reload, which would drop the rest, asks. */
function holdPage(session: BoardSession) {
  const stopSaving = closeGuardRegistry.register(() => session.flush())
  const held = new AbortController()
  const { signal } = held
  // The application's own window answers "beforeunload" itself.
  if (!desktopBridge()) addEventListener('beforeunload', (event) => event.preventDefault(), { signal })
  else
    addEventListener(
      'keydown',
      (event) => {
        const isReload = event.key === 'F5' || (isCommandKey(event) && event.key.toLowerCase() === 'r')
        if (isReload && !confirm(t('assetCanvas.reloadDuringImport'))) event.preventDefault()
      },
      { signal },
    )
  return () => {
    stopSaving()
    held.abort()
  }
}

export function importFiles(session: BoardSession, files: readonly File[], position: CanvasPosition) {
  const entries = files.map((file) => ({ file }))
  importEntries(session, entries, position)
}

/** Makes a table of copied spreadsheet cells. */
export function importCells(session: BoardSession, text: string, position: CanvasPosition) {
  const toFile = async () => {
    const csv = formatRows(parseCopiedCells(text), ',')
    return [{ file: new File([csv], `${t('canvasTable.untitled')}.csv`) }]
  }
  importEntries(session, toFile(), position)
}

async function runImport(
  session: BoardSession,
  entries: Promise<readonly PickedFile[]>,
  position: CanvasPosition,
) {
  const { documents, tables, onAssetsAdded } = session.state
  session.set({ importing: true, transferError: undefined })
  const { nodes, failures } = await importFilesAsNodes(entries, position, {
    projectId: session.projectId,
    documents: { add: documents.add, fill: documents.store.fill },
    tables: {
      add: tables.add,
      has: (id) => tables.storage.sessions.has(id),
      update: (table) => void tables.storage.update(table, false),
    },
    nodes: () => session.state.nodes,
    onAssetsAdded,
    askFolders: (folders) => askAboutFolders(session, folders),
  })
  addNodes(
    session,
    nodes.map((node) => toEditorNode(node, session.state.catalogs)),
  )
  // Once the board is left, nobody else saves the new documents and tables. A failure is their stores' to tell.
  await session.state.flushContent().catch(() => {})
  session.set({ importing: false })
  if (failures.length > 0) session.set({ transferError: failures.join('\n') })
}

async function askAboutFolders(session: BoardSession, folders: DroppedFolder[]) {
  const choice = await new Promise<FolderAnswer>((answer) =>
    session.set({ importing: false, folderQuestion: { folders, answer } }),
  )
  session.set({ importing: choice !== undefined, folderQuestion: undefined })
  return choice
}

export async function addLibraryAsset(session: BoardSession, source: MediaSource, position: CanvasPosition) {
  if (!hasRoomFor(session, 1, 'actionError')) return
  try {
    addNodes(session, [assetNode(await importLibraryAsset(session, source), snapPosition(position))])
  } catch (error) {
    session.report(error)
  }
}

export async function importLibraryAsset(session: BoardSession, { projectId, path }: MediaSource) {
  return register(session, await addCanvasAssetFromMedia(session.projectId, { projectId, path }))
}

export async function uploadAsset(session: BoardSession, file: File, mediaType: string) {
  checkUploadSize(file)
  return register(session, await uploadCanvasAsset(session.projectId, file, mediaType))
}

function register(session: BoardSession, asset: CanvasAsset) {
  session.state.onAssetsAdded([asset])
  return asset
}

export function assetNode({ id, mediaType }: CanvasAsset, position: CanvasPosition): EditorNode<'asset'> {
  return { id: crypto.randomUUID(), type: 'asset', position, data: { assetId: id, mediaType } }
}
