import { expect, test } from 'vitest'
import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  conversationStateReducer,
  INITIAL_CONVERSATION,
  type ConversationState,
} from './conversation-state.ts'

const CONVERSATION = { id: 'c', projectId: 'p', title: '', createdAt: '', updatedAt: '', messageCount: 0 }
const detail: ConversationView = {
  conversation: CONVERSATION,
  agent: { status: 'idle' },
  settings: {},
  turns: [],
  cursor: 10,
  eventEpoch: 'e',
  pendingPrompts: [],
  scheduledMessages: [],
}
const project = { id: 'p', preview: { status: 'ready' } } as ProjectRecord
const loaded = conversationStateReducer(INITIAL_CONVERSATION, { type: 'initialized', project, detail })

const TIME = '2026-01-01T00:00:00.000Z'
type Told = [type: RuntimeEvent['type'], turnId: string | undefined, data: object, conversationId?: string]

function play(events: Told[], state = loaded): ConversationState {
  return events.reduce((before, [type, turnId, data, conversationId = 'c']) => {
    const id = before.lastEventId + 1
    const event = { id, projectId: 'p', conversationId, turnId, type, timestamp: TIME, data } as RuntimeEvent
    return conversationStateReducer(before, { type: 'runtime-event', event })
  }, state)
}

/** "id status: its items as text" */
function outline({ turns }: ConversationState) {
  return turns.map(({ id, status, steering, items }) => {
    const texts = items.map((item) => ('text' in item ? item.text : item.type))
    return `${id} ${steering ? 'steering' : status}: ${texts.join(', ')}`
  })
}

const message = (id: string, text: string, status = 'inProgress') => ({
  item: { id, turnId: 't1', type: 'agentMessage', status, text },
})

test.each<[string, Told[], string[]]>([
  [
    'text grows, and an answer without a word leaves nothing',
    [
      ['agent.started', 't1', { prompt: 'Fog' }],
      ['item.started', 't1', message('a', 'Ro')],
      ['item.agentMessage.delta', 't1', { itemId: 'a', delta: 'lling' }],
      ['item.agentMessage.delta', 't1', { itemId: 'gone', delta: '?' }],
      ['item.started', 't1', message('b', '')],
      ['item.completed', 't1', message('b', '', 'completed')],
      ['agent.completed', 't1', {}],
    ],
    ['t1 completed: Fog, Rolling'],
  ],
  [
    'a message that steers keeps its place when its own turn begins',
    [
      ['agent.started', 't1', { prompt: 'Fog' }],
      ['prompt.queued', 't2', { prompt: 'Thicker' }],
      ['prompt.steered', 't2', { prompt: 'Thicker' }],
      ['agent.started', 't2', { prompt: 'Thicker' }],
    ],
    ['t1 completed: Fog', 't2 inProgress: Thicker'],
  ],
  [
    'a revised message takes the place of the last one',
    [
      ['agent.started', 't1', { prompt: 'Fog' }],
      ['agent.error', 't1', { error: 'No' }],
      ['agent.started', 't2', { prompt: 'Rain', revision: 'last-turn' }],
    ],
    ['t2 inProgress: Rain'],
  ],
  [
    'an answer that failed closes its turn as failed when the next message begins',
    [
      ['agent.started', 't1', { prompt: 'Fog' }],
      ['prompt.queued', 't2', { prompt: 'Rain' }],
      ['item.completed', 't1', message('a', '', 'failed')],
      ['agent.started', 't2', { prompt: 'Rain' }],
    ],
    ['t1 failed: Fog, ', 't2 inProgress: Rain'],
  ],
  [
    'a message that was never sent leaves the timeline with the next one',
    [
      ['agent.started', 't1', { prompt: 'Fog' }],
      ['agent.cancelled', 't1', {}],
      ['scheduled.changed', undefined, { messages: [{ id: 't1', prompt: 'Fog', at: 0, missed: true }] }],
      ['agent.started', 't2', { prompt: 'Rain' }],
    ],
    ['t2 inProgress: Rain'],
  ],
  [
    'a message comes back when the one in its place was never sent',
    [
      ['agent.started', 't1', { prompt: 'Fog' }],
      ['agent.completed', 't1', {}],
      ['agent.started', 't2', { prompt: 'Rain', revision: 'last-turn' }],
      ['agent.cancelled', 't2', {}],
      ['scheduled.changed', undefined, { messages: [{ id: 't2', prompt: 'Rain', at: 0, missed: true }] }],
      ['agent.started', 't3', { prompt: 'Snow' }],
    ],
    ['t1 completed: Fog', 't3 inProgress: Snow'],
  ],
  [
    'other conversations change nothing',
    [
      ['agent.started', 't1', { prompt: 'Fog' }, 'other'],
      ['item.started', 't1', message('a', 'Hi'), 'other'],
    ],
    [],
  ],
])('%s', (_, events, expected) => {
  const state = play(events)
  expect(outline(state)).toEqual(expected)
  expect(state.pendingPrompts).toEqual([])
  expect(state.lastEventId).toBe(10 + events.length)
})

test('events that the loaded conversation already holds change nothing', () => {
  const event = {
    id: 10,
    projectId: 'p',
    type: 'agent.started',
    timestamp: TIME,
    data: { prompt: '' },
  } as const
  expect(conversationStateReducer(loaded, { type: 'runtime-event', event })).toBe(loaded)
})

test('what a turn changed can be undone, reapplied and forgotten', () => {
  const changes = (state: ConversationState) => {
    const [item] = state.turns[0]!.items
    return item?.type === 'userMessage' ? item.changes : undefined
  }
  const done = play([
    ['agent.started', 't1', { prompt: 'Fog' }],
    ['checkpoint.created', 't1', { checkpointId: 'k' }],
    ['agent.completed', 't1', {}],
    ['checkpoint.completed', undefined, { checkpointId: 'k', files: 2 }],
  ])
  expect(changes(done)).toEqual({ files: 2 })
  const undone = play([['workspace.undone', undefined, { checkpointId: 'k', kept: 1 }]], done)
  expect(changes(undone)).toEqual({ files: 2, undone: true, kept: 1 })
  const again = play([['workspace.reapplied', undefined, { checkpointId: 'k', undone: false }]], undone)
  expect(changes(again)).toEqual({ files: 2 })
  const cleared = play([['history.cleared', undefined, { before: Date.parse(TIME) + 1 }]], again)
  expect(changes(cleared)).toEqual({ files: 2, cleared: true })
})

test('a notice goes with the next event, but not with news of background work', () => {
  const noted = conversationStateReducer(loaded, { type: 'notice', message: 'Careful' })
  const activity = { activity: { approvals: [], tasks: [] } }
  const command = { id: '1', plugin: 'acme/kit', titles: { en: 'Dig', 'zh-CN': '挖' } }
  expect(play([['agent.nativeActivity.changed', undefined, activity]], noted).notice).toBe('Careful')
  expect(play([['plugin.commands.running', undefined, { commands: [command] }]], noted).notice).toBe(
    'Careful',
  )
  const preview = { status: 'ready' }
  expect(play([['preview.updated', undefined, { preview }]], noted).notice).toBe('Careful') // a file changed
  const failed = { status: 'error', error: 'Careful' } // the notice tells of it
  const started: Told[] = [failed, preview].map((each) => ['preview.updated', undefined, { preview: each }])
  expect(play(started, noted).notice).toBeUndefined()
  expect(play([['plugin.commands.running', undefined, { commands: [] }]], noted).notice).toBeUndefined()
  expect(play([['agent.completed', 't9', {}, 'other']], noted).notice).toBeUndefined()
})
