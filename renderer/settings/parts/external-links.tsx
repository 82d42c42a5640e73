import { useState } from 'react'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import { CopyableCommand } from './copyable-command.tsx'
import { SettingsNote } from './settings-layout.tsx'

/** Rejects an address that isn't HTTP or HTTPS: a sign-in or an MCP server may name any, even `javascript:`. */
export async function openExternalLink(url: string) {
  const bridge = desktopBridge()
  if (bridge?.openExternal) await bridge.openExternal(url)
  else if (isHttpUrl(url)) window.open(url, '_blank', 'noopener,noreferrer')
  else throw new Error('Only HTTP and HTTPS addresses are opened.')
}

export function isHttpUrl(url: string): boolean {
  return /^https?:$/.test(URL.parse(url)?.protocol ?? '')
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
    <SettingsNote tone="danger">
      <p>{t('common.openLinkFailed')}</p>
      <CopyableCommand command={url} copyLabel={t('common.copyLink')} />
    </SettingsNote>
  )
}
