import { once } from 'node:events'
import { errorMessage } from '#shared/core/error-message.ts'
import { ignoreClosedTarget } from '../devtools.ts'
import type { HiddenPage, Windows } from '../index.ts'
import type { Page } from '../window.ts'

const JPEG_QUALITY = 80
/** Of the work area: up to four of these stand beside the interface. */
const LARGEST_SHARE = 0.5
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

/** Shows a headless page's screencast, without sound or input. Resolves when the window has closed; `signal` closes it. */
export async function watchInWindow(
  source: HiddenPage,
  windows: Windows,
  title: string,
  signal: AbortSignal,
) {
  let viewer: Page | undefined
  try {
    const area = await windows.workArea()
    const { width, height } = source.size
    const scale = Math.min(1, (area.width * LARGEST_SHARE) / width, (area.height * LARGEST_SHARE) / height)
    const window = await windows.create({
      width: Math.round(width * scale),
      height: Math.round(height * scale),
      useContentSize: true,
    })
    viewer = window.page
    window.setTitle(title)
    await viewer.load(`data:text/html,${encodeURIComponent(PAGE)}`)
    signal.throwIfAborted()
    await stream(source, viewer, signal)
  } catch (error) {
    if (!signal.aborted && !viewer?.isClosed)
      console.warn(`Could not show the playtest: ${errorMessage(error)}`)
  } finally {
    viewer?.destroy()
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
