/*
 * Runs the refresh loop in a browser page with a run that stays pending until the test calls
 * `finish()`, so requests made meanwhile can be counted through `window.runs`. A second page of
 * the same context supplies the change that comes from another window.
 */
import { expect, test } from 'vitest'
import { openInterface } from '../support/browser.ts'

test('a refresh follows every change once, from any window, and never runs twice at a time', async () => {
  await using app = await openInterface()
  const { page } = await app.openPage('kit.html')
  const other = await page.context().newPage()
  await other.goto(page.url())
  await page.bringToFront()
  await page.evaluate(`(async () => {
    const { startRefreshLoop } = await import('/client/refresh-loop.js')
    window.runs = 0
    window.stop = startRefreshLoop(() => {
      window.runs += 1
      return new Promise((resolve) => (window.finish = resolve))
    })
  })()`)
  const runs = (count: number) => page.waitForFunction(`window.runs === ${count}`)
  await runs(1)

  // Five requests during run 1 must add up to one follow-up: the count goes to 2, not 6.
  await page.evaluate(`for (let i = 0; i < 5; i++) window.dispatchEvent(new Event('focus')); finish()`)
  await runs(2)
  await page.evaluate(`finish()`)
  await other.evaluate(
    `import('/client/models-changed.js').then(({ notifyModelsChanged }) => notifyModelsChanged())`,
  )
  await runs(3)
  await page.evaluate(`stop(); finish(); window.dispatchEvent(new Event('focus'))`)
  expect(await page.evaluate('window.runs')).toBe(3)
})
