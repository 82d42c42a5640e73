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
/** What a permission lets the agent do with files. "external_directory" is asked for both. */
const ACCESS: Record<string, 'read' | 'write'> = {
  edit: 'write',
  read: 'read',
  list: 'read',
  glob: 'read',
  grep: 'read',
}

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

  const callId = optionalText(asRecord(request.source).id)
  const details = approvalDetails(request, workspacePath, turn.inputOf(callId))
  const decision = await turn.sink
    .requestApproval(details, definedOnly({ callId, signal: turn.over }))
    .catch(() => 'deny' as const)
  if (turn.over.aborted) return REJECTED
  if (decision === 'deny') return { decision: 'reject', message: PERMISSION_DENIAL }
  return { decision: decision === 'allow-always' && details.always ? 'always' : 'once' }
}

/** `input` is what the call was given that the request is about. */
export function approvalDetails(request: Fields, workspace: string, input: Fields = {}): ApprovalRequest {
  const action = asText(request.action)
  const metadata = asRecord(request.metadata)
  const resources = asList(request.resources).map(asText)
  const rules = asList(request.save).map(asText)
  // A command's resources are its parts, without what joins them.
  const run = action === 'shell' ? (optionalText(input.command) ?? resources.join('\n')) : undefined
  const command = optionalText(metadata.command) ?? run
  return {
    tool: action || 'tool',
    ...(command
      ? { kind: 'command', command }
      : (fileDetails(action, requestedFiles(action, resources, metadata), workspace) ?? {
          kind: 'other',
          ...(resources.length > 0 && { reason: `Native ${action} request: ${resources.join(', ')}` }),
        })),
    ...(rules.length > 0 && { always: { scope: 'saved', rules } }),
  }
}

function requestedFiles(action: string, resources: string[], metadata: Fields): string[] {
  const named = optionalText(metadata.filepath) ?? optionalText(metadata.filePath)
  // The resources of a search are its patterns.
  if (action === 'glob' || action === 'grep') return [named ?? optionalText(metadata.path) ?? '']
  const files = FILE_PERMISSIONS.includes(action) ? resources : []
  return named && files.length < 2 ? [named] : files
}

function fileDetails(action: string, files: string[], workspace: string) {
  const [first, ...others] = files.map((each) => resolve(workspace, each))
  if (first === undefined) return undefined
  const access = ACCESS[action]
  if (access) return { kind: 'file' as const, paths: [first, ...others].map((path) => ({ path, access })) }
  return { kind: 'file' as const, path: [first, ...others].join(', ') }
}
