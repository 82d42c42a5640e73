import type { HiddenPage, Watching } from '../index.ts'
import type { Size } from '../window.ts'
import type { Browser } from './browser.ts'
import type { WatchWindows } from './watch-window.ts'

interface HiddenPageOptions {
  size: Size
  browserContextId?: string
  windows: WatchWindows | undefined
}

/** A page of a headless browser. In a window of its own and with the focus, it draws at full speed. */
export async function openHiddenPage(
  browser: Browser,
  { size, browserContextId, windows }: HiddenPageOptions,
): Promise<HiddenPage> {
  const page = await browser.openPage({ browserContextId, newWindow: true })
  const { root } = browser.connection
  const { windowId } = await root.send('Browser.getWindowForTarget', { targetId: page.targetId })
  let watching: AbortController | undefined

  const hidden = Object.assign(page, {
    size,
    async resize({ width, height }: Size) {
      await Promise.all([
        // The first sizes a recording; the second keeps the sharing bar from taking part of the page.
        root.send('Browser.setContentsSize', { windowId, width, height }),
        page.devtools.send('Emulation.setDeviceMetricsOverride', {
          width,
          height,
          deviceScaleFactor: 1,
          mobile: false,
        }),
      ])
      hidden.size = { width, height }
    },
    show(request: Watching) {
      if (watching || !windows) return
      const { signal } = (watching = new AbortController())
      void windows.show(hidden, request, signal).then(() => signal.aborted || request.onClose())
    },
    hide() {
      watching?.abort()
      watching = undefined
    },
  })
  page.once('closed', () => hidden.hide())
  await Promise.all([
    hidden.resize(size),
    page.devtools.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
  ])
  return hidden
}
