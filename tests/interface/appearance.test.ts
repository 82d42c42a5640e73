/*
 * Checks in a real page how choices of appearance, theme and general preferences take effect and
 * what is stored of them. The tests call the interface's own modules inside the page through
 * choose, then read the outcome from the root element's data attributes, its computed style and
 * localStorage. Default choices leave no entry behind, so the exact content of the storage is part
 * of what is compared.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'

const app = sharedInterface()

/** Runs code in the page with the modules that keep the person's choices. */
function choose(page: Page, code: string) {
  return page.evaluate(`(async () => {
    const look = { ...(await import('/ui/appearance/appearance.js')), ...(await import('/ui/appearance/color-theme.js')) }
    const preferences = await import('/client/general-preferences.js')
    ${code}
  })()`)
}

const look = (page: Page) =>
  page.evaluate('({ ...document.documentElement.dataset, stored: { ...localStorage } })')

/**
 * Source text and not an object, because it is pasted into the code for choose. The spacing token
 * is there to be ignored: a theme may change colours only, so --space-4 has to stay 16px.
 */
const THEME = `{ id: 'a/b:sea', plugin: 'a/b', title: 'Sea', dark: { '--color-accent': '#00ff00', '--space-4': '99px' } }`

test('the page follows the system until the person chooses', async () => {
  const { page } = await app.openPage('kit.html', { colorScheme: 'light' })
  await page.getByRole('heading', { name: 'The kit' }).waitFor()
  expect(await look(page)).toEqual({ appearance: 'light', stored: {} })
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.locator('html[data-appearance=dark]').waitFor()
  await choose(page, `look.saveAppearance('light')`)
  // The system is already dark here. Going to light and back makes real changes, which the page
  // must ignore now that a choice is stored.
  await page.emulateMedia({ colorScheme: 'light' })
  await page.emulateMedia({ colorScheme: 'dark' })
  expect(await look(page)).toEqual({ appearance: 'light', stored: { 'brivalto:appearance': 'light' } })
})

test('reduced motion shortens the transitions that there are, and adds none', async () => {
  const { page } = await app.openPage('kit.html', { reducedMotion: 'reduce' })
  await page.getByRole('heading', { name: 'The kit' }).waitFor()
  const duration = (selector: string) =>
    page.evaluate(`parseFloat(getComputedStyle(document.querySelector('${selector}')).transitionDuration)`)
  // Durations are in seconds. A rule that gave every element the short duration would turn the
  // body's 0 into 0.00001 as well.
  expect([await duration('body'), await duration('.ui-button')]).toEqual([0, 0.00001])
})

test('a plugin theme and a palette exclude each other', async () => {
  const { page } = await app.openPage('kit.html', { colorScheme: 'dark' })
  const tokens = () =>
    page.evaluate(() => {
      const style = getComputedStyle(document.documentElement)
      return [style.getPropertyValue('--color-accent'), style.getPropertyValue('--space-4')]
    })
  // The palette is saved first and the theme second; the storage then holds the theme alone, so
  // the later choice has removed the earlier one.
  await choose(page, `look.savePalette('warm'); look.savePluginTheme(${THEME})`)
  expect(await tokens()).toEqual(['#00ff00', '16px'])
  expect(await look(page)).toEqual({
    appearance: 'dark',
    stored: { 'brivalto:plugin-theme': expect.any(String) },
  })

  await choose(page, `await look.refreshPluginTheme(async () => [])`) // off: it loses its colours and stays chosen
  expect(await tokens()).toEqual(['#6bd0db', '16px'])
  await choose(page, `await look.refreshPluginTheme(async () => [${THEME}])`)
  expect(await tokens()).toEqual(['#00ff00', '16px'])
  // The list is as empty as when the plugin was off, but naming the plugin as well makes the page
  // forget the choice.
  await choose(page, `await look.refreshPluginTheme(async () => [], 'a/b')`) // uninstalled
  expect(await look(page)).toEqual({ appearance: 'dark', stored: {} })
})

test('only choices that differ from the default are kept', async () => {
  const { page } = await app.openPage('kit.html')
  // Each event takes a copy of the storage, which shows that the entry is written before the event
  // fires. Setting keepAwake back to true, its default, removes the entry instead of storing it.
  const preferences = await choose(
    page,
    `const events = []
     addEventListener('brivalto:general-preferences', () => events.push({ ...localStorage }))
     preferences.setGeneralPreference('keepAwake', false)
     preferences.setGeneralPreference('sendKey', 'mod-enter')
     preferences.setGeneralPreference('keepAwake', true)
     const press = (more) => preferences.isSendKey({ key: 'Enter', ctrlKey: false, ...more })
     return { events, now: preferences.readGeneralPreferences(), sends: [press({}), press({ ctrlKey: true }), press({ ctrlKey: true, shiftKey: true })] }`,
  )
  expect(preferences).toEqual({
    events: [
      { 'brivalto:keep-awake': 'off' },
      { 'brivalto:keep-awake': 'off', 'brivalto:send-key': 'mod-enter' },
      { 'brivalto:send-key': 'mod-enter' },
    ],
    now: {
      openTo: 'home',
      sendKey: 'mod-enter',
      runNotifications: true,
      runSound: false,
      keepAwake: true,
      autoUpdate: false,
    },
    sends: [false, true, false],
  })
})
