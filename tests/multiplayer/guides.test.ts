/*
 * Plays the guides' examples in Chromium against multiplayer services started for each test.
 * `newGame` writes an example into a temporary folder and creates the services; `gameWithRooms`
 * adds the lobby and configures the rooms; a static server or Vite then delivers the folder. The
 * deployment has to be written before pages load. Tests click buttons as players would and read
 * the outcome from visible text or from `snapshot`, and the addresses carry PLAYTEST where
 * snapshots are read.
 */
import { createServer } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sirv from 'sirv'
import { build, createServer as createViteServer } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { createMultiplayerServices } from '../../daemon/publish/multiplayer/index.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { examples, writeFiles } from './guide-examples.ts'
import { PLAYTEST, press, pressInLobby, sharedBrowser, snapshot, startCable } from './pages.ts'

/**
 * Registers hooks for starting and closing the browser, so it has to be called at the top level of
 * the file, not inside a test.
 */
const open = sharedBrowser()

/**
 * Has to be called while a test runs, since it registers the closing of the services with
 * `onTestFinished`.
 */
async function newGame(files: Record<string, string>) {
  const workspacePath = await temporaryFolder()
  await writeFiles(workspacePath, files)
  const services = createMultiplayerServices({
    log: { debug() {} },
    dataDirectory: await temporaryFolder(),
    projects: new Map(),
    port: 0,
  })
  onTestFinished(() => services.close())
  return { root: workspacePath, ...services.forTools({ id: 'game', type: 'web-game', workspacePath }) }
}

async function gameWithRooms(files: Record<string, string>, adapterId: string, dropIn?: boolean) {
  // The example's files are spread last, so a file with the same path replaces the lobby's.
  const { root, multiplayer, gameSdk } = await newGame({ ...examples.lobby, ...files })
  const deployment = await multiplayer.configure(adapterId, { dropIn })
  await multiplayer.write(deployment, await gameSdk.localServices())
  return { root, deployment, testRules: async () => (await multiplayer.testRules(undefined)).text }
}

async function serve(folder: string) {
  // In dev mode sirv looks at the disk for each request instead of listing the files once at the
  // start.
  const server = createServer(sirv(folder, { dev: true }))
  onTestFinished(() => closeServer(server))
  return `${await listen(server, 0)}/`
}

test('the tests here and in the whole service play every example', () => {
  // Adding or renaming an example in the guides fails here until this list is changed, a reminder
  // that the example needs a test that plays it.
  expect(Object.keys(examples)).toEqual(['lobby', 'gomoku', 'bids', 'coins', 'berries', 'clicks'])
})

test('bids, built by Vite, plays in host mode while its host reloads', async () => {
  const { root, deployment, testRules } = await gameWithRooms(examples.bids!, 'custom')
  expect(deployment).toMatchObject({ adapterId: 'host' })
  expect(await testRules()).toMatch(/^server\/rules\.test\.ts: 3 passed, 0 failed\./)
  // A relative base lets the built page find its assets under whatever address serves it.
  await build({ root, base: './', configFile: false, logLevel: 'silent' })
  const url = (await serve(join(root, 'dist'))) + PLAYTEST

  const [ann, bob] = [await open(url), await open(url)]
  await pressInLobby(bob, 'Play') // too early: he is alone in a room
  await press(bob, 'Leave')
  await pressInLobby(ann, 'Create a private room')
  await ann.getByText('waiting').waitFor()
  await bob.getByLabel('Room code').fill((await snapshot(ann))!.room!.code)
  await press(bob, 'Join')
  await press(ann, 'Start')
  await ann.getByRole('button', { name: 'Bid 2' }).waitFor()
  await ann.keyboard.press('Space') // meant for the game
  await press(ann, 'Bid 2')
  // Browsers turn Space into a click on a focused button, and Ann has just clicked Start. A round
  // still at 1 shows that the key started no other.
  expect((await snapshot(ann))!.room!.round).toBe(1)
  await press(ann, 'Start again')
  await press(ann, 'Bid 3')
  // Waits until Ann's bid has taken effect, so that the reload cannot come before it.
  await ann.getByRole('button', { name: 'Bid 1', disabled: true }).waitFor()
  await ann.reload()
  await press(bob, 'Bid 1')
  // Bob's state tells him whether bids were made, but has no entry that gives Ann's bid away.
  expect(Object.keys((await snapshot(bob))!.state!)).toEqual(['prize', 'hand', 'hasBid', 'scores'])
  // Since 'Start again', Ann bids 3, 1, 2 and Bob 1, 2, 3, so each number is used once and no pair
  // ties. A click waits for its button to be enabled, which holds the next pair back until the new
  // bidding opens.
  await Promise.all([press(ann, 'Bid 1'), press(bob, 'Bid 2')])
  await Promise.all([press(ann, 'Bid 2'), press(bob, 'Bid 3')])
  for (const page of [ann, bob]) await page.getByText(/won by Guest/).waitFor()
  // Ann's reload moved the host role to Bob, and both pages agree on it.
  expect((await snapshot(ann))!.room!.hostId).toBe((await snapshot(bob))!.playerId)
})

test(
  'coins, under Vite’s dev server, has equal states after 1,000 ticks of lockstep',
  { timeout: 120_000 },
  async () => {
    // Faster ticks, and a round that ends at tick 1,000.
    const rules = examples
      .coins!['server/rules.ts']!.replace('WINNING_SCORE = 10', 'WINNING_SCORE = 1000')
      .replace('step(state, inputs, ctx) {', '$& if (ctx.tick === 1000) ctx.finish();')
    const { root, multiplayer, gameSdk } = await newGame({ ...examples.lobby, ...examples.coins })
    const services = await gameSdk.localServices()
    await multiplayer.write(await multiplayer.configure('custom', {}), services)
    expect((await multiplayer.testRules(undefined)).text).toMatch(/1 passed, 0 failed/)
    // The guide's own rules have been tested by now, so they can be overwritten. At 20 ms a tick,
    // 1,000 ticks take about 20 seconds instead of 50. The second `configure` is needed for the
    // deployment to pick up the new tick length.
    await writeFiles(root, { 'server/rules.ts': rules.replace('tickMs: 50', 'tickMs: 20') })
    const deployment = await multiplayer.configure('custom', { maxClients: 2 })
    expect(deployment).toMatchObject({ adapterId: 'lockstep', tickMs: 20 })
    await multiplayer.write(deployment, services)
    const vite = await createViteServer({
      root,
      configFile: false,
      logLevel: 'silent',
      server: { middlewareMode: true, ws: false, watch: null },
    })
    const server = createServer(vite.middlewares)
    onTestFinished(() => Promise.all([vite.close(), closeServer(server)]).then(() => {}))
    const url = `${await listen(server, 0)}/${PLAYTEST}`
    // Vite's client would look for the reload socket, which is switched off above. The stub
    // replaces it and still exports `injectQuery`, which modules rewritten by Vite can import.
    const withoutReloads = (page: Page) =>
      page.route('**/@vite/client', (route) =>
        route.fulfill({ contentType: 'text/javascript', body: 'export const injectQuery = (url) => url' }),
      )

    const cable = await startCable(deployment.serverUrl)
    const ann = await open(url, withoutReloads)
    // Only Bob's connection runs through the cable, so cutting it leaves Ann online. Both routes
    // are in place before the page loads, because `open` awaits this callback first.
    const bob = await open(url, (page) => Promise.all([withoutReloads(page), cable.plugInto(page)]))
    for (const page of [ann, bob]) await pressInLobby(page, 'Play')
    await expect.poll(async () => (await snapshot(bob))?.state).toBeDefined()
    // Kept for the end: two states that never moved would be equal as well.
    const atStart = (await snapshot(bob))!.state
    // The keys are held for different times, 200 ms or 10 ticks for Ann and 130 ms or 6.5 ticks
    // for Bob, so the inputs of the two differ.
    for (const key of ['ArrowLeft', 'ArrowDown', 'ArrowRight', 'ArrowUp'])
      await Promise.all([ann.keyboard.press(key, { delay: 200 }), bob.keyboard.press(key, { delay: 130 })])
    cable.cut()
    await ann.getByText('(away)').waitFor()
    // Ann moves while Bob is cut off, so he has to catch up on input he missed to end with an
    // equal state.
    await ann.keyboard.press('ArrowRight', { delay: 300 })
    cable.mend()

    // The added `ctx.finish()` names no winner, hence 'nobody'.
    for (const page of [ann, bob]) await page.getByText('won by nobody').waitFor({ timeout: 90_000 })
    const states = [(await snapshot(ann))!.state, (await snapshot(bob))!.state]
    expect(states[0]).toEqual(states[1])
    expect(states[0]).not.toEqual(atStart)
    for (const page of [ann, bob]) expect(await page.getByRole('alert').textContent()).toBe('')
  },
)

test('berries, without a build, plays in an owner room: directly between pages, and through the room without that', async () => {
  const { root, deployment } = await gameWithRooms(examples.berries!, 'owner', true)
  const url = (await serve(root)) + PLAYTEST
  const cable = await startCable(deployment.serverUrl)
  const ann = await open(url)
  const bob = await open(url, cable.plugInto)
  // Without RTCPeerConnection Eve cannot open a direct channel, so what she sees of Ann has to
  // come through the room.
  const eve = await open(url, (page) => page.addInitScript('delete globalThis.RTCPeerConnection'))
  for (const page of [ann, bob, eve]) {
    await pressInLobby(page, 'Play')
    await page.getByText('playing').waitFor()
  }
  const [annId, bobId] = [(await snapshot(ann))!.playerId, (await snapshot(bob))!.playerId]
  // Polled because the direct channel may open after play has begun. Eve must not be listed.
  await expect.poll(async () => (await snapshot(ann))!.directPeers).toEqual([bobId])
  // Moves Ann's pointer, then polls the watcher's page until Ann's x there is within 1 of the
  // target.
  const moveAnn = async (position: { x: number; y: number }, watcher: Page) => {
    await ann.locator('canvas').hover({ position })
    const seen = async () => (await snapshot(watcher))!.playerStates[annId] as { x: number }
    await expect.poll(async () => Math.abs((await seen()).x - position.x)).toBeLessThanOrEqual(1)
  }
  await moveAnn({ x: 2, y: 2 }, eve)
  cable.cut()
  await bob.getByText('Reconnecting…').waitFor()
  // Bob has lost the room, so this move can reach him only directly. The jump from 2 to 398 is too
  // wide for the old position to pass.
  await moveAnn({ x: 398, y: 2 }, bob)
  cable.mend()
  await bob.getByText('playing').waitFor()

  // Each poll moves Ann to the current berry until the room has a result. The winners stay
  // undefined until then, which keeps the poll going.
  await expect
    .poll(
      async () => {
        const { shared, room } = (await snapshot(ann))!
        if (!room!.result && shared.berry) await ann.locator('canvas').hover({ position: shared.berry })
        return room!.result?.winners
      },
      { timeout: 30_000 },
    )
    .toEqual([annId])
})

test('of the editor and a tab, only the page that plays returns to the seat when both reload', async () => {
  const frame = '<iframe src="index.html?__brivalto_view=editor"></iframe>'
  const files = { ...examples.berries, 'frame.html': frame }
  const { root } = await gameWithRooms(files, 'owner', true)
  const url = await serve(root)
  const tab = await open(url)
  // Opens the editor in the tab's own browser context, so the two share storage; `open` would make
  // a separate player.
  const openEditor = async () => {
    const page = await tab.context().newPage()
    await page.goto(`${url}frame.html`)
    return { page, panel: page.frameLocator('iframe') }
  }
  // The pages reload one after another, each waiting for the network to fall quiet. Both calls
  // name the playing page first, so it is back before the other one loads.
  const reload = async (...pages: Page[]) => {
    for (const page of pages) await page.reload({ waitUntil: 'networkidle' })
  }
  await tab.getByText('Press Play.').waitFor()
  const { page, panel } = await openEditor()
  await panel.getByText('Press Play.').waitFor()
  await press(panel, 'Play')
  await panel.getByText('playing').waitFor()
  await reload(page, tab)
  await panel.getByText('playing').waitFor()
  await tab.getByText('Press Play.').waitFor()

  await press(tab, 'Play')
  await panel.getByText('This player went on in another tab').waitFor()
  await reload(tab, page)
  // A newly opened editor must not take the seat from the tab either.
  await (await openEditor()).panel.getByText('Press Play.').waitFor()
  await tab.getByText('playing').waitFor()
  await panel.getByText('Press Play.').waitFor()
})

test.each(['popup', 'frame'])(
  'clicks: a player signs in from a %s, saves, reloads and finds save and rank',
  async (way) => {
    // Like the preview, this frame may open no popup.
    const frame =
      '<iframe src="index.html#menu" sandbox="allow-forms allow-same-origin allow-scripts" height="500"></iframe>'
    const { root, gameSdk } = await newGame({ ...examples.clicks, 'frame.html': frame })
    const services = await gameSdk.localServices()
    await gameSdk.write(services)
    const url = (await serve(root)) + (way === 'frame' ? 'frame.html' : '')
    const visit = async () => {
      const page = await open(url)
      const game = way === 'frame' ? page.frameLocator('iframe') : page
      // The wait for the popup starts before the click, or the event could be missed. In the frame
      // case `popup` is false, so the form is looked for in the game's own frame.
      const openForm = async () => {
        await game.getByText('No rank yet').waitFor()
        const popup = way === 'popup' && page.waitForEvent('popup')
        await press(game, 'Sign in')
        return (await popup) || game
      }
      const signIn = async () => {
        const form = await openForm()
        await form.getByLabel('Name').fill('Ann')
        await press(form, 'Sign in')
        await game.getByText('Sign out Ann').waitFor()
      }
      return { page, game, openForm, signIn }
    }

    const { page, game, openForm, signIn } = await visit()
    await press(await openForm(), 'Cancel')
    // Cancelling must close the popup; in the frame case there was only one page all along.
    await expect.poll(() => page.context().pages()).toHaveLength(1)
    await signIn()
    await game.getByText('0 clicks').waitFor()
    for (const name of ['Click', 'Click', 'Submit score']) await press(game, name)
    await game.getByText('Rank 1').waitFor()
    // The last frame is the embedded game, or the page itself in the popup case. The sign-in code
    // must not stay in its address.
    expect(page.frames().at(-1)!.url()).not.toContain('brivaltoCode')
    await page.reload()
    for (const text of ['Sign out Ann', '2 clicks', 'Rank 1']) await game.getByText(text).waitFor()

    // A second visit has a browser context of its own, so the two clicks can only come from the
    // account's save on the service.
    const otherDevice = await visit()
    await otherDevice.signIn()
    await otherDevice.game.getByText('2 clicks').waitFor()
    await page.goto(`${services.cloud.serverUrl}dev/games/game`)
    await page.getByRole('row', { name: 'Ann progress {"clicks":2}' }).waitFor()
  },
)
