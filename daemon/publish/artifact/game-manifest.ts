import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { isLoopbackUrl } from '../../../packages/game-sdk/src/manifest.ts'
import { entryStatus, isRealFolder } from '../../core/files/real-folder.ts'
import { PublishError } from '../errors.ts'

/** As the game wrote it: no entry is checked yet. */
export type ManifestEntries = Record<string, unknown>

/** `undefined` when the file is missing or a link. A link could name any JSON file of the person's, such as their keys. */
export async function readGameJson(
  folder: string,
  name: 'manifest.json' | 'multiplayer.json',
): Promise<ManifestEntries | undefined> {
  const path = join(folder, name)
  const status = await entryStatus(path)
  if (!status || status.isSymbolicLink()) return undefined
  const entries = status.isFile() ? parseJson(await readFile(path, 'utf8')) : undefined
  if (!isRecord(entries))
    throw withCode('build_file_invalid', new PublishError(`${name} must contain a JSON object.`), { name })
  return entries
}

/**
 * What the game SDK loads from beside the page. A game without a build has it in `public/`, from where a build would copy
 * it: then `isMisplaced`.
 */
export async function readGameManifest(
  folder: string,
  isBuilt: boolean,
): Promise<{ manifest?: ManifestEntries; isMisplaced: boolean }> {
  const manifest = await readGameJson(folder, 'manifest.json')
  const source = join(folder, 'public')
  if (manifest || isBuilt || !(await isRealFolder(source))) return { manifest, isMisplaced: false }
  const misplaced = await readGameJson(source, 'manifest.json')
  return { manifest: misplaced, isMisplaced: misplaced !== undefined }
}

/** Whether an entry names a test service on this computer. */
export function isOnThisComputer(entry: unknown): boolean {
  return isRecord(entry) && isLoopbackUrl(entry.issuer ?? entry.serverUrl)
}
