/**
 * Runs the canvas animation shown while a game loads. One run goes from `start` through repeated
 * `drawFrame` calls to `finish`, which schedules the leaving phase, and `drawFrame` calls `stop`
 * when that is over. `draw` keeps nothing between frames: it works out each dot from the elapsed
 * time, so skipped frames do no harm. The scene is laid out anew at each resize, while the dot
 * grid is computed once and shared.
 */
const LOADER_MIN_VISIBLE_MS = 900
const LOADER_LEAVE_MS = 450
const LOADER_COLUMNS = 52

/** The bounding box of the silhouette, in its own units. */
const PAD = { x: 33, y: 59, width: 215, height: 161 }
/**
 * About 4.13 units between neighbouring dots.
 */
const STEP = PAD.width / LOADER_COLUMNS
const GAME_PAD_SILHOUETTE =
  'M92 59C108 59 116 68 140.5 68S173 59 189 59C218 59 231 80 238 112C244 139 248 168 248 188C248 208 238 220 223 220' +
  'C208 220 200 208 191 194C183 181 174 176 160 176H121C107 176 98 181 90 194C81 208 73 220 58 220' +
  'C43 220 33 208 33 188C33 168 37 139 43 112C50 80 63 59 92 59Z'

export interface LoaderAnimation {
  start: () => void
  /** Leaves, once the loader has been visible long enough. */
  finish: () => void
  /**
   * Hides the loader at once, without the leaving phase. It may be called at any time, even before
   * `start`.
   */
  stop: () => void
}

/** Squares fly in and settle into a game pad, a shine sweeps over them, and they fly out again. */
export function createLoaderAnimation(container: HTMLElement, canvas: HTMLCanvasElement): LoaderAnimation {
  const context = canvas.getContext('2d')
  const hide = () => void (container.hidden = true)
  // Without a drawing context the container is still shown and hidden, and `finish` doesn't wait.
  if (!context) return { start: () => (container.hidden = false), finish: hide, stop: hide }

  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  let scene: Scene
  let startedAt: number | undefined
  let leavingSince: number | undefined
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const resizes = new ResizeObserver(() => (scene = layOut(container, context)))

  const drawFrame = (time: number) => {
    // Halfway, at 225 ms, this is 0.5. A frame's time can lie slightly before `leavingSince`, and
    // `clamp` turns that negative share into 0.
    const leave = leavingSince === undefined ? 0 : clamp((time - leavingSince) / LOADER_LEAVE_MS)
    if (leave === 1) return stop()
    const isStill = reducedMotion.matches
    // Reduced motion draws the moment at 2 seconds over and over: by then the dots are home and
    // the caption is opaque.
    draw(context, scene, { seconds: isStill ? 2 : (time - startedAt!) / 1000, leave, isStill })
    frame = requestAnimationFrame(drawFrame)
  }
  function start() {
    // Ends a run that may still be leaving, so that its frame and timer can't act on the new one.
    stop()
    container.hidden = false
    // The observer first reports after the animation callbacks of a frame, so `drawFrame` would
    // have no scene without this.
    scene = layOut(container, context!)
    resizes.observe(container)
    startedAt = performance.now()
    frame = requestAnimationFrame(drawFrame)
  }
  function finish() {
    // Does nothing before `start`, as when the loader mounts with `loading` false, or when it is
    // leaving already.
    if (startedAt === undefined || leavingSince !== undefined) return
    clearTimeout(timer)
    // Finishing 300 ms after the start waits another 600 ms; after 2000 ms it waits 0.
    timer = setTimeout(beginLeaving, Math.max(0, startedAt + LOADER_MIN_VISIBLE_MS - performance.now()))
  }
  function beginLeaving() {
    leavingSince = performance.now()
    container.classList.add('is-leaving')
  }
  function stop() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    resizes.disconnect()
    hide()
    container.classList.remove('is-leaving')
    startedAt = leavingSince = undefined
  }
  return { start, finish, stop }
}

type Scene = ReturnType<typeof layOut>

/** Sizes the canvas, and gives each dot its home in the pad and a random start outside it. */
function layOut(
  { clientWidth: width, clientHeight: height }: HTMLElement,
  context: CanvasRenderingContext2D,
) {
  // A ratio of 3 is drawn at 2, which keeps the number of pixels down.
  const ratio = Math.min(devicePixelRatio, 2)
  // Setting the size resets the context. The scale therefore doesn't add up over layouts, and the
  // fill, font and alignment must be set again below.
  context.canvas.width = width * ratio
  context.canvas.height = height * ratio
  const grid = loaderDotGrid(context) // before the scale is set, which would apply to the hit test
  context.scale(ratio, ratio)
  context.fillStyle = 'rgb(236 236 236)'
  context.font = `600 24px ${getComputedStyle(context.canvas).fontFamily || 'sans-serif'}`
  context.textAlign = 'center'

  // A container 400 wide gets a pad of 144; from about 456 on it stays at 164.
  const padWidth = Math.min(width * 0.36, 164)
  const scale = padWidth / PAD.width
  const left = (width - padWidth) / 2
  const top = (height - PAD.height * scale) / 2 - 26
  const dots = grid.map(({ x, y, shade }) => {
    const angle = Math.random() * 2 * Math.PI
    const distance = Math.max(width, height) * (0.35 + 0.4 * Math.random())
    return {
      shade,
      delay: Math.random(),
      across: (x - PAD.x) / PAD.width,
      home: { x: left + (x - PAD.x) * scale, y: top + (y - PAD.y) * scale },
      start: { x: width / 2 + Math.cos(angle) * distance, y: height / 2 + Math.sin(angle) * distance },
    }
  })
  return { width, height, dots, cell: STEP * scale, baseline: top + PAD.height * scale + 50 }
}

interface Moment {
  seconds: number
  /** From 0 to 1. */
  leave: number
  isStill: boolean
}

function draw(
  context: CanvasRenderingContext2D,
  { width, height, dots, cell, baseline }: Scene,
  { seconds, leave, isStill }: Moment,
) {
  // Runs from -0.25 to 1.25 in 2.5 seconds. The pad spans 0 to 1, so the shine enters and leaves
  // beyond its edges.
  const shine = ((seconds * 0.6) % 1.5) - 0.25
  context.clearRect(0, 0, width, height)
  for (const { shade, delay, across, home, start } of dots) {
    // A dot with delay 0 is home after 0.7 s. One with delay 1 sets off at about 0.32 s and
    // arrives at about 1.02 s.
    const arrival = smooth(clamp(seconds / 0.7 - delay * 0.45))
    // Delay 0 is gone when `leave` reaches 2/3; delay 1 sets off at 1/3 and is gone at exactly 1.
    const departure = isStill ? 0 : smooth(clamp(leave * 1.5 - delay * 0.5))
    const settled = arrival * (1 - departure)
    const glow = isStill ? 0 : Math.exp(-((across - shine) ** 2) / 0.012)
    const side = cell * mix(0.28 + shade * 0.62, 0.92, glow)
    context.globalAlpha = mix(0.34 + shade * 0.66, 1, glow) * settled
    context.fillRect(
      mix(start.x, home.x, settled) - side / 2,
      mix(start.y, home.y, settled) - side / 2,
      side,
      side,
    )
  }
  context.globalAlpha = smooth(clamp((seconds - 0.5) / 0.4)) * (1 - leave)
  context.fillText('Brivalto', width / 2, baseline)
}

let dotGrid: { x: number; y: number; shade: number }[] | undefined

/** The points of a staggered grid that lie in the pad, lighter towards its top left. Computed once. */
function loaderDotGrid(context: CanvasRenderingContext2D) {
  if (dotGrid) return dotGrid
  const silhouette = new Path2D(GAME_PAD_SILHOUETTE)
  dotGrid = []
  for (let row = 0; row * STEP < PAD.height + 1; row++) {
    for (let column = 0; column * STEP < PAD.width + 1; column++) {
      // Odd rows are shifted by half a step.
      const x = PAD.x + (column + (row % 2) / 2) * STEP
      const y = PAD.y + row * STEP
      if (!context.isPointInPath(silhouette, x, y) || isInHole(x, y)) continue
      // 1.08 at the top left is cut to 1, and -0.02 at the bottom right is raised to 0.
      const shade = clamp(1.08 - ((x - PAD.x) / PAD.width) * 0.35 - ((y - PAD.y) / PAD.height) * 0.75)
      dotGrid.push({ x, y, shade })
    }
  }
  return dotGrid
}

/** The pad's stick and cross. */
function isInHole(x: number, y: number) {
  // A point 15 across and 3 down from the centre lies in an arm of the cross; one 10 across and 10
  // down lies in neither arm.
  const fromCross = [Math.abs(x - 188.7), Math.abs(y - 118.6)]
  return Math.hypot(x - 94.2, y - 120.4) < 13 || (Math.min(...fromCross) < 7 && Math.max(...fromCross) < 19.5)
}

function clamp(value: number) {
  return Math.min(Math.max(value, 0), 1)
}

/**
 * Eases in and out, for values from 0 to 1: 0.25 gives about 0.16, and 0.5 stays 0.5.
 */
function smooth(value: number) {
  return value * value * (3 - 2 * value)
}

function mix(from: number, to: number, share: number) {
  return from + (to - from) * share
}
