/*
 * Opens one long conversation in the built interface and measures it from main-thread traces: a
 * reload, a rest, a stretch of writing and a scroll to the start. The helpers turn trace events
 * into milliseconds of work. The page is left to settle after each load, so that loading does not
 * count in the rest or the writing.
 */
import type { Page } from 'playwright-core'
import { startLongConversation } from '../tests/support/long-conversation.ts'
import type { Bench } from './run.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

const UPDATES = 50
const UPDATE_INTERVAL = 100

/** A conversation of 5,000 items: how soon it shows, how it scrolls, and what a word more costs in it. */
const bench: Bench = async () => {
  await using service = await startLongConversation()
  await using app = await openBuiltInterface()
  const { page } = await app.openPage('#/projects/game/conversations/long', { service })
  await settled(page)

  const opening = await openingTime(page)
  // Resting lasts as long as the writing is meant to, 50 × 100 ms = 5 s, and stands for the work
  // the page does anyway. With 260 ms of tasks while writing and 60 ms at rest, an update costs
  // 200 / 50 = 4 ms.
  const resting = await traceMainThread(page, () => page.waitForTimeout(UPDATES * UPDATE_INTERVAL))
  const writing = await traceMainThread(page, () => service.write(UPDATES, UPDATE_INTERVAL))
  const update = (total(taskDurations(writing)) - total(taskDurations(resting))) / UPDATES
  const scrolling = await traceMainThread(page, () => scrollToStart(page))
  return [
    { what: 'Show a conversation of 5,000 items', ours: opening, limit: 300 },
    {
      what: 'Longest pause while scrolling through all of it',
      ours: Math.max(...taskDurations(scrolling)),
      limit: 50,
    },
    {
      what: 'An update while text streams into it',
      ours: update,
      limit: 8,
    },
  ]
}
export default bench

function total(durations: readonly number[]) {
  return durations.reduce((sum, duration) => sum + duration, 0)
}

async function settled(page: Page) {
  await page.locator('.turn').first().waitFor()
  await page.waitForTimeout(1500)
}

/** From the moment the conversation has arrived until its text is painted. */
async function openingTime(page: Page): Promise<number> {
  const events = await traceMainThread(page, async () => {
    await page.reload()
    await settled(page)
  })
  const request = events.find(
    ({ name, args }) => name === 'ResourceSendRequest' && args.data?.url?.endsWith('/conversations/long'),
  )!
  // The request id ties this end to the request above, as others may end in between.
  const arrived = events.find(
    ({ name, args }) => name === 'ResourceFinish' && args.data?.requestId === request.args.data!.requestId,
  )!
  const painted = events.find(
    ({ name, args, start }) =>
      name === 'largestContentfulPaint::Candidate' &&
      start > arrived.start &&
      !args.data?.nodeName?.startsWith('DIV'), // the composer's own words may come first
  )!
  // The result is the work between the two moments, not the time passed: tasks of 120 ms and 80 ms
  // with a gap of 60 ms give 200.
  const between = events.filter(({ start }) => start > arrived.start && start < painted.start)
  return total(taskDurations(between))
}

/** Scrolls up one screen per frame, as with a wheel, until the first turn is visible. */
function scrollToStart(page: Page): Promise<void> {
  // A dispatched wheel event does not scroll by itself, so `scrollTop` is moved as well. Being at
  // 0 is not enough to stop, because `turn-0` must be in the document too.
  return page.evaluate(`new Promise((resolve) => {
    const body = document.querySelector('.agent-body')
    const step = () => {
      body.dispatchEvent(new WheelEvent('wheel', { deltaY: -700, bubbles: true })) // only a person leaves the end
      body.scrollTop -= 700
      const isDone = body.scrollTop === 0 && body.querySelector('[data-turn="turn-0"]')
      if (isDone) resolve()
      else requestAnimationFrame(step)
    }
    step()
  })`)
}
