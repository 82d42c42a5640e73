/*
 * Works through the agent settings in a page and checks the outcome both in what the page shows
 * and in what the service or the disk holds. Each test starts its own service and home folder
 * through `openWithCodex`, so accounts and switches don't carry over, while the browser is shared.
 */
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { installFakeCli, startWithCodex } from '../../outside-agents/fake-cli.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { enterDesktop, openSettings } from './settings-window.ts'

const app = sharedInterface()
const params = { runtimeId: 'codex-cli' } as const

async function openWithCodex(path: string) {
  const { service, home } = await startWithCodex()
  // Asks the service anew on each call, so it can be polled. Codex is expected at index 1 of the
  // list.
  const codex = async () => (await service.call('GET /agent-runtimes'))[1]!
  return { ...(await openSettings(app, path, { service })), service, home, codex }
}

test('an installed agent is turned on and set up, and a missing one is pointed at its program', async () => {
  const { page, home, codex } = await openWithCodex('agents')
  await page.getByRole('switch', { name: 'Use Codex' }).click()
  await expect.poll(codex).toMatchObject({ enabled: true })

  await page.getByRole('button', { name: 'Manage Codex' }).click()
  await page.getByText('Use full access only in projects you trust.').waitFor()
  await page.getByText('Project folder', { exact: false }).first().click()
  // The warning belongs to full access, so choosing the project folder has to take it away.
  await page.getByText('Use full access only in projects you trust.').waitFor({ state: 'detached' })
  expect(await codex()).toMatchObject({ permissionMode: ':workspace' })
  expect(await accessibilityProblems(page)).toEqual([])

  await page.getByRole('button', { name: 'Back to Agents' }).click()
  await page.getByRole('button', { name: 'Set up Claude Code' }).click()
  await page.getByRole('alert').getByText('Claude Code isn’t installed.').waitFor()
  const program = page.getByRole('textbox', { name: 'Program' })
  // A bare command name is refused because the path must be absolute, and the typed text has to
  // stay in the field for correction.
  await program.fill('claude')
  await program.press('Enter')
  await page.getByRole('alert').getByText('The executable path must be absolute').waitFor()
  expect(await program.inputValue()).toBe('claude')
  const { path } = await installFakeCli(join(home, 'elsewhere/claude'))
  // The quotes around the path have to be dropped, or it would not count as absolute. The switch
  // that appears next shows that the program was accepted.
  await program.fill(`"${path}"`) // as Windows copies it
  await program.press('Enter')
  await page.getByRole('switch', { name: 'Identify as Brivalto' }).waitFor()
})

test('accounts are added, signed in, imported, ordered, renamed and deleted', async () => {
  const { page, service, home, codex } = await openWithCodex('agents/codex-cli')
  // Holds back the answer with the account list until `listed.resolve()`, so the page can be seen
  // while it still waits.
  const listed = Promise.withResolvers<void>()
  await page.route('**/codex-cli/profiles', (route) => listed.promise.then(() => route.fallback()))
  await enterDesktop(page, service, 'openExternal: async (url) => calls.push(url)')
  const profiles = () => service.call('GET /agent-runtimes/:runtimeId/profiles', { params })
  const shownNames = () => page.locator('.coding-agent-accounts strong').allTextContents()
  const choose = async (account: string, item: string) => {
    await page.getByRole('button', { name: `Actions for ${account}` }).click()
    await page.getByRole('menuitem', { name: item }).click()
  }
  const name = page.getByRole('textbox', { name: 'Account name' })

  // Before the list has come, the new account would show alone.
  await page.getByRole('button', { name: 'Add an account', disabled: true }).waitFor()
  listed.resolve()
  await page.getByRole('button', { name: 'Add an account' }).click()
  await name.fill('Work')
  await name.press('Enter')
  await page.getByText('The sign-in page is open in your browser.').waitFor()
  expect(await page.evaluate('calls')).toEqual(['https://example.test/login'])

  await page.getByRole('button', { name: 'Add an account' }).click()
  await name.fill('Old')
  await page.getByText('Import an existing configuration folder').click()
  await mkdir(join(home, 'old'))
  await page.getByRole('textbox', { name: 'Configuration folder' }).fill(join(home, 'old'))
  // Names match by substring unless `exact` is set, so "Add" alone would also find "Add an
  // account".
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await choose('Old', 'Move up')
  // Old was added after Work, so one move up swaps the two. The "Default" badge sits inside the
  // same element as the name, hence the joined "System defaultDefault".
  await expect.poll(shownNames).toEqual(['System defaultDefault', 'Old', 'Work'])
  await choose('Old', 'Edit')
  // Filling the field would work without focus, so the focus is checked on its own: editing has to
  // put the cursor in the name.
  await expect.poll(() => name.evaluate((input) => input === document.activeElement)).toBe(true)
  await name.fill('Home')
  await name.press('Enter')
  await expect.poll(shownNames).toEqual(['System defaultDefault', 'Home', 'Work'])

  // Work is at index 2 now that Old, renamed to Home, stands before it. Its directory is kept here
  // because it is needed again after the account is gone.
  const work = (await profiles())[2]!
  await page.getByTitle(work.directory).click()
  await expect.poll(shownNames).toEqual(['System default', 'Home', 'WorkDefault'])
  await choose('Work', 'Delete Work')
  await page.getByText('Deleting Work removes its folder and its sign-in.').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  // Work was the default when it was deleted, so the default has to fall back to the system
  // account.
  await expect.poll(shownNames).toEqual(['System defaultDefault', 'Home'])
  expect([(await codex()).defaultProfileId, existsSync(work.directory)]).toEqual(['system', false])
})
