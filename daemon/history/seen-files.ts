import { stat } from 'node:fs/promises'
import { ifMissing } from '../core/files/if-missing.ts'

/** The revision of each file when the agent last read or wrote it, by absolute path. */
export type SeenFiles = Map<string, string | undefined>

/** Changes whenever the file is saved, and is `undefined` while there is none. Throws for whatever else has the name. */
export async function fileRevision(path: string): Promise<string | undefined> {
  const status = await stat(path, { bigint: true }).catch(ifMissing(undefined))
  // Opening a named pipe waits for its other end, which neither Stop nor a timeout can interrupt.
  if (status && !status.isFile()) throw new Error(`${path} is a folder, a pipe or a device, not a file.`)
  return status && [status.dev, status.ino, status.size, status.mtimeNs].join(':')
}
