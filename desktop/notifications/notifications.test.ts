/*
 * Drives the notifications through a shell in memory and checks what reaches the system: open
 * notifications, the badge, the overlay and the tray. `start` returns a `poll` that adds notices
 * to one shared `page`, serves it and lets the agent read it. Sequence numbers run on between
 * polls, so the event numbers in a test depend on the notices before them. The permission is
 * tested apart, with a center made up in the test.
 */
import { expect, test, vi } from 'vitest'
import type { AgentNotice, AgentNoticeKind, AgentNoticePage } from '#shared/agent/agent-notices.ts'
import { DEFAULT_AGENT_NOTIFICATION_PREFERENCES } from '#shared/agent/agent-notifications.ts'
import { startMemoryShell } from '../../tests/support/memory-shell.ts'
import { NotificationPermission } from './notification-permission.ts'

/** A shell whose service has had one notice before anybody listened. */
async function start(os: NodeJS.Platform) {
  const started = await startMemoryShell(os)
  const { agent } = started.shell.notifications
  agent.stop() // the test polls
  // The tests change `waiting` and `epoch` on this object between polls. `notices` is never
  // emptied, so each answer repeats the earlier ones.
  const page: AgentNoticePage = { epoch: 'first', latestSeq: 0, notices: [], waiting: [] }
  const poll = async (...news: [kind: AgentNoticeKind, conversationId: string][]) => {
    // Taken before the loop raises `latestSeq`, because the served route has to match what the
    // agent asks for: 0 in the first poll, 1 in the second.
    const after = page.latestSeq
    for (const [kind, conversationId] of news) {
      const seq = ++page.latestSeq
      const notice: AgentNotice = {
        seq,
        kind,
        projectId: 'p',
        conversationId,
        projectName: conversationId,
        at: 0,
      }
      // Questions and approvals wait for an answer and get a `waitingId`; other kinds are results,
      // with their sequence number as event number. A question with number 2 becomes "w2".
      const waits = kind === 'question' || kind === 'approval'
      if (waits) page.waiting.push({ id: `w${seq}`, kind, projectId: 'p', conversationId })
      page.notices.push({ ...notice, ...(waits ? { waitingId: `w${seq}` } : { resultEventId: seq }) })
    }
    await started.serve({ [`GET /agent-notices?after=${after}`]: [200, page] })
    await agent.poll()
    return started.world.notifications
      .filter(({ isClosed }) => !isClosed)
      .map(({ title, body }) => `${title}: ${body}`)
  }
  // What happened before the first poll isn't told. This notice takes number 1, so a test's own
  // notices start at 2.
  expect(await poll(['completed', 'old'])).toEqual([])
  return { ...started, page, poll }
}

test('in front, only another conversation’s request is told; it goes once it is answered', async () => {
  const { window, bridge, world, page, poll } = await start('darwin')
  window.bringForward()
  await bridge.notifications.setView({ projectId: 'p', conversationId: 'A' })
  expect(await poll(['question', 'A'], ['question', 'B'], ['completed', 'C'])).toEqual([
    'B: Has a question for you',
  ])
  // The badge counts the questions of both A and B, though only B's was told. The finished C adds
  // nothing: the badge is 0 once nothing waits.
  expect([world.badge, world.done]).toEqual([2, []])
  page.waiting = []
  expect([await poll(), world.badge]).toEqual([[], 0])
})

test('in the background a result is told and stays unread until the interface has shown it', async () => {
  const { window, bridge, world, page, poll } = await start('darwin')
  const read = (eventId: number) =>
    bridge.notifications.markResultRead({ projectId: 'p', conversationId: 'A', epoch: 'first', eventId })
  // The notices get numbers 2 and 3, and only the later one's notification is still open.
  expect(await poll(['failed', 'A'], ['completed', 'A'])).toEqual(['A: Finished'])
  world.notifications.at(-1)?.clicked()
  expect([await bridge.notifications.takeTarget(), await bridge.notifications.takeTarget()]).toEqual([
    { projectId: 'p', conversationId: 'A' },
    undefined,
  ])
  // Number 2 is the failure; the result with number 3 stays unread, so the badge is still 1.
  await read(2)
  expect([window.isFocused, world.badge]).toEqual([true, 1])
  // Number 4 doesn't exist yet. In the next poll A's plan gets 4 and counts as read, while B's
  // gets 5 and is told.
  await read(4)
  window.frame.minimize()
  world.notifications.length = 0
  expect([await poll(['plan', 'A'], ['plan', 'B']), world.badge]).toEqual([
    ['B: A plan is ready for your review'],
    1,
  ])
  // A new epoch is a fresh start, as in the first poll: C isn't told and the old unread count is
  // dropped.
  page.epoch = 'second'
  expect([await poll(['completed', 'C']), world.badge]).toEqual([[], 0])
})

test('on Windows the taskbar and a later tray carry a dot, until notifications are turned off', async () => {
  const { window, bridge, world, poll } = await start('win32')
  await poll(['approval', 'A'], ['completed', 'B'])
  // The tray appears only after the poll, so it has to pick up counts that are already there.
  await bridge.backgroundRunning.set(true)
  const counts = 'Waiting for you (1) · Unread results (1)'
  expect([window.overlay, window.isFlashing, world.tray?.toolTip]).toEqual([
    counts,
    true,
    `Brivalto (${counts})`,
  ])
  // Row 4, column 12 of a 16 pixel wide icon. The dot's centre is at (12, 4), about 0.7 from the
  // middle of this pixel and well inside the radius of 3.
  expect(world.tray?.image?.pixels.readUInt32BE((4 * 16 + 12) * 4)).toBe(0x4d48e5ff)
  await bridge.notifications.setPreferences({ ...DEFAULT_AGENT_NOTIFICATION_PREFERENCES, enabled: false })
  expect([await poll(['failed', 'C']), window.overlay, world.tray?.toolTip]).toEqual([
    [],
    undefined,
    'Brivalto',
  ])
})

test.each([
  { authorizationStatus: 0, alertStyle: 1, status: 'not-determined', prompts: 1 },
  { authorizationStatus: 1, alertStyle: 1, status: 'denied', prompts: 0 },
  { authorizationStatus: 2, alertStyle: 0, status: 'quiet', prompts: 0 },
  { authorizationStatus: 3, alertStyle: 1, status: 'quiet', prompts: 0 },
  { authorizationStatus: 4, alertStyle: 2, status: 'allowed', prompts: 0 },
])('macOS’s status $authorizationStatus is $status', async ({ status, prompts, ...settings }) => {
  // Neither this answer nor the settings change anything, so the first case stays "not-determined"
  // after its prompt. The second call must then only read the status, which keeps the count at 1.
  const requestAuthorization = vi.fn(async () => false)
  const openExternal = vi.fn(async () => {})
  const loadCenter = async () => ({ bundleId: 'a b', settings: async () => settings, requestAuthorization })
  const permission = new NotificationPermission({
    platform: 'darwin',
    packaged: true,
    openExternal,
    log() {},
    loadCenter,
  })
  await permission.requestOncePerLaunch()
  expect([await permission.requestOncePerLaunch(), requestAuthorization.mock.calls.length]).toEqual([
    status,
    prompts,
  ])
  await permission.openSettings()
  expect(openExternal).toHaveBeenCalledWith(expect.stringMatching(/extension\?id=a%20b$/))
})
