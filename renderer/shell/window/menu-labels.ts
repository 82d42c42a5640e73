import { desktopBridge } from '../../client/desktop-bridge.ts'
import { translateGroup } from '../../i18n/translate.ts'
import './texts.ts'

/** Gives the shell's menus and dialogs their words in the person's language. */
export function pushWindowMenuLabels() {
  void desktopBridge()
    ?.windowMenu?.setLabels(translateGroup('windowMenu'))
    .catch(() => {}) // the menus keep the system's own words
}
