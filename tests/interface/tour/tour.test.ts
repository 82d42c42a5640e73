/*
 * Checks the tour itself on a page made of faults: each button causes one kind, and the result
 * must name each fault with the press that led to it.
 */
import { expect, test } from 'vitest'
import { sharedInterface } from '../../support/browser.ts'
import { startTestService } from '../../support/test-service.ts'
import { SKIPPED } from './press-every-control.ts'
import { tour } from './tour.ts'

const app = sharedInterface()

test('the tour notices each kind of fault', async () => {
  // The 404 text comes from a real service, because the tour tells a missing route from other 404s
  // by that wording.
  const noRoute = await (await (await startTestService()).request('/nowhere')).text()
  const { page } = await app.openPage('kit.html')
  const body = `
    <button onclick="throw new Error('Broken')">Throw</button>
    <button onclick="fetch('/failing')">Fail</button>
    <button onclick="fetch('/api/nowhere')">Ask</button>
    <button onclick="this.title = 'common.nothing'">Name</button>
    <button onclick="this.className = 'pane-error-boundary'">Crash</button>
    <button style="position: fixed; inset: auto 0 0">Hidden</button>
    <p style="position: fixed; inset: auto 0 0; margin: 0; padding: 20px">Banner</p>`
  await page.route('**/faults', (route) => route.fulfill({ body, contentType: 'text/html' }))
  await page.route('**/failing', (route) => route.fulfill({ status: 500, body: 'Oops' }))
  // The page asks for `/api/nowhere`, and the tour cuts `/api` off, so `GET /nowhere` is expected.
  await page.route('**/nowhere', (route) => route.fulfill({ status: 404, body: noRoute }))
  await page.goto(new URL('faults', page.url()).href)
  // Buttons are pressed in document order, which fixes the order of the problems. The covered
  // button comes first because the tour looks for covers before it presses anything.
  expect(await tour(page, { skip: SKIPPED, varying: /\d+/, seenElsewhere: new Set() })).toMatchObject({
    missingRoutes: ['GET /nowhere'],
    problems: [
      'covered: button "Hidden" by p "Banner" (after loading)',
      'thrown: Broken (after button "Throw")',
      '500: GET /failing Oops (after button "Fail")',
      'text key: common.nothing (after button "Name")',
      'error screen (after button "Crash")',
    ],
  })
})
