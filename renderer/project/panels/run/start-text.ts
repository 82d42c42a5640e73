import { t } from '../../../i18n/translate.ts'
import '../texts.ts'

/** The words of the service's `start-game.ts` and `package-manager.ts`. Commands and file names stay as they are. */
const KEYS: Partial<Record<string, string>> = {
  'Serve static files': 'workspace.servesFiles',
  'Build web version': 'workspace.buildsWebVersion',
  'Project setting': 'workspace.managerSetting',
  'Default: no package manager declaration or lockfile': 'workspace.noPackageManager',
}

/** How a game starts, in the person's language. */
export function startText(text = ''): string {
  const key = KEYS[text]
  return key ? t(key) : text
}
