import { useState, type CSSProperties, type SyntheticEvent } from 'react'
import { clamp, type Size } from '../../model/board-layout.ts'

/** The size at which a node shows media of this width over height. */
export function mediaBoxSize(ratio = 16 / 10): Size {
  const width = clamp(360 * ratio, 300, 440)
  return { width: Math.round(width), height: Math.round(clamp(width / ratio, 200, 360)) }
}

/** "16:9" as a number; `undefined` for "adaptive" and anything else. */
export function aspectRatioValue(setting: string | undefined): number | undefined {
  const [width = 0, height = 0, ...more] = setting?.split(':').map(Number) ?? []
  return width > 0 && height > 0 && more.length === 0 ? width / height : undefined
}

export function mediaBoxStyle({ width, height }: Size): CSSProperties {
  return { '--canvas-media-width': `${width}px`, '--canvas-media-height': `${height}px` } as CSSProperties
}

/** The box takes the media's own shape once that has loaded from `sourceUrl`. */
export function useMediaAspect(sourceUrl: string | undefined, fallbackRatio: number | undefined) {
  const [measured, setMeasured] = useState<Size & { url: string | undefined }>()
  const measure = (width: number, height: number) => {
    if (width > 0 && height > 0) setMeasured({ url: sourceUrl, width, height })
  }
  const size = sourceUrl && measured?.url === sourceUrl ? measured : undefined
  return {
    size,
    style: mediaBoxStyle(mediaBoxSize(size ? size.width / size.height : fallbackRatio)),
    onImageLoad: ({ currentTarget }: SyntheticEvent<HTMLImageElement>) =>
      measure(currentTarget.naturalWidth, currentTarget.naturalHeight),
    onVideoMetadata: ({ currentTarget }: SyntheticEvent<HTMLVideoElement>) =>
      measure(currentTarget.videoWidth, currentTarget.videoHeight),
  }
}
