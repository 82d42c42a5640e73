/*
 * Offers the link to a game for copying and, where the browser supports it, for its own share
 * function. Both actions go through one `useAction`, which supplies the busy state and the error
 * shown at the bottom. They throw translated errors for it to display.
 */
import { useRef, useState } from 'react'
import type { CommunityGame } from '#shared/publish/community.ts'
import { readableUrl } from '#shared/publish/publish-v1.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { CheckIcon, CopyIcon, ShareIcon, SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { TextInput } from '../../../ui/kit/fields.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import '../../../widgets/publishing/texts.ts'
import '../texts.ts'

interface ShareGameDialogProps {
  game: CommunityGame
  /** Checked by `safeGameUrl`. */
  link: string
  onClose: () => void
}

export function ShareGameDialog({ game, link, onClose }: ShareGameDialogProps) {
  const field = useRef<HTMLInputElement>(null)
  const [isCopied, setCopied] = useState(false)
  const { run, busy, running, error } = useAction()
  const shared = { title: game.title, text: game.description, url: link }
  // Not offered in the desktop shell. A browser may have `share` without `canShare`, and is then
  // taken to accept the data.
  const canShare = !desktopBridge() && 'share' in navigator && (navigator.canShare?.(shared) ?? true)

  const copy = async () => {
    // Takes back the check mark of an earlier copy, which would otherwise stay if this one fails.
    setCopied(false)
    try {
      // Copies the link itself, while the field shows its readable form.
      await navigator.clipboard.writeText(link)
      setCopied(true)
    } catch (cause) {
      // Selects the text, so that the person can copy it by hand.
      field.current?.focus()
      field.current?.select()
      throw new Error(t('publish.copyFailed'), { cause })
    }
  }
  const share = async () => {
    try {
      await navigator.share(shared)
      onClose()
    } catch (cause) {
      // Dismissing the share sheet rejects with `AbortError`. That is no failure: the dialog stays
      // open and shows no error.
      const isCancelled = cause instanceof DOMException && cause.name === 'AbortError'
      if (!isCancelled) throw new Error(t('community.shareUnavailable'), { cause })
    }
  }
  const copyIcon = isCopied ? <CheckIcon /> : <CopyIcon />
  return (
    <Dialog
      open
      size="sm"
      className="community-dialog"
      title={t('community.share')}
      description={game.title}
      onClose={onClose}
    >
      <TextInput
        ref={field}
        readOnly
        className="community-share-link"
        aria-label={t('community.link')}
        value={readableUrl(link)}
        onFocus={({ target }) => {
          target.select()
          target.scrollLeft = 0 // shows the link's start
        }}
        suffix={
          <IconButton
            size="sm"
            label={t(isCopied ? 'common.copied' : 'common.copyLink')}
            aria-disabled={busy} // `disabled` would drop the keyboard focus
            onClick={() => run(copy, 'copy')}
          >
            {running === 'copy' ? <SpinnerIcon /> : copyIcon}
          </IconButton>
        }
      />
      {canShare && (
        <Button icon={<ShareIcon />} disabled={busy} onClick={() => run(share)}>
          {t('community.moreSharing')}
        </Button>
      )}
      {error && <Alert tone="danger">{error}</Alert>}
    </Dialog>
  )
}
