import type { ComponentProps } from 'react'
import { useProjectFileImage } from '../../ui/images/use-project-file.ts'
import type { Size } from '../model/board-layout.ts'

interface AssetImageProps extends ComponentProps<'img'> {
  assetId: string
  /** Hears the picture's natural size once it has loaded. */
  onSize?: (size: Size) => void
}

/** A picture from the surrounding asset lookup. It draws nothing until the file is read. */
export function AssetImage({ assetId, onSize, ...attributes }: AssetImageProps) {
  const { url } = useProjectFileImage(undefined, '', { assetId, shared: true })
  if (!url) return null
  return (
    <img
      draggable={false}
      {...attributes}
      src={url}
      alt=""
      onLoad={({ currentTarget: image }) =>
        onSize?.({ width: image.naturalWidth, height: image.naturalHeight })
      }
    />
  )
}
