import { resolve } from 'node:path'
import type { ApprovalRequest } from '#shared/agent/requests.ts'
import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord, definedOnly } from '#shared/core/record.ts'
import { PLANNING_DENIAL, type DriverContext } from '../session/driver.ts'
import { BRIDGE_TOOL_PREFIX, type OpenCodeTurn } from './turn.ts'

const PERMISSION_DENIAL =
  'The person denied this request. Do not retry it through another tool or command. Explain the denial and continue only with permitted work.'
/** Permissions whose resources are paths, relative to the session's folder. */
const FILE_PERMISSIONS = ['external_directory', 'edit', 'read', 'list']

type Fields = Record<string, unknown>

/** A rejection with a message lets the agent adjust and go on; a bare one stops its loop. */
export interface PermissionReply {
  decision: 'once' | 'always' | 'reject'
  message?: string
}

export const REJECTED: PermissionReply = { decision: 'reject' }

/** Decides a permission request of the conversation's session. */
export async function decidePermission(
  { bridge, workspacePath }: DriverContext,
  turn: OpenCodeTurn,
  request: Fields,
): Promise<PermissionReply> {
  if (turn.over.aborted) return REJECTED
  if (bridge.list().some(({ name }) => request.action === BRIDGE_TOOL_PREFIX + name))
    return { decision: 'once' }
  if (turn.readOnly) return { decision: 'reject', message: PLANNING_DENIAL }

  const details = approvalDetails(request, workspacePath)
  const callId = optionalText(asRecord(request.source).id)
  const decision = await turn.sink
    .requestApproval(details, definedOnly({ callId, signal: turn.over }))
    .catch(() => 'deny' as const)
  if (turn.over.aborted) return REJECTED
  if (decision === 'deny') return { decision: 'reject', message: PERMISSION_DENIAL }
  return { decision: decision === 'allow-always' && details.always ? 'always' : 'once' }
}

export function approvalDetails(request: Fields, workspace: string): ApprovalRequest {
  const action = asText(request.action)
  const metadata = asRecord(request.metadata)
  const resources = asList(request.resources).map(asText)
  const rules = asList(request.save).map(asText)
  const files = FILE_PERMISSIONS.includes(action) ? resources.map((each) => resolve(workspace, each)) : []
  // The resources of a search are its patterns.
  const isSearch = action === 'glob' || action === 'grep'
  const searched = isSearch ? resolve(workspace, optionalText(metadata.path) ?? '') : undefined

  const command = optionalText(metadata.command) ?? (action === 'shell' ? resources.join(' ') : undefined)
  const path = optionalText(metadata.filepath) ?? optionalText(metadata.filePath) ?? searched ?? files[0]
  const kind = command ? 'command' : path ? 'file' : 'other'
  const access = action === 'edit' ? ('write' as const) : ('read' as const)
  return definedOnly<ApprovalRequest>({
    kind,
    tool: action || 'tool',
    command: command || undefined,
    path: path || undefined,
    reason:
      kind === 'other' && resources.length > 0
        ? `Native ${action} request: ${resources.join(', ')}`
        : undefined,
    paths: files.length > 1 ? files.map((file) => ({ path: file, access })) : undefined,
    always: rules.length > 0 ? { scope: 'saved', rules } : undefined,
  })
}
