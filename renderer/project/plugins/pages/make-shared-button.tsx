import { errorText } from '../../../client/api-error.ts'
import { openProjectPluginBuilder } from '../../../client/requests/plugins.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { DockToolbarItem } from '../../../ui/dock/dock-toolbar.tsx'
import { ShareIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { useProjectWindow } from '../../window/use-project-window.ts'
import { openBuilderSession } from '../builder-drafts.ts'
import './texts.ts'

/** Takes a plugin that the project made for itself to the Plugin Builder, where it becomes one for every project. */
export function MakeSharedButton({ plugin }: { plugin: string }) {
  const projectWindow = useProjectWindow()
  const { run, busy } = useAction()
  const label = t('projectPlugins.makeShared')
  async function makeShared() {
    try {
      const { id, prompt } = await openProjectPluginBuilder(projectWindow.projectId, plugin)
      openBuilderSession(id, prompt)
    } catch (error) {
      projectWindow.host.toast({ title: label, description: errorText(error), tone: 'danger' })
    }
  }
  const onSelect = () => void run(makeShared)
  return (
    <DockToolbarItem id="make-shared" menu={[{ label, disabled: busy, onSelect }]}>
      <IconButton size="sm" label={label} disabled={busy} onClick={onSelect}>
        <ShareIcon />
      </IconButton>
    </DockToolbarItem>
  )
}
