import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

const MINUTE = 60_000

/** When something last changed, as people say it. */
export function relativeEditTime(timestamp: string, now = new Date()): string {
  const time = new Date(timestamp)
  const minutes = Math.floor((now.getTime() - time.getTime()) / MINUTE)
  if (!(minutes >= 1)) return t('projectCard.editedJustNow') // covers clock skew and NaN from an invalid time
  if (minutes < 60) return t('projectCard.editedMinutes', { count: minutes })
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return t('projectCard.editedHours', { count: hours })
  const days = Math.floor(hours / 24)
  if (days < 7) return t('projectCard.editedDays', { count: days })

  const year = time.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  const date = time.toLocaleDateString(currentLanguage, { month: 'short', day: 'numeric', year })
  return t('projectCard.editedOn', { date })
}

export function fullEditTime(timestamp: string): string | undefined {
  const time = new Date(timestamp)
  if (Number.isNaN(time.getTime())) return undefined
  return time.toLocaleString(currentLanguage, {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  })
}
