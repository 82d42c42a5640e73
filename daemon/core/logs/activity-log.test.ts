import { expect, test } from 'vitest'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import { createLogRedactor } from '#shared/core/redaction/log-redaction.ts'
import { ActivityLog } from './activity-log.ts'

function startLog() {
  const lines: [level: string, message: string, fields: Record<string, unknown>][] = []
  const write = (level: string) => (fields: object, message: string) =>
    void lines.push([level, message, { ...fields }])
  let now = 0
  const logger = { info: write('info'), warn: write('warn') } as ConstructorParameters<typeof ActivityLog>[0]
  const log = new ActivityLog(logger, createLogRedactor('/home/anna', 'linux'), () => (now += 500))
  const events = new RuntimeEventBus()
  events.subscribeAll((event) => log.event(event))
  const publish = (type: RuntimeEvent['type'], data: object = {}) =>
    events.publish('p', type, data as RuntimeEvent['data'], { conversationId: 'c', turnId: 't' })
  return { lines, publish }
}

const scope = { projectId: 'p', conversationId: 'c', turnId: 't' }

test('a turn is logged by its numbers, never by its words', () => {
  const { lines, publish } = startLog()
  publish('agent.started', { prompt: 'a secret plan', images: [{}], mentions: [{ name: 'Meshy' }] })
  publish('agent.completed')
  publish('agent.completed')
  expect(lines).toEqual([
    ['info', 'Agent turn started', { ...scope, images: 1, attachments: 0, plugins: ['Meshy'] }],
    ['info', 'Agent turn completed', { ...scope, durationMs: 500 }],
    ['info', 'Agent turn completed', scope],
  ])
})

test('failures are logged with their redacted end, and nothing of what went well', () => {
  const { lines, publish } = startLog()
  const item = (status: string) => ({ type: 'dynamicToolCall', status, tool: 'bash' })
  publish('item.completed', { item: { ...item('completed'), output: 'fine' } })
  const output = `${'x'.repeat(10_000)} password='open sesame' in /home/anna/game`
  publish('item.completed', { item: { ...item('failed'), output } })
  publish('agent.error', { error: 'y'.repeat(5000), code: 'overloaded' })
  expect(lines).toEqual([
    [
      'warn',
      'Agent tool failed',
      { ...scope, tool: 'bash', error: expect.stringMatching(/^x+ .* in ~\/game$/) },
    ],
    ['warn', 'Agent turn failed', { ...scope, error: `${'y'.repeat(1000)}…`, code: 'overloaded' }],
  ])
  expect(lines[0]![2].error).toHaveLength(500)
  expect(JSON.stringify(lines)).not.toContain('sesame')
})

test('a preview is logged once for each status', () => {
  const { lines, publish } = startLog()
  for (const status of ['starting', 'starting', 'ready']) publish('preview.updated', { preview: { status } })
  publish('preview.updated', { preview: { status: 'error', error: 'No port', logs: 'EADDRINUSE' } })
  expect(lines).toEqual([
    ['info', 'Preview starting', { projectId: 'p', status: 'starting' }],
    ['info', 'Preview ready', { projectId: 'p', status: 'ready' }],
    ['warn', 'Preview failed', { projectId: 'p', status: 'error', error: 'No port', output: 'EADDRINUSE' }],
  ])
})

test('an event without its parts is logged as such and reaches the other listeners', () => {
  const { lines, publish } = startLog()
  expect(publish('item.started', { item: { type: 'retry' } }).id).toBe(1)
  expect(lines).toEqual([
    ['warn', 'Could not log activity', { err: expect.any(TypeError), type: 'item.started' }],
  ])
})
