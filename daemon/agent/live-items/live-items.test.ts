import { SessionManager } from '@earendil-works/pi-coding-agent'
import { expect, test } from 'vitest'
import type { AgentState } from '#shared/agent/conversation-view.ts'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { QueuedPrompt } from '../agent-manager/active-turn.ts'
import type { AgentSession } from '../agent-manager/agent-session.ts'
import { newTurn } from '../agent-manager/turn-runner.ts'
import { conversationItems } from '../conversations/conversation-items.ts'
import type { StoredConversation } from '../conversations/index.ts'
import { LiveItems } from './index.ts'

/** A turn in progress, with what it published and wrote. */
function runningTurn({ queued = [] as QueuedPrompt[], mode = 'normal' as 'normal' | 'planning' } = {}) {
  const project = { id: 'game' } as ProjectRecord
  const conversation = { summary: { id: 'talk', projectId: 'game' } } as StoredConversation
  const turn = newTurn(project, conversation, { prompt: 'Build', turnId: 't', mode })
  const sessionManager = SessionManager.inMemory()
  const model = { provider: 'test', id: 'scripted', baseUrl: 'https://models.example.com/v1?key=1' }
  const session = { sessionManager, model, emitsInitialUserMessage: true } as unknown as AgentSession
  const events = new RuntimeEventBus()
  const published: RuntimeEvent[] = []
  events.subscribeAll((event) => published.push(event))
  const states: (AgentState & { limitReached?: boolean })[] = []
  const failedTools: string[][] = []
  const items = new LiveItems({
    events,
    activeTurn: () => turn,
    loadedSession: () => session,
    nextQueued: () => queued[0],
    takeQueued: () => void queued.shift(),
    setState: (_, __, state, limitReached) =>
      states.push({ ...state, ...(limitReached && { limitReached }) }),
    onMcpToolFailed: (...failure) => failedTools.push(failure),
    messageStored() {},
    errorDiagnostics: () => ({}),
    warn() {},
  })
  return {
    turn,
    items,
    sessionManager,
    published,
    states,
    failedTools,
    /** What the session reports, in order. */
    report: (...reported: object[]) => {
      for (const event of reported) items.forwardEvent('game', 'talk', event as { type: string })
    },
    /** The events published since the last call, abbreviated. */
    told: () => published.splice(0).map(({ type, data }) => [type, shortened({ ...data })]),
  }
}

function shortened(data: Record<string, unknown>) {
  const item = data.item as { id: string; status?: string; text?: string } | undefined
  if (!item) return data
  return [item.id, item.status, ...(item.text ? [item.text] : [])].join(' ')
}

const update = (type: string, rest: object) => ({
  type: 'message_update',
  assistantMessageEvent: { type, contentIndex: 0, ...rest },
})
const user = { role: 'user', content: 'Build' }

function assistant(content: object[], stopReason = 'stop', rest = {}) {
  return { role: 'assistant', content, stopReason, provider: 'test', model: 'scripted', ...rest }
}

test('an answer streams as text, and learns where the conversation can be branched', async () => {
  const { report, told, sessionManager, turn } = runningTurn()
  const message = assistant([{ type: 'text', text: '<thinking>hm</thinking>Hello' }])
  report(
    update('text_start', {}),
    update('text_delta', { delta: '<thinking>hm' }),
    update('text_delta', { delta: '</thinking>Hel' }),
    update('text_delta', { delta: 'lo' }),
    update('text_end', { content: '<thinking>hm</thinking>Hello', partial: message }),
    { type: 'message_end', message },
  )
  expect(told()).toEqual([
    ['item.started', 't:assistant:0 inProgress'],
    ['item.agentMessage.delta', { itemId: 't:assistant:0', delta: 'Hel' }],
    ['item.agentMessage.delta', { itemId: 't:assistant:0', delta: 'lo' }],
    ['item.completed', 't:assistant:0 completed Hello'],
  ])
  const entryId = sessionManager.appendMessage(message as never)
  await Promise.resolve()
  expect(told()).toEqual([['item.updated', 't:assistant:0 completed Hello']])
  expect(turn.items.get('t:assistant:0')).toMatchObject({ branchEntryId: entryId, phase: 'final_answer' })
})

test('a text with its own phase is complete at once, and fails with its message', () => {
  const { report, told } = runningTurn()
  const message = assistant([{ type: 'text', text: 'Hi', phase: 'commentary' }], 'aborted')
  report(update('text_end', { content: 'Hi', partial: message }), { type: 'message_end', message })
  expect(told().map(([, item]) => item)).toEqual([
    't:assistant:0 inProgress',
    { itemId: 't:assistant:0', delta: 'Hi' },
    't:assistant:0 completed Hi',
    't:assistant:0 cancelled Hi',
  ])
})

test('a message that fails without a word tells why', () => {
  const { report, turn } = runningTurn()
  report({ type: 'message_end', message: assistant([], 'error', { errorMessage: '401: no key' }) })
  expect(turn.items.get('t:assistant:0')).toMatchObject({
    text: '',
    status: 'failed',
    error: {
      code: 'authentication_failed',
      diagnostics: { provider: 'test', model: 'scripted', endpoint: 'https://models.example.com/v1' },
    },
  })
})

test('a tool call is followed from its first letter to its result', () => {
  const { report, told, turn, failedTools } = runningTurn()
  const args = { server: 'files', tool: 'read' }
  const call = { type: 'toolCall', id: 'c', name: 'mcp', arguments: args }
  const execution = { toolCallId: 'c', toolName: 'mcp' }
  report(update('toolcall_start', { partial: assistant([{ ...call, id: '' }]) }))
  expect(turn.items.get('t:tool:0')).toMatchObject({ type: 'dynamicToolCall', toolCallId: 't:preparing:0' })
  report(
    update('toolcall_end', { toolCall: call }),
    { type: 'tool_execution_start', ...execution, args },
    {
      type: 'tool_execution_update',
      ...execution,
      partialResult: { content: [{ type: 'text', text: '…' }] },
    },
    { type: 'tool_execution_end', ...execution, isError: true, result: { content: [] } },
    { type: 'tool_execution_end', toolCallId: 'late', toolName: 'bash', isError: false, result: 'ok' },
  )
  expect(told()).toEqual([
    ['item.started', 't:tool:0 preparing'],
    ['item.updated', 't:tool:0 preparing'],
    ['item.updated', 't:tool:0 inProgress'],
    ['item.updated', 't:tool:0 inProgress'],
    ['item.completed', 't:tool:0 failed'],
    ['item.completed', 't:tool:late completed'],
  ])
  expect(turn.items.get('t:tool:0')).toMatchObject({ type: 'mcpToolCall', server: 'files', tool: 'read' })
  expect(failedTools).toEqual([['files', 'read', '']])
})

test('plans have one item, and calls for them none', () => {
  const { report, told, turn } = runningTurn()
  const plan = (status: string, isError = false) => ({
    type: 'tool_execution_end',
    toolCallId: 'c',
    toolName: 'update_plan',
    isError,
    result: { details: { plan: { steps: [{ step: 'Draw', status }] } } },
  })
  const proposal = { type: 'tool_execution_start', toolCallId: 'p', toolName: 'proposed_plan' }
  report(plan('pending'), plan('completed'), plan('pending', true), {
    ...proposal,
    args: { plan: ' # Plan ' },
  })
  report({ ...proposal, args: { plan: ' ' } })
  expect(told().map(([type]) => type)).toEqual(
    ['started', 'completed', 'updated', 'completed', 'started', 'completed'].map((type) => `item.${type}`),
  )
  expect([...turn.items.values()]).toMatchObject([
    { id: 't:plan', plan: { steps: [{ status: 'completed' }] } },
    { id: 't:proposed-plan:p', markdown: '# Plan' },
  ])
})

test('a queued message becomes the next turn of the same run', () => {
  const next = {
    turnId: 't2',
    prompt: 'Make it snow',
    mentions: [],
    references: [{ type: 'workspace-file' as const, path: 'a.js' }],
    images: [],
    attachments: [],
    uploads: [],
    attachmentContext: '',
    wirePrompt: 'wire',
    queuedEventId: 1,
  }
  const { report, told, turn, sessionManager, items } = runningTurn({ queued: [next] })
  const checkpoint = { version: 1, commit: 'a'.repeat(40) }
  report({ type: 'message_start', message: user })
  const first = sessionManager.appendCustomEntry('brivalto-checkpoint', checkpoint)
  report({ type: 'message_end', message: user }, update('thinking_start', {}))
  expect(told()).toEqual([
    ['checkpoint.created', { checkpointId: first }],
    ['item.started', 't:thinking:0 inProgress'],
  ])
  expect(items.activeItems('game', 'talk')).toMatchObject([
    { text: 'Build', checkpointId: first },
    { type: 'reasoning' },
  ])

  report({ type: 'message_start', message: user }, { type: 'message_end', message: user })
  expect(told()).toEqual([
    ['agent.started', { prompt: 'Make it snow' }],
    ['prompt.removed', {}],
  ])
  expect(sessionManager.getEntries().at(-1)).toMatchObject({ customType: 'brivalto-user-prompt' })
  // The snapshot before the second message failed, so it has none.
  expect(turn).toMatchObject({
    turnId: 't2',
    hasCheckpoint: true,
    checkpointId: undefined,
  })
  expect(turn.items.size).toBe(0)
  expect(items.activeStart('game', 'talk')).toEqual({
    id: turn.startedEventId,
    timestamp: expect.any(String),
  })
})

test('a retry that recovers leaves no trace', () => {
  const { report, told, turn } = runningTurn()
  const retry = {
    type: 'auto_retry_start',
    attempt: 1,
    maxAttempts: 3,
    delayMs: 10,
    errorMessage: '503: busy',
  }
  report(retry, { type: 'auto_retry_end', success: true }, retry)
  expect(told()).toEqual([
    ['item.started', 't:retry inProgress'],
    ['item.completed', 't:retry completed'],
    ['item.started', 't:retry inProgress'],
  ])
  report({ type: 'native_turn_error', message: 'gone' }, { type: 'auto_retry_end', success: false })
  expect([...turn.items.values()]).toMatchObject([{ status: 'failed', error: { message: 'gone' } }])
})

test('Stop in the pause before a retry is no failure', () => {
  const { report, turn } = runningTurn()
  report({ type: 'auto_retry_start', errorMessage: '503: busy' })
  turn.status = 'cancelling'
  report({ type: 'auto_retry_end', success: false, finalError: 'Retry cancelled' })
  expect(turn.items.size).toBe(0)
})

test.each([
  { attempts: ['Once upon', 'Once upon a time', 'Once'], end: 'error', stands: ['Once upon a time'] },
  { attempts: ['Once upon', '', ''], end: 'error', stands: ['Once upon'] },
  { attempts: ['Once upon a time', 'Once', 'Twice.'], end: 'stop', stands: ['Twice.'] },
  { attempts: ['Once upon', 'Once', 'On'], end: 'aborted', stands: ['Once upon'] },
])('of $attempts, the last ended by "$end", $stands stands', ({ attempts, end, stands }) => {
  const { report, turn, sessionManager, items, published } = runningTurn()
  turn.userMessageStarted = true
  const errorMessage = 'terminated'
  const call = { type: 'toolCall', id: 'c', name: 'write', arguments: {} }
  sessionManager.appendMessage({ role: 'user', content: 'Build', timestamp: 0 })
  for (const [at, text] of attempts.entries()) {
    const isLast = at === attempts.length - 1
    const content = [...(text ? [{ type: 'text', text }] : []), ...(isLast ? [] : [call])]
    const message = assistant(content, isLast ? end : 'error', { errorMessage })
    if (text) report(update('text_delta', { delta: text }))
    if (!isLast) report(update('toolcall_start', { partial: assistant([call]) }))
    report({ type: 'message_end', message })
    const id = sessionManager.appendMessage(message as never)
    if (isLast) break
    sessionManager.appendContextEdit(id, null)
    report({ type: 'auto_retry_start', errorMessage })
  }
  report({ type: 'auto_retry_end', success: end === 'stop' })
  if (end === 'error') items.markError(turn, turn.lastError!)

  const status = { stop: 'completed', aborted: 'cancelled' }[end] ?? 'failed'
  const shown = stands.map((text) => expect.objectContaining({ text, status }))
  const withoutRetry = [...turn.items.values()].filter(({ type }) => type !== 'retry')
  expect(withoutRetry).toEqual(shown)
  expect(conversationItems(sessionManager.getBranch()).slice(1)).toEqual(shown)
  expect(shownBy(published)).toEqual(stands)
})

/** The texts that a window shows after these events. */
function shownBy(published: RuntimeEvent[]) {
  const texts = new Map<string, string>()
  for (const { type, data } of published) {
    if (type === 'item.agentMessage.delta') texts.set(data.itemId, texts.get(data.itemId)! + data.delta)
    if (type !== 'item.started' && type !== 'item.updated' && type !== 'item.completed') continue
    const { item } = data
    texts.set(item.id, 'text' in item ? item.text : item.type === 'retry' ? '' : item.type)
  }
  return [...texts.values()].filter(Boolean)
}

test.each([
  {
    event: { aborted: false, result: { summary: 'S', tokensBefore: 9 } },
    item: { status: 'completed', summary: 'S' },
  },
  {
    event: { aborted: true, willRetry: true },
    item: { status: 'failed', error: { message: 'Context compaction interrupted; retrying' } },
  },
  {
    event: { aborted: true },
    cancelling: true,
    item: { status: 'cancelled', error: { message: 'Context compaction stopped' } },
  },
])('a compaction ends as $item.status', ({ event, cancelling, item }) => {
  const { report, turn } = runningTurn()
  if (cancelling) turn.status = 'cancelling'
  report({ type: 'compaction_start' }, { type: 'compaction_end', ...event })
  expect(turn.items.get('t:compaction')).toMatchObject(item)
})

test('a failed turn closes what was open, and keeps its error in the file', () => {
  const { report, turn, items, states, sessionManager, published } = runningTurn()
  report(update('thinking_start', {}), {
    type: 'tool_execution_start',
    toolCallId: 'c',
    toolName: 'bash',
    args: {},
  })
  items.markError(turn, { message: 'You have hit your usage limit' })
  expect([...turn.items.values()].map(({ id, ...item }) => [id, 'status' in item && item.status])).toEqual([
    ['t:thinking:0', 'completed'],
    ['t:tool:c', 'failed'],
    ['t:status', 'failed'],
  ])
  expect(states).toEqual([{ status: 'error', error: 'You have hit your usage limit', limitReached: true }])
  expect(sessionManager.getEntries()).toMatchObject([
    {
      customType: 'brivalto-agent-error',
      data: { beforeUserMessage: true, error: { code: 'quota_exceeded' } },
    },
  ])
  expect(published.at(-1)).toMatchObject({ type: 'agent.error', data: { code: 'quota_exceeded' } })
})

test('a planning turn is not continued after a usage limit', () => {
  const { turn, items, states } = runningTurn({ mode: 'planning' })
  items.markError(turn, { message: 'You have hit your usage limit' })
  expect(states).toEqual([{ status: 'error', error: 'You have hit your usage limit' }])
})

test('a stopped turn ends with a stopped message, and an approval is written down once', () => {
  const { turn, items, sessionManager, states } = runningTurn()
  const approval = {
    id: 't:approval:a',
    turnId: 't',
    type: 'approvalRequest',
    requestId: 'a',
    request: { kind: 'command', tool: 'bash' },
  } as const
  items.startItem(turn, { ...approval, status: 'inProgress' })
  items.markCancelled(turn)
  items.completeItem(turn, { ...approval, status: 'cancelled' })
  expect([...turn.items.values()]).toMatchObject([
    { status: 'cancelled' },
    { id: 't:status', status: 'cancelled' },
  ])
  expect(sessionManager.getEntries()).toMatchObject([
    { customType: 'brivalto-approval', data: { item: { status: 'cancelled' } } },
  ])
  expect(states).toEqual([{ status: 'idle' }])
})
