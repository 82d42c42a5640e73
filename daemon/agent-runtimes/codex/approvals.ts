import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import { commandText, type Params } from './protocol.ts'

const COMMAND = 'item/commandExecution/requestApproval'
const FILE_CHANGE = 'item/fileChange/requestApproval'
const PERMISSIONS = 'item/permissions/requestApproval'
const OLDER_COMMAND = 'execCommandApproval'
const OLDER_FILE_CHANGE = 'applyPatchApproval'

export const APPROVAL_METHODS = new Set([COMMAND, FILE_CHANGE, PERMISSIONS, OLDER_COMMAND, OLDER_FILE_CHANGE])
export const QUESTION_METHOD = 'item/tool/requestUserInput'
export const ELICITATION_METHOD = 'mcpServer/elicitation/request'

type AskedPath = NonNullable<ApprovalRequest['paths']>[number]

/** An approval request as its card shows it. */
export function codexApproval(method: string, params: Params): ApprovalRequest {
  const details =
    method === PERMISSIONS
      ? permissionsApproval(asRecord(params.permissions))
      : method === COMMAND || method === OLDER_COMMAND
        ? commandApproval(params)
        : fileApproval(params)
  return definedOnly({ ...details, reason: optionalText(params.reason) || undefined })
}

export function codexAnswer(method: string, params: Params, decision: ApprovalDecision) {
  if (decision === 'deny') return refusal(method)
  const isAlways = decision === 'allow-always'
  if (method === PERMISSIONS)
    return { permissions: asRecord(params.permissions), scope: isAlways ? 'session' : 'turn' }
  if (!isAlways) return { decision: isOlder(method) ? 'approved' : 'accept' }

  const amendment = asList(params.proposedExecpolicyAmendment)
  if (amendment.length > 0 && method === COMMAND)
    return { decision: { acceptWithExecpolicyAmendment: { execpolicy_amendment: amendment } } }
  if (amendment.length > 0 && method === OLDER_COMMAND)
    return { decision: { approved_execpolicy_amendment: { proposed_execpolicy_amendment: amendment } } }
  return { decision: isOlder(method) ? 'approved_for_session' : 'acceptForSession' }
}

/** Each method's own way of saying no. Only the older approvals carry the reason. */
export function refusal(method: string, reason = 'The person denied this request.') {
  if (method === PERMISSIONS) return { permissions: {}, scope: 'turn' }
  if (method === QUESTION_METHOD) return { answers: {} }
  if (method === ELICITATION_METHOD) return { action: 'decline', content: null }
  return { decision: isOlder(method) ? { denied: { rejection: reason } } : 'decline' }
}

function isOlder(method: string) {
  return method === OLDER_COMMAND || method === OLDER_FILE_CHANGE
}

function commandApproval(params: Params): ApprovalRequest {
  const amendment = asList(params.proposedExecpolicyAmendment)
  return {
    kind: 'command',
    tool: 'shell',
    command: commandText(params.command),
    network: isRecord(params.networkApprovalContext) || undefined,
    always:
      amendment.length > 0
        ? { scope: 'saved', rules: [amendment.join(' ')] }
        : { scope: 'session', rules: [] },
  }
}

function fileApproval({ grantRoot, fileChanges }: Params): ApprovalRequest {
  const path = optionalText(grantRoot)
  const paths = Object.keys(asRecord(fileChanges)).map((each): AskedPath => ({ path: each, access: 'write' }))
  return {
    kind: 'file',
    tool: 'apply_patch',
    path,
    paths: !path && paths.length > 0 ? paths : undefined,
    always: { scope: 'session', rules: path ? [path] : [] },
  }
}

function permissionsApproval({ fileSystem, network }: Params): ApprovalRequest {
  const { read, write, entries } = asRecord(fileSystem)
  const asked = [
    ...asList(read).map((path) => ({ path, access: 'read' })),
    ...asList(write).map((path) => ({ path, access: 'write' })),
    ...asList(entries)
      .map(asRecord)
      .map(({ path, access }) => ({ path: asRecord(path).path, access })),
  ].filter(isAskedPath)
  const paths = [...new Map(asked.map((each) => [`${each.access} ${each.path}`, each])).values()]
  return {
    kind: 'other',
    tool: 'permissions',
    paths: paths.length > 0 ? paths : undefined,
    network: asRecord(network).enabled === true || undefined,
    always: { scope: 'session', rules: [] },
  }
}

function isAskedPath(asked: { path: unknown; access: unknown }): asked is AskedPath {
  return typeof asked.path === 'string' && (asked.access === 'read' || asked.access === 'write')
}
