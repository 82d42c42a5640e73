import { applyAppearance, applyChatFont, readAppearance, readChatFont } from '../ui/appearance/appearance.ts'
import {
  applyPalette,
  applyPluginThemeStyle,
  readPalette,
  readPluginTheme,
} from '../ui/appearance/color-theme.ts'
import { restoreZoom } from '../ui/appearance/zoom.ts'
import '../ui/look/index.css'

/** The look that the person chose last. */
export function applyStoredLook() {
  applyAppearance(readAppearance())
  applyPalette(readPalette())
  applyPluginThemeStyle(readPluginTheme())
  applyChatFont(readChatFont())
  restoreZoom()
}
