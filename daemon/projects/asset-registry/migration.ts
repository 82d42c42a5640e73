/*
 * Turns older asset records into current ones: the maps by path of a version 1 registry and the
 * manifest that the Canvas kept. `migrateRecords` starts from the Canvas records, since these have
 * ids, and adds the older facts to them. It changes no files itself; the caller saves the result
 * and then calls `finish`, so a failed save leaves the old files in place.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { definedOnly, isRecord, ownEntry } from '#shared/core/record.ts'
import type { ProjectAsset, ProjectAssets } from '#shared/projects/project-assets.ts'
import { ASSET_METADATA_FILE } from '#shared/projects/project-layout.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { readCanvasFile, writeCanvasFile } from '../canvas-files.ts'
import { firstCharacters, recordsByPath, type OldRecords } from './old-records.ts'

interface Migration {
  assets: ProjectAssets['assets']
  /** Removes the migrated files; call it once the new registry is saved. Absent when there were none. */
  finish?: () => Promise<void>
}

/** Converts a version 1 registry, and the Canvas's old manifest if there is one, into current records. */
export async function migrateRecords(workspace: string, old: OldRecords | undefined): Promise<Migration> {
  const manifest = await readCanvasManifest(workspace)
  // Without `finish` the caller saves nothing, so reading a project that has no records leaves no
  // file behind.
  if (!manifest && !old) return { assets: {} }

  const assets = manifest ?? {}
  if (old) addOldRecords(assets, old)
  for (const asset of Object.values(assets)) asset.name = firstCharacters(asset.name)
  // `finish` is also there when only a version 1 registry was found. It then removes nothing, but
  // its presence makes the caller save the new form.
  return { assets, finish: async () => (manifest ? removeCanvasManifest(workspace) : undefined) }
}

function addOldRecords(assets: ProjectAssets['assets'], old: OldRecords) {
  const { prompts, previews, origins, purposes, sources, axes } = old
  const maps = [prompts, previews, origins, purposes, sources, axes]
  for (const { path, assets: records } of recordsByPath(assets, maps, randomUUID)) {
    const prompt = ownEntry(prompts, path)
    const forwardAxis = ownEntry(axes, path)
    const facts = {
      preview: ownEntry(previews, path),
      origin: ownEntry(origins, path),
      purpose: ownEntry(purposes, path),
      source: ownEntry(sources, path),
    }
    // `Object.assign` copies undefined values too, so a fact that isn't known would otherwise wipe
    // out the one in the record.
    const known = definedOnly(facts)
    for (const asset of records) {
      // A prompt in the record wins over the older one, while the facts assigned next replace
      // those in the record.
      if (prompt !== undefined) asset.prompt ??= prompt
      Object.assign(asset, known)
      // The record's own `model3d` is spread last, so a `forwardAxis` in it wins over the older
      // one.
      if (forwardAxis) asset.model3d = { forwardAxis, ...asset.model3d }
    }
  }
}

/** The records that the Canvas once kept for itself. */
async function readCanvasManifest(workspace: string): Promise<ProjectAssets['assets'] | undefined> {
  const text = await readCanvasFile(workspace, 'assets.json')
  if (text === undefined) return undefined

  const manifest: unknown = JSON.parse(text)
  // The check is strict because the file is deleted later: an extra key or a record without a name
  // would be lost unnoticed.
  const isManifest =
    isRecord(manifest) &&
    manifest.version === 1 &&
    isRecord(manifest.assets) &&
    Object.keys(manifest).length === 2 &&
    Object.values(manifest.assets).every((asset) => isRecord(asset) && typeof asset.name === 'string')
  if (!isManifest) throw new Error('unknown version')

  const assets = manifest.assets as Record<string, ProjectAsset & { libraryAssetId?: unknown }>
  for (const asset of Object.values(assets)) delete asset.libraryAssetId
  return assets
}

async function removeCanvasManifest(workspace: string) {
  // `force` accepts a file that is already gone.
  await rm(join(workspace, 'canvas/assets.json'), { force: true })
  if (await realFolders(workspace, 'canvas/schemas'))
    await rm(join(workspace, 'canvas/schemas/assets.schema.json'), { force: true })

  const guide = await readCanvasFile(workspace, 'AGENTS.md')
  // A guide that names the new file needs no note, so a repeated removal doesn't add a second one.
  if (guide === undefined || guide.includes(ASSET_METADATA_FILE)) return
  const text = `${guide.trimEnd()}\n\n## Asset records\n\n${MOVED_NOTE}\n`
  await writeCanvasFile(workspace, 'AGENTS.md', text)
}

/**
 * Can stand below the function that uses it, because that function runs only after the module has
 * loaded.
 */
const MOVED_NOTE = `canvas/assets.json is no longer read. Asset ids, names and workspace-relative paths are recorded in \`${ASSET_METADATA_FILE}\`: an object of \`version\` 2 whose \`assets\` map ids to records with \`name\`, \`path\` and more. Where this file says assets.json, that file is meant.`
