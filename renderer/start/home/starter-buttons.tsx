/*
 * Shows the plugin commands for the home.starters slot as a toolbar. A press puts the command's
 * prompt into the home draft and then opens the new-game dialog, which works on that same draft.
 */
import type { PluginStarter } from '#shared/plugins/plugin-views.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { composerDrafts, homeDraftKey } from '../../widgets/composer/drafts/composer-drafts.ts'
import { commandsForSlot, pluginCommandPrompt } from '../../widgets/plugins/plugin-commands.ts'
import { PluginToolbar } from '../../widgets/plugins/plugin-toolbar.tsx'
import { openNewGame } from '../../widgets/project-list/project-types.ts'

export function StarterButtons({ commands, plugins }: { commands: PluginStarter[]; plugins: string[] }) {
  const when = { values: { platform: desktopBridge()?.platform ?? 'web' }, plugins: new Set(plugins) }
  return <PluginToolbar commands={commandsForSlot(commands, 'home.starters', when)} onRun={start} />
}

async function start({ run }: PluginStarter) {
  // Insert before opening: the dialog's early prompt reads the draft once, as its default value.
  composerDrafts.get(homeDraftKey('home')).insertPrompt(pluginCommandPrompt(run))
  openNewGame()
}
