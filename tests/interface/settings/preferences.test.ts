/*
 * Covers the preferences that a page keeps for itself and the rows that depend on the desktop
 * shell. The first test spoils the stored values, expects the defaults, then changes settings and
 * reloads to see them kept. The second gives the page a made-up bridge whose functions succeed,
 * refuse or fail in known ways, and steps through the rows in order. Some of those functions write
 * their name to a shared list, which is compared as a whole at the end, so adding or moving a step
 * there changes the expected list.
 */
import { realpath } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { choose, enterDesktop, goToSettings, openSettings } from './settings-window.ts'

const app = sharedInterface()

test('local preferences start from junk, apply at once and survive a reload', async () => {
  const { page, errors } = await openSettings(app, 'general', { service: await startTestService() })
  // Lists what is switched on or selected, in page order. An element's label comes first, then its
  // bold title, then its whole text, so a row's explanation does not get into the list when it has
  // a title.
  const chosen = () =>
    page
      .locator('main :is([aria-checked=true], .ui-select-value)')
      .evaluateAll((all) =>
        all.map((each) => each.ariaLabel ?? (each.querySelector('strong') ?? each).textContent),
      )
  await page.evaluate(() => {
    // Each value is JSON that breaks off inside a string, so parsing throws. The reload makes the
    // page read them afresh, and it must fall back to its defaults instead of failing.
    for (const key of [
      'open-to',
      'send-key',
      'language',
      'appearance',
      'palette',
      'plugin-theme',
      'chat-font',
    ])
      localStorage.setItem(`brivalto:${key}`, '{"junk')
  })
  await page.reload()
  await expect.poll(chosen).toEqual(['Home', 'System', 'Enter', 'Off', 'Notify when a run ends'])
  // Without a desktop bridge the rows for the operating system are left out.
  expect(await page.getByRole('region', { name: 'System' }).count()).toBe(0)

  await choose(page, 'Open to', 'Last project')
  await page.getByRole('radio', { name: 'Ctrl Enter' }).click()
  await page.getByText('Ctrl + Enter sends, Enter starts a new line.').waitFor()
  // Flips each switch whatever its state. The run notice was on and the sound off, so after the
  // reload the list ends in "Sound" alone.
  for (const control of await page.getByRole('switch').all()) await control.click()
  await page.reload()
  await expect.poll(chosen).toEqual(['Last project', 'System', 'Ctrl Enter', 'Off', 'Sound'])

  await goToSettings(page, 'appearance')
  // The arrow key moves the choice from Light to the next radio button, which is Dark.
  await page.getByRole('radio', { name: 'Light' }).press('ArrowRight')
  await page.getByRole('radio', { name: /^Warm/ }).click()
  await page.getByRole('radio', { name: 'Serif' }).click()
  const look = { appearance: 'dark', palette: 'warm', chatFont: 'serif' }
  // The attributes on the root element are checked before any reload, which shows that the changes
  // apply at once.
  expect(await page.evaluate('({ ...document.documentElement.dataset })')).toMatchObject(look)
  await page.reload()
  await expect.poll(chosen).toEqual(['Dark', 'Warm', 'Serif'])

  await goToSettings(page, 'general')
  await choose(page, 'Interface language', '简体中文')
  await page.getByRole('heading', { name: '通用' }).waitFor()
  expect(errors).toEqual([])
})

test('the rows of the desktop shell talk to its bridge', async () => {
  const service = await startTestService()
  // A temporary folder can lie behind a symbolic link, so its path is resolved before it is
  // compared with the text on the page.
  const folder = await realpath(await temporaryFolder())
  const { page } = await openSettings(app, 'general', {
    service,
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  // Builds source text, because the bridge is handed over as a string and runs in the page. The
  // function it describes notes its name in calls and then gives the result.
  const note = (name: string, result = 'undefined') => `async (value) => (calls.push('${name}'), ${result})`
  // The folder picker answers "/" first and the real folder next. Background running and the logs
  // folder reject, and usage data accepts the first call with initialize but rejects a later
  // change. Zoom remembers its value and fires a resize event, as a page would see after a real
  // zoom.
  await enterDesktop(
    page,
    service,
    `platform: 'darwin',
    selectProjectDirectory: async () => (globalThis.folders ??= ['/', ${JSON.stringify(folder)}]).shift(),
    notifications: { permission: async () => 'not-determined', requestPermission: async () => 'denied', openSettings: ${note('settings')} },
    backgroundRunning: { get: async () => true, set: () => Promise.reject(new Error('No tray.')) },
    gpuFallback: { get: async () => ({ disabled: true }), set: async (disabled) => ({ disabled }) },
    restartApp: ${note('restart')},
    zoom: { get: () => globalThis.zoom ?? 1.33, set: (zoom) => ((globalThis.zoom = zoom), dispatchEvent(new Event('resize'))) },
    openLogsDirectory: () => Promise.reject(new Error('It is gone.')),
    updateUsageData: (enabled, initialize) => (initialize ? Promise.resolve(enabled) : Promise.reject(new Error())),
    updates: { onState: (listener) => ((globalThis.report = listener), () => {}), check: ${note('check')}, download: ${note('download')}, install: ${note('install')} }`,
  )
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const toggle = (name: string) => page.getByRole('switch', { name })
  const alert = (text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor()

  await press('Change')
  await page.getByRole('alert').waitFor() // the root of a file system is refused
  await press('Change')
  await page.getByText(folder).waitFor()
  await press('Use default')
  await page.getByText(service.dataDirectory).waitFor()
  await toggle('Notify me about agent work').click()
  // Turning the notices back on meets a permission that is not yet decided and a request that is
  // denied, after which the button to the system settings is used.
  await toggle('Notify me about agent work').click()
  await press('Open System Settings')
  await toggle('Keep running').click()
  await alert('No tray.')
  // The bridge rejected the change, so the switch must show the old state again.
  expect(await toggle('Keep running').isChecked()).toBe(true)
  await press('Turn back on')
  await press('Restart now')
  expect(await accessibilityProblems(page)).toEqual([])

  await goToSettings(page, 'appearance')
  await page.getByRole('combobox', { name: 'Zoom' }).click()
  // The bridge reports a zoom of 1.33, which is listed as 133% in its proper place between 125%
  // and 150%.
  expect((await page.getByRole('option').allTextContents()).join(' ')).toBe(
    '80% 90% 100% 110% 125% 133% 150%',
  )
  await page.getByRole('option', { name: '125%' }).click()
  await page.getByRole('combobox').filter({ hasText: '125%' }).waitFor()

  await goToSettings(page, 'about')
  await press('Open logs folder')
  await alert('Could not open the logs folder: It is gone.')
  await toggle('Send usage data and crash reports').click()
  await alert('Could not save the usage data preference.')
  expect(await toggle('Send usage data').isChecked()).toBe(true)

  const availableRelease = { version: '9.0.0', notes: 'Levels *load* faster.' }
  // Calls the listener that the page registered through onState. A whole state is sent each time,
  // so any step can be shown without a real update.
  const report = (status: object) =>
    page.evaluate(`report(${JSON.stringify({ currentVersion: '0.0.1', availableRelease, status })})`)
  await press('Check for updates')
  await report({ type: 'available', version: '9.0.0' })
  // The asterisks of the release notes are gone because they are rendered as Markdown.
  await page.getByText('Levels load faster.').waitFor()
  await press('Download update')
  await report({ type: 'downloading', version: '9.0.0', percent: 40 })
  await page.getByRole('progressbar', { name: 'Downloading update (40%)' }).waitFor()
  await report({ type: 'ready', version: '9.0.0' })
  await press('Restart to update')
  const failure = {
    phase: 'download',
    code: 'network',
    retry: 'download',
    detail: 'ENOTFOUND',
    dataSafe: true,
  }
  await report({ type: 'error', title: 'No connection', message: 'The download failed.', ...failure })
  // The failure names download as the step to retry, which is why "download" appears a second time
  // at the end of calls.
  await press('Try again')
  // It says so for two seconds only.
  await Promise.all([page.getByRole('button', { name: 'Copied' }).waitFor(), press('Copy details')])
  // Reading the clipboard needs the permission given when the window was opened.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(
    'Brivalto 0.0.1\nUpdate download/network\nENOTFOUND',
  )
  expect(await accessibilityProblems(page)).toEqual([])
  await press('Network settings')
  await page.getByRole('heading', { name: 'Network' }).waitFor()
  expect(await page.evaluate('calls')).toEqual([
    'settings',
    'restart',
    'check',
    'download',
    'install',
    'download',
  ])
})
