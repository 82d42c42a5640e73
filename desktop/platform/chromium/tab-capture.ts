import { KeyedQueue } from '../../../daemon/core/keyed-queue.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import { ignoreClosedTarget } from '../devtools.ts'
import type { PageCapture } from '../index.ts'
import type { ChromiumPage } from './page.ts'

/** A game that hangs must not hold up the recordings of others. */
const TITLE_TIMEOUT = 5000

/** Keeps the game from seeing the title, and from replacing it: many show their frame rate there. */
const lendTitle = (title: string) => `{
  let own = document.title
  document.title = ${JSON.stringify(title)}
  Object.defineProperty(document, 'title', { configurable: true, get: () => own, set: (next) => (own = next) })
  undefined
}`
const RESTORE_TITLE = '{ const own = document.title; delete document.title; document.title = own }'

/** A browser captures, without a question, the one tab that has its `captureTitle`. So captures start one at a time. */
export function tabCapture(): PageCapture {
  const starts = new KeyedQueue()
  return {
    async openRecorder(target) {
      const { browser } = target as ChromiumPage
      // A hidden target can't capture; a minimised window can.
      const page = await browser.openPage({ newWindow: true, background: true, windowState: 'minimized' })
      const inTarget = (script: string) =>
        untilAborted(target.run(script), AbortSignal.timeout(TITLE_TIMEOUT))
      return {
        page,
        allowCapture: (ask) =>
          starts.run(browser.captureTitle, async () => {
            try {
              await inTarget(lendTitle(browser.captureTitle)).catch((cause: unknown) => {
                throw new Error('The recording could not be started.', { cause })
              })
              return await ask()
            } finally {
              await inTarget(RESTORE_TITLE).catch(ignoreClosedTarget)
            }
          }),
      }
    },
  }
}
