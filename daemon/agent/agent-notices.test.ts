import { expect, test } from 'vitest'
import {
  DEFAULT_AGENT_NOTIFICATION_PREFERENCES as DEFAULTS,
  parseAgentNotificationPreferences,
  parseAgentNotificationTarget,
  parseAgentResultRead,
} from '#shared/agent/agent-notifications.ts'
import type { ThreadItem } from '#shared/agent/turns.ts'
import { RuntimeEventBus } from '#shared/core/events.ts'
import { AgentNoticeLog } from './agent-notices.ts'

function noticeLog() {
  const events = new RuntimeEventBus()
  const notices = new AgentNoticeLog((id) => (id === 'game' ? 'My game' : null), { now: () => 5 })
  events.subscribeAll((event) => notices.event(event))
  const publish = (type: Parameters<typeof events.publish>[1], item?: object) =>
    events.publish('game', type, item ? { item: item as ThreadItem } : {}, { conversationId: 'talk' })
  return { events, notices, publish, kinds: () => notices.read(0).notices.map(({ kind }) => kind) }
}

test('tells of a waiting request once, and forgets it when it was answered', () => {
  const { notices, publish } = noticeLog()
  const approval = { id: 'a', type: 'approvalRequest', status: 'inProgress', request: { tool: 'bash' } }
  publish('item.started', approval)
  publish('item.updated', approval)
  publish('item.started', { ...approval, id: 'b', request: { tool: 'AskUserQuestion' } })
  expect(notices.read(0)).toMatchObject({
    latestSeq: 2,
    notices: [
      { seq: 1, kind: 'approval', projectName: 'My game', waitingId: 'game:talk:a', at: 5 },
      { seq: 2, kind: 'question' },
    ],
    waiting: [{ id: 'game:talk:a' }, { id: 'game:talk:b' }],
  })
  publish('item.completed', { ...approval, status: 'completed' })
  expect(notices.read(1)).toMatchObject({ notices: [{ seq: 2 }], waiting: [{ id: 'game:talk:b' }] })
  publish('agent.cancelled')
  expect(notices.read(2)).toMatchObject({ notices: [], waiting: [] })
})

test('a turn that proposed a plan ends with the plan, not as finished', () => {
  const { publish, kinds } = noticeLog()
  publish('item.completed', { id: 'p', type: 'proposedPlan' })
  publish('agent.completed')
  publish('agent.started')
  publish('agent.completed')
  publish('agent.error')
  expect(kinds()).toEqual(['plan', 'completed', 'failed'])
})

test('keeps the latest 200', () => {
  const { notices, publish } = noticeLog()
  for (let count = 0; count < 201; count++) publish('agent.completed')
  expect(notices.read(0).notices.map(({ seq }) => seq)).toEqual(
    Array.from({ length: 200 }, (_, index) => index + 2),
  )
})

test('the shell refuses what does not read', () => {
  const texts = (text: object) => ({ enabled: true, text: { ...DEFAULTS.text, ...text } })
  expect(parseAgentNotificationPreferences(texts({ extra: 'x' }))).toEqual(DEFAULTS)
  for (const bad of [' ', 'x'.repeat(201), undefined])
    expect(parseAgentNotificationPreferences(texts({ plan: bad }))).toBeUndefined()
  expect(parseAgentNotificationTarget(null)).toBeNull()
  expect(parseAgentNotificationTarget({ projectId: 'a', conversationId: '' })).toBeUndefined()
  const read = { projectId: 'a', conversationId: 'b', epoch: 'c' }
  expect(parseAgentResultRead({ ...read, eventId: 1 })).toEqual({ ...read, eventId: 1 })
  for (const eventId of [0, 1.5, '1']) expect(parseAgentResultRead({ ...read, eventId })).toBeUndefined()
})
