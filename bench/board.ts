/*
 * Measures a large board in a real browser: how long it takes to open, the longest main-thread
 * task while it is dragged, typed into, panned and zoomed, how many nodes typing draws again, and
 * how many pictures opening fetches. The board is written to the project's folder before the page
 * loads, and a bare flow with as many boxes gives the reference for opening. The steps share one
 * page and build on each other, so their order matters: counters are read or cleared between
 * actions that would otherwise add to them.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import type { CanvasAsset } from '#shared/canvas/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { boardFile, node, nodeRef } from '../tests/support/canvas/canvas-boards.ts'
import { canvasFolder } from '../tests/support/canvas/canvas-store.ts'
import { solidImage } from '../tests/support/media/sample-media.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

/**
 * A quarter of the nodes are pictures, each with its own asset, so `PICTURES` has to stay `NODES`
 * / 4. The texts of the results repeat these numbers by hand.
 */
const NODES = 2000
const PICTURES = 500
const COLUMNS = 50
const FRAMES = 60
/** Long enough for the autosave and the draft that follow an action, which are measured with it. */
const AFTERMATH = 1200

/**
 * Fills rows of 50 from the left: node 51 is the second of the second row, at x 480 and y 460.
 * 2,000 nodes make 40 rows.
 */
const placeOf = (at: number) => ({ x: (at % COLUMNS) * 480, y: Math.floor(at / COLUMNS) * 460 })

/** A board of 2,000 nodes, of which 500 show pictures, in the built interface on the real service. */
const bench: Bench = async () => {
  await using service = await startBenchService()
  await using app = await openBuiltInterface()
  const project = await createLargeBoard(service)
  const { page } = await app.openPage('about:blank', { service })
  const bare = await bareOpeningTime(page)

  const { page: board } = await app.openPage(`#/projects/${project.id}`, { service })
  // React looks for the hook of its developer tools while it loads, so the hook has to be there
  // before the page's scripts. The page is already open by now, hence the reload.
  await board.addInitScript(COUNT_DRAWN_VIEWS)
  await board.reload()
  await board.getByText('This board is empty').waitFor()
  // A set of addresses, so a picture that is requested twice counts once. Listening begins while
  // the empty board is shown, before any picture of the large one is needed.
  const fetched = new Set<string>()
  board.on('request', (request) => request.url().includes('/files/raw') && fetched.add(request.url()))
  const opening = await openingTime(board)
  await delay(AFTERMATH)
  // Taken now, because dragging and panning bring other nodes into view, whose pictures would be
  // added to the set.
  const fetchedAtFirst = fetched.size

  // The wait belongs to the traced action. Without it the trace would end before the work that an
  // action leaves behind, and its pauses would be missed.
  const longest = async (action: () => Promise<unknown>) =>
    Math.max(...taskDurations(await traceMainThread(board, () => action().then(() => delay(AFTERMATH)))))
  const note = board.locator('.react-flow__node[data-id="n1"]')
  const dragging = await longest(async () => {
    await note.locator('.canvas-node-label').hover({ position: { x: 60, y: 10 } })
    await board.mouse.down()
    await board.mouse.move(1100, 300, { steps: FRAMES })
    await board.mouse.up()
  })
  await note.getByRole('textbox').first().click()
  // The click may have drawn nodes of its own. This empties only the ids: the hook still knows the
  // details it has seen, so a node is counted again only when React commits it with a new
  // `nodeDetails` object.
  await board.evaluate('drawnViews.clear()')
  const typing = await longest(() => board.keyboard.type('The fox jumps twice.', { delay: 60 }))
  const drawn = await board.evaluate<number>('drawnViews.size')

  // Wheel events go to whatever lies under the pointer, so it leaves the note that was just typed
  // into.
  await board.mouse.move(600, 850)
  const panning = await longest(() => turnWheel(board, 40, 30))
  // Held from here on, so a step that needs the plain wheel has to come before this one.
  await board.keyboard.down('Control')
  const zooming = await longest(() => turnWheel(board, 0, 6).then(() => turnWheel(board, 0, -6)))

  return [
    {
      what: 'Open a board of 2,000 nodes',
      ours: opening,
      reference: bare,
      referenceName: 'bare @xyflow/react',
      limit: 1.5,
    },
    { what: 'Longest pause while panning it', ours: panning, limit: 50 },
    { what: 'Longest pause while zooming it', ours: zooming, limit: 50 },
    { what: 'Longest pause while dragging a node', ours: dragging, limit: 50 },
    { what: 'Longest pause while typing into a node', ours: typing, limit: 50 },
    { what: 'Nodes drawn again by typing', ours: drawn, limit: 1, unit: 'nodes' },
    { what: 'Pictures fetched on opening, of 500', ours: fetchedAtFirst, limit: 6, unit: 'files' },
  ]
}
export default bench

/**
 * Uploads the pictures through the service, which assigns their ids, then writes the board file
 * that refers to them. Node 7, for example, shows `assets[1]` (7 >> 2) and takes its prompt from
 * node 6. The project starts on the empty board Main, so that opening Large can be timed as a step
 * of its own.
 */
async function createLargeBoard({ url, token, send }: Awaited<ReturnType<typeof startBenchService>>) {
  await send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const project = (await (
    await send('/projects', { name: 'Large', type: 'asset-canvas' })
  ).json()) as ProjectRecord
  const canvas = `/projects/${project.id}/canvas`
  const folder = canvasFolder(project.workspacePath)
  await folder.writeBoard([])

  const assets: CanvasAsset[] = []
  for (let at = 0; at < PICTURES; at++) {
    // Each picture has a colour of its own: red repeats after 250 pictures, but blue has then
    // risen by 125.
    const response = await fetch(`${url}${canvas}/assets?name=${at}.png&mediaType=image/png`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/octet-stream' },
      body: await solidImage(512, 512, `rgb(${at % 250}, 120, ${at >> 1})`)
        .png()
        .toBuffer(),
    })
    assets.push((await response.json()) as CanvasAsset)
  }
  // Every fourth node shows a picture, which the note before it describes.
  const nodes = Array.from({ length: NODES }, (_, at) =>
    at % 4 === 3
      ? node(`n${at}`, 'image', { assetId: assets[at >> 2]!.id, promptSource: nodeRef(`n${at - 1}`) })
      : node(`n${at}`, 'text', { text: `A knight, pose ${at}` }),
  ).map((each, at) => ({ ...each, position: placeOf(at) }))
  await folder.write('boards/large.json', { ...boardFile(nodes), id: 'large' })
  await folder.writeBoard([], {
    boards: [
      { id: 'main', name: 'Main' },
      { id: 'large', name: 'Large' },
    ],
  })
  await send(`${canvas}/boards/large/view`, { x: 40, y: 80, zoom: 0.6 }, 'PUT')
  return project
}

/** From `start` until a frame with nodes is painted. */
function timeUntilShown(page: Page, start: string): Promise<number> {
  // The clock runs inside the page, so the way between this process and the browser is not
  // counted. No node may be visible beforehand, or the wait would end at once. A callback of
  // `requestAnimationFrame` runs before its frame is painted, so further frames have to pass until
  // the nodes are on the screen.
  return page.evaluate(`(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const began = performance.now()
    ${start}
    while (!document.querySelector('.react-flow:not(.is-hidden) .react-flow__node[style*="visibility: visible"]')) await frame()
    await frame()
    await frame()
    return performance.now() - began
  })()`)
}

async function openingTime(page: Page) {
  await page.getByRole('button', { name: 'Board: Main' }).click()
  await page.locator('.canvas-chip-menu').getByText('Large').waitFor()
  // The menu is open before the timing starts, so only the choice itself is measured. Elements
  // come in document order, parents first, so the last one with exactly this text is the
  // innermost. It is kept as a global because `timeUntilShown` takes its start as source text.
  await page.evaluate(`globalThis.option = [...document.querySelectorAll('.canvas-chip-menu *')].findLast(
    ({ textContent }) => textContent === 'Large')`)
  return timeUntilShown(page, 'option.click()')
}

/** As many plain boxes, with the library's code already loaded, as ours is. */
async function bareOpeningTime(page: Page) {
  // Built in memory as one script that puts its exports on the global `bare`. Vite leaves
  // `process.env.NODE_ENV` alone in library builds, and a browser has no `process`, so it is
  // defined here, which also selects React's production code.
  const [{ output }] = (await build({
    configFile: false,
    logLevel: 'silent',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: `${import.meta.dirname}/support/bare-flow.js`, formats: ['iife'], name: 'bare' },
    },
  })) as [Rolldown.RolldownOutput]
  // Relies on the order of the output: the script first, then its styles.
  const [script, styles] = output as [Rolldown.OutputChunk, Rolldown.OutputAsset]
  await page.setContent('<div id="root" style="width: 990px; height: 800px"></div>')
  await page.addStyleTag({ content: String(styles.source) })
  await page.addScriptTag({ content: script.code })
  const places = Array.from({ length: NODES }, (_, at) => placeOf(at))
  return timeUntilShown(page, `bare.show(${JSON.stringify(places)})`)
}

/**
 * 60 turns about 16 ms apart, roughly a second of scrolling at 60 frames a second. With 40 and 30
 * the wheel travels 2,400 pixels across and 1,800 down.
 */
async function turnWheel(page: Page, x: number, y: number) {
  for (let frame = 0; frame < FRAMES; frame++) {
    await page.mouse.wheel(x, y)
    await delay(16)
  }
}

/** Collects in `drawnViews` the ids of the nodes whose view React gave new data, through the hook of its developer tools. */
const COUNT_DRAWN_VIEWS = `
  globalThis.drawnViews = new Set()
  const known = new WeakSet()
  globalThis.__REACT_DEVTOOLS_GLOBAL_HOOK__ = {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberRoot(_, { current }) {
      const visit = (fiber) => {
        for (; fiber; fiber = fiber.sibling) {
          const details = fiber.memoizedProps?.data?.nodeDetails
          if (details && !known.has(details)) drawnViews.add(fiber.return.memoizedProps.id)
          if (details) known.add(details)
          else if (fiber.child !== fiber.alternate?.child) visit(fiber.child)
        }
      }
      visit(current)
    },
  }
`
