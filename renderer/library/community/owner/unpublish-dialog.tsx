import type { CommunityGame } from '#shared/publish/community.ts'
import { unpublishCommunityGame } from '../../../client/requests/community.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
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
  const unpublish = async () => {
    const token = await requestToken()
    if (!token) throw new Error(t('community.manageSignIn'))
    await unpublishCommunityGame(game.id, token)
    onUnpublished()
  }
  return (
    <Dialog
      open
      role="alertdialog"
      size="sm"
      className="community-dialog"
      title={t('community.unpublishTitle', { title: game.title })}
      description={t('community.unpublishDescription')}
      closeDisabled={busy}
      onClose={onClose}
      footer={
        <>
          <Button
            data-modal-initial-focus
            aria-label={t('community.cancelUnpublish')}
            disabled={busy}
            onClick={onClose}
          >
            {t('common.cancel')}
          </Button>
          <Button
            variant="danger"
            icon={busy && <SpinnerIcon size="sm" />}
            aria-label={t('community.confirmUnpublish')}
            disabled={busy}
            onClick={() => run(unpublish)}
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
