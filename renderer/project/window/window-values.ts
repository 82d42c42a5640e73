import type { ScheduledMessage } from '#shared/agent/conversation-view.ts'
import type { ApprovalRequestItem, PlanItem, UserInputRequestItem } from '#shared/agent/turns.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import type { WindowState } from './project-window.ts'

// Values derived from the window's state. Each returns a stable object or a primitive, so it works as a selector.

export function runningTurn({ conversation }: WindowState): ShownTurn | undefined {
  return conversation.turns.findLast(({ status }) => status === 'inProgress')
}

export function isRunning(state: WindowState): boolean {
  return runningTurn(state) !== undefined
}

export function isBusy(state: WindowState): boolean {
  const { status } = state.conversation.agent
  return state.sendingInitialPrompt || isRunning(state) || status === 'running' || status === 'cancelling'
}

/** Messages that wait for their time or were never sent, without one that the timeline still shows. */
export function waitingMessages({ conversation }: WindowState): ScheduledMessage[] {
  const { scheduledMessages, turns } = conversation
  return scheduledMessages.filter(({ id }) => turns.every((turn) => turn.id !== id))
}

export function isConnected({ conversation }: WindowState): boolean {
  return conversation.connection === 'open'
}

interface Waiting {
  question?: UserInputRequestItem
  approvals: ApprovalRequestItem[]
  plan?: PlanItem['plan']
}

const NOTHING_WAITS: Waiting = { approvals: [] }

/** Cached per turn: many parts of the window select this on every change. */
const waiting = new WeakMap<ShownTurn, Waiting>()

/** The parts of the running turn that are shown outside the timeline. */
function waitingOf(state: WindowState): Waiting {
  const turn = runningTurn(state)
  if (!turn) return NOTHING_WAITS
  const known = waiting.get(turn)
  if (known) return known

  const found: Waiting = { approvals: [] }
  for (const item of turn.items) {
    if (item.type === 'plan') found.plan = item.plan
    else if (item.type === 'userInputRequest' && item.status === 'inProgress') found.question ??= item
    else if (item.type === 'approvalRequest' && item.status === 'inProgress') found.approvals.push(item)
  }
  waiting.set(turn, found)
  return found
}

export function pendingQuestion(state: WindowState): UserInputRequestItem | undefined {
  return waitingOf(state).question
}

/** Whether the agent is waiting for the answer to a question. */
export function hasBlockingQuestion(state: WindowState): boolean {
  const question = pendingQuestion(state)
  return question !== undefined && question.blocking !== false
}

export function pendingApprovals(state: WindowState): ApprovalRequestItem[] {
  return waitingOf(state).approvals
}

export function runningPlan(state: WindowState): PlanItem['plan'] | undefined {
  return waitingOf(state).plan
}

export function isWaitingForInput(state: WindowState): boolean {
  return hasBlockingQuestion(state) || pendingApprovals(state).length > 0
}

/** Whether turns can't be sent again, undone or reapplied now. */
export function areChangesDisabled(state: WindowState): boolean {
  const { changingFiles, unfinishedRestore, publishing } = state
  return isBusy(state) || changingFiles || unfinishedRestore || publishing || !isConnected(state)
}

export function isRevisionDisabled(state: WindowState): boolean {
  const { changingFiles, unfinishedRestore, conversation } = state
  const waits = conversation.pendingPrompts.length > 0
  return isBusy(state) || changingFiles || unfinishedRestore || waits || !isConnected(state)
}
