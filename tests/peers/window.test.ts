import { expect, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'
import { PROJECT_NAME, startPeers } from './harness.ts'
import { CLAUDE_CODE, CODEX } from './tools.ts'

const app = sharedInterface()
const GAME = '<h1></h1><script>document.querySelector("h1").textContent = 1 + 2 + " foxes"</script>'

test('a person with only Codex gets to a playing game, then changes its permissions and adds an account', async () => {
  const peers = await startPeers([CODEX], { signsIn: true })
  const { page, errors } = await app.openPage('#/', { service: peers.service })
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByText('Codex', { exact: true }).click()
  await page.getByRole('button', { name: 'Start making' }).click()

  peers.script({ calls: [CODEX.shell(`echo '${GAME}' > index.html`)] }, { text: 'Click the fox.' })
  await page.getByRole('button', { name: /Web game/ }).click()
  await page.getByRole('textbox').fill('A fox game')
  await page.keyboard.press('Enter')
  await page.locator('.turn').getByText('Click the fox.').waitFor()
  await page.frameLocator('iframe').getByText('3 foxes').waitFor()
  await page.getByText(PROJECT_NAME).first().waitFor()

  await page.keyboard.press('Control+,')
  await page.getByRole('button', { name: 'Agents' }).click()
  await page.getByRole('button', { name: 'Manage Codex' }).click()
  await page.getByText('Works freely in the project’s folder').click()
  await page.getByText('Use full access only').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Add an account' }).click()
  await page.getByRole('textbox', { name: 'Account name' }).fill('Work')
  await page.keyboard.press('Enter')
  await page.getByText('The sign-in page is open in your browser.').waitFor()
  await page.getByRole('button', { name: 'Back to app' }).click()

  peers.script({ calls: [CODEX.askingShell!('touch ../outside')] }, { text: 'Left alone.' })
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Go outside')
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'Permission' }).getByText('May I?').waitFor()
  await page.getByRole('button', { name: 'Deny' }).click()
  await page.locator('.turn').getByText('Left alone.').waitFor()
  await page
    .getByRole('button', { name: /account/i })
    .last()
    .click()
  await page.locator('.agent-account-menu').getByText('Work').waitFor()
  expect(errors.filter((error) => !error.includes('404'))).toEqual([]) // the project has no cover yet
})

test('"Retry" after a failure of the vendor goes on in the same native session', async () => {
  const peers = await startPeers([CLAUDE_CODE])
  const chat = await peers.converse(CLAUDE_CODE)
  peers.script({ text: 'The fox is red.' })
  await chat.turn('Choose a colour')
  peers.script({ status: 400, error: 'Your credit balance is too low' })
  await chat.turn('Make a fox')

  const { page } = await app.openPage(`#/projects/${chat.project.id}`, { service: peers.service })
  peers.script({ text: 'Done.' })
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.locator('.turn').getByText('Done.').waitFor()
  for (const text of ['The fox is red.', 'Make a fox']) expect(peers.lastRequest()).toContain(text)
  expect(peers.lastRequest()).not.toContain('<conversation-handoff>')
})
