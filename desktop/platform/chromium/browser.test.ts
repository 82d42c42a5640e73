import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { Browser } from './browser.ts'
import { findBrowser } from './find-program.ts'

const SITE = 'http://127.0.0.1:1'

test('a link from another application is passed on, and what our own pages open is not', async () => {
  const links: string[] = []
  const setup = {
    executable: findBrowser(process.env)!,
    environment: process.env,
    proxy: { mode: 'direct' as const },
    passLinkOn: (url: string) => void links.push(url),
  }
  const browser = new Browser(setup, await temporaryFolder(), ['--headless', '--no-startup-window'])
  onTestFinished(() => browser.close())
  const opened: string[] = []
  browser.on('page', (_, opener) => opened.push(opener ? 'popup' : 'page'))
  await browser.started

  const page = await browser.openPage({})
  await page.run(`void open('${SITE}/popup')`)
  const link = `Object.assign(document.createElement('a'), { href: '${SITE}/tab' })`
  await page.run(`void ${link}.dispatchEvent(new MouseEvent('click', { ctrlKey: true }))`)
  await expect.poll(() => opened).toEqual(['page', 'popup', 'page'])

  const { root } = browser.connection
  await root.send('Target.createTarget', { url: `${SITE}/mail` })
  const shown = async () => (await root.send('Target.getTargets')).targetInfos.length
  await expect.poll(shown).toBe(3)
  expect([links, opened.length]).toEqual([[`${SITE}/mail`], 3])
})
