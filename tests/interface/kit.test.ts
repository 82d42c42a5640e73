import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface, overflowingElements } from '../support/browser.ts'

const app = sharedInterface()

test.each([
  { colorScheme: 'light' },
  { colorScheme: 'dark', locale: 'zh-CN', viewport: { width: 1024, height: 700 } },
  { colorScheme: 'light', viewport: { width: 720, height: 450 } }, // 1440 × 900 at 200 % zoom
] as const)('the kit is readable and fits: %j', async (options) => {
  const { page, errors } = await app.openPage('kit.html', options)
  await page.getByRole('heading', { name: 'The kit' }).waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  expect(await overflowingElements(page)).toEqual([])

  for (const name of ['Menu', 'Long menu', 'Popover', 'Dialog', 'Sheet', 'Commands', 'Confirm']) {
    await page.getByRole('button', { name, exact: true }).click()
    await page.getByRole('dialog').waitFor()
    expect(await accessibilityProblems(page, '[role=dialog]'), name).toEqual([])
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  expect(errors).toEqual([])
})

test('the keyboard alone works a select, a menu and a search in a popover', async () => {
  const { page } = await app.openPage('kit.html')
  const focused = () => page.evaluate(() => document.activeElement?.textContent)

  const device = page.getByRole('combobox', { name: 'Device' })
  await device.focus()
  for (const key of ['Enter', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  expect(await device.textContent()).toBe('Tablet') // the phone below it is disabled
  for (const [keys, chosen] of [
    [['Enter', 'End', 'Space'], 'Tablet'], // the last that isn't disabled
    [['Space', 'Home', 'Space'], 'Fit to panel'],
    [['t', 'Space'], 'Tablet'],
  ] as const) {
    for (const key of keys) await page.keyboard.press(key)
    expect(await device.textContent(), keys.join()).toBe(chosen)
  }
  for (const key of ['Enter', 'Tab']) await page.keyboard.press(key)
  expect(await page.getByRole('listbox').count()).toBe(0)

  await page.getByRole('button', { name: 'Menu', exact: true }).focus()
  await page.keyboard.press('Enter')
  expect(await focused()).toBe('Open')
  await page.keyboard.press('ArrowUp')
  expect(await focused()).toBe('Delete')
  await page.keyboard.press('Enter')
  expect(await focused()).toBe('Menu')

  await page.getByRole('button', { name: 'Long menu' }).focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('tram 4')
  expect(await page.getByRole('menuitem').allTextContents()).toEqual(['Night tram 4', 'Night tram 40'])
  await page.keyboard.press('ArrowDown')
  expect(await focused()).toBe('Night tram 4')
  await page.keyboard.press('Enter')
  expect(await focused()).toBe('Long menu')

  await page.getByRole('button', { name: 'Popover' }).focus()
  for (const key of ['Enter', 'Tab', 'a', 'Escape']) await page.keyboard.press(key)
  const search = page.getByRole('dialog').getByRole('searchbox')
  expect(await search.inputValue()).toBe('') // the first Escape clears, the second closes
  await page.keyboard.press('Escape')
  expect(await focused()).toBe('Popover')
})

test('submenus open by key and by pointer, and a choice closes them all', async () => {
  const { page, errors } = await app.openPage('kit.html')
  const item = (name: string) => page.getByRole('menuitem', { name })
  await page.getByRole('button', { name: 'Menu', exact: true }).press('Enter')
  await item('Export').focus()
  for (const [key, focused, menus] of [
    ['ArrowRight', 'Archive', 2],
    ['ArrowUp', 'Picture', 2],
    ['Enter', 'PNG', 3],
    ['ArrowLeft', 'Picture', 2],
    ['Escape', 'Export', 1],
  ] as const) {
    await page.keyboard.press(key)
    const now = [await page.locator(':focus').textContent(), await page.getByRole('menu').count()]
    expect(now, key).toEqual([focused, menus])
  }

  await item('Export').hover()
  await item('Archive').waitFor()
  await item('Rename').hover()
  await item('Archive').waitFor({ state: 'detached' })
  for (const name of ['Export', 'Picture']) await item(name).hover()
  await item('WebP').click()
  expect([await page.getByRole('menu').count(), errors]).toEqual([0, []])
})

test('a popover follows an anchor that a transform moves', async () => {
  const { page } = await app.openPage('kit.html')
  const anchor = page.getByRole('button', { name: 'Popover' })
  await anchor.click()
  const { x } = (await anchor.boundingBox())!
  await anchor.evaluate((button) => (button.style.translate = '120px'))
  await expect.poll(async () => (await page.getByRole('dialog').boundingBox())!.x).toBeCloseTo(x + 120, 0)

  await page.evaluate('document.activeElement.blur()') // as when a focused row is deleted
  await page.keyboard.press('Escape')
  expect(await page.locator(':focus').textContent()).toBe('Popover')
})

test('a popover stays while the person works in what it opened', async () => {
  const { page } = await app.openPage('kit.html')
  await page.getByRole('button', { name: 'Popover' }).click()
  const popover = page.getByRole('dialog', { name: 'Find a board' })
  const order = popover.getByRole('combobox')
  await order.click()
  await page.getByRole('option', { name: 'Date' }).click()
  expect(await order.textContent()).toBe('Date')

  const open = popover.getByRole('button', { name: 'New board' })
  const dialog = page.getByRole('dialog', { name: 'New board' })
  await open.click()
  await dialog.getByRole('button', { name: 'Create' }).click()
  await open.click()
  await page.keyboard.press('Escape')
  expect([await dialog.count(), await popover.count()]).toEqual([0, 1])
  await page.mouse.click(5, 5)
  expect(await popover.count()).toBe(0)
})

test('keys go to the innermost dialog, and focus comes back', async () => {
  const { page } = await app.openPage('kit.html')
  const open = page.getByRole('button', { name: 'Dialog', exact: true })
  await open.press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Dialog' }).click()
  const inner = page.getByRole('dialog').last()
  expect(await inner.getByRole('textbox').evaluate((field) => field === document.activeElement)).toBe(true)

  await expect.poll(() => page.locator('#root[inert], .ui-backdrop[inert]').count()).toBe(2)
  for (let press = 0; press < 7; press++) {
    await page.keyboard.press('Tab')
    expect(await inner.evaluate((dialog) => dialog.contains(document.activeElement))).toBe(true)
  }
  await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(1)
  await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(0)
  expect(await open.evaluate((button) => button === document.activeElement)).toBe(true)
})

test('a dialog has the focus before the page behind it is inert, and keeps it', async () => {
  const { page } = await app.openPage('kit.html')
  const open = page.getByRole('button', { name: 'Dialog', exact: true })
  const opened = await open.evaluate(async (button: HTMLElement) => {
    button.click()
    await Promise.resolve() // React draws the dialog in a microtask
    const hasFocus = document.activeElement!.matches('[role=dialog] input')
    const { inert } = document.querySelector<HTMLElement>('#root')!
    button.focus() // as a menu does that closes late
    return { hasFocus, inert }
  })
  expect(opened).toEqual({ hasFocus: true, inert: false }) // or a screen reader wouldn't name the dialog
  await page.locator('#root[inert]').waitFor()
  expect(await page.evaluate(() => document.activeElement!.matches('[role=dialog] input'))).toBe(true)

  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Confirm' }).press('Enter')
  await page.locator('#root[inert]').waitFor()
  expect(await page.evaluate(() => getSelection()!.type)).toBe('None') // the removed field's caret hides the title, too
})

test('a dialog begins at the first control that can be used', async () => {
  const { page } = await app.openPage('kit.html')
  await page.getByRole('button', { name: 'Sheet' }).click()
  const command = page.getByRole('dialog').getByRole('textbox', { name: 'Command' })
  expect(await command.evaluate((field) => field === document.activeElement)).toBe(true)
})

test('a title shows as our tooltip, and only while nobody presses', async () => {
  const { page } = await app.openPage('kit.html')
  const button = page.getByRole('button', { name: 'Reload the game' })
  const tooltip = page.getByRole('tooltip')
  await button.hover()
  await tooltip.waitFor()
  expect([await tooltip.textContent(), await button.getAttribute('title')]).toEqual(['Reload the game', ''])
  await button.click()
  await tooltip.waitFor({ state: 'detached' })
  expect(await button.getAttribute('title')).toBe('Reload the game')
})

test('Markdown is shown, never run; code gets its colours and copies', async () => {
  const { page, errors } = await app.openPage('kit.html', {
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  const markdown = page.locator('.markdown-content').first()
  await markdown.getByText('a script', { exact: true }).click()
  expect(await page.title()).toBe('The kit')
  expect(await markdown.innerText()).toContain('<b onclick="">markup</b> & entities are text')
  expect(await markdown.locator('b, [href^=javascript]').count()).toBe(0)

  const address = page.url()
  await markdown.getByRole('link', { name: 'Up to the lantern' }).click()
  expect(page.url()).toBe(address)
  await expect.poll(() => markdown.getByRole('heading').evaluate(isInWindow)).toBe(true)

  await markdown.locator('.code-keyword', { hasText: 'const' }).waitFor()
  const copied = markdown.getByRole('button', { name: 'Copied' }).waitFor() // shown for two seconds
  await Promise.all([copied, markdown.getByRole('button', { name: 'Copy' }).click()])
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(
    '// one turn, in seconds\nconst sweep = 8\nlabel("harbour")',
  )
  expect(errors).toEqual([])
})

test('a dialog that steps through a list leaves the arrow keys to what uses them', async () => {
  const { page } = await app.openPage('kit.html')
  await page.getByRole('button', { name: 'Discover' }).click()
  const previous = page.getByRole('button', { name: 'Previous' })
  expect(await previous.isDisabled()).toBe(true)
  await page.keyboard.press('Shift+ArrowRight')
  expect(await previous.isDisabled()).toBe(true)
  await page.keyboard.press('ArrowRight')
  expect(await previous.isDisabled()).toBe(false)
  await page.keyboard.press('ArrowLeft')
  expect(await previous.isDisabled()).toBe(true)
  await page.mouse.click(5, 5)
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('the application says when it can’t reach its service', async () => {
  const { page } = await app.openPage('index.html')
  await page.getByText('background service did not answer in time.', { exact: false }).waitFor()
  expect(await accessibilityProblems(page, '#root')).toEqual([])
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByRole('button', { name: 'Retry' }).waitFor({ state: 'detached' })
})

function isInWindow(element: Element) {
  const { top, bottom } = element.getBoundingClientRect()
  return top >= 0 && bottom <= innerHeight
}
