import { withCode } from '#shared/core/known-errors.ts'
import { ProjectAssetError } from './errors.ts'

/** The longest file name on Linux. */
const MAX_NAME_BYTES = 255

/** Validates a name that the person gives a file or folder. It must be valid on every platform. */
export function workspaceEntryName(value: string): string {
  const name = value.trim()
  const isValid =
    !['', '.', '..'].includes(name) &&
    !/[\\/<>:"|?*\p{Cc}]/u.test(name) &&
    !name.endsWith('.') &&
    Buffer.byteLength(name) <= MAX_NAME_BYTES
  if (!isValid)
    throw withCode('entry_name_invalid', new ProjectAssetError('Invalid file or folder name', 400))
  return name
}

/** Whether a stored media file or a folder of them may have this name. */
export function isAssetName(name: string): boolean {
  return name.length >= 1 && name.length <= 200 && !['.', '..'].includes(name) && !/[\\/\p{Cc}]/u.test(name)
}
