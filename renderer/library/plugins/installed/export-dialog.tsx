import { useId, useState, type SubmitEvent } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { exportPluginPackage } from '../../../client/requests/plugin-store.ts'
import { pluginParams } from '../../../client/requests/plugins.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Field, PathInput, TextInput } from '../../../ui/kit/fields.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import '../add/texts.ts'
import './share-dialogs.css'
import './share-texts.ts'

interface PluginExportDialogProps {
  /** One that the person made. */
  plugin: InstalledPluginView
  onClose: () => void
}

/** Writes a plugin as a package of its own, to be developed and published elsewhere. */
export function PluginExportDialog({ plugin: { id, displayName }, onClose }: PluginExportDialogProps) {
  const [publisher, setPublisher] = useState('')
  const [folder, setFolder] = useState('')
  const [exported, setExported] = useState<string>()
  const action = useAction()
  const formId = useId()
  const { name } = pluginParams(id)
  const bridge = desktopBridge()
  const isComplete = publisher.trim() !== '' && folder.trim() !== ''

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    void action.run(async () =>
      setExported((await exportPluginPackage(id, publisher.trim(), folder.trim())).folder),
    )
  }
  if (exported !== undefined) {
    return (
      <Dialog
        open
        title={t('pluginStore.exportTitle', { name: displayName })}
        onClose={onClose}
        footer={
          <Button variant="primary" onClick={onClose}>
            {t('common.done')}
          </Button>
        }
      >
        <p className="plugin-share-path">{t('pluginStore.exported', { folder: exported })}</p>
      </Dialog>
    )
  }
  return (
    <Dialog
      open
      title={t('pluginStore.exportTitle', { name: displayName })}
      description={t('pluginStore.exportDescription')}
      closeDisabled={action.busy}
      onClose={onClose}
      footer={
        <>
          <Button disabled={action.busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={formId} variant="primary" disabled={action.busy || !isComplete}>
            {t('pluginStore.exportAction')}
          </Button>
        </>
      }
    >
      <form id={formId} className="plugin-share-form" onSubmit={submit}>
        <Field
          label={t('pluginStore.exportPublisher')}
          hint={t('pluginStore.exportPublisherHint', { id: `${publisher.trim() || 'publisher'}/${name}` })}
        >
          {(control) => (
            <TextInput
              {...control}
              required
              data-modal-initial-focus
              spellCheck={false}
              placeholder="publisher"
              value={publisher}
              disabled={action.busy}
              onChange={({ target }) => setPublisher(target.value)}
            />
          )}
        </Field>
        <Field label={t('pluginStore.exportFolder')} hint={t('pluginStore.exportFolderHint', { name })}>
          {(control) => (
            <div className="plugin-share-folder">
              <PathInput
                {...control}
                required
                placeholder="/Users/me/plugins"
                value={folder}
                disabled={action.busy}
                onChange={setFolder}
              />
              {bridge?.selectPluginDirectory && (
                <Button
                  disabled={action.busy}
                  onClick={() =>
                    void bridge.selectPluginDirectory!().then((path) => path && setFolder(path), action.fail)
                  }
                >
                  {t('pluginAdd.chooseFolder')}
                </Button>
              )}
            </div>
          )}
        </Field>
        {action.error && <Alert tone="danger" title={action.error} />}
      </form>
    </Dialog>
  )
}
