import { loadSharp } from '../../core/image-library.ts'

// Draws one SVG after the other for `svg-drawing.ts`, and ends itself when one takes too long.

const DRAWING_LIMIT = 2000
/** Sharp wherever the interface shows an icon. */
const SIDE = 256

process.on('message', (svg: Uint8Array) => void draw(svg).then((picture) => process.send!(picture)))
process.on('disconnect', end)

/** Empty for an SVG that can't be drawn. */
async function draw(svg: Uint8Array): Promise<Uint8Array> {
  const sharp = await loadSharp()
  const limit = setTimeout(end, DRAWING_LIMIT)
  const picture = sharp(svg).resize(SIDE, SIDE, { fit: 'inside' }).png().toBuffer()
  return picture.catch(() => new Uint8Array()).finally(() => clearTimeout(limit))
}

/** An orderly exit would wait for the drawing. */
function end() {
  process.kill(process.pid, 'SIGKILL')
}
