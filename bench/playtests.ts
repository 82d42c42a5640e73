/*
 * Measures the desktop playtest driver against Playwright, with one browser executable and one
 * canvas page served from this process. Opening and capturing are timed in alternating rounds.
 * After that the page's own frame counter compares the driver's session with a headed window, and
 * repeated opening and closing shows how much resident memory this process gains. The global
 * object that the page defines ties the parts together: its snapshot gives the mean frame time and
 * its reset starts a new count.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { chromium } from 'playwright-core'
import { DEFAULT_VIEWPORT, type GameUseRequest, type GameUseSnapshot } from '#shared/game/playtest.ts'
import { closeServer, listen } from '../daemon/core/http/loopback.ts'
import { DesktopPlaytestDriver } from '../desktop/game/playtest-driver/index.ts'
import { findBrowser } from '../desktop/platform/chromium/find-program.ts'
import { ChromiumPartitions } from '../desktop/platform/chromium/partitions.ts'
import { startDisplay } from '../tests/support/desktop.ts'
import type { Bench } from './run.ts'
import { median } from './support/timing.ts'

const ROUNDS = 11
const SESSIONS = 100
const FRAME_COUNT_TIME = 3000
/**
 * Mean milliseconds per frame since the last reset: 180 frames in 3000 ms give 16.7. The same text
 * is built into the page's snapshot and evaluated directly by `visibleFrameTime`, so both sides
 * compute one formula.
 */
const FRAME_TIME = '(performance.now() - since) / frames'
/**
 * `frames` and `since` must stay `var` globals of the page, because `FRAME_TIME` is also evaluated
 * from outside the script.
 */
const GAME = `<body style="margin: 0"><canvas id="canvas" width="1280" height="720"></canvas><script>
  const pen = canvas.getContext('2d')
  var frames = 0, since = performance.now()
  requestAnimationFrame(function draw() {
    pen.fillStyle = 'hsl(' + frames++ + ' 80% 50%)'
    pen.fillRect((frames * 7) % 1200, (frames * 13) % 640, 80, 80)
    requestAnimationFrame(draw)
  })
  __BRIVALTO_PLAYTEST__ = { snapshot: () => ${FRAME_TIME}, reset: () => ((frames = 0), (since = performance.now())) }
</script>`

/** The shell's playtest driver beside Playwright, with the same browser and page. */
const bench: Bench = async () => {
  // Disposal runs in reverse order: the partitions close first, then the server, and the folder
  // that the partitions use is removed last.
  await using stack = new AsyncDisposableStack()
  const folder = stack.adopt(await mkdtemp(join(tmpdir(), 'brivalto-bench-')), (path) =>
    rm(path, { recursive: true, force: true, maxRetries: 5 }),
  )
  const server = stack.adopt(
    createServer((_, response) => response.setHeader('content-type', 'text/html').end(GAME)),
    closeServer,
  )
  const url = await listen(server, 0)
  const executable = findBrowser(process.env)!
  const partitions = new ChromiumPartitions(
    { executable, environment: process.env, proxy: { mode: 'direct' } },
    folder,
  )
  stack.defer(() => partitions.close())
  const driver = new DesktopPlaytestDriver({ partitions })
  const snapshot = async (request: GameUseRequest) =>
    ((await driver.request(request)) as { snapshot: GameUseSnapshot }).snapshot
  const open = () => snapshot({ operation: 'open', target: { runtime: 'web', url } })

  const ours = { open: [] as number[], capture: [] as number[] }
  // A clone, so that the two sides do not push into the same arrays.
  const theirs = structuredClone(ours)
  {
    // The block ends this browser before the frame and memory measurements, which it would
    // otherwise disturb.
    await using browser = await chromium.launch({ executablePath: executable })
    for (let round = 0; round < ROUNDS; round++) {
      const { sessionId } = await timed(ours.open, open)
      await delay(200)
      await timed(ours.capture, () => driver.request({ operation: 'capture', sessionId }))
      // The driver's session ends before Playwright's turn, and Playwright's page closes before
      // the next round, so the two pages do not draw at the same time.
      driver.close()
      await delay(200)
      const page = await timed(theirs.open, async () => {
        const opened = await browser.newPage({ viewport: DEFAULT_VIEWPORT })
        await opened.goto(url)
        // The driver's `open` returns a snapshot, so the reference also has to get an answer from
        // the game before its time counts.
        await opened.evaluate('__BRIVALTO_PLAYTEST__.snapshot()')
        return opened
      })
      await delay(200)
      await timed(theirs.capture, () => page.screenshot({ type: 'jpeg', quality: 80 }))
      await page.close()
      await delay(200)
    }
  }

  const { sessionId } = await open()
  // The reset drops the frames drawn during loading, so the state read after the wait covers about
  // `FRAME_COUNT_TIME` alone.
  const actions = [
    { type: 'bridge', method: 'reset' } as const,
    { type: 'wait', milliseconds: FRAME_COUNT_TIME } as const,
  ]
  const hidden = (await snapshot({ operation: 'act', sessionId, actions })).gameState as number
  driver.close()
  const visible = await visibleFrameTime(executable, url)

  const before = await settledMemory()
  for (let session = 0; session < SESSIONS; session++) {
    await open()
    driver.close()
  }
  // Resident memory can also shrink between the two readings, and that counts as no growth.
  const grown = Math.max(0, (await settledMemory()) - before)

  const referenceName = 'playwright-core'
  return [
    {
      what: 'Opening a playtest session',
      ours: median(ours.open),
      reference: median(theirs.open),
      referenceName,
      limit: 1.2,
    },
    {
      what: 'A capture with its analysis',
      ours: median(ours.capture),
      reference: median(theirs.capture),
      referenceName,
      limit: 1.5,
    },
    {
      what: 'A frame of a hidden game',
      ours: hidden,
      reference: visible,
      referenceName: 'a visible window',
      limit: 1 / 0.9,
    },
    { what: `What ${SESSIONS} sessions leave in the shell`, ours: grown, unit: 'MB', limit: 20 },
  ]
}
export default bench

async function visibleFrameTime(executablePath: string, url: string) {
  using display = await startDisplay()
  await using browser = await chromium.launch({
    executablePath,
    headless: false,
    env: { ...process.env, DISPLAY: display.name },
  })
  const page = await browser.newPage({ viewport: DEFAULT_VIEWPORT })
  await page.goto(url)
  // Lets the window finish starting before the count is reset.
  await delay(1000)
  await page.evaluate('__BRIVALTO_PLAYTEST__.reset()')
  await delay(FRAME_COUNT_TIME)
  return await page.evaluate<number>(FRAME_TIME)
}

async function settledMemory() {
  await delay(1000)
  // `gc` appears only in contexts created after the flag is set, so it is fetched from a new
  // context and not from this one.
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  await delay(500)
  return process.memoryUsage.rss() / 2 ** 20
}

/**
 * Adds the duration to `times` and passes the result on. Work that rejects leaves no entry, and
 * its error reaches the caller.
 */
async function timed<Result>(times: number[], work: () => Promise<Result>) {
  const start = performance.now()
  const result = await work()
  times.push(performance.now() - start)
  return result
}
