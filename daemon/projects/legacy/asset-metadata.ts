/*
 * Folds the asset facts of an older project, kept in one JSON file, into the asset registry. The
 * old file is read and its preview paths rewritten before the registry is touched, and the merge
 * runs inside the registry's update callback. Removing the old file comes last, so a run that
 * stops earlier finds it again.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { definedOnly, isRecord, ownEntry } from '#shared/core/record.ts'
import { ASSET_PREVIEWS_DIRECTORY } from '#shared/projects/project-layout.ts'
import { readProjectText } from '../../core/files/bounded-read.ts'
import { updateProjectAssets } from '../asset-registry/index.ts'
import { parseOldRecords, recordsByPath, type OldRecords } from '../asset-registry/old-records.ts'

const OLD_PREVIEWS = '.data/asset-previews/'

/**
 * Merges the records that stood in `.data/assets.json`. A file that can't be read stays where it is.
 * Legacy: before beta.5.5.
 */
export async function migrateLegacyAssetMetadata(workspace: string) {
  const file = join(workspace, '.data/assets.json')
  const old = await readOldRecords(file)
  if (!old) return

  const merged = await updateProjectAssets(workspace, (assets) => {
    const { prompts, previews, origins, purposes } = old
    for (const { path, assets: records } of recordsByPath(
      assets,
      [prompts, previews, origins, purposes],
      randomUUID,
    ))
      for (const asset of records) {
        // What the registry already holds wins and the old record only fills gaps, so merging the
        // same file twice gives the same result.
        const facts = {
          prompt: asset.prompt ?? ownEntry(prompts, path),
          preview: asset.preview ?? ownEntry(previews, path),
          origin: asset.origin ?? ownEntry(origins, path),
          purpose: asset.purpose ?? ownEntry(purposes, path),
        }
        Object.assign(asset, definedOnly(facts))
      }
    return true
  })
  if (merged) await rm(file)
}

async function readOldRecords(file: string): Promise<OldRecords | undefined> {
  try {
    const value: unknown = JSON.parse(await readProjectText(file))
    if (!isRecord(value) || !isRecord(value.previews)) return parseOldRecords(value)
    const previews = Object.entries(value.previews).map(([path, preview]) => [path, movedPreview(preview)])
    return parseOldRecords({ ...value, previews: Object.fromEntries(previews) })
  } catch {
    // A missing file and broken JSON end up here alike; the caller then leaves both the registry
    // and the file untouched.
    return undefined
  }
}

/**
 * `.data/asset-previews/a.png` keeps `a.png` and gets the new folder in front. Any other value
 * passes through unchanged.
 */
function movedPreview(preview: unknown) {
  if (typeof preview !== 'string' || !preview.startsWith(OLD_PREVIEWS)) return preview
  return `${ASSET_PREVIEWS_DIRECTORY}/${preview.slice(OLD_PREVIEWS.length)}`
}
