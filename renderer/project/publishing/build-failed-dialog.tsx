import { errorText } from '../../client/api-error.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { buildFixPrompt } from '../../widgets/publishing/build-fix.ts'
import { PublishFailure } from '../../widgets/publishing/publish-failure.tsx'
import { askAgent } from '../commands/next-message.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import '../frame/texts.ts'

/** Shows a failed build with its output and what can be done, unless the publish dialog does. Others become a notice. */
export function reportBuild(projectWindow: ProjectWindow, error: unknown) {
  const prompt = buildFixPrompt(error)
  if (!prompt || projectWindow.state.publishDialog) return projectWindow.report(error)
  projectWindow.set({ buildFailure: { message: errorText(error), prompt } })
}

export function BuildFailedDialog() {
  const projectWindow = useProjectWindow()
  const failure = useWindowState((state) => state.buildFailure)
  if (!failure) return null
  const close = () => projectWindow.set({ buildFailure: undefined })
  return (
    <Dialog
      open
      title={t('workspace.buildFailed')}
      onClose={close}
      footer={<Button onClick={close}>{t('common.close')}</Button>}
    >
      <PublishFailure
        message={failure.message}
        onAskAgent={() => {
          close()
          askAgent(projectWindow, failure.prompt)
        }}
      />
    </Dialog>
  )
}
