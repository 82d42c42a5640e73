import type { CanvasAsset } from '#shared/canvas/api.ts'
import { findAssetCanvasCoverSource } from '#shared/canvas/asset-canvas-cover.ts'
import { getProjectFileBlob } from '../../../client/requests/project-files.ts'
import { getProjectCover, getProjectCoverState } from '../../../client/requests/projects.ts'
import { saveAutomaticCover } from '../../../widgets/project-list/project-cover.tsx'
import { getCanvasWorkspace } from '../../client/canvas-requests.ts'
import { SerialQueue } from '../../client/serial-queue.ts'
import { projectCoverThumbnail } from '../../rules/cover-thumbnail.ts'
import type { BoardSession } from '../state/board-session.ts'

/**
 * Keeps the cover of an asset canvas: the board's picture while the project has none, then each new result while the
 * cover is automatic. A failure leaves the cover as it is. Returns the function that stops it.
 */
export function followProjectCover(session: BoardSession): () => void {
  const { projectId } = session
  const queue = new SerialQueue()
  const seenJobs = new Set<string>()
  let triedAssetId: string | undefined
  let active = true

  async function upload(assetId: string, assets: readonly CanvasAsset[], isWanted: () => Promise<boolean>) {
    const cover = await projectCoverThumbnail({ assetId }, assets, ({ path }) =>
      getProjectFileBlob(projectId, path),
    )
    if (cover && (await isWanted()) && active) await saveAutomaticCover(projectId, cover)
  }
  async function coverFromBoard(assetId: string) {
    const isWanted = async () => assetId === triedAssetId && !(await getProjectCover(projectId))
    if (await isWanted()) await upload(assetId, session.state.assets, isWanted)
  }
  async function coverFromJob(assetId: string) {
    const isWanted = async () => (await getProjectCoverState(projectId)).mode === 'auto'
    if (await isWanted()) await upload(assetId, (await getCanvasWorkspace(projectId))!.assets, isWanted)
  }

  function look() {
    const { assets, jobs } = session.state
    const shown = findAssetCanvasCoverSource(session.board())?.assetId
    if (shown && shown !== triedAssetId && assets.some(({ id }) => id === shown)) {
      triedAssetId = shown
      queue.run(() => coverFromBoard(shown)).catch(() => {})
    }

    const fresh = [...jobs.values()].filter(({ id, status }) => status === 'succeeded' && !seenJobs.has(id))
    for (const { id } of fresh) seenJobs.add(id)
    const made = fresh
      .map(({ run }) => run?.files[0])
      .find((file) => file?.assetId && /^(image|video)\//.test(file.mediaType))?.assetId
    if (made) queue.run(() => coverFromJob(made)).catch(() => {})
  }

  look()
  const unsubscribe = session.store.subscribe(() => session.isInGesture || look())
  return () => {
    active = false
    unsubscribe()
  }
}
