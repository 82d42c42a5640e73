/** Reports the game's uncaught errors and its development server's build errors. */
export function reportErrors(page, report, clear) {
  addEventListener(
    'error',
    ({ error, message, target }) => {
      if (message) void report('runtime', error ?? message)
      // Files that don't load have no message. Without a picture most games go on, without a script they don't.
      else if (target.localName === 'script')
        void report('load', `The script ${target.src.replace(location.origin, '')} could not be loaded.`)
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
  const parsed = () => void followHotUpdates().catch(() => {})
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', parsed, { once: true })
  else parsed()
}
