import { colorMatrixValues, isPreviewColorFilter } from '#shared/preview/preview-filter.ts'
import { PAGE_ALIVE_MESSAGE } from '#shared/preview/preview-page.ts'
import { webGamePlayerUrl } from '#shared/preview/web-game-player-url.ts'

// The page that the shell's game views run. The shell calls the two functions that it puts on the window.

const LOAD_TIMEOUT = 15_000
const FILTER_ID = 'brivalto-filter'
const SVG = 'http://www.w3.org/2000/svg'

const filterStyle = document.head.appendChild(document.createElement('style'))

/** Each game gets a new frame, so that nothing of the one before is left. */
async function loadGame(url: string): Promise<void> {
  const address = webGamePlayerUrl(url, url)
  const previous = document.querySelector('iframe')!
  const frame = previous.cloneNode() as HTMLIFrameElement
  frame.style.background = ''
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  // It may be large, or wait for the person: many games begin with a question.
  let hasBegun = false
  const listen = ({ source, data }: MessageEvent) => {
    hasBegun ||= source === frame.contentWindow && data === PAGE_ALIVE_MESSAGE
  }
  const timer = setTimeout(() => {
    if (hasBegun) resolve()
    else reject(new Error('Game page did not load.'))
  }, LOAD_TIMEOUT)
  window.addEventListener('message', listen)
  frame.addEventListener('load', () => resolve(), { once: true })
  frame.src = address
  previous.replaceWith(frame)
  try {
    await promise
    frame.style.background = '#fff' // a page that sets no background counts on white
  } finally {
    clearTimeout(timer)
    window.removeEventListener('message', listen)
  }
}

/** Anything but a colour filter shows the game as it is. */
function setFilter(filter: unknown) {
  document.getElementById(FILTER_ID)?.closest('svg')?.remove()
  filterStyle.textContent = ''
  if (!isPreviewColorFilter(filter)) return

  const drawing = svgElement('svg', { width: '0', height: '0', 'aria-hidden': 'true' })
  drawing.style.position = 'absolute'
  const shape = svgElement('filter', {
    id: FILTER_ID,
    'color-interpolation-filters': filter.colorSpace,
  })
  shape.append(svgElement('feColorMatrix', { type: 'matrix', values: colorMatrixValues(filter) }))
  drawing.append(shape)
  document.body.append(drawing)
  filterStyle.textContent = `iframe { filter: url(#${FILTER_ID}) }`
}

function svgElement(name: string, attributes: Record<string, string>) {
  const element = document.createElementNS(SVG, name) as SVGElement
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value)
  return element
}

Object.assign(window, { loadGame, setFilter })
