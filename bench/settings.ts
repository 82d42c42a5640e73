/*
 * Drives the built interface in a browser page against a real service, and measures how much
 * Settings code loads and how long the page works on large lists. All measurements share one page
 * and run in a set order. The loading checks come first, because visiting the later sections would
 * load the very code they look for. Routes replaced by one measurement stay replaced for those
 * after it.
 */
import type { Page } from 'playwright-core'
import { localDate, summarizeUsage } from '#shared/models/usage-stats.ts'
import { goToSettings, sampleUsage } from '../tests/interface/settings/settings-window.ts'
import type { Bench, Measurement } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { loadedKilobytes, openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

const USAGE_ROWS = 50_000
const MODELS = 2000
const FRAME = 1000 / 60
const ROUNDS = 7

const bench: Bench = async () => {
  await using app = await openBuiltInterface()
  await using service = await startBenchService()
  // Sent before the page opens, so that it finds the first set-up already skipped.
  await service.send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const { page } = await app.openPage('#/', { service })
  await page.locator('.sidebar-account').waitFor()
  // With a limit of 0, any amount above nothing is reported as missed.
  const atHome = await loadedKilobytes(page, /settings-nav-back|sendEnterHint/)
  await goToSettings(page, 'general')
  await page.locator('.project-location-path').waitFor()
  const inGeneral = await loadedKilobytes(page, /usage-heatmap|authInterrupted/)
  return [
    { what: 'Settings code in the first load', ours: atHome, unit: 'kB', limit: 0 },
    { what: 'Provider and usage code that General loads', ours: inGeneral, unit: 'kB', limit: 0 },
    await measureRangeChange(page),
    await measureCatalogue(page),
    ...(await measureModelList(page)),
  ]
}
export default bench

async function measureRangeChange(page: Page): Promise<Measurement> {
  const report = sampleUsage(USAGE_ROWS)
  // The page gets the same report that "summarizeUsage" is timed on below, so both work on equal
  // rows.
  await page.route('**/api/usage', (route) => route.fulfill({ json: report }))
  await goToSettings(page, 'usage')
  await page.locator('.usage-totals').waitFor()
  // The script's value is a promise, which "evaluate" awaits. A timeout set inside an animation
  // frame runs after that frame's drawing, so the trace includes the rendering.
  const chooseRange = (at: number) =>
    page.evaluate(`document.querySelectorAll('.usage [role=radio]')[${at}].click()
      new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))`)

  const changes: number[] = []
  const sums: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // Going back to the first range stays outside the trace, so each round measures the same
    // change.
    await chooseRange(0)
    const tasks = taskDurations(await traceMainThread(page, () => chooseRange(2)))
    changes.push(tasks.reduce((sum, duration) => sum + duration, 0))
    const start = performance.now()
    summarizeUsage(report, 'all', localDate(Date.now()))
    sums.push(performance.now() - start)
  }
  // The fastest round counts, less one frame of about 16.7 ms. A change of 40 ms leaves 23.3 ms;
  // beside a summary of 20 ms that is a ratio of 1.17, within 1.5. Less than a frame counts as 0.
  return {
    what: 'A change of range over 50,000 usage rows, beyond one frame',
    ours: Math.max(0, Math.min(...changes) - FRAME),
    reference: Math.min(...sums),
    referenceName: 'summarizeUsage',
    limit: 1.5,
  }
}

/** From the end of the provider list's answer to the frame that shows its rows. */
async function measureCatalogue(page: Page): Promise<Measurement> {
  // A handler that neither answers nor continues leaves the request pending, which is how these
  // two never answer.
  await page.route(/\/api\/(agent-runtimes|plugin-market)/, () => {})
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await goToSettings(page, 'general')
    await page.locator('.project-location-path').waitFor()
    // Old resource timings are cleared first, or "find" would return the answer of an earlier
    // round. "responseEnd" and "performance.now()" count from the same origin within the page, so
    // their difference is the time since the answer arrived.
    times.push(
      await page.evaluate<number>(`(async () => {
        performance.clearResourceTimings()
        location.assign('#/settings/providers')
        while (!document.querySelector('.provider-row')) await new Promise(requestAnimationFrame)
        await new Promise((drawn) => setTimeout(drawn))
        const answer = performance.getEntriesByType('resource').find(({ name }) => name.includes('/api/settings/providers'))
        return performance.now() - answer.responseEnd
      })()`),
    )
  }
  return {
    what: 'The catalogue after the provider list’s answer, while the market and the coding agents never answer',
    ours: Math.min(...times),
    unit: 'ms',
    limit: 100,
  }
}

async function measureModelList(page: Page): Promise<Measurement[]> {
  const provider = {
    id: 'many',
    name: 'Many',
    configured: true,
    enabled: true,
    status: 'connected',
    methods: [],
    capabilities: ['language'],
  }
  const models = Array.from({ length: MODELS }, (_, at) => ({
    provider: 'many',
    id: `model-${at}`,
    name: `Model ${at}`,
    visible: true,
  }))
  await page.route('**/api/settings/providers*', (route) => route.fulfill({ json: [provider] }))
  await page.route('**/api/settings/models/providers/many/models{,/visibility}', (route) => {
    // A request without a body, such as one for the list, sets the first model to visible; a
    // switch sends its own value. Both are answered with all 2,000 models.
    models[0]!.visible = route.request().postDataJSON()?.visible ?? true
    return route.fulfill({ json: { models } })
  })
  // The routes above only affect new requests, so the page has to load again to see the made-up
  // provider.
  await page.reload()
  await page.getByRole('button', { name: 'Manage Many' }).click()
  const [search, first] = [
    page.locator('.model-section').getByRole('searchbox'),
    page.locator('.model-list-row label').first(),
  ]
  const longestTask = async (action: () => Promise<unknown>) => {
    const longest: number[] = []
    // Each round gives its longest task and the best round counts: 62, 41 and 44 ms give 41,
    // within the limit of 50.
    for (let round = 0; round < 3; round++)
      longest.push(Math.max(...taskDurations(await traceMainThread(page, action))))
    return Math.min(...longest)
  }
  const searching = await longestTask(async () => {
    // This text occurs in 111 of the names: 19, 190 to 199 and 1900 to 1999. Clearing the field
    // lets the next round start from the full list.
    await search.pressSequentially('del 19')
    await search.clear()
  })
  const switching = await longestTask(async () => {
    // The wait starts together with the click, so a quick answer can't be missed.
    await Promise.all([page.waitForResponse(/visibility/), first.click()])
    await page.locator('.model-list[aria-busy=false]').waitFor()
  })
  return [
    { what: 'The longest task while searching 2,000 models', ours: searching, unit: 'ms', limit: 50 },
    { what: 'The longest task while switching one of 2,000 models', ours: switching, unit: 'ms', limit: 50 },
  ]
}
