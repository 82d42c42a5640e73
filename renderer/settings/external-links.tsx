import { useState } from 'react'
import { desktopBridge } from '../client/desktop-bridge.ts'
import { t } from '../i18n/translate.ts'
import { CopyableCommand } from './copyable-command.tsx'
import { SettingsNote } from './settings-layout.tsx'

export async function openExternalLink(url: string) {
  const bridge = desktopBridge()
  if (bridge?.openExternal) await bridge.openExternal(url)
  else window.open(url, '_blank', 'noopener,noreferrer')
}

/** Opens addresses in the person's browser, and remembers one that couldn't be opened. */
export function useOpenExternalLink() {
  const [failedUrl, setFailedUrl] = useState<string>()
  const open = async (url: string) => {
    setFailedUrl(undefined)
    await openExternalLink(url).catch(() => setFailedUrl(url))
  }
  return { open, failedUrl }
}

export function OpenLinkFailedNotice({ url }: { url: string | undefined }) {
  if (!url) return null
  return (
    <div className="open-link-failed">
      <SettingsNote tone="danger">{t('common.openLinkFailed')}</SettingsNote>
      <CopyableCommand command={url} copyLabel={t('common.copyLink')} />
    </div>
  )
}
