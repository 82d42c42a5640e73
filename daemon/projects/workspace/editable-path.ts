import { withCode } from '#shared/core/known-errors.ts'
import { isProjectDataPath } from '#shared/projects/project-layout.ts'
import { SHOWN_DATA_FOLDERS } from '#shared/projects/shown-folders.ts'
import { ProjectAssetError } from '../errors.ts'

/** Keeps git's and the application's own files from being made, renamed or deleted by hand in the file browser. */
export function assertEditableWorkspacePath(path: string) {
  // File systems that ignore letter case reach the same folders by other spellings.
  const plain = path
    .replaceAll('\\', '/')
    .replace(/^(?:\.\/)+/, '')
    .toLowerCase()
  const isShownData = SHOWN_DATA_FOLDERS.some((folder) => plain.startsWith(`${folder}/`))
  if (plain.split('/').includes('.git') || (isProjectDataPath(plain) && !isShownData))
    throw withCode(
      'entry_protected',
      new ProjectAssetError('This file or folder belongs to the project and cannot be changed here', 400),
    )
}
