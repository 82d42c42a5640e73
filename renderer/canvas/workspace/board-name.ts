import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** The names that the service gives by itself are shown in the person's language. */
export function boardName({ name }: { name: string }): string {
  if (name === 'Main') return t('canvas.mainBoard')
  return name === 'Untitled' ? t('canvas.untitledBoard') : name
}
