const LIVE_REGIONS = '[role="status"], [role="alert"], [aria-live]'

/**
 * A screen reader reads all live regions of a page again, old news included, when the page is no longer inert. So those
 * that have a text are ordinary elements from now on, until it changes.
 */
export function silenceOldNews(page: HTMLElement) {
  for (const region of page.querySelectorAll(LIVE_REGIONS)) {
    if (!region.textContent.trim() || region.ariaLabel) continue // a label needs the role
    const { role, ariaLive } = region
    region.role = region.ariaLive = null
    const changes = new MutationObserver(() => {
      changes.disconnect()
      region.role ??= role
      region.ariaLive ??= ariaLive
    })
    changes.observe(region, { subtree: true, childList: true, characterData: true })
  }
}
