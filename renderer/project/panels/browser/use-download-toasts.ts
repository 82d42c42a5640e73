/*
 * Shows a toast for each download message from the browser screen, toned by whether the file was
 * saved.
 */
import { useEffect } from 'react'
import type { BrowserScreenBridge } from '#shared/desktop/browser-screen.ts'
import { t } from '../../../i18n/translate.ts'
import { useToast } from '../../../ui/overlays/toast.tsx'
import './texts.ts'

/** A headless browser shows nothing of its downloads. */
export function useDownloadToasts(screen: BrowserScreenBridge | undefined) {
  const toast = useToast()
  // What onMessage returns becomes the effect's cleanup, so a new `screen` or `toast` replaces the
  // listener. Without a screen nothing is registered.
  useEffect(
    () =>
      screen?.onMessage((_tabId, message) => {
        if (message.type !== 'download') return
        const { name: description, isSaved } = message
        toast(
          isSaved
            ? { title: t('browser.downloaded'), description, tone: 'success' }
            : { title: t('browser.downloadFailed'), description, tone: 'danger' },
        )
      }),
    [screen, toast],
  )
}
