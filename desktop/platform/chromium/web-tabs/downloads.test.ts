/*
 * Runs a browser against a local site whose script starts twenty downloads, and counts the files
 * that land in the Downloads folder of a temporary home. Ten may arrive without the person's
 * doing. A click sent as real input then lets a further one through.
 */
import { readdir } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { closeServer, listen } from '../../../../daemon/core/http/loopback.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import type { Window } from '../../window.ts'
import { findBrowser } from '../find-program.ts'
import { ChromiumWebTabs } from './index.ts'

/** Each link starts a download. The page clicks twenty of them; of more than ten in a second the browser drops some itself. */
const PAGE = `<title>0</title><body style="height: 100vh"><script>
  let started = 0
  const flood = setInterval(() => {
    const link = Object.assign(document.createElement('a'), { href: '/file', download: 'gift.txt' })
    link.click()
    document.title = ++started
    if (started === 20) clearInterval(flood)
  }, 150)
</script>`

test('a page that floods the person with downloads is stopped, until it is clicked', async () => {
  const home = await temporaryFolder()
  // The download code asks `homedir()`, which follows HOME on Linux and macOS, so the files land
  // in the temporary folder.
  vi.stubEnv('HOME', home)
  const server = createServer(({ url }, response) =>
    response.setHeader('content-type', 'text/html').end(url === '/' ? PAGE : 'gift'),
  )
  const site = await listen(server, 0)
  const setup = {
    executable: findBrowser(process.env)!,
    environment: process.env,
    proxy: { mode: 'direct' as const },
  }
  const tabs = new ChromiumWebTabs(setup, join(home, 'profile'))
  onTestFinished(() => tabs.close())
  onTestFinished(() => closeServer(server))
  const screen = { userAgent: 'Test', density: 1, width: 800, height: 600 }
  // Launching the browser asks the window only for its user agent and screen, so `run` gives those
  // facts whatever the script.
  const tab = tabs.create({ page: { run: async () => screen } } as unknown as Window, {
    allowsNavigation: () => true,
    allowsPopup: () => false,
    popupOpened: () => {},
    openLink: () => {},
  })
  tab.setBounds(screen)
  tab.setVisible(true)
  const titles: string[] = []
  tab.on('title', (title) => titles.push(title))
  tab.load(site)
  const saved = async () => (await readdir(join(home, 'Downloads')).catch(() => [])).length

  // The title counts the clicks, so 20 means that the page has made all of them before the files
  // are counted.
  await expect.poll(() => titles).toContain('20')
  await expect.poll(saved).toBe(10)

  const page = await tab.page()
  // Input through the protocol makes trusted events, which `watchPresses` reports. The page's own
  // `link.click()` is no such press.
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await page.devtools.send('Input.dispatchMouseEvent', {
      type,
      x: 50,
      y: 50,
      button: 'left',
      clickCount: 1,
    })
  // The flood's links were never put into the document, so `querySelector('a')` finds just this
  // one.
  await page.run(
    `document.querySelector('script').after(Object.assign(document.createElement('a'), { href: '/file', download: 'asked.txt' }))`,
  )
  await page.run(`document.querySelector('a').click()`)
  await expect.poll(saved).toBe(11)
})
