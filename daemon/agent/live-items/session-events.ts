import type { AgentSessionEvent as FrameworkEvent } from '@earendil-works/pi-coding-agent'
import type { ActiveTurn } from '../agent-manager/active-turn.ts'
import { sentText } from '../messages/wire-prompt.ts'
import { endAssistantMessage, updateAssistantMessage } from './assistant-message.ts'
import { keepHalfAnswer } from './half-answer.ts'
import type { LiveItems } from './index.ts'
import {
  endCompaction,
  endRetry,
  failNativeTurn,
  startCompaction,
  startRetry,
  type RetryStart,
} from './interruptions.ts'
import { endTool, runTool, updateTool } from './tool-items.ts'
import { endUserMessage, startUserMessage } from './user-message.ts'

/** What outside coding agents report beside the framework's own events. */
type NativeEvent =
  | ({ type: 'native_retry_start' } & RetryStart)
  | { type: 'native_retry_recovered' }
  | { type: 'native_turn_error'; message: string }

/** Applies one session event to the turn's items. Events that no item shows are ignored. */
export function applySessionEvent(items: LiveItems, turn: ActiveTurn, reported: { type: string }) {
  const event = reported as FrameworkEvent | NativeEvent
  switch (event.type) {
    case 'message_start':
      if (event.message.role === 'user') startUserMessage(items, turn, sentText(event.message.content))
      return
    case 'message_update':
      return updateAssistantMessage(items, turn, event.assistantMessageEvent)
    case 'message_end':
      if (event.message.role === 'user') endUserMessage(items, turn, event.message)
      if (event.message.role === 'assistant') endAssistantMessage(items, turn, event.message)
      return
    case 'tool_execution_start':
      return runTool(items, turn, event)
    case 'tool_execution_update':
      return updateTool(items, turn, event)
    case 'tool_execution_end':
      return endTool(items, turn, event)
    case 'auto_retry_start':
      keepHalfAnswer(items, turn)
      return startRetry(items, turn, event)
    case 'native_retry_start':
    case 'summarization_retry_scheduled':
      return startRetry(items, turn, event)
    case 'auto_retry_end':
      return endRetry(items, turn, event)
    case 'native_retry_recovered':
    case 'summarization_retry_finished': // the compaction tells whether it failed
      return endRetry(items, turn, { success: true })
    case 'native_turn_error':
      return failNativeTurn(items, turn, event.message)
    case 'compaction_start':
      return startCompaction(items, turn)
    case 'compaction_end':
      return endCompaction(items, turn, event)
    default:
  }
}
