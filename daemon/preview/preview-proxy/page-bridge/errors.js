/** Reports the game's uncaught errors and its development server's build errors. */
export function reportErrors(page, report, clear) {
  const whenParsed = (act) => {
    if (document.readyState === 'loading') addEventListener('DOMContentLoaded', act, { once: true })
    else act()
  }
  /**
   * Only the page's last script of its own counts, which is the game's. Most games play without those before it, such as a
   * "cordova.js" that only phones have, and without the scripts of other sites.
   */
  const reportScript = (script) => {
    const own = [...document.scripts].filter(({ src }) => !src || src.startsWith(`${location.origin}/`))
    if (own.at(-1) !== script) return
    const path = new URL(script.src || location.href).pathname
    const name = script.src ? path : 'in the page'
    void report('load', `The script ${name}, or one that it imports, could not be loaded.`, path)
  }
  addEventListener(
    'error',
    ({ error, message, target }) => {
      if (message) void report('runtime', error ?? message)
      else if (target.localName === 'script') whenParsed(() => reportScript(target)) // files have no message
    },
    true,
  )
  addEventListener('unhandledrejection', ({ reason }) => void report('runtime', reason))

  const followHotUpdates = async () => {
    const client = document.querySelector('script[src*="/@vite/client"]')
    if (!client) return
    const { createHotContext } = await import(client.src)
    const hot = createHotContext(page.bridgePath)
    hot.on('vite:error', ({ err }) => void report('compile', err))
    hot.on('vite:afterUpdate', clear)
  }
  whenParsed(() => void followHotUpdates().catch(() => {}))
}
