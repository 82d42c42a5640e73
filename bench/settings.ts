import type { Page } from 'playwright-core'
import { localDate, summarizeUsage } from '#shared/models/usage-stats.ts'
import { goToSettings, sampleUsage } from '../tests/interface/settings/settings-window.ts'
import type { Bench, Measurement } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

const USAGE_ROWS = 50_000
const FRAME = 1000 / 60
const ROUNDS = 7

const bench: Bench = async () => {
  await using app = await openBuiltInterface()
  await using service = await startBenchService()
  await service.send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const { page } = await app.openPage('#/', { service })
  await page.locator('.sidebar-account').waitFor()
  const atHome = await loadedKilobytes(page, /settings-nav-back|sendEnterHint/)
  await goToSettings(page, 'general')
  await page.locator('.project-location-path').waitFor()
  const inGeneral = await loadedKilobytes(page, /usage-heatmap|authInterrupted/)
  return [
    { what: 'Settings code in the first load', ours: atHome, unit: 'kB', limit: 0 },
    { what: 'Provider and usage code that General loads', ours: inGeneral, unit: 'kB', limit: 0 },
    await measureRangeChange(page),
  ]
}
export default bench

/** The size of the scripts loaded so far that contain `marker`: a class name or text key of the code in question. */
async function loadedKilobytes(page: Page, marker: RegExp) {
  const urls = await page.evaluate<string[]>(
    `performance.getEntriesByType('resource').map(({ name }) => name)`,
  )
  const scripts = await Promise.all(
    urls.filter((url) => url.endsWith('.js')).map(async (url) => (await fetch(url)).text()),
  )
  return scripts.filter((script) => marker.test(script)).join('').length / 1000
}

async function measureRangeChange(page: Page): Promise<Measurement> {
  const report = sampleUsage(USAGE_ROWS)
  await page.route('**/api/usage', (route) => route.fulfill({ json: report }))
  await goToSettings(page, 'usage')
  await page.locator('.usage-totals').waitFor()
  const chooseRange = (at: number) =>
    page.evaluate(`document.querySelectorAll('.usage [role=radio]')[${at}].click()
      new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))`)

  const changes: number[] = []
  const sums: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await chooseRange(0)
    const tasks = taskDurations(await traceMainThread(page, () => chooseRange(2)))
    changes.push(tasks.reduce((sum, duration) => sum + duration, 0))
    const start = performance.now()
    summarizeUsage(report, 'all', localDate(Date.now()))
    sums.push(performance.now() - start)
  }
  return {
    what: 'A change of range over 50,000 usage rows, beyond one frame',
    ours: Math.max(0, Math.min(...changes) - FRAME),
    reference: Math.min(...sums),
    referenceName: 'summarizeUsage',
    limit: 1.5,
  }
}
