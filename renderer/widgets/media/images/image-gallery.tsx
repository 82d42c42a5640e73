/*
 * Lays out images as buttons and opens the chosen one in a dialog. The only state is the index of
 * the open image, from which the dialog's image, text and menu are derived at each render. Tiles
 * and dialog get their menu from the same hook, so both offer the same actions.
 */
import { useState } from 'react'
import { t } from '../../../i18n/translate.ts'
import { ContextMenuArea } from '../../../ui/overlays/menu.tsx'
import { useNearViewport } from '../use-near-viewport.ts'
import { useGalleryImageUrl, type GalleryImage } from './gallery-image.ts'
import './image-gallery.css'
import { useImageMenuItems } from './image-menu.tsx'
import { ImagePreviewDialog } from './image-preview-dialog.tsx'
import './texts.ts'

interface ImageGalleryProps {
  images: readonly GalleryImage[]
  /** What an image shows, for those who can't see it. */
  alt: (index: number) => string
}

/** A grid of images. Each opens at full size and can be copied and saved. */
export function ImageGallery({ images, alt }: ImageGalleryProps) {
  const menuItems = useImageMenuItems()
  const [open, setOpen] = useState<number>()
  // Compared with `undefined` because 0 is a valid index. If the list shrinks below the open
  // index, `shown` is undefined and the dialog disappears.
  const shown = open === undefined ? undefined : images[open]
  return (
    <div className="image-gallery">
      {images.map((image, index) => (
        <ContextMenuArea key={index} items={menuItems(image, index)}>
          <button
            type="button"
            className="image-gallery-item"
            aria-label={t('imageViewer.open', { name: alt(index) })}
            onClick={() => setOpen(index)}
          >
            <ImageGalleryTile image={image} alt={alt(index)} />
          </button>
        </ContextMenuArea>
      ))}
      {shown && (
        <ImagePreviewDialog
          image={shown}
          alt={alt(open!)}
          menu={menuItems(shown, open!)}
          onClose={() => setOpen(undefined)}
        />
      )}
    </div>
  )
}

function ImageGalleryTile({ image, alt }: { image: GalleryImage; alt: string }) {
  const { ref, near } = useNearViewport<HTMLSpanElement>()
  const url = useGalleryImageUrl(image, near)
  // The span is rendered even without an image, since its ref is what the viewport check observes.
  return <span ref={ref}>{near && url && <img src={url} alt={alt} loading="lazy" />}</span>
}
