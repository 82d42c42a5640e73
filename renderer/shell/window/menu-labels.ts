import { desktopBridge } from '../../client/desktop-bridge.ts'
import { translateGroup } from '../../i18n/translate.ts'
import './texts.ts'

/** Sends the shell the translated labels of its menus, dialogs and windows. */
export function pushWindowMenuLabels() {
  void desktopBridge()
    ?.windowMenu?.setLabels(translateGroup('windowMenu'))
    .catch(() => {}) // the menus keep the system's own words
}
