/*
 * Shows one image in a modal whose content is a single button that closes it, with the caller's
 * menu on right-click.
 */
import { t } from '../../../i18n/translate.ts'
import { ContextMenuArea, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { Modal } from '../../../ui/overlays/modal.tsx'
import { useGalleryImageUrl, type GalleryImage } from './gallery-image.ts'
import './image-gallery.css'

interface ImagePreviewDialogProps {
  image: GalleryImage
  alt: string
  menu: readonly MenuItem[]
  onClose: () => void
}

/** An image over the whole window. Any click closes it. */
export function ImagePreviewDialog({ image, alt, menu, onClose }: ImagePreviewDialogProps) {
  // Loads at once, without the viewport check of the tiles. Until the address is there the button
  // is empty but still closes the dialog.
  const url = useGalleryImageUrl(image)
  return (
    <Modal onClose={onClose} backdropClassName="image-preview-backdrop" aria-label={alt}>
      <ContextMenuArea items={menu} menuClassName="image-preview-menu">
        <button type="button" className="image-preview" aria-label={t('common.close')} onClick={onClose}>
          {url && <img src={url} alt={alt} />}
        </button>
      </ContextMenuArea>
    </Modal>
  )
}
