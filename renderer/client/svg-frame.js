// Runs in the frame of `svg-picture.ts`.

/** The window can draw such an SVG again and again. Ordinary art takes a tenth of this. */
const QUICK = 200

onmessage = ({ data: { source, side }, ports: [port] }) => {
  const answer = (picture) => port.postMessage(picture)
  makePicture(source, side).then(answer, () => answer(undefined))
}

async function makePicture(source, side) {
  const first = await drawSvg(source, side)
  const isQuick = first.time < QUICK
  const svg = new DOMParser().parseFromString(await (await fetch(source)).text(), 'image/svg+xml')
  const isSized = !svg.documentElement.matches(
    '[viewBox]:not([width]:not([width$="%"])):not([height]:not([height$="%"]))',
  )
  const picture = { width: first.width, height: first.height, isSized }
  if (!mayMove(svg)) return { ...picture, image: isQuick ? source : await toPng(first.canvas) }

  const last = await drawSvg(withoutMotion(svg), side).catch(() => first)
  const [start, end] = [await toPng(first.canvas), await toPng(last.canvas)]
  // What fades in is empty at first, and what fades out is empty in the end.
  const image = end.length > start.length ? end : start
  return { ...picture, image, moving: isQuick && last.time < QUICK ? source : undefined }
}

async function drawSvg(source, side) {
  const image = new Image()
  const loaded = new Promise((resolve, reject) => Object.assign(image, { onload: resolve, onerror: reject }))
  image.src = source
  await loaded
  const { naturalWidth: width, naturalHeight: height } = image
  const scale = side / Math.max(width, height)
  const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale))
  // Drawn by this process: a slow drawing in the graphics process would hold up the window too.
  const context = canvas.getContext('2d', { willReadFrequently: true })
  const start = performance.now()
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  context.getImageData(0, 0, 1, 1) // until then it isn't drawn
  return { canvas, width, height, time: performance.now() - start }
}

async function toPng(canvas) {
  return `data:image/png;base64,${(await (await canvas.convertToBlob()).bytes()).toBase64()}`
}

/** Whether it has an animation, or a place that may hide one: it could become slow after it was drawn quickly. */
function mayMove(svg) {
  const styles = [...svg.querySelectorAll('style')].map(({ textContent }) => textContent)
  return (
    svg.querySelector('animate, animateMotion, animateTransform, set, parsererror') !== null ||
    /@(?!media|font-face)|\\/.test(styles.join()) ||
    /<\?xml-stylesheet|data:image\/svg/i.test(new XMLSerializer().serializeToString(svg))
  )
}

/** Shows the end of each animation. */
function withoutMotion(svg) {
  for (const motion of svg.querySelectorAll('animate, set')) {
    const value = motion.getAttribute('to') ?? motion.getAttribute('values')?.split(';').at(-1)
    if (value) motion.parentElement.setAttribute(motion.getAttribute('attributeName'), value)
    motion.remove()
  }
  const style = svg.createElementNS('http://www.w3.org/2000/svg', 'style')
  style.textContent = '* { animation-delay: -1s !important }'
  svg.documentElement.append(style)
  return `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(svg))}`
}
