import type { ApprovalRequest } from '#shared/agent/requests.ts'
import type { ApprovalRequestItem } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'
import { visibleRequest } from './visible-request.ts'

export function approvalTitle(request: ApprovalRequest, agentName = t('approval.theAgent')): string {
  const { pluginAccess, libraryAdd, kind, title, tool } = request
  if (pluginAccess) return t('pluginAccess.approveTitle', { label: pluginAccess.label })
  if (libraryAdd) {
    return t('approval.libraryAddTitle', { name: libraryAdd.name, source: libraryAdd.source })
  }
  const known = ['command', 'file', 'tool'].includes(kind) // outside agents may name other kinds
  return t(`approval.${known ? kind : 'other'}Title`, { agent: agentName, tool: title ?? tool })
}

/** What a remembered answer also allows, by the agent's rules. */
export function coveredText(rules: readonly string[]): string {
  const covered = rules.map((rule) => {
    if (rule === '*') return t('approval.everySuch')
    if (rule.endsWith(' *')) return t('approval.commandsOf', { start: rule.slice(0, -2) })
    if (rule.endsWith('/**')) return t('approval.filesIn', { folder: rule.slice(0, -3) })
    return rule
  })
  return t('approval.alwaysCovers', { rules: covered.join(', ') })
}

/** What became of a request, in one line. */
export function approvalOutcomeText({ status, decision, request }: ApprovalRequestItem): string {
  const subject = approvalSubject(visibleRequest(request))
  if (status !== 'completed') return t('approval.notAnswered', { subject })
  const answer: string | undefined = decision
  if (answer === 'allow') return t('approval.allowed', { subject })
  if (answer === 'allow-always' && request.always?.scope === 'saved') {
    return t('approval.allowedAlways', { subject })
  }
  // Old conversations hold "allow-session".
  if (answer === 'allow-always' || answer === 'allow-session') {
    return t('approval.allowedSession', { subject })
  }
  return t('approval.denied', { subject })
}

function approvalSubject(request: ApprovalRequest) {
  const { pluginAccess, libraryAdd, command, path, paths, network, title, tool } = request
  return (
    pluginAccess?.label ??
    libraryAdd?.name ??
    command ??
    path ??
    paths?.map((each) => each.path).join(', ') ??
    (network ? t('approval.networkAccess') : (title ?? tool))
  )
}
