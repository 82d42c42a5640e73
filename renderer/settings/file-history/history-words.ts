/*
 * Turns clearing periods and history sizes into words for the settings.
 */
import { t } from '../../i18n/translate.ts'
import { formatFileSize } from '../../widgets/composer/attachments/attachment-drafts.ts'
import './texts.ts'

const GIB = 2 ** 30

/** In days. */
export const PERIODS = [7, 30, 90, 365] as const

/**
 * A function, so that the labels are looked up when the options are needed and not at import.
 */
export function periodOptions() {
  return PERIODS.map((days) => ({ value: String(days), label: periodLabel(days) }))
}

/**
 * The number becomes part of the text key, 30 giving `period30`, so a new period needs a text of
 * its own.
 */
export function periodLabel(days: number): string {
  return t(`projectFileHistory.period${days}`)
}

/**
 * From 1 GiB up the size has one decimal: 1.5 * 2 ** 30 bytes reads as "1.5 GB".
 */
export function formatHistorySize(bytes: number): string {
  return bytes < GIB ? formatFileSize(bytes) : `${(bytes / GIB).toFixed(1)} GB`
}
