/*
 * Measures the desktop application's Browser panel: the time between frames, the time from a click
 * to its picture, and what a still or hidden page costs. A script put into the window records in
 * `drawn` when the panel draws and in `pressed` when the mouse goes down, and the other functions
 * read these globals. They therefore work only after `OBSERVE` has run. The load comes from the
 * operating system's counters for the panel's processes.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { browseTo, openNewProject, startSite } from '../tests/support/browser-panel.ts'
import { startApplication, startDisplay } from '../tests/support/desktop.ts'
import type { Bench } from './run.ts'
import { median } from './support/timing.ts'

const SECONDS = 4
const CLICKS = 21
const TEXT = `<p>${'A line of a reference page, with <a href="/">a link</a> in it. '.repeat(300)}`
/**
 * The first page never stops moving. The second changes only when it is pressed, so a frame it
 * sends without a press is one too many.
 */
const PAGES = {
  '/moving': `<title>Moving</title><style>@keyframes roll { to { translate: 0 -400px } } p { animation: roll 3s linear infinite }</style>${TEXT}`,
  '/still': `<title>Still</title>${TEXT}<script>onmousedown = () => (document.body.style.background = 'hsl(' + Math.random() * 360 + ' 80% 80%)')</script>`,
}
/** Notes when the panel draws and when it is pressed, and gives its page 1280 × 800. */
const OBSERVE = `globalThis.drawn = []
  const draw = ImageBitmapRenderingContext.prototype.transferFromImageBitmap
  ImageBitmapRenderingContext.prototype.transferFromImageBitmap = function (...given) { draw.apply(this, given); drawn.push(performance.now()) }
  addEventListener('mousedown', ({ timeStamp }) => { globalThis.pressed = timeStamp; drawn.length = 0 }, true)
  document.head.insertAdjacentHTML('beforeend', '<style>.browser-page { flex: none; width: 1280px; height: 800px }</style>')`

/** The Browser panel on Chromium, under Xvfb. It reads "/proc", so it needs Linux. */
const bench: Bench = async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  await using site = await startSite(PAGES)
  using display = await startDisplay()
  await using app = await startApplication(folder.path, display)
  const window = await app.window()
  await openNewProject(window)
  await window.evaluate(OBSERVE)

  await browseTo(window, `${site.url}/still`)
  // The canvas takes this width once the panel has drawn the page at its new size. Before that,
  // frames would be of another size.
  await window.locator('.browser-page canvas[width="1280"]').waitFor()
  const still = await watch(window, folder.path)
  const click = await clickToPicture(window)
  await browseTo(window, `${site.url}/moving`)
  const moving = await watch(window, folder.path)
  // Another tab hides the panel while its page goes on moving, so frames or load measured now are
  // spent on something that nobody sees.
  await window.getByRole('tab', { name: 'Game' }).click()
  const hidden = await watch(window, folder.path)
  return [
    { what: 'Between two frames at 1280 × 800', ours: (SECONDS * 1000) / moving.frames, limit: 1000 / 30 },
    { what: 'From a click to its picture', ours: click, limit: 80 },
    {
      what: 'Frames sent for a still or hidden page',
      ours: still.frames + hidden.frames,
      unit: 'frames',
      limit: 0,
    },
    { what: 'Processor time of its browser, still page', ours: still.load, unit: '% of a core', limit: 3 },
    { what: 'The same, hidden page that moves', ours: hidden.load, unit: '% of a core', limit: 3 },
  ]
}
export default bench

/**
 * Counts frames and processor time over the same four seconds. A tick is a hundredth of a second,
 * so ticks per second are already per cent of one core: 12 ticks in 4 seconds are 3 %.
 */
async function watch(window: Page, folder: string) {
  await delay(3000) // the page and a browser that has just started settle
  // Empties the array in place, as the replaced drawing function keeps pushing to this one.
  await window.evaluate('drawn.length = 0')
  const before = processorTicks(folder)
  await delay(SECONDS * 1000)
  return {
    frames: await window.evaluate<number>('drawn.length'),
    load: (processorTicks(folder) - before) / SECONDS,
  }
}

async function clickToPicture(window: Page) {
  const { x, y } = (await window.locator('.browser-page canvas').boundingBox())!
  const times: number[] = []
  for (let click = 0; click < CLICKS; click++) {
    // Four pixels in, the click falls into the margin that browsers give a page, not on one of its
    // links.
    await window.mouse.click(x + 4, y + 4)
    await delay(600) // longer than a double click
    // Pressing the mouse empties `drawn`, so its first entry is the first picture after the press.
    // Event time stamps and `performance.now()` count from the same origin, which lets them be
    // subtracted. Without a picture in time the result is NaN.
    times.push(await window.evaluate<number>('drawn[0] - pressed'))
  }
  return median(times)
}

/** Hundredths of a second that the panel's browser has used, in all its processes. */
function processorTicks(folder: string) {
  // `ww` keeps `ps` from cutting long command lines, in which the folder's path could get lost.
  // The equals signs leave out the headings, so that each line begins with a process id, which
  // `parseInt` reads.
  const processes = execFileSync('ps', ['-axww', '-o', 'pid=,args=']).toString().split('\n')
  // The command's name in a `stat` file stands in parentheses and may contain spaces, so the
  // fields are counted from behind it. What follows starts with field 3, the state, so 11 and 12
  // are fields 14 and 15: the time spent in user mode and in the kernel.
  return processes
    .filter((line) => line.includes(folder) && line.includes('brivalto-browser'))
    .flatMap((line) =>
      readFileSync(`/proc/${parseInt(line)}/stat`, 'utf8')
        .split(') ')[1]!
        .split(' ')
        .slice(11, 13),
    )
    .reduce((sum, ticks) => sum + Number(ticks), 0)
}
