import script from './svg-frame.js?raw'

/** The longer side of what is too slow to be shown as it is, in points of the window: sharp in its largest views. */
const SIDE = 1024
/** Ordinary art takes a tenth of a second. What is slow lets those that wait go first, and then has a second try. */
const FIRST_TRY = 2000
const SECOND_TRY = 5000
/** Pictures mostly come in groups, and a process takes as long to start as a picture to draw. */
const IDLE_TIMEOUT = 10_000
const NO_PICTURE = 'data:,'

interface Picture {
  /** The SVG itself where that is drawn quickly, else a PNG of it. */
  image: string
  width: number
  height: number
  /** Otherwise it fills the place that it gets. */
  isSized: boolean
  /** The SVG itself, if the image is a still picture of an animation that is drawn quickly. */
  moving?: string
}

let frame: ReturnType<typeof openFrame> | undefined
let last: Promise<unknown> = Promise.resolve()
let idle: ReturnType<typeof setTimeout> | undefined
/** Lists keep the files that they showed last, and show them again while the person scrolls. */
const urls = new WeakMap<Blob, string>()
/** What failed twice is only tried briefly when it is shown again. */
const tooSlow = new Set<string>()

/**
 * An address that shows an SVG without blocking the window, since a kilobyte of SVG can take minutes to draw. It is
 * first drawn in a sandboxed frame, which has a process of its own that ends with it. What can't be drawn in time
 * becomes an address that shows no picture.
 */
export async function svgPictureUrl(svg: Blob, until?: AbortSignal): Promise<string> {
  const known = urls.get(svg)
  if (known) return known
  const source = `data:image/svg+xml;base64,${(await svg.bytes()).toBase64()}`
  for (const limit of tooSlow.has(source) ? [FIRST_TRY] : [FIRST_TRY, SECOND_TRY]) {
    const drawn = last.then(() => (until?.aborted ? undefined : draw(source, limit)))
    last = drawn
    const picture = await drawn
    if (picture === 'late') continue
    if (!picture) return NO_PICTURE
    const url = picture.moving ? `${wrap(picture)}#${picture.moving}` : wrap(picture)
    urls.set(svg, url)
    return url
  }
  tooSlow.add(source)
  return NO_PICTURE
}

/** For the one large view of a file that the person has opened: its animation, where the still picture has one. */
export function movingPictureUrl(url: string): string {
  return /^data:image\/svg\+xml,[^#]*#(.+)/s.exec(url)?.[1] ?? url
}

async function draw(source: string, limit: number) {
  clearTimeout(idle)
  const { element, loaded } = (frame ??= openFrame())
  const { port1, port2 } = new MessageChannel()
  const picture = await new Promise<Picture | 'late' | undefined>((resolve) => {
    port1.onmessage = ({ data }: MessageEvent<Picture | undefined>) => resolve(data)
    const question = { source, side: SIDE * devicePixelRatio }
    const endAfter = (time: number) => setTimeout(() => resolve('late'), time)
    endAfter(SECOND_TRY)
    void loaded.then(() => {
      element.contentWindow?.postMessage(question, '*', [port2])
      endAfter(limit)
    })
  })
  port1.close()
  if (picture === 'late') closeFrame() // it may still be drawing
  else idle = setTimeout(closeFrame, IDLE_TIMEOUT)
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

/** Shows the picture at the size that the SVG has. Inside, the SVG always has the place in which it was tried. */
function wrap({ image, width, height, isSized }: Picture) {
  const size = `width="${width}" height="${height}"`
  return `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" ${
    isSized ? size : ''
  }><image ${size} preserveAspectRatio="none" href="${image}"/></svg>`
}
