/*
 * Measures the plugins page in a built interface against a service whose market answers are
 * replaced in the browser. One page goes through the steps in a fixed order, because routes and
 * loaded code stay for the steps after. The code in the first load is read before the plugins page
 * is opened, and the installed list comes last, since it silences the market for good. Where
 * routes overlap, Playwright asks the one added last.
 */
import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sampleListing } from '../tests/interface/plugins/sample-listing.ts'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import type { Bench, Measurement } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { loadedKilobytes, openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

const LISTED = 2000
const STEPS = 100
const ROUNDS = 5
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)
const LISTING = '**/plugin-market?*'
const PICTURES = '**/plugin-market/images?*'

const bench: Bench = async () => {
  await using app = await openBuiltInterface()
  await using service = await startBenchService()
  await service.send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const { page } = await app.openPage('#/', { service })
  await page.locator('.sidebar-account').waitFor()
  const listing = JSON.stringify(sampleListing(LISTED))
  await page.route(LISTING, (route) => route.fulfill({ body: listing, contentType: 'application/json' }))
  let hanging = 0
  // Counts a picture's request and never answers it, so it keeps hanging.
  await page.route(PICTURES, () => hanging++)

  const atHome = await loadedKilobytes(page, /discover-rail|plugin-capabilities/)
  const rows: Measurement[] = [
    { what: 'Plugins page code in the first load', ours: atHome, unit: 'kB', limit: 0 },
    await measureShelves(page),
    await measureTyping(page),
  ]
  // Starts the page and the count afresh, so that requests from the measurements above are left
  // out. The second of waiting gives further pictures the time to be asked for.
  await page.reload()
  hanging = 0
  await page.locator('.plugin-card').first().waitFor()
  await page.waitForTimeout(1000)
  rows.push({ what: 'Connections that hanging pictures take', ours: hanging, unit: 'requests', limit: 3 })
  rows.push(await measureStepping(page))

  await using plugin = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  const source = { type: 'directory', path: await writePlugin(plugin.path) }
  const preview = await service.send('/plugin-sources/inspect', { source })
  // Installing passes on the digest from the inspection, so the two requests have to come in this
  // order.
  const { digest } = (await preview.json()) as { digest: string }
  await service.send('/plugin-sources/install', { source, digest })
  return [...rows, await measureInstalled(page)]
}
export default bench

/** From the start of the listing's request to the first frame with cards. */
async function measureShelves(page: Page): Promise<Measurement> {
  const shelved: number[] = []
  const fetched: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // Leaving the page takes the cards away; otherwise the loop below would end at once on the old
    // ones.
    await page.evaluate(`location.assign('#/projects')`)
    await page.locator('.projects-page').waitFor()
    // The timings are cleared so that `find` meets this round's request and not an earlier one.
    shelved.push(
      await page.evaluate<number>(`(async () => {
        performance.clearResourceTimings()
        location.assign('#/plugins')
        while (!document.querySelector('.plugin-card')) await new Promise(requestAnimationFrame)
        const request = performance.getEntriesByType('resource').find(({ name }) => name.includes('/plugin-market?'))
        return performance.now() - request.startTime
      })()`),
    )
    fetched.push(
      await page.evaluate<number>(`(async () => {
        const start = performance.now()
        await (await fetch('/api/plugin-market?locale=en')).json()
        return performance.now() - start
      })()`),
    )
  }
  // Of 70 ms for the shelves, 20 are set against the reference; 40 ms would count as 0.
  return {
    what: '2,000 plugins on their shelves, beyond 50 ms',
    ours: Math.max(0, Math.min(...shelved) - 50),
    reference: Math.min(...fetched),
    referenceName: 'fetch and parse',
    limit: 1.5,
  }
}

/** From the end of the installed list's answer to the first frame with its rows. */
async function measureInstalled(page: Page): Promise<Measurement> {
  // An empty handler leaves a request unanswered, so the rows have to appear without the market or
  // the updates.
  for (const silent of [LISTING, '**/plugin-store/updates*']) await page.route(silent, () => {})
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await page.evaluate(`location.assign('#/projects')`)
    await page.reload()
    await page.locator('.projects-page').waitFor()
    // The list may have been asked for more than once since the reload, so `findLast` takes the
    // latest request.
    times.push(
      await page.evaluate<number>(`(async () => {
        location.assign('#/plugins?tab=installed')
        while (!document.querySelector('.installed-row')) await new Promise(requestAnimationFrame)
        const request = performance.getEntriesByType('resource').findLast(({ name }) => name.includes('/plugin-store/plugins'))
        return performance.now() - request.responseEnd
      })()`),
    )
  }
  return { what: 'Installed after its answer, with a silent market', ours: Math.min(...times), limit: 100 }
}

async function measureTyping(page: Page): Promise<Measurement> {
  const search = page.getByLabel('Search plugins')
  await search.focus()
  const tasks = taskDurations(
    await traceMainThread(page, () => page.keyboard.type('plugin 19', { delay: 80 })),
  )
  return { what: 'Longest task while searching 2,000 plugins', ours: Math.max(...tasks), limit: 50 }
}

async function measureStepping(page: Page): Promise<Measurement> {
  // Added after the counting route and so asked first. Screenshots now get a picture and other
  // images a 404, instead of hanging.
  await page.route(PICTURES, (route) =>
    route.request().url().includes('role=screenshot')
      ? route.fulfill({ body: PIXEL, contentType: 'image/png' })
      : route.fulfill({ status: 404 }),
  )
  await page.reload()
  await page.locator('.plugin-card').first().click()
  const addresses = new Set<string>()
  for (let step = 0; step < STEPS; step++) {
    const title = await page.locator('.plugin-page-heading h1').textContent()
    addresses.add((await page.locator('.plugin-screenshots img').getAttribute('src'))!)
    await page.keyboard.press('ArrowRight')
    // The old title's dialog has to be gone before the next step, which could otherwise read the
    // same plugin again.
    await page.getByRole('dialog', { name: title!, exact: true }).waitFor({ state: 'detached' })
  }
  // An address that still loads is decoded and counted; a released one rejects, which `allSettled`
  // lets pass. The fragment makes the address differ from the one that the page has shown.
  const ours = await page.evaluate<number>(`
    Promise.allSettled(${JSON.stringify([...addresses])}.map((src) => Object.assign(new Image(), { src: src + '#again' }).decode()))
      .then((results) => results.filter(({ status }) => status === 'fulfilled').length)`)
  return {
    what: 'Screenshot addresses left after stepping through 100 plugins',
    ours,
    unit: 'addresses',
    limit: 0,
  }
}
