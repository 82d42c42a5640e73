import { optionalText } from '#shared/core/outside-values.ts'
import type { RpcId } from '../processes/json-rpc-process.ts'
import { PLANNING_DENIAL, type DriverContext, SEALED_DENIAL } from '../session/driver.ts'
import { nativeQuestions } from '../session/native-questions.ts'
import type { BridgeOutcome } from '../session/tool-bridge.ts'
import {
  APPROVAL_METHODS,
  codexAnswer,
  codexApproval,
  ELICITATION_METHOD,
  QUESTION_METHOD,
  refusal,
} from './approvals.ts'
import { bridgeToolName, childItemId, dataUrl, type Params } from './protocol.ts'
import type { CodexTasks, Subagent } from './tasks.ts'
import type { CodexTurn } from './turn.ts'

const TOOL_METHOD = 'item/tool/call'
const NO_TURN_FOR_TOOL =
  'No turn of this conversation is running. Brivalto tools work only while one runs; report what you need in your answer instead.'

export interface ServerRequest {
  method: string
  params: Params
  id: RpcId
}

type Context = Pick<DriverContext, 'bridge' | 'sealed'>

/** Answers a request of the conversation's own thread. `turn` is the running turn that it names, if there is one. */
export async function turnRequest(request: ServerRequest, turn: CodexTurn | undefined, context: Context) {
  const { method, params } = request
  if (method === TOOL_METHOD) {
    if (!turn) throw new Error('No matching turn is running')
    return callTool(params, optionalText(params.callId) ?? '', { turn, context })
  }
  if (!turn) return refusal(method)
  if (method === QUESTION_METHOD) return { answers: await askQuestions(request, turn) }
  if (!APPROVAL_METHODS.has(method)) return otherRequest(method)
  if (context.sealed) return refusal(method, SEALED_DENIAL)
  // What Codex asks about is always more than reading.
  if (turn.readOnly) return refusal(method, PLANNING_DENIAL)

  const decision = await turn.sink.requestApproval(codexApproval(method, params), {
    callId: optionalText(params.itemId),
    signal: turn.inputSignal,
  })
  return turn.isRunning ? codexAnswer(method, params, decision) : refusal(method)
}

/** Answers a request of a subagent. Its approvals go to its task, so they outlive the turn that started it. */
export async function childRequest(
  { method, params, id }: ServerRequest,
  child: Subagent,
  { turn, tasks, context }: { turn: CodexTurn | undefined; tasks: CodexTasks; context: Context },
) {
  if (method === TOOL_METHOD) {
    await turn?.identified
    if (!turn?.isRunning || child.rootTurnId !== turn.id)
      return { contentItems: [{ type: 'inputText', text: NO_TURN_FOR_TOOL }], success: false }
    return callTool(params, childItemId(child.threadId, optionalText(params.callId) ?? ''), { turn, context })
  }
  if (method === QUESTION_METHOD) return refusal(method) // only a turn has cards for questions
  if (!APPROVAL_METHODS.has(method)) return otherRequest(method)
  if (child.readOnly) return refusal(method, PLANNING_DENIAL)
  const decision = await tasks.ask(child.threadId, id, codexApproval(method, params))
  return codexAnswer(method, params, decision ?? 'deny')
}

async function callTool(
  params: Params,
  callId: string,
  { turn, context }: { turn: CodexTurn; context: Context },
) {
  const name = bridgeToolName(optionalText(params.tool) ?? '')
  const outcome = await context.bridge.call(name, params.arguments, callId, turn.signal)
  if (!turn.isRunning) throw new Error("The tool's turn ended")
  turn.bridged.record(callId, outcome)
  return bridgedResponse(outcome)
}

function bridgedResponse({ result, isError }: BridgeOutcome) {
  const contentItems = result.content.map((part) =>
    part.type === 'text'
      ? { type: 'inputText', text: part.text }
      : { type: 'inputImage', imageUrl: dataUrl(part.mimeType, part.data) },
  )
  return { contentItems, success: !isError }
}

async function askQuestions({ params, id }: ServerRequest, turn: CodexTurn) {
  const questions = { ...nativeQuestions(params.questions, 'codex'), blocking: params.isBlocking !== false }
  const withdrawal = new AbortController()
  const signal = AbortSignal.any([turn.inputSignal, withdrawal.signal])
  turn.inputRequests.set(id, withdrawal)
  try {
    // Never answered automatically: Codex confirms app actions through the same request, without a reliable mark.
    const options = { callId: `codex:${id}`, signal, allowAutomatic: false }
    const { answers, cancelled } = await turn.sink.requestUserInput(questions, options)
    if (cancelled || signal.aborted || !turn.isRunning) return {}
    return Object.fromEntries(
      answers.map(({ questionId, value, values }) => [questionId, { answers: values ?? [value] }]),
    )
  } finally {
    if (turn.inputRequests.get(id) === withdrawal) turn.inputRequests.delete(id)
  }
}

function otherRequest(method: string) {
  if (method === ELICITATION_METHOD) return { action: 'decline' }
  throw new Error(`Unsupported request ${method}`)
}
