/*
 * Builds the interface once with site, repository and account addresses set, serves the result
 * from a loopback server and runs both tests against it. The first walks one account from sign-in
 * through renaming and links to sign-out. The second follows a publication that waits for a
 * sign-in through several ways of leaving and coming back. Requests to the account service are
 * answered by page routes, while the cloud is a local server that the test service is pointed at
 * through `CLOUD_API_URL`.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { promisify } from 'node:util'
import sirv from 'sirv'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { addGame } from '../../publish/games.ts'
import { CLOUD_TOKEN, startPublishCloud } from '../../publish/publish-cloud.ts'
import { accessibilityProblems, openInterface } from '../../support/browser.ts'
import { startTestService } from '../../support/test-service.ts'
import { enterDesktop, goToSettings, openSettings, sampleUsage } from './settings-window.ts'

/**
 * Vite writes `VITE_` variables into the client code while building, so these values can't be set
 * on a finished build.
 */
const BUILD_SETTINGS = {
  VITE_SITE_URL: 'https://site.test/',
  VITE_REPOSITORY_URL: 'https://code.test/repo',
  VITE_ACCOUNT_SITE_URL: 'https://account.test',
  VITE_ACCOUNT_URL: 'https://auth.test',
  VITE_ACCOUNT_KEY: 'public',
}

let url: string

beforeAll(async () => {
  const outDir = await mkdtemp(join(tmpdir(), 'brivalto-configured-'))
  // Vitest runs with NODE_ENV set to "test", which the child process would inherit and Vite would
  // keep, so it is overridden here.
  const env = { ...process.env, ...BUILD_SETTINGS, NODE_ENV: 'production' }
  // The path to Vite is relative, so the tests have to be started from the folder that holds
  // `node_modules`.
  await promisify(execFile)(
    process.execPath,
    ['node_modules/vite/bin/vite.js', 'build', '--outDir', outDir],
    { env },
  )
  const server = createServer(sirv(outDir))
  // Port 0 lets the system choose a free port. The slash makes the address a base to which page
  // paths can be added.
  url = `${await listen(server, 0)}/`
  // Vitest runs a function returned from `beforeAll` as the teardown. The server closes before its
  // folder is removed.
  return async () => {
    await closeServer(server)
    await rm(outDir, { recursive: true })
  }
}, 120_000)

/** A session as the account service answers it. */
function sessionOf(accessToken: string) {
  const user = { id: 'u1', email: 'ada@example.com', user_metadata: { name: 'Ada' } }
  return { access_token: accessToken, refresh_token: 'r1', token_type: 'bearer', expires_in: 3600, user }
}

/** The cloud's side of the account profile. It refuses the first rename as one too many. */
async function serveProfile() {
  const renames: string[] = []
  const server = createServer((request, response) => {
    const answer = (status: number, body: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    if (request.url !== '/api/profile') return void answer(404, {})
    void text(request).then((body) => {
      // `push` returns the new length, so 1 marks the first rename. A request without a body is a
      // read and leaves the list alone. The refused name sits at index 0, so reads go on answering
      // "Ada" until a second rename fills index 1.
      if (body && renames.push(JSON.parse(body).displayName) === 1)
        answer(429, { error: 'rate_limited', message: 'Too many.' })
      else answer(200, { data: { id: 'u1', displayName: renames[1] ?? 'Ada' } })
    })
  })
  onTestFinished(() => closeServer(server))
  return { url: await listen(server, 0), renames }
}

test(
  'a build with links and an account service signs in, renames, links and signs out',
  { timeout: 120_000 },
  async () => {
    const { url: CLOUD_API_URL, renames } = await serveProfile()
    const service = await startTestService({ environment: { CLOUD_API_URL } })
    await using app = await openInterface(url)
    const { page } = await openSettings(app, 'account', { service })
    // While a dialog is open, the page behind it may hold a button of the same name. `last()`
    // takes the one that comes later in the document.
    const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
    await page.route('https://auth.test/**', (route) => route.fulfill({ json: sessionOf('a1') }))
    await page.route('**/api/usage', (route) => route.fulfill({ json: sampleUsage() }))

    await press('Sign in')
    await page.getByLabel('Email').fill('ada@example.com')
    await press('Send a code')
    await page.getByLabel('Code').fill('123456')
    await page.keyboard.press('Enter')
    await page.getByText('Signed in as ada@example.com').waitFor()
    // Opening an address outside always fails here, which makes the page show the address in an
    // alert, where the test can read it.
    await enterDesktop(page, service, 'openExternal: () => Promise.reject(new Error())')

    await press('Change name')
    const dialog = page.getByRole('dialog', { name: 'Change name' })
    // Each name is paired with the text the dialog has to show for it. Twenty-five emoji are one
    // over the limit of 24 even if each counts as one character. The blank name gets the ordinary
    // hint instead of a complaint, yet it can't be saved either.
    const problems = {
      ['🎮'.repeat(25)]: 'Use 24 characters or fewer.',
      'o.f.f.i.c.i.a.l': 'That name is kept for Brivalto.',
      'Ada\u202E': 'Remove the hidden or control characters.',
      '  ': 'Shown on your games',
    }
    for (const [name, message] of Object.entries(problems)) {
      await dialog.getByRole('textbox').fill(name)
      await dialog.getByText(message).waitFor()
      expect(await dialog.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true)
    }
    // Without its outer spaces this is the present name, so saving must send nothing: `renames`
    // holds two entries in the end, not three.
    await dialog.getByRole('textbox').fill(' Ada ')
    await press('Save')
    await press('Change name')
    await dialog.getByRole('textbox').fill(' Ada   Lovelace ')
    await press('Save')
    await dialog.getByText('You can change your name 5 times a day. Try again tomorrow.').waitFor()
    // The dialog keeps the name after the refusal, so pressing Save again sends the same one, and
    // this second rename is accepted.
    await press('Save')
    await page.getByText('Ada Lovelace').waitFor()
    expect(renames).toEqual(['Ada Lovelace', 'Ada Lovelace'])

    await press('Manage')
    await page.getByRole('alert').getByText('https://account.test/?open=sign-in-methods').waitFor()
    expect(await accessibilityProblems(page)).toEqual([])
    await goToSettings(page, 'billing')
    await press('Open billing dashboard')
    await page.getByRole('alert').getByText('https://account.test/account/billing').waitFor()

    await goToSettings(page, 'usage')
    await press('Share')
    const card = page.locator('.usage-share-preview')
    // `textContent` joins neighbouring elements without spaces: the initials "AL", then the name,
    // then the line below it. With the name hidden, the card has to begin with the brand.
    expect(await card.textContent()).toMatch(/^ALAda LovelaceMaking games.*Brivalto · site\.testLess/)
    await page.getByText('Show avatar and name').click()
    expect(await card.textContent()).toMatch(/^Brivalto.*dayssite\.testLess/)

    await goToSettings(page, 'about')
    const links = page.locator('.about-links a')
    await links.first().waitFor()
    // The site address loses the trailing slash it has in the settings, and the issues link is
    // derived from the repository address.
    expect(await links.evaluateAll((all) => all.map((link) => link.getAttribute('href')))).toEqual([
      'https://code.test/repo',
      'https://site.test',
      'https://code.test/repo/issues',
    ])
    await goToSettings(page, 'account')
    await press('Sign out')
    await page.getByText('Not signed in').waitFor()
  },
)

test(
  'in a plain tab, what waits for a sign-in is published only when the person comes back signed in',
  { timeout: 240_000 },
  async () => {
    const cloud = await startPublishCloud()
    const service = await startTestService({ environment: { CLOUD_API_URL: cloud.url } })
    await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
    await using app = await openInterface(url)
    const openGame = async () => {
      const { id } = await addGame(service)
      const { page } = await app.openPage(`#/projects/${id}`, { service })
      // The route reads this object on each request, so a test can change `status` later and the
      // next visit to the provider gets the new answer.
      const provider = { status: 200, body: 'GitHub' }
      // One route plays both sides of the account service: the address with `/authorize` is the
      // provider's page, everything else answers with a session the cloud accepts.
      await page.route('https://auth.test/**', (route) =>
        route.fulfill(
          route.request().url().includes('/authorize') ? provider : { json: sessionOf(CLOUD_TOKEN) },
        ),
      )
      const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
      const openDialog = async () => {
        await press('Publish')
        await page.getByRole('menuitem', { name: 'Publish to the community' }).click()
        await page.getByRole('dialog', { name: 'Publish game' }).waitFor()
      }
      return { page, provider, press, openDialog }
    }

    const { page, provider, press, openDialog } = await openGame()
    await openDialog()
    await press('Publish')
    provider.status = 204 // the page stays, as it does after "Back" from the browser's cache
    await press('Sign in with GitHub')
    const signIn = page.getByRole('dialog', { name: 'Sign in to Brivalto' })
    // The dialog has to become usable again after the page failed to leave. A click outside must
    // not close it, but Escape does.
    await signIn.getByRole('button', { name: 'Close', disabled: false }).waitFor()
    await page.mouse.click(5, 5)
    expect(await signIn.isVisible()).toBe(true)
    await page.keyboard.press('Escape')
    await signIn.waitFor({ state: 'detached' })

    await press('Publish')
    provider.status = 200
    await press('Sign in with GitHub')
    await page.waitForURL('https://auth.test/**')
    // Going back from the provider's page without finishing gives up the attempt. A later sign-in
    // by code in the settings must then not publish the game.
    await page.goBack()
    await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
    await goToSettings(page, 'account')
    await press('Sign in')
    await page.getByLabel('Email').fill('ada@example.com')
    await press('Send a code')
    await page.getByLabel('Code').waitFor()
    await page.mouse.click(5, 5) // as one comes back from another window
    await page.getByLabel('Code').fill('123456')
    await page.keyboard.press('Enter')
    await page.getByText('Signed in as ada@example.com').waitFor()
    await page.goBack()
    await openDialog()
    expect(cloud.games.size).toBe(0)

    // Plays the provider's part up to the return: takes the address the app asked to be sent back
    // to and adds a code to it. It doesn't go there, so the caller decides when and under which
    // conditions the return happens.
    const signInElsewhere = async ({ page, press }: Awaited<ReturnType<typeof openGame>>) => {
      await press('Sign in with GitHub')
      await page.waitForURL('https://auth.test/**')
      const back = new URL(new URL(page.url()).searchParams.get('redirect_to')!)
      back.searchParams.set('code', 'c1')
      return back.href
    }
    const refused = await openGame()
    await refused.openDialog()
    await refused.press('Publish')
    const refusedAddress = await signInElsewhere(refused)
    // Playwright asks the newest matching route first, so this refusal wins over the general one
    // until `unroute` removes it.
    await refused.page.route('https://auth.test/**/token?**', (route) =>
      route.fulfill({ status: 400, json: {} }),
    )
    await refused.page.goto(refusedAddress)
    await refused.page.getByRole('textbox', { name: 'Prompt' }).waitFor()
    await refused.page.unroute('https://auth.test/**/token?**')
    await goToSettings(refused.page, 'account')
    await refused.press('Sign in')
    await refused.page.goto(await signInElsewhere(refused))
    await refused.page.getByText('Signed in as ada@example.com').waitFor()
    // Puts the address part of the refused return back while signed in. The publication that
    // waited for that attempt must not start from it.
    await refused.page.evaluate(`location.hash = ${JSON.stringify(new URL(refusedAddress).hash)}`)
    await refused.openDialog()
    expect(cloud.games.size).toBe(0)

    const other = await openGame()
    await other.openDialog()
    await other.press('Publish')
    const address = await signInElsewhere(other)
    const shown = Promise.withResolvers<void>()
    // Holds the token answer until the project is on screen, so the return is tested in the order
    // where the session comes last. `fallback` then passes the request on to the route set in
    // `openGame`.
    await other.page.route('https://auth.test/**/token?**', async (route) => {
      await shown.promise // the project opens faster than the account service answers
      await route.fallback()
    })
    await other.page.goto(address)
    await other.page.getByRole('textbox', { name: 'Prompt' }).waitFor()
    shown.resolve()
    // Nothing is pressed after the return: the publication has to go on by itself once the session
    // arrives.
    await other.page.getByRole('dialog', { name: 'Your game is published' }).waitFor()
  },
)
