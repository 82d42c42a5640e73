import sharp from 'sharp'
import { expect, test } from 'vitest'
import { localDate } from '#shared/models/usage-stats.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { startTestService } from '../../support/test-service.ts'
import { goToSettings, openSettings, sampleUsage } from './settings-window.ts'

const app = sharedInterface()

test('without usage there is nothing to share; with it, ranges switch without a request', async () => {
  const { page } = await openSettings(app, 'usage', { service: await startTestService() })
  await page.getByText('No usage yet.').waitFor()
  expect(await page.getByRole('button', { name: 'Share' }).isDisabled()).toBe(true)

  let reads = 0
  await page.route('**/api/usage', (route) => (reads++, route.fulfill({ json: sampleUsage() })))
  await page.evaluate(() => localStorage.setItem('brivalto:usage-color', 'constructor'))
  await page.reload()
  const marked = () => page.locator('.is-in-range').count()
  await expect.poll(marked).toBe(30)
  expect(await page.getByRole('region', { name: 'By project' }).getByRole('listitem').count()).toBe(8)
  expect(await page.getByRole('region', { name: 'By model' }).textContent()).toMatch(
    /<b>long.*Custom|Custom.*<b>long/,
  )
  for (const [name, days] of [
    ['7 days', 7],
    ['All', 0],
  ] as const) {
    await page.getByRole('radio', { name }).click()
    expect(await marked()).toBe(days)
  }
  expect(reads).toBe(1)

  await page.getByRole('button', { name: 'Share' }).click()
  expect(await page.getByRole('radio', { name: 'Blue' }).isChecked()).toBe(true)
  await page.getByRole('radio', { name: 'Pink' }).click()
  expect(await page.evaluate(() => localStorage.getItem('brivalto:usage-color'))).toBe('pink')
  expect(await accessibilityProblems(page, '.usage-share')).toEqual([])
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.getByRole('button', { name: 'Copy image' }).click()
  await page.getByText('Image copied').waitFor()
  expect(await page.evaluate(async () => (await navigator.clipboard.read())[0]!.types)).toEqual(['image/png'])
})

test.for(['en-US', 'zh-CN'])(
  'the three cards are saved at twice their size, no text over another, in %s',
  async (locale) => {
    const { page } = await openSettings(app, 'general', { service: await startTestService(), locale })
    await page.route('**/api/usage', (route) => route.fulfill({ json: sampleUsage() }))
    await goToSettings(page, 'usage')
    await page.locator('.usage .settings-group-actions > .ui-button').click()
    const dialog = page.getByRole('dialog')
    const sizes = { landscape: [2400, 1280], portrait: [2160, 2880], strip: [2400, 840] }
    for (const [at, [layout, size]] of Object.entries(sizes).entries()) {
      await dialog.getByRole('radio').nth(at).click()
      const saving = page.waitForEvent('download')
      await dialog.locator('.ui-button-primary').click()
      const download = await saving
      expect(download.suggestedFilename()).toBe(`brivalto-usage-${layout}-${localDate(Date.now())}.png`)
      const { width, height } = await sharp(await download.path()).metadata()
      expect([width, height]).toEqual(size)

      const overlapping = await dialog.locator('svg text').evaluateAll((texts) => {
        // A line's box is about twice as tall as its letters.
        const boxes = texts
          .map((text) => text.getBoundingClientRect())
          .map(({ x, y, width, height }) => new DOMRect(x, y + height / 4, width, height / 2))
        const covers = (one: DOMRect, other: DOMRect) =>
          one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom
        return texts
          .filter((_, at) => boxes.some((box, other) => other !== at && covers(box, boxes[at]!)))
          .map((text) => text.textContent)
      })
      expect(overlapping).toEqual([])
    }
  },
)
