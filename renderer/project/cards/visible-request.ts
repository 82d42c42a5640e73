import type { ApprovalRequest } from '#shared/agent/requests.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** Emoji hold such characters too, and are left whole. */
const INVISIBLE = /\p{RGI_Emoji}|([[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]--[\n\t]])/gv
const EMPTY_LINES = /(?<=\n)(?:[^\S\n]*\n){4,}/g

/**
 * The request with nothing hidden: characters that show nothing, or reorder those around them, are shown by their code,
 * and empty lines by their number. Otherwise the person could approve another command than they see.
 */
export function visibleRequest(request: ApprovalRequest): ApprovalRequest {
  return JSON.parse(JSON.stringify(request), (_key, value: unknown) =>
    typeof value === 'string' ? visibleText(value) : value,
  )
}

function visibleText(text: string) {
  return text
    .replaceAll('\r\n', '\n')
    .replace(INVISIBLE, (all, invisible?: string) => (invisible ? `⟨${codeOf(invisible)}⟩` : all))
    .replace(
      EMPTY_LINES,
      (lines) => `⟨${t('approval.emptyLines', { count: lines.split('\n').length - 1 })}⟩\n`,
    )
}

function codeOf(character: string) {
  return `U+${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`
}
