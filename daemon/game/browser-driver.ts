/*
 * Binds the generic shell request client to one message family: its prefix, the wording of its
 * failures, and a cancel message for each pending request on close.
 */
import type { BrowserUseRequest, BrowserUseResult } from '#shared/game/browser-use.ts'
import { DesktopRequests, type ShellChannel } from './desktop-requests.ts'

const BROWSER = {
  prefix: 'brivalto:browser-use',
  tool: 'Browser use',
  service: 'Desktop browser service',
  cancelsOnClose: true,
}

/** Carries the requests of `browser_use` to the shell's Browser panel. */
export class ProcessBrowserDriver extends DesktopRequests<BrowserUseRequest, BrowserUseResult> {
  constructor(channel: ShellChannel, timeoutMs?: number) {
    super(BROWSER, channel, timeoutMs)
  }
}
