import { expect, test } from 'vitest'
import { sharedInterface } from '../../support/browser.ts'
import { startMediaProviders, testPicture } from '../../support/media/media-providers.ts'
import { openProjectWindow } from '../../support/project-window.ts'

const app = sharedInterface()
const PICTURE = '.brivalto/media/generated/An-orange-fox.png'
const GAME = `<!doctype html><title>Fox</title>
  <img alt="" src="fox.png" onload="document.body.append('The fox is ' + naturalWidth + ' wide')">`

test('a prompt becomes a picture that the conversation shows and the game loads', async () => {
  const providers = await startMediaProviders()
  providers.results.image = await testPicture({ width: 96, height: 64 })
  const { page, prompt, ask } = await openProjectWindow(app, {
    steps: [
      { calls: [{ name: 'generate_image', args: { prompt: 'An orange fox' } }] },
      { calls: [{ name: 'bash', args: { command: `cp ${PICTURE} fox.png` } }] },
      { calls: [{ name: 'write', args: { path: 'index.html', content: GAME } }] },
      { text: 'The fox is in the game.' },
    ],
  })
  await ask('/settings/models/providers/custom', providers.customProvider)
  await prompt.fill('Draw a fox and put it in the game')
  await prompt.press('Enter')

  await page.locator('.turn').getByText('The fox is in the game.').waitFor()
  await page.frameLocator('iframe').getByText('The fox is 96 wide').waitFor()
  await page.getByText(/^Worked for/).waitFor()
  const shown = page.getByTitle('An-orange-fox.png').locator('img')
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(96)
  await page.getByText(/^Worked for/).click()
  await page.locator('.tool-group').getByTitle('An-orange-fox.png').waitFor()
  expect(await page.getByTitle('An-orange-fox.png').count()).toBe(1)
  expect(providers.paid()).toHaveLength(1)
})
