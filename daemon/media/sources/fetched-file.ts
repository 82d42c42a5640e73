import { realpath, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { sizeText } from '#shared/core/limit-text.ts'
import { LIBRARY_UPLOAD_MAX_BYTES, mediaFileInfo, type MediaKind } from '#shared/media/media-files.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { readFileStart } from '../../core/files/file-start.ts'
import { isMediaOfType, MEDIA_SIGNATURE_BYTES } from '../files/media-file-check.ts'
import { AssetSourceError } from '../media-error.ts'

/** The real path of the file that a source says it saved. A plugin can't point at anything outside its data folder. */
export async function locateFetchedFile(title: string, dataFolder: string, path: string) {
  const [folder, file] = await Promise.all([realpath(dataFolder), realpath(resolve(dataFolder, path))]).catch(
    () => [],
  )
  if (!folder || !file || file === folder || !isInside(file, folder)) {
    throw new AssetSourceError(`${title} returned a file outside its data folder`, 502)
  }
  const status = await stat(file)
  if (!status.isFile()) throw new AssetSourceError(`${title} returned something that isn't a file`, 502)
  return { file, size: status.size }
}

/** Refuses a file whose name, size or data doesn't fit the kind that was asked for. */
export async function checkFetchedFile(
  title: string,
  { file, size, name }: { file: string; size: number; name: string },
  kind: MediaKind,
): Promise<void> {
  const info = mediaFileInfo(name)
  if (info?.mediaType !== kind)
    throw new AssetSourceError(`${title} returned ${name}, which isn't ${kind}`, 502)
  if (size === 0 || size > LIBRARY_UPLOAD_MAX_BYTES) {
    const limit = sizeText(LIBRARY_UPLOAD_MAX_BYTES)
    throw new AssetSourceError(`${title} returned a file that is empty or larger than ${limit}`, 502)
  }
  const { contentType } = info
  const data = await readFileStart(file, contentType === 'image/svg+xml' ? size : MEDIA_SIGNATURE_BYTES)
  if (!isMediaOfType(data, contentType)) {
    throw new AssetSourceError(`${title} returned ${name}, whose data isn't ${contentType}`, 502)
  }
}
