import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { isLoopbackUrl } from '../../../packages/game-sdk/src/manifest.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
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

/** Whether an entry names a test service on this computer. */
export function isOnThisComputer(entry: unknown): boolean {
  return isRecord(entry) && isLoopbackUrl(entry.issuer ?? entry.serverUrl)
}
