import { KeyedQueue } from '../../../daemon/core/keyed-queue.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import { ignoreClosedTarget } from '../devtools.ts'
import type { PageCapture } from '../index.ts'
import type { ChromiumPage } from './page.ts'

/** A game that hangs must not hold up the recordings of others. */
const SCRIPT_TIMEOUT = 5000
/** The browser puts this bar above a captured page. The window grows by as much, so that the game keeps its size. */
const SHARING_BAR_HEIGHT = 56
const SHARING_BAR_SLIDE = 700
const SHAPE_TIMEOUT = 4000

/** Keeps the game from seeing the title, and from replacing it: many show their frame rate there. */
const lendTitle = (title: string) => `{
  let own = document.title
  document.title = ${JSON.stringify(title)}
  Object.defineProperty(document, 'title', { configurable: true, get: () => own, set: (next) => (own = next) })
  undefined
}`
const RESTORE_TITLE = '{ const own = document.title; delete document.title; document.title = own }'

/**
 * Tells when the recorder asks for its stream and when it has it, since the game's window shows the lent title meanwhile.
 * The stream is then held back until its frames have the game's shape again, or the time is up: a video keeps the size
 * of its first frame, and the bar slides in only after that.
 */
const holdCapture = (aspectRatio: number, timeout: number) => `{
  const { mediaDevices } = navigator
  const getDisplayMedia = mediaDevices.getDisplayMedia.bind(mediaDevices)
  for (const name of ['captureAsked', 'captureAllowed', 'captureEnded']) globalThis[name] = Promise.withResolvers()
  mediaDevices.getDisplayMedia = async (options) => {
    captureAsked.resolve()
    await captureAllowed.promise
    const stream = await getDisplayMedia(options).finally(captureEnded.resolve)
    const track = stream.getVideoTracks()[0].clone()
    const timer = setTimeout(() => track.stop(), ${timeout})
    for await (const frame of new MediaStreamTrackProcessor({ track }).readable) {
      const offBy = Math.abs(frame.displayWidth / ${aspectRatio} - frame.displayHeight)
      frame.close()
      if (offBy < 1.5) break
    }
    clearTimeout(timer)
    track.stop()
    return stream
  }
}`

/** A browser captures, without a question, the one tab that has its `captureTitle`. So captures start one at a time. */
export function tabCapture(): PageCapture {
  const starts = new KeyedQueue()
  return {
    async openRecorder(page) {
      const target = page as ChromiumPage
      const { browser } = target
      // A hidden target can't capture; a minimised window can.
      const recorder = await browser.openPage({ newWindow: true, background: true, windowState: 'minimized' })
      return {
        page: recorder,
        async allowCapture(ask) {
          const { answer } = await starts.run(browser.captureTitle, () => capture(target, recorder, ask))
          return await answer
        },
      }
    },
  }
}

/** Resolves once the recorder has its stream. What it does with that is `answer`. */
async function capture<Result>(target: ChromiumPage, recorder: ChromiumPage, ask: () => Promise<Result>) {
  const inTarget = (script: string) =>
    untilAborted(target.run(script), AbortSignal.timeout(SCRIPT_TIMEOUT)).catch((cause: unknown) => {
      throw new Error('The recording could not be started.', { cause })
    })
  try {
    const aspectRatio = Number(await inTarget('innerWidth / innerHeight'))
    const hasGrown = await growWindow(target, SHARING_BAR_HEIGHT)
    if (hasGrown) recorder.once('closed', () => void growWindow(target, -SHARING_BAR_HEIGHT))
    await recorder.run(holdCapture(aspectRatio, hasGrown ? SHAPE_TIMEOUT : SHARING_BAR_SLIDE))
    const answer = ask()
    await Promise.race([answer, recorder.run('captureAsked.promise')])
    await inTarget(lendTitle(target.browser.captureTitle))
    await Promise.race([answer, recorder.run('captureAllowed.resolve(), captureEnded.promise')])
    return { answer }
  } finally {
    await inTarget(RESTORE_TITLE).catch(ignoreClosedTarget)
  }
}

/** Resolves to whether it did: a window that is maximised, fullscreen or gone stays as it is. */
async function growWindow({ browser, targetId }: ChromiumPage, pixels: number) {
  const { root } = browser.connection
  const window = await root.send('Browser.getWindowForTarget', { targetId }).catch(ignoreClosedTarget)
  if (window?.bounds.windowState !== 'normal') return false
  const bounds = { height: window.bounds.height! + pixels }
  await root.send('Browser.setWindowBounds', { windowId: window.windowId, bounds }).catch(ignoreClosedTarget)
  return true
}
