import { defaultProjectName } from '#shared/projects/project-names.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../i18n/translate.ts'
import './texts.ts'

/** The name in the person's language while nobody has named the project: it is stored in English. */
export function projectName({ name, nameSource, type }: ProjectRecord): string {
  if (nameSource !== 'default' || name !== defaultProjectName(type)) return name
  return t(type === 'asset-canvas' ? 'projectName.assetCanvas' : 'projectName.project')
}
