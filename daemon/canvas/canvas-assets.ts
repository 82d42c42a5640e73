import { stat } from 'node:fs/promises'
import { posix } from 'node:path'
import type { CanvasAsset, CanvasAssetIssue } from '#shared/canvas/api.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { ProjectAsset, ProjectAssets } from '#shared/projects/project-assets.ts'
import { ASSET_METADATA_FILE } from '#shared/projects/project-layout.ts'
import { isMissing } from '../core/files/if-missing.ts'
import { mapConcurrent } from '../core/map-concurrent.ts'
import { orientedSize } from '../media/local/image-input.ts'
import { readMediaDimensions } from '../media/local/media-dimensions/index.ts'
import { registerProjectAsset } from '../projects/asset-registry/index.ts'
import { CanvasError } from '../projects/canvas-files.ts'
import { lastingPath } from '../projects/project-manager/media.ts'
import { getWorkspaceMedia } from '../projects/workspace/resolve.ts'

/** A registry holds up to 10,000 assets, more than a process may have files open. */
const MAX_OPEN_FILES = 32

/**
 * Records a media file of the workspace where it is, or a copy of one that came with a message. One that is recorded
 * already keeps its id and name.
 */
export async function registerCanvasAsset(workspace: string, { relativePath }: { relativePath: string }) {
  const path = await lastingPath(workspace, relativePath)
  const origin = path === relativePath ? undefined : 'uploaded'
  return registerProjectAsset(workspace, definedOnly({ name: posix.basename(relativePath), path, origin }))
}

/** Ids that are `inUse` already pass, so that a board stays editable when the record of one of its assets is gone. */
export function requireCanvasAssets(
  registry: ProjectAssets,
  ids: readonly string[],
  inUse: readonly string[] = [],
): void {
  const allowed = new Set(inUse)
  for (const id of ids) if (!allowed.has(id)) recordedAsset(registry, id)
}

/** One entry per distinct id. Fails when an id isn't recorded or its file can't be used. */
export function canvasAssetCatalog(
  workspace: string,
  registry: ProjectAssets,
  ids: readonly string[] = Object.keys(registry.assets),
): Promise<CanvasAsset[]> {
  return mapConcurrent([...new Set(ids)], MAX_OPEN_FILES, async (id) =>
    catalogEntry(workspace, id, recordedAsset(registry, id)).catch((cause: unknown) => {
      throw new CanvasError(`${ASSET_METADATA_FILE} /assets/${id}/path: ${errorMessage(cause)}`, 400, {
        cause,
      })
    }),
  )
}

/** Every recorded asset, as one that can be used or one that can't. */
export async function inspectCanvasAssets(workspace: string, registry: ProjectAssets) {
  const entries = await mapConcurrent(Object.entries(registry.assets), MAX_OPEN_FILES, ([id, asset]) =>
    catalogEntry(workspace, id, asset).catch((error: unknown): CanvasAssetIssue => ({
      ...asset,
      id,
      status: isMissing(error) ? 'missing' : 'unavailable',
      message: errorMessage(error),
    })),
  )
  return {
    assets: entries.filter((entry) => 'size' in entry),
    unavailableAssets: entries.filter((entry) => 'status' in entry),
  }
}

function recordedAsset({ assets }: ProjectAssets, id: string) {
  const asset = ownEntry(assets, id)
  if (!asset) throw new CanvasError(`Asset ${id} is not recorded in ${ASSET_METADATA_FILE}`)
  return asset
}

async function catalogEntry(workspace: string, id: string, asset: ProjectAsset): Promise<CanvasAsset> {
  const { absolutePath, contentType, mediaType, size } = await getWorkspaceMedia(workspace, asset.path)
  const createdAt = (await stat(absolutePath)).mtime.toISOString()
  const hasPixels = mediaType === 'image' || mediaType === 'video'
  const dimensions = hasPixels ? await pixelSize(absolutePath, contentType) : undefined
  return { ...asset, id, contentType, mediaType, size, createdAt, ...dimensions }
}

/** Browsers give an SVG without a size another one than the library that crops it, whose pixels count. */
function pixelSize(path: string, contentType: string) {
  if (contentType !== 'image/svg+xml') return readMediaDimensions(path)
  return orientedSize(path, 'image').catch(() => undefined)
}
