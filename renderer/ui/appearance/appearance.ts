import type { Appearance } from '#shared/desktop/bridge.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { readStored, writeStored } from '../../local-storage.ts'

export const APPEARANCES: readonly Appearance[] = ['system', 'light', 'dark']
export type ChatFont = 'sans' | 'serif'

const APPEARANCE_KEY = 'brivalto:appearance'
const CHAT_FONT_KEY = 'brivalto:chat-font'

let stopFollowingSystem: (() => void) | undefined

export function readAppearance(): Appearance {
  return APPEARANCES.find((appearance) => appearance === readStored(APPEARANCE_KEY)) ?? 'system'
}

export function saveAppearance(appearance: Appearance) {
  writeStored(APPEARANCE_KEY, appearance)
  applyAppearance(appearance)
}

/** Shows the page in an appearance; "system" follows the system from now on. */
export function applyAppearance(appearance: Appearance) {
  stopFollowingSystem?.()
  stopFollowingSystem = undefined
  void desktopBridge()
    ?.setAppearance?.(appearance)
    .catch(() => {}) // only the shell's own menus and frames miss the change

  const systemDark = window.matchMedia('(prefers-color-scheme: dark)')
  const apply = () => {
    const dark = appearance === 'system' ? systemDark.matches : appearance === 'dark'
    document.documentElement.dataset.appearance = dark ? 'dark' : 'light'
  }
  apply()
  if (appearance !== 'system') return
  systemDark.addEventListener('change', apply)
  stopFollowingSystem = () => systemDark.removeEventListener('change', apply)
}

export function readChatFont(): ChatFont {
  return readStored(CHAT_FONT_KEY) === 'serif' ? 'serif' : 'sans'
}

export function saveChatFont(font: ChatFont) {
  writeStored(CHAT_FONT_KEY, font === 'sans' ? undefined : font)
  applyChatFont(font)
}

export function applyChatFont(font: ChatFont) {
  if (font === 'serif') document.documentElement.dataset.chatFont = font
  else delete document.documentElement.dataset.chatFont
}
