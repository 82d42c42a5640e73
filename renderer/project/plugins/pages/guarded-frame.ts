import { pluginPageBase } from '#shared/plugins/pages/frame-navigation.ts'
import relayUrl from './frame-relay.js?url&no-inline'

/** Posts a message and a port to the page, as its parent. */
export type PostToPage = (message: unknown, port: MessagePort) => void

interface GuardWindow extends Window {
  postToPage: (page: Window, message: unknown, port: MessagePort) => void
}

interface GuardedFrameOptions {
  url: string
  title: string
  /** The page has loaded for the first time. */
  onLoad: (post: PostToPage) => void
  /** The page reloaded or went elsewhere. The frame is of no further use. */
  onLeave: () => void
}

/**
 * A frame for a plugin's page that can't leave the plugin's package. Otherwise a page could go to another site before
 * its first load, and that site would get the port and with it the plugin's rights.
 *
 * Only the embedding document's `frame-src` stops a frame from navigating itself. The interface must also embed games
 * and other sites, so the page is embedded by a blank document with a policy of its own: the guard, returned here.
 */
export function createGuardedFrame(options: GuardedFrameOptions): HTMLIFrameElement {
  const guard = document.createElement('iframe')
  guard.className = 'plugin-frame'
  guard.ariaLabel = options.title
  guard.dataset.keys = ''
  guard.addEventListener(
    'load',
    () => {
      embedPage(guard.contentWindow as GuardWindow, options)
      // A browser without `moveBefore` empties the guard when the dock moves its panel.
      guard.addEventListener('load', options.onLeave)
    },
    { once: true },
  )
  return guard
}

function embedPage(guard: GuardWindow, { url, title, onLoad, onLeave }: GuardedFrameOptions) {
  const { document } = guard
  const policy = document.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = `frame-src ${pluginPageBase(url) ?? "'none'"}`
  const relay = document.createElement('script')
  relay.src = new URL(relayUrl, location.href).href
  const relayLoaded = new Promise((resolve) => relay.addEventListener('load', resolve))
  document.head.append(policy, relay)
  // Follows the interface's appearance; a frame whose scheme differs from its parent's is painted opaque.
  document.documentElement.style.colorScheme = 'light dark'

  const frame = document.createElement('iframe')
  frame.ariaLabel = title
  frame.sandbox.value = 'allow-scripts'
  frame.referrerPolicy = 'no-referrer'
  frame.allow = ''
  frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0'
  frame.src = url
  const connect = async () => {
    frame.addEventListener('load', onLeave)
    await relayLoaded
    const page = frame.contentWindow // null when the frame was removed meanwhile
    if (page) onLoad((message, port) => guard.postToPage(page, message, port))
  }
  frame.addEventListener('load', () => void connect(), { once: true })
  document.body.append(frame)
  // A menu gives the focus back to the guard, and so does a press on the panel's tab.
  guard.addEventListener('focus', () => queueMicrotask(() => frame.contentWindow?.focus()))
}
