/*
 * Measures the longest main-thread task while a large spreadsheet is scrolled down, scrolled
 * across and typed into. The table is written into the project's folder before the page opens,
 * then the script goes through the interface to the cell editor. The three measurements run one
 * after the other on this page, so each starts where the one before left off.
 */
import type { Page } from 'playwright-core'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { filledTable, writeTableCanvas } from '../tests/support/canvas/canvas-files.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { openBuiltInterface } from './support/built-interface.ts'
import { taskDurations, traceMainThread } from './support/page-work.ts'

const TYPED = 'a sword of ice'

/** The spreadsheet editor on the largest table: 1,000 rows and 100 columns. */
const bench: Bench = async () => {
  await using service = await startBenchService()
  await service.send('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const project = (await (await service.send('/projects', { name: 'Bench' })).json()) as ProjectRecord
  await writeTableCanvas(project.workspacePath, filledTable(1000, 100))

  await using app = await openBuiltInterface()
  const { page } = await app.openPage(`#/projects/${project.id}`, { service })
  await page.getByRole('tab', { name: 'Canvas' }).click()
  await page.getByText('1.1', { exact: true }).click()
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await page.locator('.canvas-cell-editor').waitFor()
  // Leaves time for the work of opening the editor, which would otherwise fall into the first
  // trace.
  await page.waitForTimeout(1500)

  // Covers only the work itself: the trace ends when its promise resolves, so what the page does
  // later is not measured.
  const longestTask = async (work: () => Promise<unknown>) =>
    Math.max(...taskDurations(await traceMainThread(page, work)))
  return [
    {
      what: 'Longest pause while scrolling down 1,000 rows',
      ours: await longestTask(() => scrollToEnd(page, 'scrollTop')),
      limit: 50,
    },
    {
      what: 'Longest pause while scrolling across 100 columns',
      ours: await longestTask(() => scrollToEnd(page, 'scrollLeft')),
      limit: 50,
    },
    {
      what: 'Longest pause while typing into a cell',
      ours: await longestTask(() => page.keyboard.type(TYPED)),
      limit: 50,
    },
  ]
}
export default bench

/** 300 pixels a frame, as in a fast flick. */
function scrollToEnd(page: Page, offset: 'scrollTop' | 'scrollLeft'): Promise<void> {
  // The browser limits an offset to the end of the content, so a step that changes nothing means
  // that the end is reached. With a limit of 700 the offsets are 300, 600 and 700, and the next
  // step resolves. Each step waits for a frame, so the page has to draw the places in between. The
  // promise is created in the page, and `evaluate` waits for it.
  return page.evaluate(`new Promise((resolve) => {
    const grid = document.querySelector('.canvas-spreadsheet .canvas-table-scroll')
    const step = () => {
      const before = grid.${offset}
      grid.${offset} += 300
      if (grid.${offset} === before) resolve()
      else requestAnimationFrame(step)
    }
    step()
  })`)
}
