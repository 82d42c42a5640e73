/*
 * Builds a page's context menu from groups for the link, editing, history and inspection. A group
 * that doesn't apply stays empty and drops out together with its separator. Opening a link goes
 * through `openLink`; the other clicks act on the view or are left to a role.
 */
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import type { BrowserMenuLabels } from '#shared/desktop/bridge.ts'
import type { MenuItem } from '../../platform/index.ts'
import type { WebTab, WebTabEvents } from '../../platform/web-tab.ts'

const SEPARATOR: MenuItem = { type: 'separator' }

export function pageMenu(
  view: WebTab,
  { linkURL, isEditable, selectionText }: WebTabEvents['context-menu'][0],
  { labels, openLink }: { labels: BrowserMenuLabels; openLink: (url: string) => void },
): MenuItem[] {
  const link = [
    { label: labels.openLinkInNewTab, click: () => openLink(linkURL) },
    { label: labels.copyLink, click: () => view.copyText(linkURL) },
  ]
  const roles = isEditable ? ['cut', 'copy', 'paste', 'selectAll'] : selectionText ? ['copy'] : []
  const groups: MenuItem[][] = [
    isBrowserUrl(linkURL) ? link : [],
    roles.map((role) => ({ role })),
    [
      { label: labels.back, enabled: view.canGoBack, click: () => view.go(-1) },
      { label: labels.forward, enabled: view.canGoForward, click: () => view.go(1) },
      { label: labels.reload, click: () => view.reload() },
    ],
    view.inspect ? [{ label: labels.inspect, click: view.inspect }] : [],
  ]
  // Each group brings a separator in front, and `slice(1)` removes the one at the top.
  return groups.flatMap((group) => (group.length > 0 ? [SEPARATOR, ...group] : [])).slice(1)
}
