/*
 * Drives the game player and the community game window through the bridge of an in-memory shell,
 * with canned answers in place of the service. `startGame` swaps the script runner of each view
 * for one that logs what the page and its frame are told, and returns handles to the world, the
 * view and that log. The tests then compare the log, the view's state and the windows after each
 * step. Most steps build on the one before, so their order matters within a test.
 */
import { expect, test } from 'vitest'
import { previewPagePath } from '#shared/preview/preview-page.ts'
import { startMemoryShell } from '../../../tests/support/memory-shell.ts'
import type { MemoryView } from '../../platform/memory.ts'

const SERVER = 'http://127.0.0.1:5000'
/**
 * Wider than the window on purpose, so that the first test can see the view cut off at the
 * window's edge.
 */
const LAYOUT = { bounds: { x: 100, y: 50, width: 4000, height: 300 }, visible: true }
const WINDOW = { path: '/', viewport: { width: 1920, height: 1080 } }
const GREY = {
  colorSpace: 'sRGB' as const,
  matrix: [
    [1, 0, 0],
    [1, 0, 0],
    [1, 0, 0],
  ],
}

/** A game in its panel. `seen` is what its host page and its frame were told, in order. */
async function startGame() {
  const { shell, world, window, bridge, serve } = await startMemoryShell('linux')
  const moveServer = (url: string) =>
    serve({
      'GET /projects/p': [200, {}],
      'POST /projects/p/preview?reuse=1': [200, { url, title: 'Snake' }],
    })
  await moveServer(SERVER)
  const seen: string[] = []
  const windows = shell.platform.windows!
  // Bound to its object, since it is called below as a plain function after the method has been
  // replaced.
  const createView = windows.createView!.bind(windows)
  windows.createView = () => {
    const view = createView() as MemoryView
    // Logs only the word after `detail:`, such as `player` or `editor`. A script without one makes
    // the match null and fails the test.
    const announce = async (script: string) => seen.push(/detail: '(\w+)'/.exec(script)![1]!)
    view.page.run = async (script) => {
      if (script.startsWith('setFilter')) seen.push(script.includes('matrix') ? 'filter' : 'no filter')
      const url = /^loadGame\("(.*)"\)$/.exec(script)?.[1]
      if (!url) return
      view.page.frames = [{ url, run: announce, runIsolated: announce }]
      seen.push(new URL(url).port + previewPagePath(url))
    }
    return view
  }
  const player = bridge.webGamePlayer
  // Set before any game exists, to show that the filter is kept and applied when the game starts.
  await player.setFilter('p', GREY as never)
  await player.preview.attach('p', 'panel', `${SERVER}/one`, LAYOUT)
  return {
    world,
    window,
    bridge,
    player,
    view: world.views[0]!,
    moveServer,
    serve,
    // Empties the log as it returns it, so each call gives only what came since the last one.
    taken: () => seen.splice(0),
  }
}

test('the view follows its panel, and moves into the Play window and back without reloading', async () => {
  const { world, window, player, view, taken } = await startGame()
  expect(taken()).toEqual(['filter', '5000/one'])
  expect(view).toMatchObject({
    isVisible: true,
    bounds: { x: 100, width: window.options.width - 100, height: 300 },
  })
  // Comes from an id that isn't attached, so the view has to stay visible.
  await player.preview.layout('p', 'stranger', { ...LAYOUT, visible: false })
  expect(view.isVisible).toBe(true)
  await player.preview.layout('p', 'panel', { ...LAYOUT, visible: false })
  expect([view.isVisible, view.page.isMuted]).toEqual([false, true])

  // Two requests at once must share one window, hence the check below that there is no third.
  await Promise.all([player.open('p', WINDOW), player.open('p', WINDOW)])
  const [, play, another] = world.windows
  expect([view.window === play, another, play!.title]).toEqual([true, undefined, 'Snake - Play'])
  // The view fills a window with the proportions of the asked viewport: 1088 × 1080 / 1920 = 612.
  expect(view).toMatchObject({ isVisible: true, bounds: { x: 0, y: 0, width: 1088, height: 612 } })
  // Another panel takes over while the game is in its Play window. Its address is different, but
  // so is its id, so the game must not navigate there.
  await player.preview.attach('p', 'again', `${SERVER}/elsewhere`, LAYOUT)
  view.page.emit('fullscreen-changed', true)
  play!.frame.requestClose()
  await expect.poll(() => play!.page.isClosed).toBe(true)
  expect([view.window === window, view.bounds!.x, (await player.state('p')).open]).toEqual([true, 100, false])
  // No entry has a port, which proves that the page was never loaded again through all these
  // moves.
  expect(taken()).toEqual(['player', 'editor', 'editor'])

  // The Play window is gone by now, so losing the panel ends the game and a capture has nothing to
  // show.
  await player.preview.detach('p', 'again')
  expect(view.page.isClosed).toBe(true)
  await expect(player.preview.capture('p')).rejects.toThrow('The game preview is unavailable.')
})

test('the game keeps its route when its server moves and when it restarts after a crash', async () => {
  const { player, view, moveServer, taken } = await startGame()
  // Drops the entries of the start.
  taken()
  // The same panel id with another path makes the game navigate. The refresh after it finds the
  // same server and adds nothing to the log.
  await player.preview.attach('p', 'panel', `${SERVER}/two`, LAYOUT)
  await player.refresh('p')
  await moveServer('http://127.0.0.1:5001')
  await player.refresh('p')
  expect(taken()).toEqual(['5000/two', 'editor', '5001/two', 'editor'])

  view.page.emit('frame-navigated')
  view.page.emit('process-gone', { reason: 'crashed' })
  expect((await player.state('p')).error).toBe('The game process stopped. Refresh the preview to restart it.')
  await player.refresh('p')
  // After a crash the filter is sent again before the page, although the server hasn't moved.
  expect([taken(), (await player.state('p')).error]).toEqual([['filter', '5001/two', 'editor'], undefined])
})

test('a game stays on its server and opens only the local sign-in', async () => {
  const { world, view } = await startGame()
  const signIn = 'http://127.0.0.1:43139/v1/game-auth/authorize'
  const allows = (url: string, isMainFrame = false) =>
    view.page.allowsNavigation({ url, isMainFrame, from: '' })
  expect([allows(`${SERVER}/a`), allows(signIn), allows('https://a.test/'), allows(SERVER, true)]).toEqual([
    true,
    true,
    false,
    false,
  ])
  const opens = (url: string) => view.page.decidePopup({ url, frameName: 'brivalto-sign-in' }) !== undefined
  expect([opens(signIn), opens('https://a.test/v1/game-auth/authorize'), opens('file:///a')]).toEqual([
    true,
    false,
    false,
  ])
  // Of the two refused popups only the https one was passed on as a link; the `file:` address left
  // no trace.
  expect(world.done).toEqual(['link https://a.test/v1/game-auth/authorize'])
})

test('requests are checked, and a start that fails or is called off leaves nothing', async () => {
  const { world, bridge, player, serve } = await startGame()
  await serve({
    'GET /projects/q': [200, {}],
    'POST /projects/q/preview?reuse=1': [409, { error: 'No game yet.' }],
  })
  // Pairs each request with the message it must fail with. The `as never` casts get values of the
  // wrong type past the type checker, so that the checks at run time are what refuses them.
  const refusals: [() => Promise<unknown>, string][] = [
    [() => player.state('a/b'), 'Invalid game player source'],
    [
      () => player.open('p', { ...WINDOW, viewport: { width: 239, height: 720 } }),
      'Invalid game player target',
    ],
    [() => player.refresh('p', 'yes' as never), 'Invalid game player refresh'],
    [
      () => player.preview.layout('p', 'panel', { ...LAYOUT, visible: 1 as never }),
      'Invalid game preview bounds',
    ],
    [() => player.open('q', WINDOW), 'No game yet.'],
    [() => Promise.all([player.open('q', WINDOW), player.close('q')]), 'Game launch was cancelled.'],
    [() => bridge.communityGameWindow.open('g', 'http://a.test/', ''), 'Invalid game address'],
  ]
  // One after another, so that a refused request can't overlap the next.
  for (const [request, message] of refusals) await expect(request()).rejects.toThrow(message)
  // Only the shell's own window is left, and project `q` has no game. `toEqual` passes over the
  // undefined `client` and `error`.
  expect([world.windows.length, await player.state('q')]).toEqual([1, { projectId: 'q', open: false }])
})

test('a community game has one window, which stays on its site', async () => {
  const { world, bridge } = await startMemoryShell('linux')
  const community = bridge.communityGameWindow
  const changes: boolean[] = []
  community.onChange((_, open) => changes.push(open))
  // The second call joins the window that the first is opening: the address stays `/a`, and the
  // blank title gives way to a default.
  await Promise.all([
    community.open('g', 'https://games.test/a', ' '),
    community.open('g', 'https://games.test/b', 'B'),
  ])
  const { page, options } = world.windows.at(-1)!
  expect([world.windows.length, page.url, options]).toMatchObject([
    2,
    'https://games.test/a',
    { title: 'Brivalto', width: 1088 },
  ])
  const allows = (url: string, startedWith?: string) =>
    page.allowsNavigation({ url, isMainFrame: true, from: '', startedWith })
  // Nobody has pressed anything yet, so this address is refused and doesn't show up among the
  // links below.
  expect(allows('https://unasked.test/')).toBe(false)
  // One key press lets one outside link through to the browser. `link.test` uses it up, so
  // `second.test` is refused without being opened.
  page.emit('key-down', {} as never, () => {})
  expect([
    allows('https://games.test/c'),
    allows('https://link.test/'),
    allows('https://second.test/'),
    allows('https://redirect.test/', page.url),
  ]).toEqual([true, false, false, false])
  await community.close('g')
  expect([world.done, changes, await community.isOpen('g')]).toEqual([
    ['link https://link.test/'],
    [true, false],
    false,
  ])
})
