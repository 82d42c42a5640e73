import { once } from 'node:events'
import { errorMessage } from '#shared/core/error-message.ts'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import { ignoreClosedTarget } from '../devtools.ts'
import type { HiddenPage, Watching } from '../index.ts'
import type { Page, Size } from '../window.ts'
import type { ChromiumWindows } from './windows.ts'

const JPEG_QUALITY = 80
/** A window takes at most this share of the work area, so that four fit with their frames. */
const LARGEST_SHARE = 0.45
const PAGE = `<!doctype html><meta name="color-scheme" content="dark">
<body style="margin: 0; background: #000"><canvas style="display: block; width: 100vw; height: 100vh; object-fit: contain"></canvas>
<script>
  const canvas = document.querySelector('canvas').getContext('bitmaprenderer')
  async function draw(jpeg) {
    const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(jpeg)]))
    Object.assign(canvas.canvas, { width: picture.width, height: picture.height })
    canvas.transferFromImageBitmap(picture)
  }
</script>`

/** Shows the screencasts of headless pages, without sound or input, each in a corner of the screen. */
export class WatchWindows {
  #windows: ChromiumWindows
  #takenCorners = new Set<number>()

  constructor(windows: ChromiumWindows) {
    this.#windows = windows
  }

  /** Resolves when the window has closed; `signal` closes it. */
  async show(source: HiddenPage, { title, isAsked }: Watching, signal: AbortSignal) {
    const corner = [0, 1, 2].find((free) => !this.#takenCorners.has(free)) ?? 3
    let viewer: Page | undefined
    this.#takenCorners.add(corner)
    try {
      const bounds = cornerBounds(await this.#windows.workArea(), corner, source.size)
      const focused = isAsked ? undefined : this.#windows.focused
      const window = await this.#windows.create({ ...bounds, useContentSize: true }, !isAsked)
      viewer = window.page
      // Some browser may know no quiet way.
      if (focused && (await viewer.run('document.hasFocus()'))) focused.bringForward()
      window.setTitle(title)
      await viewer.load(`data:text/html,${encodeURIComponent(PAGE)}`)
      signal.throwIfAborted()
      await stream(source, viewer, signal)
    } catch (error) {
      if (!signal.aborted && !viewer?.isClosed)
        console.warn(`Could not show the playtest: ${errorMessage(error)}`)
    } finally {
      this.#takenCorners.delete(corner)
      viewer?.destroy()
    }
  }
}

/** The lower corners come first, so that the button that hides the windows stays free. */
function cornerBounds(area: WindowArea, corner: number, size: Size): WindowArea {
  const scale = Math.min(
    1,
    (area.width * LARGEST_SHARE) / size.width,
    (area.height * LARGEST_SHARE) / size.height,
  )
  const [width, height] = [Math.round(size.width * scale), Math.round(size.height * scale)]
  const [isRight, isLow] = [corner === 0 || corner === 3, corner < 2]
  return {
    x: area.x + (isRight ? area.width - width : 0),
    y: area.y + (isLow ? Math.round(area.height / 2) : 0),
    width,
    height,
  }
}

async function stream({ devtools }: Page, viewer: Page, signal: AbortSignal) {
  // The next frame is sent only once this one is drawn.
  const stopListening = devtools.on('Page.screencastFrame', ({ data, sessionId }) => {
    viewer
      .run(`draw("${data}")`)
      .then(() => devtools.send('Page.screencastFrameAck', { sessionId }))
      .catch(ignoreClosedTarget)
  })
  devtools.send('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY }).catch(ignoreClosedTarget)
  try {
    await once(viewer, 'closed', { signal })
  } finally {
    stopListening()
    devtools.send('Page.stopScreencast').catch(ignoreClosedTarget)
  }
}
