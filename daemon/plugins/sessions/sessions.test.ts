/*
 * Covers three parts of the sessions plugin: the refusal of broken requests, the limits on recent
 * messages, and the event feed's waits and cursors. The first two run as tables of cases against
 * plain functions. The last test drives one feed over a small event bus, and its steps build on
 * each other, since each publish moves the cursor that later steps compare with.
 */
import { expect, test } from 'vitest'
import type { ThreadItem } from '#shared/agent/turns.ts'
import { RuntimeEventBus } from '#shared/core/events.ts'
import { EventFeed } from './event-feed.ts'
import { recentMessages } from './recent-messages.ts'
import { validateRequest } from './session-request.ts'

const CHAT = { projectId: 'p', conversationId: 'c' }
const MODEL = { provider: 'a', id: 'b' }
/**
 * Its controller isn't kept, so nothing here can abort this signal; the cancel step makes its own.
 */
const { signal } = new AbortController()

test.each([
  [[], 'Invalid session request'],
  [{ operation: 'constructor' }, 'Unknown session operation'],
  [{ operation: 'read', text: 'a' }, 'Unknown session request field'],
  [{ operation: 'read', projectId: '../p' }, 'Invalid projectId'],
  [{ operation: 'read', projectId: 'p' }, 'Invalid conversationId'],
  [{ operation: 'model', ...CHAT, model: { ...MODEL, more: 1 } }, 'Invalid model'],
  [{ operation: 'reasoning', ...CHAT, model: MODEL, level: '' }, 'Invalid reasoning level'],
  [{ operation: 'stop', ...CHAT, turnId: null }, 'Invalid turn ID'],
  [{ operation: 'send', ...CHAT, text: ' ' }, 'Message must contain 1–32000 characters'],
  [{ operation: 'send', ...CHAT, text: 'a'.repeat(32_001) }, 'Message must contain 1–32000 characters'],
  [{ operation: 'events', projectId: 'p', after: 1 }, 'Invalid event cursor'],
  [{ operation: 'events', projectId: 'p', waitMs: 1.5 }, 'Wait must be 0–25000 milliseconds'],
  [{ operation: 'events', projectId: 'p', waitMs: 25_001 }, 'Wait must be 0–25000 milliseconds'],
])('broken request %# is refused', (request, message) => {
  expect(() => validateRequest(request)).toThrow(message)
})

// The cases sit at the count limit, above it, above the limit for one text, and above the total.
// In the last, eight full texts and 16,000 characters of a ninth make 256,000.
test.each([
  { count: 200, length: 1, kept: 200, total: 200, truncated: false },
  { count: 250, length: 1, kept: 200, total: 200, truncated: true },
  { count: 1, length: 40_000, kept: 1, total: 32_000, truncated: true },
  { count: 12, length: 30_000, kept: 9, total: 256_000, truncated: true },
])('$count messages of $length characters give the newest $kept', ({ count, length, kept, ...expected }) => {
  const ids = Array.from({ length: count }, (_, index) => `${index}`)
  const items = ids.map((id): ThreadItem => ({
    id,
    turnId: id,
    type: 'userMessage',
    text: 'a'.repeat(length),
  }))
  const { messages, truncated } = recentMessages(items)
  expect(messages.map(({ id }) => id)).toEqual(ids.slice(-kept))
  expect({ total: messages.map(({ text }) => text).join('').length, truncated }).toEqual(expected)
})

test("a wait ends with the project's next event, a cancel or its time, and a useless cursor resets", async () => {
  // Room for two events makes an overflow cheap to cause: three publishes in a row are enough.
  const bus = new RuntimeEventBus({ capacity: 2 })
  const feed = new EventFeed(bus)
  const publish = (projectId: string) => bus.publish(projectId, 'project.plugins.changed', {})
  const after = feed.cursor

  // Nothing was published yet, so the wait runs out and returns the same cursor without a reset.
  expect(await feed.read('p', { after, waitMs: 1 }, signal)).toEqual({
    cursor: after,
    reset: false,
    events: [],
  })
  const stop = new AbortController()
  const cancelled = feed.read('p', { after, waitMs: 25_000 }, stop.signal)
  stop.abort(new Error('Gone'))
  await expect(cancelled).rejects.toThrow('Gone')

  const waiting = feed.read('p', { after, waitMs: 25_000 }, signal)
  publish('other')
  // Gives the read a turn in which it could wrongly end on the other project's event. The exact
  // event list below shows that it didn't.
  await new Promise(setImmediate)
  const { type, timestamp } = publish('p')
  expect(await waiting).toEqual({ cursor: feed.cursor, reset: false, events: [{ type, timestamp }] })

  const overflowed = feed.read('p', { after: feed.cursor, waitMs: 25_000 }, signal)
  // These run without a pause, so the waiting read can't take the first event before the third is
  // published.
  for (let count = 0; count < 3; count++) publish('p')
  const reset = { cursor: feed.cursor, reset: true, events: [] }
  expect(await overflowed).toEqual(reset)
  // In turn: a cursor that has fallen too far behind, one from another feed, one with an extra
  // digit, one cut short and an empty one.
  for (const useless of [after, new EventFeed(bus).cursor, `${feed.cursor}0`, after.slice(0, -1), ''])
    expect(await feed.read('p', { after: useless }, signal)).toEqual(reset)
})
