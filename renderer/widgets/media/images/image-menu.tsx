/*
 * Supplies the menu entries that copy an image to the clipboard or save it as a file. Both get the
 * bytes from `galleryImageBlob`. Copying converts them to PNG first, while saving keeps their
 * format.
 */
import { saveBlob } from '../../../client/downloads.ts'
import { t } from '../../../i18n/translate.ts'
import { CopyIcon, DownloadIcon } from '../../../ui/icons/icon-set.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import { useToast } from '../../../ui/overlays/toast.tsx'
import { galleryImageBlob, toPngBlob, type GalleryImage } from './gallery-image.ts'
import './texts.ts'

const EXTENSIONS = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
])

/** What can be done with an image of a list: copying and saving it. */
export function useImageMenuItems(): (image: GalleryImage, index: number) => MenuItem[] {
  const toast = useToast()
  const copy = async (image: GalleryImage) => {
    try {
      // Hand the clipboard a promise at once: after an `await` the user gesture would have expired.
      const png = galleryImageBlob(image).then(toPngBlob)
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
      toast({ title: t('imageViewer.copied'), tone: 'success' })
    } catch {
      // Also covers a failed load or conversion, since the clipboard item holds that promise.
      toast({ title: t('imageViewer.copyFailed'), tone: 'danger' })
    }
  }
  const save = async (image: GalleryImage, index: number) => {
    try {
      const blob = await galleryImageBlob(image)
      // The second image, an unnamed JPEG, is saved as `image-2.jpg`. An unlisted type gets `png`,
      // and a given name is used unchanged.
      saveBlob(blob, image.name ?? `image-${index + 1}.${EXTENSIONS.get(blob.type) ?? 'png'}`)
    } catch {
      toast({ title: t('imageViewer.saveFailed'), tone: 'danger' })
    }
  }
  return (image, index) => [
    { label: t('imageViewer.copy'), icon: <CopyIcon />, onSelect: () => void copy(image) },
    { label: t('imageViewer.save'), icon: <DownloadIcon />, onSelect: () => void save(image, index) },
  ]
}
