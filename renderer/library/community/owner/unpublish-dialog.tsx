import { useRef } from 'react'
import type { CommunityGame } from '#shared/publish/community.ts'
import { errorText } from '../../../client/api-error.ts'
import { unpublishCommunityGame } from '../../../client/requests/community.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { useToast } from '../../../ui/overlays/toast.tsx'
import '../texts.ts'
import { useTokenRequest } from '../use-community.ts'

interface UnpublishDialogProps {
  game: CommunityGame
  /** The page then removes the game, and this dialog with it. */
  onUnpublished: () => void
  onClose: () => void
}

export function UnpublishDialog({ game, onUnpublished, onClose }: UnpublishDialogProps) {
  const requestToken = useTokenRequest()
  const { run, busy, error } = useAction()
  const toast = useToast()
  const isClosed = useRef(false)
  const close = () => {
    isClosed.current = true
    onClose()
  }
  const unpublish = async () => {
    const token = await requestToken()
    if (!token) throw new Error(t('community.manageSignIn'))
    await unpublishCommunityGame(game.id, token)
    onUnpublished()
  }
  // The cloud may take minutes, and the person needn't wait here.
  const reportLater = (failure: unknown) => {
    if (isClosed.current) toast({ title: game.title, description: errorText(failure), tone: 'danger' })
    throw failure
  }
  return (
    <Dialog
      open
      size="sm"
      className="community-dialog"
      title={t('community.unpublishTitle', { title: game.title })}
      description={t('community.unpublishDescription')}
      onClose={close}
      footer={
        <>
          <Button
            data-modal-initial-focus
            aria-label={busy ? undefined : t('community.cancelUnpublish')}
            onClick={close}
          >
            {t(busy ? 'common.close' : 'common.cancel')}
          </Button>
          <Button
            variant="danger"
            icon={busy && <SpinnerIcon size="sm" />}
            aria-label={t('community.confirmUnpublish')}
            disabled={busy}
            onClick={() => run(() => unpublish().catch(reportLater))}
          >
            {t('community.unpublish')}
          </Button>
        </>
      }
    >
      {error && <Alert tone="danger">{error}</Alert>}
    </Dialog>
  )
}
