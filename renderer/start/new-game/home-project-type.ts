import { projectTypeForCreation } from '#shared/projects/project-runtime.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import { DEFAULT_PROJECT_TYPE } from '../../widgets/project-list/project-types.ts'

const STORAGE_KEY = 'brivalto.home.projectType'
/** A type that no longer exists; people may still have it stored. */
const FORMER_TYPE = 'interactive-story'

export function readHomeProjectType(): string {
  const stored = readStored(STORAGE_KEY)
  return !stored || stored === FORMER_TYPE ? DEFAULT_PROJECT_TYPE : projectTypeForCreation(stored)
}

export function storeHomeProjectType(type: string) {
  writeStored(STORAGE_KEY, type)
}
