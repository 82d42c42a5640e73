import type { SkillRequest } from '#shared/skills/skill-request.ts'
import { t } from '../../i18n/translate.ts'
import type { MessageContext } from '../window/project-window.ts'
import '../../widgets/composer/menu/texts.ts'
import './texts.ts'

export function skillRequestLabel(kind: SkillRequest): string {
  return t(kind === 'style' ? 'skillRequest.styleLabel' : 'skillRequest.label')
}

/** The kind that a sent request had. Its label is all that a waiting message keeps. */
export function sentSkillRequest(
  contexts: readonly Pick<MessageContext, 'kind' | 'label'>[] = [],
): SkillRequest | undefined {
  const request = contexts.find(({ kind }) => kind === 'skill-request')
  return request && (request.label === t('skillRequest.styleLabel') ? 'style' : 'conversation')
}
