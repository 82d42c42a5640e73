/*
 * Reads a zip archive from memory into a plain object, one entry after another; names that end in
 * `/` are folders and are left out.
 */
import { buffer } from 'node:stream/consumers'
import { fromBufferPromise } from 'yauzl'

/** The files in a zip archive, by name. */
export async function unzip(archive: Uint8Array): Promise<Record<string, Buffer>> {
  const zip = await fromBufferPromise(Buffer.from(archive))
  const files: Record<string, Buffer> = {}
  for await (const entry of zip.eachEntry())
    if (!entry.fileName.endsWith('/'))
      files[entry.fileName] = await buffer(await zip.openReadStreamPromise(entry))
  return files
}
