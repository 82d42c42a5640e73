import type { MenuItem } from '../platform/index.ts'
import type { ContextClick, Page } from '../platform/window.ts'
import { isOutsideLink } from './guards.ts'

/** By key; an item's key is its role in lower case. A missing key leaves the platform's own label. */
export type MenuLabels = Partial<Record<string, string>>

const SEPARATOR: MenuItem = { type: 'separator' }
const ZOOM_STEPS: Record<string, number> = { '=': 0.5, '+': 0.5, '-': -0.5, _: -0.5 }

export function isApplicationMenuLabels(value: unknown): value is MenuLabels {
  return (
    typeof value === 'object' &&
    value !== null &&
    Object.values(value).every((label) => typeof label === 'string')
  )
}

/** The platform's standard menu in the interface's language. */
export function applicationMenuTemplate(labels: MenuLabels, os: NodeJS.Platform): MenuItem[] {
  const isMac = os === 'darwin'
  const item = (role: string, key?: string) => roleItem(labels, role, key)
  const items = (...roles: string[]) => roles.map((role) => (role === '-' ? SEPARATOR : item(role)))
  const menu = (key: string, submenu: MenuItem[]) => ({ ...item(`${key}Menu`, key), submenu })
  const application = {
    role: 'appMenu',
    submenu: [
      ...items('about', '-', 'services', '-', 'hide', 'hideOthers', 'unhide', '-'),
      item('quit', 'quitMac'),
    ],
  }
  const macEditing = [
    ...items('pasteAndMatchStyle', 'delete', 'selectAll', '-'),
    {
      label: labels.substitutions ?? 'Substitutions',
      submenu: items(
        'showSubstitutions',
        '-',
        'toggleSmartQuotes',
        'toggleSmartDashes',
        'toggleTextReplacement',
      ),
    },
    { label: labels.speech ?? 'Speech', submenu: items('startSpeaking', 'stopSpeaking') },
  ]
  return [
    ...(isMac ? [application] : []),
    menu('file', [isMac ? item('close', 'closeMac') : item('quit')]),
    menu('edit', [
      ...items('undo', 'redo', '-', 'cut', 'copy', 'paste'),
      ...(isMac ? macEditing : items('delete', '-', 'selectAll')),
    ]),
    menu(
      'view',
      items(
        'reload',
        'forceReload',
        'toggleDevTools',
        '-',
        'resetZoom',
        'zoomIn',
        'zoomOut',
        '-',
        'togglefullscreen',
      ),
    ),
    menu('window', [...items('minimize', 'zoom'), ...(isMac ? items('-', 'front') : items('close'))]),
  ]
}

/** For a right click that the page didn't handle; empty where there is nothing to offer. */
export function windowContextMenuTemplate(
  click: ContextClick,
  labels: MenuLabels,
  actions: { openLink(url: string): void; copy(text: string): void },
): MenuItem[] {
  const link = isOutsideLink(click.linkURL)
    ? [
        { label: labels.openLink ?? 'Open Link', click: () => actions.openLink(click.linkURL) },
        { label: labels.copyLink ?? 'Copy Link', click: () => actions.copy(click.linkURL) },
      ]
    : []
  const edit = editItems(click, labels)
  return [...link, ...(link.length > 0 && edit.length > 0 ? [SEPARATOR] : []), ...edit]
}

function editItems({ isEditable, selectionText, editFlags }: ContextClick, labels: MenuLabels) {
  if (!isEditable) return selectionText.trim() ? [roleItem(labels, 'copy')] : []
  const item = (role: string, enabled: boolean) => ({ ...roleItem(labels, role), enabled })
  const { canCut, canCopy, canPaste, canSelectAll } = editFlags
  return [
    item('cut', canCut),
    item('copy', canCopy),
    item('paste', canPaste),
    SEPARATOR,
    item('selectAll', canSelectAll),
  ]
}

function roleItem(labels: MenuLabels, role: string, key = role.toLowerCase()): MenuItem {
  const label = labels[key]
  return label === undefined ? { role } : { role, label }
}

/** Outside macOS the menu's shortcuts match only one form of each key: "=" wouldn't zoom in, nor "_" out. */
export function installZoomShortcuts(page: Page, os: NodeJS.Platform) {
  if (os === 'darwin') return
  page.on('key-down', ({ key, control, meta, alt }, preventDefault) => {
    const step = ZOOM_STEPS[key]
    if (!step || !control || meta || alt || page.isClosed) return
    preventDefault()
    page.zoomBy?.(step)
  })
}
