import { t } from '../../i18n/translate.ts'
import './texts.ts'
import { encodeWebp } from './webp.ts'

const LOGO_EDGE = 256
const COVER_WIDTH = 1600

/** The middle of a picture as a small square, for logos. */
export function squareCoverThumbnail(file: Blob): Promise<Blob> {
  return redraw(file, ({ width, height }) => {
    const edge = Math.min(width, height)
    const size = Math.min(edge, LOGO_EDGE)
    const area = { x: (width - edge) / 2, y: (height - edge) / 2, width: edge, height: edge }
    return { area, width: size, height: size, quality: 0.9 }
  })
}

/** A picture as a project's cover: smaller where it is very large, never larger. */
export function prepareCustomCover(file: Blob): Promise<Blob> {
  return redraw(file, (picture) => {
    const width = Math.min(picture.width, COVER_WIDTH)
    return { width, height: Math.round((picture.height * width) / picture.width), quality: 0.86 }
  })
}

async function redraw(file: Blob, plan: (picture: ImageBitmap) => Parameters<typeof encodeWebp>[1]) {
  const picture = await createImageBitmap(file).catch((cause: unknown) => {
    throw new Error(t('publish.coverUnreadable'), { cause })
  })
  try {
    return await encodeWebp(picture, plan(picture))
  } catch (cause) {
    throw new Error(t('publish.coverProcessFailed'), { cause })
  } finally {
    picture.close()
  }
}
