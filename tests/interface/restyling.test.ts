/*
 * Opens a dialog over a project window, appends small elements while the browser records a trace,
 * and reads from the trace how many elements were styled in each pass. The largest pass has to
 * stay small, whatever kind of element came in and wherever it was put.
 */
import { expect, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'
import { solidImage } from '../support/media/sample-media.ts'
import { openProjectWindow, showPanel } from '../support/project-window.ts'

const app = sharedInterface()

interface Trace {
  traceEvents: { name: string; args: { elementCount?: number } }[]
}

/** One selector with `:has()` or `:last-child` can make the browser style the whole window anew for each change. */
test('the browser styles hardly more than an element that comes into the page', async () => {
  const picture = await solidImage(30, 20).png().toBuffer()
  const { page } = await openProjectWindow(app, { files: { 'hero.png': picture } })
  await showPanel(page, 'Assets')
  await page.locator('.assets-grid .ui-media').click()
  await page.getByRole('dialog').locator('img').waitFor()

  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['devtools.timeline'] })
  await page.evaluate(() => {
    for (const place of ['.ui-dialog footer', '.project-body', '#root'])
      for (const kind of ['span', 'button', 'input', 'summary']) {
        document.querySelector(place)!.append(document.createElement(kind))
        // Reading a box makes the browser style and lay out at once. Without it, several appends
        // could share one pass.
        document.body.getBoundingClientRect()
      }
  })
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as Trace
  const styled = traceEvents.flatMap(({ name, args }) =>
    name === 'UpdateLayoutTree' ? (args.elementCount ?? 0) : [],
  )
  // Three places times four kinds give 12 forced passes. This also keeps the next check
  // meaningful, as `Math.max()` of an empty list is -Infinity and would pass.
  expect(styled.length).toBeGreaterThanOrEqual(12)
  expect(Math.max(...styled)).toBeLessThan(50)
})
