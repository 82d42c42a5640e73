/*
 * Drives a real headless browser against a small local server, to check that partitions keep their
 * storage apart, that a hung page still closes, and what the navigation and popup hooks are told.
 * `start` gives a test its own server, temporary folder and `ChromiumPartitions`, and registers
 * their teardown. The tests act by evaluating scripts in the pages, then read the outcome from
 * another script or from what the hooks recorded.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { evaluate } from '../devtools.ts'
import type { Navigation } from '../window.ts'
import { findBrowser } from './find-program.ts'
import { DIALOG_QUESTION } from './page.ts'
import { ChromiumPartitions } from './partitions.ts'

const SIZE = { width: 640, height: 360 }

async function start() {
  // `/?to=%2Fforbidden` is answered with a redirect to `/forbidden`, as the parameter arrives
  // decoded. An address without `to` gets an empty page with status 200.
  const server = createServer(({ url = '' }, response) => {
    const location = new URLSearchParams(url.split('?')[1]).get('to')
    response
      .writeHead(location ? 302 : 200, { 'content-type': 'text/html', ...(location && { location }) })
      .end('<body>')
  })
  const site = await listen(server, 0)
  const setup = {
    executable: findBrowser(process.env)!,
    environment: process.env,
    proxy: { mode: 'direct' as const },
  }
  const partitions = new ChromiumPartitions(setup, await temporaryFolder())
  onTestFinished(() => partitions.close())
  onTestFinished(() => closeServer(server))
  return { site, partitions }
}

test('hidden pages have their size and their own storage, and end even in an endless loop', async () => {
  const { site, partitions } = await start()
  const [first, second] = await Promise.all([partitions.create(), partitions.create()])
  const [one, other] = await Promise.all([first.openPage(SIZE), second.openPage(SIZE)])
  await Promise.all([one.load(site), other.load(site)])
  await evaluate(one.devtools, 'localStorage.score = 1')
  // Both pages loaded the same origin, so only the partition can keep the other's `localStorage`
  // at 0 entries.
  expect(await evaluate(other.devtools, '[innerWidth, innerHeight, localStorage.length]')).toEqual([
    640, 360, 0,
  ])

  // The script can end only by rejecting when its page goes. The `catch` is attached right away,
  // so that the rejection is never unhandled while the next line waits.
  const endless = evaluate(one.devtools, 'for (;;);').catch(() => 'ended')
  await Promise.all([once(one, 'closed'), first.close()])
  expect(await endless).toBe('ended')
})

test('the guard sees a frame in another process, its redirects and its popups', async () => {
  const { site, partitions } = await start()
  const page = await (await partitions.create()).openPage(SIZE)
  await page.load(site)
  // The same server under another host name is another site to the browser, which is what moves
  // the frame out of the page's process.
  const other = site.replace('127.0.0.1', 'localhost')
  const seen: Navigation[] = []
  const popups: unknown[] = []
  // `push` returns the new length, so the first half is always true and merely records.
  // `/?to=%2Fforbidden` passes because it has no literal `/forbidden` at its end; the redirect's
  // target does and is refused.
  page.allowsNavigation = (navigation) =>
    seen.push(navigation) > 0 && !/\/(?:forbidden|dialog)$/.test(navigation.url)
  page.decidePopup = (request) => void popups.push(request)
  const frame = (url: string) =>
    `Object.assign(document.querySelector('iframe') ?? document.body.appendChild(document.createElement('iframe')), { src: '${url}', onload: loaded })`
  // Waiting for the load makes `/game` the frame's address, which the next navigation must report
  // as `from`.
  await evaluate(page.devtools, `new Promise((loaded) => ${frame(`${other}/game`)})`)
  await evaluate(page.devtools, `document.querySelector('iframe').src = '${other}/?to=%2Fforbidden'`)
  await expect
    .poll(() => seen.at(-1))
    .toEqual({
      url: `${other}/forbidden`,
      isMainFrame: false,
      from: `${other}/game`,
      startedWith: `${other}/?to=%2Fforbidden`,
    })

  // Only a script's own request is answered by the shell.
  await evaluate(page.devtools, `document.querySelector('iframe').src = '${DIALOG_QUESTION}'`)
  await expect.poll(() => seen.at(-1)!.url).toBe(DIALOG_QUESTION)

  await evaluate(page.devtools, `void (globalThis.popup = open('/help', 'help'))`, { userGesture: true })
  // The request is handed to `decidePopup` before the popup is destroyed, so `popups` is filled
  // once this turns true.
  await expect.poll(() => evaluate(page.devtools, 'popup.closed')).toBe(true)
  expect(popups).toEqual([{ url: `${site}/help`, frameName: 'help' }])
})
