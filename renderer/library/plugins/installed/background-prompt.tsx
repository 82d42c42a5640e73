import { useState } from 'react'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { useAction } from '../../../client/use-action.ts'
import { onFocus, useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import './texts.ts'

/** A plugin that keeps a connection loses it when the application quits with its last window. */
export function BackgroundRunningPrompt({
  setting,
}: {
  setting: NonNullable<DesktopBridge['backgroundRunning']>
}) {
  const isOn = useRead(['background-running'], () => setting.get(), { reloadOn: onFocus })
  const saving = useAction()
  const [isPutOff, setPutOff] = useState(false)
  const error = saving.error ?? isOn.error
  if (isPutOff || isOn.data || (isOn.data === undefined && !error)) return null
  return (
    <>
      <Alert
        title={t('pluginStore.backgroundTitle')}
        action={
          <div className="installed-line">
            <Button
              size="sm"
              disabled={saving.busy}
              onClick={() => saving.run(async () => isOn.set(await setting.set(true)))}
            >
              {t('pluginStore.backgroundEnable')}
            </Button>
            <Button size="sm" variant="ghost" disabled={saving.busy} onClick={() => setPutOff(true)}>
              {t('pluginStore.backgroundLater')}
            </Button>
          </div>
        }
      >
        {t('pluginStore.backgroundHint')}
      </Alert>
      {error && <Alert tone="danger" title={error} />}
    </>
  )
}
