import { t } from '../../i18n/translate.ts'
import { RetryNotice } from '../../shell/window/retry-notice.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { useToast } from '../../ui/overlays/toast.tsx'
import '../texts.ts'

interface UnsavedWorkNoticeProps {
  message: string
  /** Puts the work on the clipboard. */
  onCopy: () => Promise<void>
  onDiscard: () => void
}

/** Work that can't be saved any more. It stays until the person discards it. */
export function UnsavedWorkNotice({ message, onCopy, onDiscard }: UnsavedWorkNoticeProps) {
  const toast = useToast()
  const copy = () =>
    onCopy().then(
      () => toast({ title: t('common.copied'), tone: 'success' }),
      () => toast({ title: t('common.copyFailed'), tone: 'danger' }),
    )
  return (
    <RetryNotice message={message} dismissible={false}>
      <Button size="sm" onClick={copy}>
        {t('canvas.copyUnsaved')}
      </Button>
      <Button size="sm" variant="ghost" onClick={onDiscard}>
        {t('canvas.discardUnsaved')}
      </Button>
    </RetryNotice>
  )
}
