import { evaluate } from '../devtools.ts'
import type { Size } from '../window.ts'
import type { Browser } from './browser.ts'

/** The browser's own, which may do what an extension may. */
const PDF_VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html'

/**
 * Opens an app window that leaves the keyboard to the person. The protocol can open none without a focus or an address
 * bar, but extensions can. Resolves to whether this browser lets its PDF viewer do so.
 */
export async function openUnfocused(
  browser: Browser,
  { width, height }: Size,
  url: string,
): Promise<boolean> {
  const viewer = await browser.openHiddenPage(PDF_VIEWER)
  const window = { url, type: 'popup', focused: false, width, height }
  const opening = `chrome.windows.create(${JSON.stringify(window)}).then(() => true)`
  const hasOpened = await evaluate<boolean>(viewer, opening).catch(() => false)
  await viewer.send('Page.close')
  return hasOpened
}
