import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import type { WorkspaceFileContent } from '#shared/projects/workspace-files.ts'
import { resolveWorkspaceEntry, WorkspaceError } from './resolve.ts'

/** The most of a file that is read for its text. */
export const MAX_FILE_BYTES = 256 * 1024

export async function readWorkspaceFile(workspace: string, path: string): Promise<WorkspaceFileContent> {
  const { absolutePath, relativePath } = await resolveWorkspaceEntry(workspace, path)
  const file = await open(absolutePath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const status = await file.stat()
    if (!status.isFile()) throw new WorkspaceError('Path is not a file')
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(MAX_FILE_BYTES), 0, MAX_FILE_BYTES, 0)
    const truncated = status.size > MAX_FILE_BYTES
    const content = decodeText(buffer.subarray(0, bytesRead), truncated)
    return {
      path: relativePath,
      size: status.size,
      binary: content === undefined,
      ...(content !== undefined && { content }),
      ...(truncated && { truncated }),
    }
  } finally {
    await file.close()
  }
}

/** `undefined` for what isn't UTF-8 text. Where the end was cut off, an incomplete character is left out. */
export function decodeText(bytes: Buffer, isCut = false): string | undefined {
  if (bytes.includes(0)) return undefined
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: isCut })
  } catch {
    return undefined
  }
}
