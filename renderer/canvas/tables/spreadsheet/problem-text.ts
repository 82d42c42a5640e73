import { errorMessage } from '#shared/core/error-message.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

/** The shared table code throws English sentences, because the agent reads them too. */
const PROBLEM_KEYS = new Map([
  ['Enter a finite number for a number cell.', 'number'],
  ['Enter true or false for a boolean cell.', 'boolean'],
  ['Cells support up to 10,000 characters.', 'cellLength'],
  ['The table is too large.', 'size'],
  ['Tables support up to 100 columns.', 'columns'],
  ['Tables support up to 1,000 rows.', 'rows'],
  ['A quoted cell is missing its closing quote.', 'openQuote'],
  ['Unexpected text after a quoted cell.', 'afterQuote'],
  ['Paste exceeds the table limit (1,000 rows, 100 columns).', 'paste'],
])

/** Why a cell, a paste or a file was refused, in the person's language. */
export function problemText(error: unknown): string {
  const message = errorMessage(error)
  const key = PROBLEM_KEYS.get(message)
  return key ? t(`tableProblem.${key}`) : message
}
