/*
 * Times the code, changes and assets panels of the built interface in a browser page, against a
 * daemon started for the run over a generated git workspace. One page passes through codePanel,
 * changesList and assetsPanel in that order, and the second relies on the Changes button and
 * filter box that the first leaves on screen. Short waits are timed by scripts inside the page.
 * Pauses are read from a trace of the main thread while an action runs, and the longest task
 * counts.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { mapConcurrent } from '../daemon/core/map-concurrent.ts'
import { startDaemon } from '../desktop/service/start-daemon.ts'
import { solidImage } from '../tests/support/media/sample-media.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Bench, Measurement } from './run.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

/**
 * The total includes the assets, so 15,000 scripts remain, and CHANGES has to stay within that
 * number. The two files large.js and line.js come on top.
 */
const FILES = 20_000
const ASSETS = 5000
const CHANGES = 10_000
const LINE = 'export const jump = (player, height = 12) => ({ ...player, state: "air" }) // up\n'

/** The code and assets panels in a project of 20,000 files, against the real service. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  const workspacePath = join(folder, 'game')
  await fillWorkspace(workspacePath)
  // Disposed when the function returns, which is after the finally block has stopped the daemon
  // that runs in this environment.
  using isolated = isolatedEnvironment()
  const daemon = await startDaemon({
    daemonEntry: fileURLToPath(new URL('../daemon/main.mjs', import.meta.url)),
    dataDirectory: join(folder, 'data'),
    token: 'bench',
    allowedOrigins: [],
    environment: isolated.environment,
    echo: false,
  })
  try {
    const service = daemon.runtime
    const send = (method: string, path: string, body: object) =>
      fetch(service.url + path, {
        method,
        headers: { authorization: `Bearer ${service.token}`, 'content-type': 'application/json' },
        body: JSON.stringify(body),
      })
    // Stored before the page opens, so that the interface starts with onboarding already skipped.
    await send('PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
    const { id } = (await (await send('POST', '/projects', { workspacePath, type: 'web-game' })).json()) as {
      id: string
    }
    // Scoped to the try block, so the interface is closed before the finally block stops the
    // service behind it.
    await using app = await openBuiltInterface()
    const { page } = await app.openPage(`#/projects/${id}`, { service })
    await page.locator('.chat-input [role="textbox"]').waitFor()
    // Lets work that follows the first display settle, so that it does not count towards the first
    // timing.
    await page.waitForTimeout(2000)
    return [...(await codePanel(page, id)), ...(await changesList(page)), ...(await assetsPanel(page))]
  } finally {
    // The data directory lies inside the folder, so the daemon has to stop before the folder is
    // removed.
    await daemon.stop()
    await rm(folder, { recursive: true })
  }
}
export default bench

async function codePanel(page: Page, projectId: string): Promise<Measurement[]> {
  await findInPalette(page, 'Show Code')
  // The palette already shows the command, so the time starts at the choice and leaves out the
  // typing.
  const tree = await timeUntil(page, click('[role="option"]'), '[role="treeitem"]')

  await page.getByRole('button', { name: /^Changes/ }).waitFor()
  // A click looks its row up in the document and fails if the row is not there. Moving to the end
  // of the tree brings up the files at the root, line.js and large.js.
  await page.getByRole('tree').press('End')
  // The two seconds after the text appears belong to the traced action, so work that starts late
  // is caught too.
  const oneLine = await longestTask(page, async () => {
    await timeUntil(page, click('[aria-label="line.js"]'), '[aria-label="line.js"] .code-text')
    await page.waitForTimeout(2000)
  })
  // One action yields two results: longestTask returns the longest pause, and the time until the
  // text shows leaves through this variable.
  let readable = 0
  const reading = await longestTask(page, async () => {
    readable = await timeUntil(page, click('[aria-label="large.js"]'), '[aria-label="large.js"] .code-text')
    await page.locator('.code-keyword').first().waitFor()
    await scrollThrough(page, '.code-text')
  })

  // The same work as the filter's first step. The first of the two warms the service up.
  const listing = `(async () => {
    const start = performance.now()
    await (await fetch('/api/projects/${projectId}/files')).json()
    return performance.now() - start
  })()`
  await page.evaluate(listing)
  const reference = await page.evaluate<number>(listing)
  const filter = page.getByRole('searchbox', { name: 'Filter files' })
  // The script below inserts its text at the focus, so the field must have it first. The whole
  // word arrives as one edit, unlike the key by key typing in the other panels.
  await filter.focus()
  const typing = `document.execCommand('insertText', false, 'part-77')`
  const filtered = await timeUntil(page, typing, '[role="treeitem"][aria-label^="part-77"]')
  await filter.fill('')
  // The filter's pause of 200 ms is taken off before the comparison: a measured 260 ms counts as
  // 60 ms.
  return [
    { what: 'Show the tree of 20,000 files', ours: tree, limit: 200 },
    {
      what: 'Filter them, after the pause',
      ours: filtered - 200,
      reference,
      referenceName: 'fetching the listing',
      limit: 1.5,
    },
    { what: 'Show a file of 256 KiB', ours: readable, limit: 100 },
    { what: 'Longest pause while it is coloured and scrolled', ours: reading, limit: 50 },
    { what: 'Longest pause for 256 KiB in one line', ours: oneLine, limit: 50 },
  ]
}

async function changesList(page: Page): Promise<Measurement[]> {
  await page.getByRole('button', { name: /^Changes/ }).click()
  // Loading the list stays outside the trace, which covers scrolling and searching.
  await page.locator('.git-changes[aria-busy="false"]').waitFor()
  const ours = await longestTask(page, async () => {
    await scrollThrough(page, '.git-changes')
    // Keys arrive 50 ms apart, so the list has to cope with a query that changes while it works.
    await page.getByRole('searchbox', { name: 'Filter files' }).pressSequentially('part-77', { delay: 50 })
  })
  return [{ what: 'Longest pause while scrolling and searching 10,000 changes', ours, limit: 50 }]
}

async function assetsPanel(page: Page): Promise<Measurement[]> {
  await findInPalette(page, 'Show Assets')
  await page.keyboard.press('Enter')
  await page.locator('.assets-grid img').first().waitFor()
  const ours = await longestTask(page, async () => {
    await scrollThrough(page, '.assets-view')
    await page.getByRole('searchbox', { name: 'Search assets' }).pressSequentially('tile-12', { delay: 50 })
  })

  // A new screen of thumbnails must leave a connection free for any other request.
  await page.getByRole('searchbox', { name: 'Search assets' }).fill('tile-4')
  // Gives the page a moment to request the new thumbnails, so that the health request competes
  // with them.
  await page.waitForTimeout(50)
  // Runs inside the page because the request has to share the browser's connections with the
  // thumbnails.
  const waited = await page.evaluate<number>(`(async () => {
    const start = performance.now()
    await fetch('/api/health')
    return performance.now() - start
  })()`)
  return [
    { what: 'Longest pause while scrolling and searching 5,000 assets', ours, limit: 50 },
    { what: 'A request while thumbnails load', ours: waited, limit: 100 },
  ]
}

/**
 * Stops with the command on offer but not yet chosen. The caller chooses it, by a timed click or
 * by Enter.
 */
async function findInPalette(page: Page, command: string) {
  await page.keyboard.press('Control+k')
  await page.keyboard.type(command)
  await page.getByRole('option', { name: command }).waitFor()
}

/**
 * Builds source text for a script in the page. The selector ends up between single quotes, so it
 * may contain double quotes but no single ones.
 */
const click = (selector: string) => `document.querySelector('${selector}').click()`

/** From a script in the page until the frame that shows an element has been drawn. */
function timeUntil(page: Page, script: string, selector: string) {
  // The clock runs in the page, so the round trip from Node is not counted. At least one frame
  // passes before the first check. A frame callback runs before its frame is painted, so the
  // closing timeout moves the end past that paint. Nothing here limits the wait for the element.
  return page.evaluate<number>(`(async () => {
    const start = performance.now()
    ${script}
    do await new Promise(requestAnimationFrame)
    while (!document.querySelector('${selector}'))
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  })()`)
}

/**
 * Takes the single longest task and not the sum: tasks of 12, 48 and 30 ms give 48.
 */
async function longestTask(page: Page, action: () => Promise<unknown>) {
  return Math.max(...taskDurations(await traceMainThread(page, action)))
}

/** In 60 jumps, each to rows that have not been drawn yet. */
function scrollThrough(page: Page, selector: string) {
  // The height is read again at each step because it may change as rows are drawn. At a height of
  // 600,000 the first jump goes to 10,000, and the last asks for 600,000, which the browser cuts
  // to the furthest position. The second frame callback runs after the first frame has been
  // painted.
  return page.evaluate(`(async () => {
    const list = document.querySelector('${selector}')
    for (let step = 1; step <= 60; step++) {
      list.scrollTop = (list.scrollHeight * step) / 60
      await new Promise(requestAnimationFrame)
      await new Promise(requestAnimationFrame)
    }
  })()`)
}

/**
 * Commits the whole workspace and then overwrites 10,000 scripts, which leaves exactly those as
 * uncommitted changes.
 */
async function fillWorkspace(workspace: string) {
  // Many paths share a folder, and the recursive option keeps mkdir from failing on one that
  // exists.
  const write = (paths: string[], content: string | Buffer) =>
    mapConcurrent(paths, 32, async (path) => {
      await mkdir(dirname(join(workspace, path)), { recursive: true })
      await writeFile(join(workspace, path), content)
    })
  const numbered = (length: number, path: (at: number) => string) =>
    Array.from({ length }, (_, at) => path(at))
  // The environment holds nothing but PATH, so without HOME git finds no personal configuration,
  // and the commit takes its identity from these arguments. Automatic garbage collection is off,
  // so none runs beside the measurements. A failing command throws and ends the bench.
  const git = (...args: string[]) =>
    execFileSync(
      'git',
      ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.test', '-c', 'gc.auto=0', ...args],
      {
        cwd: workspace,
        env: { PATH: process.env.PATH },
        stdio: 'ignore',
      },
    )
  // Spreads 15,000 scripts over 150 folders, 100 in each. Number 150 is back in module-0, as
  // part-150.js.
  const scripts = numbered(FILES - ASSETS, (at) => `src/module-${at % 150}/part-${at}.js`)
  // A line has 81 characters, all ASCII, so 3,236 whole lines fit and make 262,116 bytes, just
  // under 256 KiB.
  const large = LINE.repeat(Math.floor(262_144 / LINE.length))
  await write(scripts, LINE)
  await write(
    numbered(ASSETS, (at) => `art/set-${at % 50}/tile-${at}.png`),
    await solidImage(512, 512).png().toBuffer(),
  )
  await write(['large.js'], large)
  // The replacement is as long as the six characters it removes, so both files have the same size.
  // The comment has to go together with the line break, or it would swallow the rest of the single
  // line.
  await write(['line.js'], large.replaceAll('// up\n', ';     '))
  git('init')
  git('add', '.')
  git('commit', '-m', 'First')
  // Must follow the commit. Doubling the line gives each of these files one added line.
  await write(scripts.slice(0, CHANGES), LINE + LINE)
}
