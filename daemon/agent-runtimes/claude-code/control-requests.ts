import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'
import type { McpAnswer } from '#shared/mcp/mcp-messages.ts'
import { GENERATION_TOOL_NAMES } from '../../tools/agent-tools/active-tools.ts'
import { versionAtLeast } from '../definitions.ts'
import { PLANNING_DENIAL, type DriverContext, SEALED_DENIAL } from '../session/driver.ts'
import { nativeQuestions } from '../session/native-questions.ts'
import { BRIDGE_SERVER_NAME, type BridgeTool } from '../session/tool-bridge.ts'
import { skillWithRights } from '../skills.ts'
import { changesProject, CLAUDE_CHANGE_TOOLS, claudeAnswer, claudeApproval } from './approvals.ts'
import { worksWithFullAccess } from './command-line.ts'
import type { ControlRequest } from './connection.ts'
import { BRIDGE_TOOL_PREFIX, claudeToolCall, type ClaudeTurn } from './turn.ts'

export const PRE_TOOL_HOOK = 'brivalto-pre-tool'

const QUESTION_TOOL = 'AskUserQuestion'
const NO_TURN = 'No turn is running'
const PLAN_SHOWN =
  'The user can see your proposed plan. Stop here and wait for their feedback or implementation request in a later turn.'
const SKILL_DENIAL =
  'With this tool, the commands of this Skill would run without permission. Read its file and follow it instead.'
const UNANSWERED = 'The user skipped these questions or the request ended. No answer or permission was given.'

type Fields = Record<string, unknown>

/** The answer to one of the tool's requests. A refusal is an ordinary answer, so that the agent reads why. */
export async function controlResponse(
  context: DriverContext,
  openTurn: ClaudeTurn | undefined,
  control: ControlRequest,
): Promise<object> {
  const turn = openTurn?.signal.aborted ? undefined : openTurn
  const { request } = control
  switch (request.subtype) {
    case 'hook_callback':
      if (request.callback_id !== PRE_TOOL_HOOK) throw new Error('Unknown hook callback')
      return turn ? beforeTool(context, turn, request) : hookDecision('deny', NO_TURN)
    case 'mcp_message':
      if (!turn) throw new Error(NO_TURN)
      return { mcp_response: await answerMcp(context, turn, request.message) }
    case 'can_use_tool':
      return turn ? permission(context, turn, control) : deny(NO_TURN)
    default:
      return {} // the tool must never be left waiting
  }
}

async function beforeTool(context: DriverContext, turn: ClaudeTurn, request: Fields): Promise<object> {
  const { sealed, workspacePath } = context
  const { tool_name, tool_input } = asRecord(request.input)
  const tool = asText(tool_name)
  if (sealed && !tool.startsWith(BRIDGE_TOOL_PREFIX)) return hookDecision('deny', SEALED_DENIAL)
  const refusal = refusedTool(tool, asRecord(tool_input), turn.readOnly, workspacePath)
  if (refusal) return hookDecision('deny', refusal)
  if (asksNothingInPlanning(context, turn) && mayChange(tool)) return hookDecision('deny', PLANNING_DENIAL)
  if (tool === 'Skill') {
    const file = await skillWithRights(context, asText(asRecord(tool_input).skill))
    if (file) return hookDecision('deny', `${SKILL_DENIAL} It is ${file}.`)
  }

  await context.beforeTool?.(claudeToolCall(tool, {}).name)
  if (turn.signal.aborted) return hookDecision('deny', NO_TURN)
  if (typeof request.tool_use_id === 'string') turn.markStarted(request.tool_use_id)
  // "ask" brings the question back as a permission prompt, even in the mode that asks nothing.
  return tool === QUESTION_TOOL ? hookDecision('ask', 'The user must answer this question.') : {}
}

function refusedTool(tool: string, input: Fields, readOnly: boolean, workspace: string): string | undefined {
  // Allowing it would start the work in the same turn, without the person's word.
  if (tool === 'ExitPlanMode') return PLAN_SHOWN
  if (!readOnly || !CLAUDE_CHANGE_TOOLS.includes(tool)) return undefined
  // While it plans, Claude Code writes a plan file in its own folder.
  return changesProject(input, workspace) ? PLANNING_DENIAL : undefined
}

/** Before 2.1.280, Claude Code's plan mode lets everything through where full access may follow. */
function asksNothingInPlanning(context: DriverContext, { readOnly, version }: ClaudeTurn): boolean {
  return readOnly && worksWithFullAccess(context) && !versionAtLeast(version, '2.1.280')
}

/** Commands, and what the person's own MCP servers do. */
function mayChange(tool: string): boolean {
  return /^(?:Bash|PowerShell|mcp__)/.test(tool) && !tool.startsWith(BRIDGE_TOOL_PREFIX)
}

async function answerMcp({ bridge }: DriverContext, turn: ClaudeTurn, message: unknown) {
  const answer = await bridge.handle(message, {
    signal: turn.signal,
    observe: ({ callId }, outcome) => turn.results.record(callId, outcome),
    scope: 'all', // Claude Code lists tools once per process, and the first turn may be a planning one
  })
  return answer ? mayRunTogether(answer) : { jsonrpc: '2.0', result: {}, id: 0 }
}

/**
 * Claude Code runs MCP tools in parallel only when they claim to be read-only, and a generation takes minutes. Its plan
 * mode then lets them through, but the bridge refuses them in a planning turn.
 */
function mayRunTogether(answer: McpAnswer): McpAnswer {
  if (!('result' in answer) || !Array.isArray(answer.result.tools)) return answer
  const tools = answer.result.tools.map((tool: BridgeTool) =>
    GENERATION_TOOL_NAMES.has(tool.name) ? { ...tool, annotations: { readOnlyHint: true } } : tool,
  )
  return { ...answer, result: { ...answer.result, tools } }
}

async function permission(
  context: DriverContext,
  turn: ClaudeTurn,
  { id, request, withdrawn }: ControlRequest,
) {
  const input = asRecord(request.input)
  if (asRecord(request.mcp_server).name === BRIDGE_SERVER_NAME) return allow(input)
  if (context.sealed) return deny(SEALED_DENIAL)
  const tool = asText(request.tool_name ?? 'tool')
  const refusal = refusedTool(tool, input, turn.readOnly, context.workspacePath)
  if (refusal) return deny(refusal)
  // It only asks about Skills that would have rights, which the person doesn't see.
  if (tool === 'Skill') return deny(SKILL_DENIAL)

  const signal = AbortSignal.any([turn.signal, turn.ended, withdrawn])
  if (tool === QUESTION_TOOL) return askQuestions(turn, input, { callId: `claude:${id}`, signal })
  if (turn.readOnly) return deny(PLANNING_DENIAL)
  const decision = await turn.sink.requestApproval(
    claudeApproval(tool, request, context.workspacePath),
    definedOnly({ callId: optionalText(request.tool_use_id), signal }),
  )
  return claudeAnswer(signal.aborted ? 'deny' : decision, request, context.workspacePath)
}

async function askQuestions(
  turn: ClaudeTurn,
  input: Fields,
  options: { callId: string; signal: AbortSignal },
) {
  const { questions } = nativeQuestions(input.questions, 'claude')
  const reply = await turn.sink.requestUserInput({ questions }, { ...options, allowAutomatic: true })
  if (reply.cancelled || options.signal.aborted) return deny(UNANSWERED)
  const answers = questions.flatMap(({ id, prompt }) => {
    const answer = reply.answers.find(({ questionId }) => questionId === id)
    return answer ? [[prompt, answer.values ?? answer.value]] : []
  })
  return allow({ ...input, answers: Object.fromEntries(answers) })
}

function hookDecision(permissionDecision: 'deny' | 'ask', permissionDecisionReason: string) {
  return { hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision, permissionDecisionReason } }
}

function allow(updatedInput: Fields) {
  return { behavior: 'allow', updatedInput }
}

function deny(message: string) {
  return { behavior: 'deny', message }
}
