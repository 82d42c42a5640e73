import type { AssistantMessageEvent } from '@earendil-works/pi-ai'
import type { DynamicToolCallItem, McpToolCallItem, ToolCallStatus } from '#shared/agent/turns.ts'
import type { ActiveTurn } from '../agent-manager/active-turn.ts'
import {
  PROPOSED_PLAN_TOOL,
  proposedPlanItem,
  QUESTIONNAIRE_TOOL,
  toolArguments,
  toolOutput,
  toolPlan,
  toolThreadItem,
  UPDATE_PLAN_TOOL,
} from '../messages/tool-calls.ts'
import type { LiveItems } from './index.ts'

interface ToolExecution {
  toolCallId: string
  toolName: string
}

/** Plans and questions have items of their own. */
const TOOLS_WITHOUT_ITEM: ReadonlySet<string> = new Set([
  UPDATE_PLAN_TOOL,
  QUESTIONNAIRE_TOOL,
  PROPOSED_PLAN_TOOL,
])

/** The agent begins to write a call. */
export function prepareTool(
  items: LiveItems,
  turn: ActiveTurn,
  { contentIndex, partial }: AssistantMessageEvent & { type: 'toolcall_start' },
) {
  const call = partial.content[contentIndex]
  if (call?.type !== 'toolCall' || !call.name || TOOLS_WITHOUT_ITEM.has(call.name)) return
  const id = newToolItemId(turn)
  turn.preparingToolItemIds.set(contentIndex, id)
  if (call.id) turn.toolItemIds.set(call.id, id)
  const toolCallId = call.id || `${turn.turnId}:preparing:${contentIndex}`
  items.startItem(
    turn,
    toolThreadItem({ turnId: turn.turnId, id, toolCallId, toolName: call.name, status: 'preparing' }),
  )
}

export function completeToolArguments(
  items: LiveItems,
  turn: ActiveTurn,
  { contentIndex, toolCall }: AssistantMessageEvent & { type: 'toolcall_end' },
) {
  const id = turn.preparingToolItemIds.get(contentIndex)
  turn.preparingToolItemIds.delete(contentIndex)
  if (TOOLS_WITHOUT_ITEM.has(toolCall.name)) return
  const itemId = id ?? newToolItemId(turn)
  turn.toolItemIds.set(toolCall.id, itemId)
  const execution = { toolCallId: toolCall.id, toolName: toolCall.name }
  items.updateItem(turn, toolItem(turn, itemId, execution, 'preparing', toolCall.arguments))
}

export function runTool(items: LiveItems, turn: ActiveTurn, execution: ToolExecution & { args: unknown }) {
  if (execution.toolName === PROPOSED_PLAN_TOOL) {
    const plan = proposedPlanItem(turn.turnId, execution.toolCallId, execution.args)
    if (!plan) return
    items.updateItem(turn, plan)
    return items.completeItem(turn, plan)
  }
  if (TOOLS_WITHOUT_ITEM.has(execution.toolName)) return
  const id = runningToolItemId(turn, execution)
  turn.toolItemIds.set(execution.toolCallId, id)
  items.updateItem(turn, toolItem(turn, id, execution, 'inProgress', execution.args))
}

export function updateTool(
  items: LiveItems,
  turn: ActiveTurn,
  execution: ToolExecution & { partialResult: unknown },
) {
  const item = shownToolItem(turn, execution)
  if (item) items.updateItem(turn, { ...item, ...toolOutput(execution.partialResult) })
}

export function endTool(
  items: LiveItems,
  turn: ActiveTurn,
  execution: ToolExecution & { result: unknown; isError: boolean },
) {
  const { toolName, result, isError } = execution
  if (toolName === UPDATE_PLAN_TOOL && !isError) return showPlan(items, turn, result)
  if (TOOLS_WITHOUT_ITEM.has(toolName)) return

  const item =
    shownToolItem(turn, execution) ??
    toolItem(turn, runningToolItemId(turn, execution), execution, 'inProgress', undefined)
  const output = toolOutput(result)
  if (isError && item.type === 'mcpToolCall' && item.server)
    items.host.onMcpToolFailed(item.server, item.tool, output.output ?? '')
  items.completeItem(turn, { ...item, status: isError ? 'failed' : 'completed', ...output })
}

/** A turn has one plan item; each update replaces it. */
function showPlan(items: LiveItems, turn: ActiveTurn, result: unknown) {
  const plan = toolPlan(result)
  if (!plan) return
  const item = { id: `${turn.turnId}:plan`, turnId: turn.turnId, type: 'plan', plan } as const
  items.updateItem(turn, item)
  items.completeItem(turn, item)
}

function newToolItemId(turn: ActiveTurn) {
  return `${turn.turnId}:tool:${turn.assistantSequence++}`
}

/** A call that wasn't seen while streaming uses its call id as the item id. */
function runningToolItemId(turn: ActiveTurn, { toolCallId }: ToolExecution) {
  return turn.toolItemIds.get(toolCallId) ?? `${turn.turnId}:tool:${toolCallId}`
}

function shownToolItem(
  turn: ActiveTurn,
  execution: ToolExecution,
): DynamicToolCallItem | McpToolCallItem | undefined {
  const item = turn.items.get(runningToolItemId(turn, execution))
  return item?.type === 'dynamicToolCall' || item?.type === 'mcpToolCall' ? item : undefined
}

function toolItem(
  { turnId }: ActiveTurn,
  id: string,
  { toolCallId, toolName }: ToolExecution,
  status: ToolCallStatus,
  args: unknown,
) {
  return toolThreadItem({ turnId, id, toolCallId, toolName, args: toolArguments(toolName, args), status })
}
