import type { ApprovalRequest } from '#shared/agent/requests.ts'
import { isOneOf, optionalText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList, asRecord, definedOnly } from '#shared/core/record.ts'
import { approvalInput } from '../session/approval-input.ts'
import type { DriverContext } from '../session/driver.ts'
import {
  CHANGING_KINDS,
  commandOf,
  isBridged,
  shownTool,
  textOf,
  titleOf,
  type AcpToolCall,
} from './tool-calls.ts'
import type { AcpTurn } from './turn.ts'

interface PermissionOption {
  optionId: string
  name: string
  kind: unknown
}

/** The id of the option to choose; `undefined` cancels the request. */
export async function answerPermission(
  { sealed, permissionMode, beforeTool }: Pick<DriverContext, 'sealed' | 'permissionMode' | 'beforeTool'>,
  turn: AcpTurn,
  request: Record<string, unknown>,
): Promise<string | undefined> {
  const options = permissionOptions(request.options)
  const ofKind = (wanted: string) => options.find(({ kind }) => kind === wanted)
  const always = ofKind('allow_always')
  const allow = (ofKind('allow_once') ?? always)?.optionId
  const reject = (ofKind('reject_once') ?? ofKind('reject_always'))?.optionId

  const asked = asRecord(request.toolCall)
  const known = turn.merge({ toolCallId: asked.toolCallId })
  // Kimi Code sends a call's input as its text until it begins. The request replaces that by a shortened one.
  if (known) known.rawInput ??= parseJson(textOf(known))
  const call = turn.merge(asked)
  // The agent names its calls itself, so a sealed turn doesn't believe the name of a call with a telling kind.
  if (call && isBridged(call) && (!sealed || (call.kind ?? 'other') === 'other')) return allow
  if (turn.readOnly || sealed) return reject
  if (permissionMode === 'allow') {
    if (call) await beforeTool?.(shownTool(call).name)
    if (turn.over.aborted) return undefined
    if (call) turn.begin(call)
    return allow
  }

  if (call) turn.announce(call)
  const decision = await turn.sink
    .requestApproval(approvalDetails(call, always), definedOnly({ callId: call?.id, signal: turn.over }))
    .catch(() => 'deny' as const)
  if (turn.over.aborted) return undefined
  if (call && decision !== 'deny') turn.begin(call)
  return { deny: reject, allow, 'allow-always': always?.optionId ?? allow }[decision]
}

function permissionOptions(options: unknown): PermissionOption[] {
  return asList(options)
    .map(asRecord)
    .flatMap(({ optionId, name, kind }) =>
      typeof optionId === 'string' ? { optionId, name: optionalText(name) ?? '', kind } : [],
    )
}

function approvalDetails(
  call: AcpToolCall | undefined,
  always: PermissionOption | undefined,
): ApprovalRequest {
  const isAboutFile = isOneOf(['read', ...CHANGING_KINDS], call?.kind)
  const command = call && commandOf(call)
  return definedOnly<ApprovalRequest>({
    kind: call?.kind === 'execute' ? 'command' : isAboutFile ? 'file' : 'tool',
    tool: call ? titleOf(call) : 'tool',
    title: call?.title || undefined,
    command,
    path: call?.file,
    input:
      !call || command || call.file
        ? undefined
        : (approvalInput(call.rawInput) ?? approvalInput(textOf(call))),
    always: always && { scope: 'saved', rules: coveredBy(always) }, // the agent saves it in its own settings
  })
}

/** What the option covers, by its name: "Always allow npm test". Most are called "Always allow" alone. */
function coveredBy({ name }: PermissionOption): string[] {
  const rule = name.replace(/^(?:(?:always|allow)\b\s*)+/i, '')
  return rule ? [rule] : []
}
