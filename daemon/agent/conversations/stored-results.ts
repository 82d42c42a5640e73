import type { ToolResultMessage } from '@earendil-works/pi-ai'
import type {
  DynamicToolCallItem,
  McpToolCallItem,
  ToolOutput,
  UserInputRequestItem,
} from '#shared/agent/turns.ts'
import { normalizeAgentError } from '../agent-errors/index.ts'
import { questionnaireResult } from '../messages/questionnaire.ts'
import { toolOutput } from '../messages/tool-calls.ts'

/** A question with the person's answer, or why there is none. */
export function answeredQuestion(
  question: UserInputRequestItem,
  message: ToolResultMessage,
): UserInputRequestItem {
  if (message.isError) {
    const error = normalizeAgentError(toolOutput(message).output ?? 'Questionnaire failed')
    return { ...question, status: 'failed', error }
  }
  const reply = questionnaireResult(message)
  if (reply?.cancelled) return { ...question, status: 'cancelled', answers: [] }
  return {
    ...question,
    status: 'completed',
    ...(reply && { answers: reply.answers }),
    ...(reply?.autoAnswered && { autoAnswered: true }),
  }
}

/** What a stored call shows of its result. */
export function shownOutput(
  { type }: DynamicToolCallItem | McpToolCallItem,
  message: ToolResultMessage,
  full: boolean | undefined,
) {
  const { webSearch: _, ...output } = full ? toolOutput(message, true) : boundedOutput(message)
  if (type === 'dynamicToolCall') return output
  const { exitCode: _exitCode, lineChanges: _lineChanges, fileDiff: _fileDiff, ...shown } = output
  return shown
}

const boundedOutputs = new WeakMap<ToolResultMessage, ToolOutput>()

/** Cached: counting changed lines is slow, and a conversation is read again after every turn. */
export function boundedOutput(message: ToolResultMessage): ToolOutput {
  const known = boundedOutputs.get(message)
  if (known) return known
  const output = toolOutput(message)
  boundedOutputs.set(message, output)
  return output
}
