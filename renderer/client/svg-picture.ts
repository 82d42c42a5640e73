import script from './svg-frame.js?raw'

/** The longer side, in points of the window: sharp in its largest views. */
const SIDE = 1024
/** Ordinary art takes a tenth of a second. */
const DRAWING_LIMIT = 5000
/** Pictures mostly come in groups, and a process takes as long to start as a picture to draw. */
const IDLE_TIMEOUT = 10_000

interface Picture {
  png: Uint8Array
  width: number
  height: number
  /** Otherwise it fills the place that it gets. */
  isSized: boolean
  /** It has an animation, and is drawn quickly. */
  mayMove: boolean
}

let frame: ReturnType<typeof openFrame> | undefined
let last: Promise<unknown> = Promise.resolve()
let idle: ReturnType<typeof setTimeout> | undefined

/**
 * Makes a still picture of an SVG, since a kilobyte of SVG can take minutes to draw and would block the window. It is
 * drawn in a sandboxed frame, which has a process of its own that ends with it. What can't be drawn in time becomes an
 * address that shows no picture.
 */
export async function svgPictureUrl(svg: Blob, until?: AbortSignal): Promise<string> {
  const source = `data:image/svg+xml;base64,${(await svg.bytes()).toBase64()}`
  const drawn = last.then(() => (until?.aborted ? undefined : draw(source)))
  last = drawn
  const picture = await drawn
  if (!picture) return 'data:,'
  return picture.mayMove ? `${wrap(picture)}#${source}` : wrap(picture)
}

/** For the one large view of a file that the person has opened: its animation, where the still picture has one. */
export function movingPictureUrl(url: string): string {
  return /^data:image\/svg\+xml,[^#]*#(.+)/s.exec(url)?.[1] ?? url
}

async function draw(source: string) {
  clearTimeout(idle)
  const { element, loaded } = (frame ??= openFrame())
  const { port1, port2 } = new MessageChannel()
  const picture = await new Promise<Picture | undefined>((resolve) => {
    port1.onmessage = ({ data }: MessageEvent<Picture | undefined>) => resolve(data)
    const question = { source, side: SIDE * devicePixelRatio }
    void loaded.then(() => element.contentWindow?.postMessage(question, '*', [port2]))
    setTimeout(resolve, DRAWING_LIMIT)
  })
  port1.close()
  if (picture) idle = setTimeout(closeFrame, IDLE_TIMEOUT)
  else closeFrame() // it may still be drawing
  return picture
}

function openFrame() {
  const element = document.createElement('iframe')
  element.hidden = true
  element.sandbox.value = 'allow-scripts'
  element.srcdoc = `<script>${script}</script>`
  const loaded = new Promise((resolve) => element.addEventListener('load', resolve, { once: true }))
  document.body.append(element)
  return { element, loaded }
}

function closeFrame() {
  frame?.element.remove()
  frame = undefined
}

/** Shows the picture at the size that the SVG has, however large it was drawn. */
function wrap({ png, width, height, isSized }: Picture) {
  const size = `width="${width}" height="${height}"`
  return `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" ${
    isSized ? size : ''
  }><image ${size} preserveAspectRatio="none" href="data:image/png;base64,${png.toBase64()}"/></svg>`
}
