// Measures a page's main thread in CPU time, so that other load on the machine doesn't count.
import type { Page } from 'playwright-core'

export interface PageEvent {
  name: string
  args: { data?: { requestId?: string; url?: string; nodeName?: string } }
  /** Wall-clock start, in milliseconds. */
  start: number
  /** CPU time, in milliseconds. */
  duration: number
}

interface TraceEvent extends Pick<PageEvent, 'name' | 'args'> {
  ts: number
  pid: number
  tid: number
  tdur?: number
}

/** All that the main thread does during an action, styles and layout too. */
export async function traceMainThread(page: Page, action: () => Promise<unknown>): Promise<PageEvent[]> {
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['toplevel', 'devtools.timeline', 'loading'] })
  await action()
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] }
  const pages = traceEvents.filter(({ name, args }) => {
    const thread = args as { name?: string }
    return name === 'thread_name' && thread.name === 'CrRendererMain'
  })
  return traceEvents
    .filter(({ pid, tid }) => pages.some((main) => main.pid === pid && main.tid === tid))
    .toSorted((one, other) => one.ts - other.ts)
    .map(({ name, args, ts, tdur = 0 }) => ({ name, args, start: ts / 1000, duration: tdur / 1000 }))
}

/** How long each task blocked the main thread. */
export function taskDurations(events: readonly PageEvent[]): number[] {
  return events.filter(({ name }) => name === 'ThreadControllerImpl::RunTask').map(({ duration }) => duration)
}
