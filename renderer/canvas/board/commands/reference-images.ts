import type { CanvasAsset } from '#shared/canvas/api.ts'
import { t } from '../../../i18n/translate.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import type { MediaSource } from '../../model/node-views.ts'
import { readingsOf } from '../../rules/connections.ts'
import { checkReferenceImageFile, checkReferenceImageUpload } from '../../transfer/import-rules.ts'
import { referenceCapacity } from '../node-view-data.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import { importLibraryAsset, uploadAsset } from './imports.ts'

/** For an image, video or 3D node. A failure shows on the node. */
export async function uploadReferences(session: BoardSession, id: string, files: readonly File[]) {
  const node = session.node(id)
  if (!node || files.length === 0 || session.waitsForUpload(id)) return

  const count = Math.max(0, referenceCapacity(node, session.state.catalogs) - heldBy(node).length)
  if (files.length > count) return session.setNodeError(id, tooManyText(node, count))

  const own = new Set([id])
  session.set({ uploading: session.state.uploading.union(own) })
  session.setNodeError(id)
  try {
    if (node.type === 'video') {
      for (const { file, mediaType } of files.map(checkReferenceImageFile)) {
        append(session, id, [await uploadAsset(session, file, mediaType)])
      }
    } else {
      const checked = files.map(checkReferenceImageUpload)
      append(session, id, await Promise.all(checked.map((file) => uploadAsset(session, file, file.type))))
    }
  } catch (error) {
    session.setNodeError(id, error)
  } finally {
    session.set({ uploading: session.state.uploading.difference(own) })
  }
}

export async function addPickedReference(session: BoardSession, id: string, source: MediaSource) {
  session.setNodeError(id)
  try {
    append(session, id, [await importLibraryAsset(session, source)])
  } catch (error) {
    session.setNodeError(id, error)
  }
}

function tooManyText({ type }: EditorNode, count: number) {
  if (type === 'video') return t('assetCanvas.modeAccepts', { count })
  return count === 0 ? t('assetCanvas.noMoreReferences') : t('assetCanvas.addUpTo', { count })
}

function append(session: BoardSession, id: string, assets: CanvasAsset[]) {
  const node = session.node(id)
  if (!node) return // deleted during the upload
  const added = assets.map((asset) => ({ type: 'library', assetId: asset.id }))
  session.patchData(id, { [node.type === 'video' ? 'references' : 'images']: [...heldBy(node), ...added] })
}

function heldBy(node: EditorNode) {
  const { images, references } = readingsOf(node)
  return images ?? references ?? []
}
