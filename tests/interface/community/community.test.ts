import type { Page, Route } from 'playwright-core'
import { expect, test } from 'vitest'
import { LOCAL_DEBUG_USER } from '#shared/core/local-debug.ts'
import { addGame, setCover, startLocalDebugService } from '../../publish/games.ts'
import { daysAgo, sampleGame } from '../../publish/sample-games.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { startTestService } from '../../support/test-service.ts'
import { enterDesktop } from '../settings/settings-window.ts'
import { cardTitles, goTo, openCommunity } from './cloud-community.ts'

const app = sharedInterface('localDebugInterfaceUrl')

const button = (page: Page, name: string) => page.getByRole('main').getByRole('button', { name, exact: true })
const refusal = (status: number, message = 'Refused.') => ({
  status,
  body: { error: { code: 'no', message } },
})

async function chooseAction(page: Page, name: string) {
  await button(page, 'More actions').click()
  await page.getByRole('menuitem', { name }).click()
}

/** Names leave out two visible texts: a like's count, which is its description, and an avatar's initials. */
async function problemsOf(page: Page) {
  const problems = await accessibilityProblems(page, 'main')
  return problems.filter(
    (problem) => !/^label-content-name-mismatch: .*community-(like|creator)/.test(problem),
  )
}

test('under local debug a game is published, played, liked, commented on, edited and unpublished', async () => {
  const service = await startLocalDebugService()
  const { id } = await addGame(service)
  await setCover(service, id)
  const { page } = await app.openPage(`#/projects/${id}`, { service })
  const dialog = page.getByRole('dialog')
  const openPublishDialog = async () => {
    await page.getByRole('button', { name: 'Publish', exact: true }).click()
    await page.getByRole('menuitem', { name: 'Publish to the community' }).click()
  }
  await openPublishDialog()
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Leap')
  await dialog.getByRole('button', { name: 'Publish', exact: true }).click()
  await dialog.getByRole('button', { name: 'Publish update' }).click()
  await dialog.getByRole('textbox', { name: 'Description' }).fill('Older than the edit below.')
  await page.keyboard.press('Escape')
  await openPublishDialog()
  await dialog.getByRole('link', { name: 'View in the community' }).click()

  await page.frameLocator('iframe[aria-label=Leap]').getByRole('heading', { name: 'Leap' }).waitFor()
  await page.getByRole('img', { name: '1 view', exact: true }).waitFor()
  await button(page, 'Like Leap').click()
  await button(page, 'Unlike Leap').getByText('1').waitFor()
  await page.getByRole('textbox', { name: 'Your comment' }).pressSequentially('fun')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('listitem').getByText('fun').waitFor()
  expect(await page.evaluate('document.fullscreenElement')).toBeNull()

  await chooseAction(page, 'Edit game')
  await dialog.getByRole('textbox', { name: 'Name' }).fill('  ')
  expect(await dialog.getByRole('button', { name: 'Save changes' }).isDisabled()).toBe(true)
  await dialog.getByRole('textbox', { name: 'Name' }).fill(' Moon Leap ')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Moon Leap', level: 1 }).waitFor()
  expect(await problemsOf(page)).toEqual([])

  await chooseAction(page, 'Edit game')
  await dialog.getByLabel('Description').fill('Now with a moon.')
  await dialog.getByRole('button', { name: 'Publish update' }).click()
  await page
    .getByRole('dialog', { name: 'Publish update' })
    .getByRole('button', { name: 'Publish update' })
    .click()
  await dialog.getByText('It’s ready to play.').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('img', { name: '2 views' }).waitFor() // the new deployment got a new frame
  await page.getByText('Now with a moon.').waitFor()

  await button(page, 'Community').click()
  await page.locator('.community-card img[src^="blob:"]').waitFor()
  await button(page, 'My games').click()
  await page.getByText('1 published game · 2 views · 1 like').waitFor()
  expect(await problemsOf(page)).toEqual([])
  await button(page, 'Moon Leap').click()
  await page.getByRole('img', { name: '3 views' }).waitFor()
  const unpublish = page.getByRole('dialog').getByRole('button', { name: 'Unpublish the game' })
  const asked = Promise.withResolvers<Route>()
  await page.route('**/community/games/*', (route) =>
    route.request().method() === 'DELETE' ? asked.resolve(route) : route.fallback(),
  )
  await chooseAction(page, 'Unpublish')
  await unpublish.click()
  const request = await asked.promise
  await page.keyboard.press('Escape')
  await unpublish.waitFor({ state: 'detached' })
  await request.fulfill({ status: 502, json: { error: 'The cloud is tired.' } })
  await page.getByText('The cloud is tired.').waitFor()
  await page.unrouteAll()
  await chooseAction(page, 'Unpublish')
  await unpublish.click()
  await page.getByText('0 published games · 0 views · 0 likes').waitFor()
  expect((await service.call('GET /projects'))[0]!.publication).toBeUndefined()

  await page.goto(page.url().replace(/#.*/, `#/projects/${id}`))
  await openPublishDialog()
  expect(await dialog.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('Moon Leap')
  expect(await dialog.getByRole('textbox', { name: 'Description' }).inputValue()).toBe('Now with a moon.')
})

test('the list is filtered and paged, comes back as it was left, and shares its likes with Home', async () => {
  const games = Array.from({ length: 60 }, (_, at) => sampleGame(at + 1, { views: at, likes: 4 }))
  const { page, cloud } = await openCommunity(app, games)
  expect(await cardTitles(page)).toHaveLength(48)
  expect(await problemsOf(page)).toEqual([])
  await button(page, 'Most viewed').dblclick()
  await page.getByRole('searchbox').fill('nothing like it')
  await button(page, 'Clear filters').click()
  await button(page, 'Game 13').scrollIntoViewIfNeeded()
  await button(page, 'Show more').waitFor({ state: 'detached' })
  await button(page, 'Like Game 6').click()
  await button(page, 'Unlike Game 6').getByText('5').waitFor()
  const scrollTop = () => page.getByRole('main').evaluate((main) => main.scrollTop)
  const leftAt = await scrollTop()

  cloud.take()
  await goTo(page, '#/')
  await button(page, 'Unlike Game 6').waitFor()
  expect(await cardTitles(page)).toEqual([6, 5, 4, 3, 2, 1, 60, 59].map((number) => `Game ${number}`))
  expect(cloud.take()).toEqual([])
  await button(page, 'Game 5').click()
  await button(page, 'Home').click()
  await button(page, 'All games').click()
  await page.getByRole('button', { name: 'Most viewed', pressed: true }).waitFor()
  expect(await scrollTop()).toBe(leftAt)
  await button(page, 'Latest').click()
  expect(await scrollTop()).toBe(0)

  await page.getByRole('link', { name: 'Profile of Bo' }).first().click()
  await page.getByText('60 published games · 1,770 views · 241 likes').waitFor()
  await button(page, 'Like Game 1').click()
  await page.getByText('242 likes').waitFor()
  cloud.script(/like$/, refusal(429))
  await button(page, 'Like Game 2').click()
  await page.getByRole('alert').getByText('Too many likes at once.').waitFor()
})

test('a visitor sees no likes of the account, and signs in without losing the running game', async () => {
  const { page, cloud } = await openCommunity(app, [sampleGame(1)])
  await button(page, 'Like Game 1').click()
  await button(page, 'Unlike Game 1').waitFor()
  await goTo(page, '#/settings/account')
  await page.getByRole('button', { name: 'Sign out' }).click()
  await goTo(page, '#/community/games/game-1')
  await button(page, 'Sign in to comment').waitFor()
  const frame = await page.locator('iframe').elementHandle()

  await button(page, 'Like Game 1').click()
  await page.getByRole('dialog').getByRole('textbox').fill('ada@example.com')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Use another email' }).click()
  await page.locator('input[type=email]:focus').press('Enter')
  await page.locator('input[autocomplete=one-time-code]:focus').fill('123456')
  await page.keyboard.press('Enter')
  await button(page, 'Unlike Game 1').waitFor()
  expect(await frame!.evaluate((element) => element.isConnected)).toBe(true)
  expect(cloud.take().filter(({ line }) => line.endsWith('/like'))).toHaveLength(1)
})

test('comments come in pages, have a limit, and can be deleted by their writer', async () => {
  const { page, cloud } = await openCommunity(app, [sampleGame(1), sampleGame(2)])
  const comment = (id: string, authorId: string) => ({
    id,
    body: id,
    createdAt: daysAgo(1),
    author: { id: authorId, displayName: 'Cy' },
  })
  cloud.comments.set('game-1', [
    comment('a', LOCAL_DEBUG_USER.id),
    comment('b', 'cy'),
    comment('c', 'cy'),
    comment('d', 'cy'),
  ])
  await button(page, 'Game 1').click()
  const bodies = () => page.locator('.community-comments li p').allTextContents()
  const box = page.getByRole('textbox', { name: 'Your comment' })
  await box.fill('🎮'.repeat(450) + 'x'.repeat(51))
  await page.getByText('501 / 500').waitFor()
  expect(await button(page, 'Post').isDisabled()).toBe(true)
  await box.fill('new')
  cloud.script(/^POST .*comments/, refusal(429))
  await button(page, 'Post').click()
  await page.getByRole('alert').getByText('Too many comments at once.').waitFor()
  await button(page, 'Post').click()
  await button(page, 'More comments').click() // the new comment has pushed "c" onto this page too
  await expect.poll(bodies).toEqual(['new', 'a', 'b', 'c', 'd'])

  cloud.script(/^DELETE/, refusal(404))
  await button(page, 'Delete comment').click()
  await expect.poll(bodies).toEqual(['new', 'b', 'c', 'd'])
  expect(await button(page, 'More actions').count()).toBe(0)

  await button(page, 'Share').click()
  const copied = page.getByRole('button', { name: 'Copied' }).waitFor() // shown for two seconds
  await Promise.all([copied, page.getByRole('button', { name: 'Copy link' }).click()])
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe('https://play.example/game-1/')
  await page.keyboard.press('Escape')
  await page.getByRole('heading', { name: 'Game 1' }).click() // the comment box would take the keys
  for (const selector of ['.community-stage:fullscreen', '.community-stage:not(:fullscreen)']) {
    await page.keyboard.press('f')
    // The first key focuses the box again, and the browser may blur it only after it has gone fullscreen.
    await page.locator(`body:not(:has(:focus)) ${selector}`).waitFor()
  }
})

test('in the desktop shell a game moves to a window of its own and back', async () => {
  const { page, service } = await openCommunity(app, [sampleGame(1)])
  await enterDesktop(
    page,
    service,
    `communityGameWindow: {
    isOpen: async () => false,
    onChange: (listener) => ((globalThis.tell = listener), () => {}),
    open: async (...given) => (calls.push(given), tell(given[0], true)),
    close: async (id) => tell(id, false),
  }`,
  )
  await button(page, 'Game 1').click()
  await button(page, 'Play in its own window').click()
  await button(page, 'Show the window').click()
  expect(await page.locator('iframe').count()).toBe(0)
  expect(await button(page, 'Fullscreen (F)').isDisabled()).toBe(true)
  await expect
    .poll(() => page.evaluate('calls'))
    .toEqual(Array(2).fill(['game-1', 'https://play.example/game-1/', 'Game 1']))
  await button(page, 'Play here').click()
  await page.frameLocator('iframe').getByText('Leap').waitFor()
  await page.locator('.community-loader').waitFor({ state: 'hidden' })
  // Again, because the page listens for it only once the game is shown. Until then the key scrolls the game away.
  const focused = async () => {
    await page.evaluate('document.querySelector("iframe").scrollIntoView({ block: "center" })')
    await page.keyboard.press('Space')
    return page.evaluate('document.activeElement.tagName')
  }
  await expect.poll(focused).toBe('IFRAME')
})

test('what a hostile cloud answers is shown as text or refused', async () => {
  const markup = '<img src=x onerror="document.title=1">'
  const odd = sampleGame(1, {
    title: markup,
    description: 'W'.repeat(2000),
    coverUrl: 'javascript:alert(1)',
    pageUrl: 'javascript:alert(1)',
    publishedAt: 'never',
    firstListedAt: daysAgo(1),
    stats: undefined,
    author: { id: '\ud800', displayName: markup, avatarUrl: '/api/projects' },
  })
  const { page, cloud } = await openCommunity(app, [odd])
  await button(page, markup).click()
  await button(page, 'Share').click()
  expect(await page.getByRole('textbox', { name: 'Link' }).inputValue()).toBe('play.example/game-1')
  await page.keyboard.press('Escape')
  expect(await page.locator('main img').count()).toBe(0)
  expect(await page.getByRole('main').evaluate((main) => main.scrollWidth - main.clientWidth)).toBe(0)

  const own = new URL(page.url())
  const addresses = [
    'javascript:alert(1)',
    'data:text/html,x',
    '/index.html',
    'http://play.example/',
    own.origin,
    `http://localhost:${own.port}/`,
  ]
  for (const [at, playUrl] of addresses.entries()) {
    const game = sampleGame(at + 2, { playUrl })
    cloud.games.set(game.id, game)
    await goTo(page, `#/community/games/${game.id}`)
    await page.getByRole('heading', { name: game.title, level: 1 }).waitFor()
    await page.getByRole('alert').getByText('its address isn’t safe to open').waitFor()
    expect(await page.locator('iframe').count()).toBe(0)
    expect(await button(page, 'Share').isDisabled()).toBe(true)
  }

  cloud.script(/games\/game-98\?/, { status: 200, body: odd })
  await goTo(page, '#/community/games/game-98')
  await page.getByRole('alert').getByText('answered with another game').waitFor()
  await button(page, 'Retry').click()
  await page.getByRole('alert').getByText('Not found').waitFor()

  const list = /games\?metrics=true$/
  cloud.script(
    list,
    { status: 200, body: '<html>' },
    { status: 200, body: [{ id: 1 }] },
    { status: 200, body: [odd, odd] },
  )
  await page.reload()
  await goTo(page, '#/community')
  await page.getByRole('alert').getByText('it is not JSON').waitFor()
  await button(page, 'Retry').click()
  await page
    .getByRole('alert')
    .getByText(/unexpected answer: (?!it is not JSON)/)
    .waitFor()
  await button(page, 'Retry').click()
  await expect.poll(() => cardTitles(page)).toEqual([markup])
})

test('without a cloud every page says so, and Home has no community', async () => {
  const service = await startTestService()
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const { page } = await app.openPage('#/projects', { service })
  for (const hash of ['#/community', '#/community/games/a', '#/community/creators/a']) {
    await goTo(page, hash)
    await page.getByText('This copy of Brivalto isn’t connected to a community.').waitFor()
    expect(await page.getByRole('alert').count()).toBe(0)
    await Promise.all([page.waitForResponse(/community\/games\?metrics=true$/), goTo(page, '#/')])
    await page.locator('.home-page').waitFor()
    expect(await page.getByText('Popular in the community').count()).toBe(0)
  }
})
