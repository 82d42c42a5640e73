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

interface ApprovalLine {
  text?: string
  /** Verbatim, after the text. */
  code?: string
  isBlock?: boolean
}

/** What the person decides on, below the title. */
export function approvalLines(request: ApprovalRequest): ApprovalLine[] {
  const { command, libraryAdd, input, path, reason, paths = [], network, pluginAccess, always } = request
  const origin = libraryAdd && [
    libraryAdd.author && t('approval.libraryAddAuthor', { author: libraryAdd.author }),
    libraryAdd.license && t('approval.libraryAddLicense', { license: libraryAdd.license }),
  ]
  const lines: ApprovalLine[] = [
    { code: command, isBlock: true },
    ...(libraryAdd
      ? [
          { text: t('approval.libraryAddDetail', { source: libraryAdd.source }) },
          { text: origin!.filter(Boolean).join(' · ') },
          { code: libraryAdd.url },
        ]
      : [{ code: input, isBlock: true }]),
    { code: path },
    { text: libraryAdd ? undefined : reason },
    ...paths.map((each) => ({
      text: t(each.access === 'read' ? 'approval.readAccess' : 'approval.writeAccess'),
      code: each.path,
    })),
    { text: network ? t('approval.networkAccess') : undefined },
    {
      text: pluginAccess
        ? t('pluginAccess.approveDetail', { plugin: pluginAccess.plugin })
        : coveredText(always?.rules),
    },
  ]
  return lines.filter(({ text, code }) => text || code)
}

/** The same for a screen reader. */
export function approvalWords(request: ApprovalRequest): string {
  return approvalLines(request)
    .map(({ text = '', code = '' }) => `${text} ${code}`.trim())
    .join('\n')
}

/** What a remembered answer also allows, by the agent's rules. */
function coveredText(rules: readonly string[] = []): string | undefined {
  if (rules.length === 0) return undefined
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
