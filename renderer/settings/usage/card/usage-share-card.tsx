/*
 * Lets a person choose how the usage card looks, preview it, and copy or download it as a PNG.
 * Preview and export share one SVG: the ref on the drawn card is what gets rendered, so the image
 * follows the choices on screen. Both buttons go through one action, whose busy state disables
 * them together, and a failure of either ends in the same toast. Layout, look and identity are
 * held here, while the colour belongs to the parent and changes through its callback.
 */
import { useRef, useState } from 'react'
import { saveBlob } from '../../../client/downloads.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { useAuth } from '../../../shell/account/auth-context.ts'
import { CopyIcon, DownloadIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox, SegmentedControl } from '../../../ui/kit/choices.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { useToast } from '../../../ui/overlays/toast.tsx'
import '../texts.ts'
import { UsageColorPicker, type UsageColor } from '../usage-colors.tsx'
import type { UsagePeriod } from '../usage-heatmap-grid.tsx'
import { renderUsageCardPng, useEmbeddedAvatar } from './card-images.ts'
import { USAGE_CARD_LAYOUTS, type UsageCardLayout, type UsageCardLook } from './card-look.ts'
import { UsageCardGraphic } from './usage-card-graphic.tsx'
import './usage-share-card.css'

const PNG_SCALE = 2

interface UsageShareCardProps extends UsagePeriod {
  open: boolean
  color: UsageColor
  onColor: (color: UsageColor) => void
  onClose: () => void
}

/** Stays mounted while closed, so that its choices last between openings. */
export function UsageShareCard({ open, color, onColor, onClose, ...period }: UsageShareCardProps) {
  const [layout, setLayout] = useState<UsageCardLayout>('landscape')
  // Read once, on mount, so a later change of the app's appearance leaves the look alone. A value
  // other than "light", a missing one included, gives dark.
  const [look, setLook] = useState<UsageCardLook>(() =>
    document.documentElement.dataset.appearance === 'light' ? 'light' : 'dark',
  )
  const [showsIdentity, setShowsIdentity] = useState(true)
  const { state } = useAuth()
  const user = state.status === 'signed-in' ? state.user : undefined
  // The second argument is false while the dialog is closed or the identity is hidden, when no
  // avatar would be drawn.
  const avatar = useEmbeddedAvatar(user?.avatarUrl, open && showsIdentity)
  const graphic = useRef<SVGSVGElement>(null)
  const making = useAction()
  const toast = useToast()

  // `use` gets the promise of the image, not the finished image, because copying depends on that.
  // The one catch covers a rejected rendering as well as a rejected clipboard write or download.
  // The ref is filled by then, since the buttons that lead here appear in the same dialog as the
  // card.
  const withPng = (use: (png: Promise<Blob>) => Promise<void>) =>
    making.run(() =>
      use(renderUsageCardPng(graphic.current!, PNG_SCALE)).catch(() =>
        toast({ title: t('usage.share.failed'), tone: 'danger' }),
      ),
    )
  // The layout is part of the file name, so exports of different layouts on one day get different
  // names.
  const save = async (png: Promise<Blob>) =>
    saveBlob(await png, `brivalto-usage-${layout}-${period.today}.png`)
  const copy = async (png: Promise<Blob>) => {
    // The clipboard takes a write only within the click, so it gets the promise.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
    toast({ title: t('usage.share.copied'), tone: 'success' })
  }
  // This has to come after the hooks: React needs the same hooks in the same order on each render,
  // and an earlier return would break that when the dialog opens.
  if (!open) return null
  return (
    <Dialog
      open
      size="lg"
      className="usage-share"
      title={t('usage.share.title')}
      description={t('usage.share.description')}
      onClose={onClose}
      footer={
        <>
          {user && (
            <Checkbox label={t('usage.share.identity')} checked={showsIdentity} onChange={setShowsIdentity} />
          )}
          <Button icon={<CopyIcon size="sm" />} disabled={making.busy} onClick={() => withPng(copy)}>
            {t('usage.share.copy')}
          </Button>
          <Button
            variant="primary"
            icon={<DownloadIcon size="sm" />}
            disabled={making.busy}
            onClick={() => withPng(save)}
          >
            {t('usage.share.save')}
          </Button>
        </>
      }
    >
      <div className="usage-share-controls">
        <SegmentedControl
          size="sm"
          label={t('usage.share.layout')}
          value={layout}
          options={USAGE_CARD_LAYOUTS.map((value) => ({ value, label: t(`usage.share.layouts.${value}`) }))}
          onChange={setLayout}
        />
        <SegmentedControl
          size="sm"
          label={t('usage.share.look')}
          value={look}
          options={[
            { value: 'dark', label: t('usage.share.dark') },
            { value: 'light', label: t('usage.share.light') },
          ]}
          onChange={setLook}
        />
        <UsageColorPicker color={color} look={look} onChoose={onColor} />
      </div>
      <div className={`usage-share-preview is-${layout}`}>
        <UsageCardGraphic
          {...period}
          ref={graphic}
          layout={layout}
          look={look}
          color={color}
          identity={user && showsIdentity ? { name: user.name, avatar } : undefined}
        />
      </div>
    </Dialog>
  )
}
