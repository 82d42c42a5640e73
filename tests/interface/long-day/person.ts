import type { Page } from 'playwright-core'

type Name = string | RegExp

/** An agent's turn, with its playtests, takes a while beside other work. */
const PATIENCE = 120_000

const CONTROLS = [
  'link',
  'menuitem',
  'menuitemcheckbox',
  'option',
  'radio',
  'switch',
  'checkbox',
  'combobox',
  'tab',
  'treeitem',
] as const

/** Someone who finds things by what is written on them. Where a name stands twice, the later one is nearer to them. */
export function personAt(page: Page, errors: string[] = []) {
  page.on('pageerror', (error) => errors.push(String(error.stack)))
  page.on('console', (message) => {
    if (message.type() === 'error') errors.push(`${message.text()} ${message.location().url}`)
  })
  const reachable = page.locator(':not([inert] *)') // a dialog keeps what is behind it out of reach
  return {
    page,
    /** The running game of the open project. */
    game: page.frameLocator('.preview-frame'),

    /** Presses a button, a menu item, a tab or any other control. */
    press(name: Name) {
      const button = page.getByRole('button', { name, exact: true })
      const control = CONTROLS.reduce(
        (found, role) => found.or(page.getByRole(role, { name, exact: true })),
        button,
      )
      return control.and(reachable).filter({ visible: true }).last().click()
    },

    write: (field: Name, text: string) => page.getByLabel(field, { exact: true }).last().fill(text),

    async say(message: string) {
      const prompt = page.getByRole('textbox', { name: 'Prompt' })
      await prompt.fill(message)
      await prompt.press('Enter')
    },

    sees: (text: Name) =>
      page.getByText(text).filter({ visible: true }).last().waitFor({ timeout: PATIENCE }),
  }
}
