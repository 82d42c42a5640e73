/*
 * Checks that no control lies where the system's window buttons are or where a press would drag
 * the window. For each system the page is put into that system's desktop shell, and the top of the
 * window is probed point by point in several layouts. Each round of the loop ends on the project's
 * page with the sidebar shown again, because the next round starts from there.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'
import { openProjectWindow } from '../support/project-window.ts'
import { enterDesktop } from './settings/settings-window.ts'

const app = sharedInterface()

/** What the shell of each system tells the page, and where that system's own buttons lie in a window 1000 px wide. */
const SYSTEMS = {
  Windows: {
    bridge: `platform: 'win32', integratedTitleBar: true, windowControls: {
      minimize: async () => {}, toggleMaximize: async () => {}, close: async () => {},
      state: async () => ({ maximized: false }), onState: () => () => {},
    }`,
    buttons: { left: 862, right: 1000, top: 0, bottom: 32 },
  },
  macOS: {
    bridge: `platform: 'darwin', integratedTitleBar: true`,
    buttons: { left: 13, right: 69, top: 13, bottom: 29 },
  },
}
type Buttons = (typeof SYSTEMS)['macOS']['buttons']

/** The controls of which a part lies under the window's buttons, or moves the window when it is pressed. */
function unreachableControls(page: Page, buttons: Buttons) {
  // The function runs in the page and cannot see this module's variables, so the buttons' area is
  // handed over as an argument.
  return page.evaluate((buttons) => {
    // The right and bottom edges are outside, so areas that merely touch do not overlap.
    const contains = (area: Buttons, x: number, y: number) =>
      x >= area.left && x < area.right && y >= area.top && y < area.bottom
    // As in the browser, each area adds to those before it in the document, or takes from them.
    const dragAreas = [...document.querySelectorAll('body *')].flatMap((element) => {
      // Elements without a region of their own compute to `none` and have no say, and neither do
      // hidden ones.
      const region = getComputedStyle(element).getPropertyValue('-webkit-app-region')
      const counts = region !== 'none' && element.checkVisibility({ visibilityProperty: true })
      return counts ? [{ drags: region === 'drag', area: element.getBoundingClientRect() }] : []
    })
    // The last area that holds the point decides: a `no-drag` button that comes after its `drag`
    // header is free, while the header around it still drags.
    const isTaken = (x: number, y: number) =>
      contains(buttons, x, y) || dragAreas.findLast(({ area }) => contains(area, x, y))?.drags

    const taken = new Set<string>()
    // Probes every third pixel of the top 60, at 1, 4, 7 and so on, so a control is found even if
    // only a small part of it is taken.
    for (let x = 1; x < innerWidth; x += 3) {
      for (let y = 1; y < 60; y += 3) {
        // The shell's own buttons and drag strip are passed over, or they would hide the control
        // that lies beneath them.
        const [top] = document
          .elementsFromPoint(x, y)
          .filter((element) => !element.closest('.window-controls, .window-drag-region'))
        const control = top?.closest<HTMLElement>('button, a, input, [role=tab]')
        if (control && isTaken(x, y)) taken.add(control.ariaLabel ?? control.innerText)
      }
    }
    // Names instead of elements, since only plain data comes back from the page. The set keeps a
    // control that is hit at many points from being listed twice.
    return [...taken]
  }, buttons)
}

test('the window’s own buttons and its drag areas leave every control free', async () => {
  // The width has to stay 1000, because the button areas in `SYSTEMS` are measured for it.
  const { page, service, project } = await openProjectWindow(app, {
    page: { viewport: { width: 1000, height: 640 } },
  })
  for (const { bridge, buttons } of Object.values(SYSTEMS)) {
    await enterDesktop(page, service, bridge)
    // Polls, since the layout may still be moving after a click.
    const isAllFree = () => expect.poll(() => unreachableControls(page, buttons)).toEqual([])

    await page.getByRole('button', { name: 'Play in a window' }).waitFor()
    await isAllFree()
    await page.getByRole('button', { name: 'Hide projects' }).click()
    await isAllFree()
    await page.getByRole('button', { name: 'Show projects' }).click()

    await page.locator('.project-name').click()
    await page.getByRole('menuitem', { name: 'Plugins' }).click()
    const panel = page.getByRole('dialog', { name: 'Plugins' })
    await panel.waitFor()
    await isAllFree()
    await panel.getByRole('button', { name: 'Close' }).click()

    await page.evaluate(() => location.assign('#/'))
    await page.getByRole('button', { name: 'Collapse sidebar' }).click()
    await isAllFree()
    await page.getByRole('button', { name: 'Expand sidebar' }).click()
    await isAllFree()
    // The next system's round begins by waiting for a button of the project's page.
    await page.evaluate((id) => location.assign(`#/projects/${id}`), project.id)
  }
})
