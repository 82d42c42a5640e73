/*
 * Walks through the settings window as a whole instead of testing one section's controls. The
 * first test visits the addresses in SECTIONS one after another, checks each in light and dark,
 * and gathers what it finds in one list, so a single failure names all the affected sections. The
 * second follows the shortcuts, menus and links that lead into settings and checks the heading,
 * the marked navigation entry and the page that "Back to app" returns to.
 */
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { startTestService } from '../../support/test-service.ts'
import { goToSettings, openSettings, sampleUsage } from './settings-window.ts'

const app = sharedInterface()

/** Each address below "#/settings/", and something that shows only once it has loaded. */
const SECTIONS = {
  general: '.project-location-path',
  appearance: '.theme-tile',
  agents: '.settings-agent-row',
  'agents/brivalto': '.settings-detail-mark',
  'agents/instructions': 'textarea',
  'agents/codex-cli': '.coding-agent-accounts .settings-row',
  providers: '.provider-row',
  'web-search': '.ui-radio-group',
  usage: '.usage-breakdown',
  network: '.ui-segmented',
  connections: '.settings-row',
  'mcp-server': '.settings-row',
  account: '.settings-row',
  about: '.settings-changelog-content li',
  billing: '.settings-row',
}

test('every section is accessible in both appearances, and shows its Chinese texts uncut at 800 px', async () => {
  const service = await startTestService()
  const viewport = { width: 800, height: 700 }
  // Starting on billing, the last of SECTIONS, makes the first step of the loop a real change of
  // section. Otherwise the old content would not go away and the wait for it to be hidden would
  // time out.
  const { page, errors } = await openSettings(app, 'billing', { service, locale: 'zh-CN', viewport })
  await page.route('**/api/usage', (route) => route.fulfill({ json: sampleUsage() }))
  await page.addStyleTag({ content: '* { transition: none !important }' }) // or contrast is measured halfway
  const problems: string[] = []
  for (const [path, loaded] of Object.entries(SECTIONS)) {
    // Several sections share a selector such as ".settings-row". Holding on to the old main
    // element and waiting until it is gone keeps the next wait from being met by the section being
    // left.
    const before = await page.locator('main').elementHandle()
    await goToSettings(page, path)
    await before!.waitForElementState('hidden')
    await page.locator(`main ${loaded}`).first().waitFor()
    for (const colorScheme of ['light', 'dark'] as const) {
      await page.emulateMedia({ colorScheme })
      await page.locator(`html[data-appearance=${colorScheme}]`).waitFor()
      problems.push(
        ...(await accessibilityProblems(page)).map((problem) => `${path}, ${colorScheme}: ${problem}`),
      )
    }
    // A text counts as cut when its content is more than 1 px wider than its box: 121 in 120
    // passes, 122 is reported. Boxes of 0 or 1 px are skipped, which leaves out inline elements
    // and texts hidden at that size. Elements with a title are exempt.
    const cut = await page
      .locator('.page-sheet *:not([title], svg, svg *)')
      .evaluateAll((elements) =>
        elements
          .filter(({ scrollWidth, clientWidth }) => clientWidth > 1 && scrollWidth > clientWidth + 1)
          .map(({ textContent }) => textContent.slice(0, 40)),
      )
    problems.push(...cut.map((text) => `${path}, cut: ${text}`))
  }
  expect(problems).toEqual([])
  expect(errors).toEqual([])
})

test('every way in leads to its section, and the way back to the page it came from', async () => {
  const { page, prompt } = await openProjectWindow(app)
  const projectUrl = page.url()
  const heading = (name: string) => page.getByRole('heading', { level: 1, name, exact: true }).waitFor()
  const navigation = page.getByRole('navigation', { name: 'Settings sections' })
  const current = () => navigation.locator('[aria-current=page]').allTextContents()

  await page.keyboard.press('Control+,')
  await heading('General')
  for (const name of ['Network', 'Agents']) await navigation.getByRole('button', { name }).click()
  await page.getByText('Instructions for every project').click()
  await heading('Agent instructions')
  // The instructions page has no entry of its own, so its parent stays marked.
  expect(await current()).toEqual(['Agents'])
  await page.goBack()
  await heading('Agents')
  // Although several sections were visited, this leaves settings in one step and lands on the
  // project, not on the section before.
  await navigation.getByRole('button', { name: 'Back to app' }).click()
  await prompt.waitFor()
  expect(page.url()).toBe(projectUrl)

  await page.keyboard.press('Control+k')
  await page.keyboard.type('Web Search')
  await page.getByRole('option', { name: 'Web Search' }).click()
  await heading('Web Search')
  await goToSettings(page, 'agents/agent.nobody')
  await heading('Agent not found')
  await goToSettings(page, 'billing')
  await heading('Billing')
  // Billing can be reached by address but marks no entry in the navigation.
  expect(await current()).toEqual([])
  await page.getByText('This version of Brivalto has no account service.').waitFor()

  await page.evaluate(() => location.assign('#/'))
  await page.locator('.sidebar-account').click()
  await page.getByRole('menuitem', { name: 'About Brivalto' }).click()
  await page.getByText('This build sends no usage data').waitFor()
  expect(await page.getByRole('navigation', { name: 'Project links' }).count()).toBe(0)
  await page.getByRole('button', { name: 'View getting started' }).click()
  await page.locator('.onboarding').waitFor()
})
