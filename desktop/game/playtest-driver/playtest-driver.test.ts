/*
 * Runs the playtest driver against small pages from a local server and checks what an agent would
 * get back. Each test starts its own server and driver through `startPlaytests`, opens pages by
 * path, sends actions and compares the returned snapshots or error messages. The pages record what
 * reaches them in global variables, and a bridge made by `withState` hands these out as the game
 * state. Where the browser works at its own pace, a test polls or waits for an event.
 */
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { WebSocketServer } from 'ws'
import type { PlaytestAction } from '#shared/game/playtest-actions.ts'
import { startPlaytests } from '../../../tests/support/playtests.ts'

const ABORTED = 'Game use request aborted'
/**
 * The script runs once, before the bridge exists, while the state expression is evaluated anew for
 * every snapshot. Its parentheses let it be an object literal or a comma expression.
 */
const withState = (state: string, script = '') =>
  `<script>${script}; __BRIVALTO_PLAYTEST__ = { snapshot: () => (${state}) }</script>`
const press = (key: string, duration?: number): PlaytestAction => ({ type: 'press', key, duration })

test('keys arrive as from a US keyboard, typing replaces a value, and Enter submits', async () => {
  const { open, act } = await startPlaytests({
    '/': `<form onsubmit="sent = this.player.value; return false"><input name="player" aria-label="Name" value="old"></form>
      <input disabled data-testid="locked"><input type="password" value="secret">
      ${withState(
        '{ keys, sent, touches, width: innerWidth }',
        `var keys = [], sent, touches = []
        onkeydown = (e) => keys.push([e.key, e.code, e.keyCode, e.shiftKey].join())
        addEventListener('touchstart', (e) => touches.push(e.touches[0].clientX))`,
      )}`,
  })
  // The page asks for `brivaltoPlaytest=0`, and the driver has to replace that value while it
  // keeps the other parameters.
  const game = await open('/?level=2&brivaltoPlaytest=0')
  expect(game.url).toMatch(/\/\?level=2&brivaltoPlaytest=1$/)
  expect(JSON.stringify(game.elements)).not.toContain('secret')

  const keys = await act(
    game,
    ...['w', 'KeyW', 'W', ' ', 'Space', 'ArrowLeft', '?', 'Shift'].map((key) => press(key)),
  )
  // Eight presses must give exactly eight entries, since an array has to match in length. So the
  // Shift that "W" and "?" imply shows only as the flag of their own event, not as a key press of
  // its own.
  expect(keys.gameState).toMatchObject({
    keys: [
      'w,KeyW,87,false',
      'w,KeyW,87,false',
      'W,KeyW,87,true',
      ' ,Space,32,false',
      ' ,Space,32,false',
      'ArrowLeft,ArrowLeft,37,false',
      '?,Slash,191,true',
      'Shift,ShiftLeft,16,true',
    ],
  })
  // The target's name is only a part of "Name". "Adam" replaces "old", Backspace leaves "Ada", and
  // Enter submits that through the form's handler, which cancels the navigation so that the page's
  // variables survive.
  const played = await act(
    game,
    { type: 'type', target: { role: 'textbox', name: 'Nam' }, text: 'Adam' },
    press('Backspace'),
    press('Enter'),
    { type: 'touch', x: 300, y: 300 },
    { type: 'resize', viewport: { width: 400, height: 300 } },
  )
  expect(played.gameState).toMatchObject({ sent: 'Ada', touches: [300], width: 400 })

  // Each entry must fail with its own message: an unparsable selector counts as a target not
  // found, -1 lies just below the coordinate range, and 5001 ms is one past the longest hold.
  const refusals: [PlaytestAction, string][] = [
    [
      { type: 'type', target: { testId: 'locked' }, text: '' },
      'Playtest target was not found or is not editable',
    ],
    [{ type: 'click', target: { selector: '[[' } }, 'Playtest target was not found or is not visible'],
    [{ type: 'click', target: { x: -1, y: 0 } }, 'Playtest coordinates must be between 0 and 8192'],
    [{ type: 'bridge', method: 'setSeed', value: 1 }, 'The game playtest bridge does not support setSeed'],
    [press('Shift+W'), 'Invalid playtest key "Shift+W"'],
    [press('Foo'), 'Invalid playtest key "Foo"'],
    [press('w', 5001), 'Playtest key holds must be between 0 and 5000ms'],
  ]
  for (const [action, message] of refusals) await expect(act(game, action)).rejects.toThrow(message)
})

// Both names reach the same server but are different sites to the browser, so the frame is tried
// both as part of the page's site and as a foreign one.
test.each(['127.0.0.1', 'localhost'])(
  'reads and clicks in shadow roots and in a scaled frame from %s',
  async (host) => {
    const { open, act } = await startPlaytests({
      '/': (request, response) =>
        response.setHeader('content-type', 'text/html').end(`<p>Menu</p><p hidden>Secret</p>
        <div><template shadowrootmode="open"><button>Options</button></template></div>
        <iframe src="http://${host}:${request.socket.localPort}/game" style="position: fixed; left: 200px; top: 100px; border: 0; scale: .5; transform-origin: 0 0"></iframe>`),
      '/game': `<button style="position: fixed; left: 0; top: 0; width: 80px; height: 40px"
      onclick="this.textContent = event.clientX + ',' + event.clientY; console.warn('hit')">Start</button>`,
    })
    const game = await open()
    expect(game.text).toBe('Menu Options\nStart')
    // The frame is drawn at half size from 200,100, so its button of 80 by 40 must be reported as
    // 40 by 20. A click on its centre, 220,110 in the page, arrives in the frame as 40,20, which
    // the button then shows.
    expect(game.elements).toMatchObject([
      { index: 0, role: 'button', name: 'Options' },
      { index: 1, text: 'Start', box: { x: 200, y: 100, width: 40, height: 20 } },
    ])
    // A frame of another process takes clicks only once it has been drawn.
    await expect
      .poll(async () => (await act(game, { type: 'click', target: { selector: '[onclick]' } })).text)
      .toContain('40,20')
    // The key only serves to get a fresh snapshot, whose log must hold the frame's warning.
    expect((await act(game, press('a'))).logs[0]).toMatchObject({ level: 'warning', message: 'hit' })
  },
)

test('players share no storage and hold their keys at the same time; one that fails stops the others', async () => {
  const { open, ask, inspect } = await startPlaytests({
    '/': withState(
      '{ visits: localStorage.visits, held, down, up }',
      `localStorage.visits = Number(localStorage.visits ?? 0) + 1
      var held = false, down, up
      onkeydown = () => { held = true; down = Date.now() }
      onkeyup = () => { held = false; up = Date.now() }`,
    ),
  })
  const [one, two] = [await open(), await open()]
  const players = (...actions: PlaytestAction[]) =>
    [one, two].map(({ sessionId }, index) => ({ sessionId, actions: [actions[index]!] }))
  // The sample at 700 ms falls within both holds of 1500 ms.
  const { snapshots, samples } = await ask({
    operation: 'actTogether',
    players: players(press('a', 1500), press('d', 1500)),
    samples: [700],
  })
  const states = snapshots.map(({ gameState }) => gameState as { visits: string; down: number; up: number })
  // With shared storage the second page would count 2. The values are strings because localStorage
  // stores nothing else.
  expect(states.map(({ visits }) => visits)).toEqual(['1', '1'])
  // The later key went down before the earlier one came up, so both were held at once.
  expect(Math.max(...states.map(({ down }) => down))).toBeLessThan(Math.min(...states.map(({ up }) => up)))
  expect(Object.keys(samples![0]!.states)).toEqual([one.sessionId, two.sessionId])

  // Player 1 would hold its key for 5 seconds, but player 2 finds no target and fails. The state
  // read afterwards shows that stopping player 1 also released its key.
  await expect(
    ask({
      operation: 'actTogether',
      players: players(press('a', 5000), { type: 'click', target: { text: 'Nope' } }),
    }),
  ).rejects.toThrow(
    /^Player 2 \(.+\): Playtest target was not found or is not visible \(player 1 stopped after \d+ ms, player 2 failed after \d+ ms; \d+ ms in all\)$/,
  )
  expect((await inspect(one)).gameState).toMatchObject({ held: false })
  await expect(
    ask({ operation: 'actTogether', players: players(press('a'), press('d')), samples: [0, 0] }),
  ).rejects.toThrow('increasing')
})

test('the network switch cuts a WebSocket, and a reload keeps no request that the page dropped', async () => {
  const { server, open, snapshot, inspect } = await startPlaytests({
    '/': withState(
      'state',
      `var state, socket = new WebSocket('ws://' + location.host); fetch('/never')
      socket.onopen = () => (state = 'open'); socket.onclose = ({ code }) => (state = code)`,
    ),
    '/never': () => {},
  })
  // Attached to the page's own HTTP server, so the game can connect to `location.host`.
  new WebSocketServer({ server })
  const game = await open('/', { networkControl: true })
  const { sessionId } = game
  const state = () => expect.poll(async () => (await inspect(game)).gameState)
  await state().toBe('open')
  // The fetch of `/never` is still pending when the page reloads. The browser reports it as
  // failed, yet the journal must leave it out because the page started it before setting out for
  // the new document.
  expect((await snapshot({ operation: 'reload', sessionId })).failedRequests).toEqual([])
  await state().toBe('open')
  await snapshot({ operation: 'network', sessionId, online: false })
  // 1006 is the code a browser reports when a connection ends without a closing handshake, as it
  // does when the network is cut.
  await state().toBe(1006)
  await expect(snapshot({ operation: 'reload', sessionId })).rejects.toThrow(
    'The game failed to reload: net::',
  )
  await snapshot({ operation: 'network', sessionId, online: true })
  await snapshot({ operation: 'reload', sessionId })
  await state().toBe('open')
})

test('a page that hangs gives up its place when the request is cancelled, and blocks no other', async () => {
  // Three pages get stuck in different ways: a script that never yields, an image that never
  // finishes loading, and a bridge whose promise never settles. Each asks for `/reached`, which is
  // never answered but tells the test that the page has got that far.
  const { server, driver, open, inspect, ask } = await startPlaytests({
    '/loop': `<script>navigator.sendBeacon('/reached'); for (;;);</script>`,
    '/loading': '<img src="/reached">',
    '/snapshot': withState(`(fetch('/reached'), new Promise(() => {}))`),
    '/reached': () => server.emit('reached'),
    '/': 'Fine',
  })
  const busy = await startPlaytests({ '/': '<script>for (;;);</script>' }, 500)
  await expect(busy.open()).rejects.toThrow("The game doesn't answer")

  for (const path of ['/loop', '/loading', '/snapshot']) {
    const cancel = new AbortController()
    const opening = open(path, {}, cancel.signal)
    // Cancelling earlier could hit the opening before the page hangs, which would prove less. The
    // listener is added in the same turn as the call to `open`, so the event can't be missed.
    await once(server, 'reached')
    const other = await open()
    cancel.abort()
    await expect(opening).rejects.toThrow(ABORTED)
    // The one session left is `other`, so the cancelled opening holds no place. All are closed
    // afterwards so that the next path counts from zero again.
    expect(driver.watchState().activeSessions).toBe(1)
    expect((await inspect(other)).text).toBe('Fine')
    await ask({ operation: 'closeAll' })
  }
})

test('dialogs, floods, huge states, popups, downloads and other sites leave a session usable', async () => {
  const { open, act } = await startPlaytests({
    '/': `<a href="/file" download>Save</a><a href="/away">Leave</a><a href="http://localhost:9/">Other</a><button onclick="window.open('/')">Popup</button>
      ${withState(`'x'.repeat(50_000_000)`, `for (let line = 0; line < 10_000; line++) console.log(line); alert('Hello')`)}`,
    '/file': 'bytes',
    '/leaving': `Stays<script>location = 'http://localhost:9/'</script>`,
    '/away': (_, response) => response.writeHead(302, { location: 'file:///etc/passwd' }).end(),
  })
  // The page logs 10,000 lines before its alert. The journal keeps the newest 100 entries, and the
  // alert's must be the last of them. The state of 50 million characters is far over the limit and
  // comes back marked as truncated.
  const game = await open()
  expect(game.logs).toHaveLength(100)
  expect(game.logs.at(-1)!.message).toBe("Dismissed the page's alert(): Hello")
  expect(game.gameState).toMatchObject({ truncated: true })
  expect((await open('/leaving')).text).toBe('Stays')
  await expect(open('/away')).rejects.toThrow('net::ERR_')
  const click = (text: string): PlaytestAction => ({ type: 'click', target: { text } })
  // A download, a popup and a link to another site must all leave the game where it is. The
  // redirect to a file address gets 100 ms to take effect before the URL is checked.
  expect((await act(game, click('Save'), click('Popup'), click('Other'))).url).toBe(game.url)
  expect((await act(game, click('Leave'), { type: 'wait', milliseconds: 100 })).url).not.toMatch(/^file:/)
})

test('plays a game that has names of its own for what the browser calls so', async () => {
  const { open, act } = await startPlaytests({
    '/': `<input aria-label="Name"><p>Score</p><script>
      class Text {}; class Element {}; class Map {}; class Error {}; let Boolean, innerWidth = 0; HTMLInputElement = Math = undefined
      __BRIVALTO_PLAYTEST__ = { snapshot: () => document.querySelector('input').value, step() { throw 'Stuck' } }
    </script>`,
  })
  const game = await open()
  expect(game).toMatchObject({
    text: 'Score',
    viewport: { width: 1280 },
    bridgeCapabilities: ['snapshot', 'step'],
  })
  const typed = await act(game, { type: 'type', target: { role: 'textbox' }, text: 'Ada' }, press('Escape'))
  expect(typed.gameState).toBe('Ada')
  // The game throws a plain string instead of an Error, and its text still has to reach the
  // caller.
  await expect(act(game, { type: 'bridge', method: 'step' })).rejects.toThrow('Stuck')
})

test('goes on with a game that waits for an address which never answers', async () => {
  const { open, snapshot } = await startPlaytests({
    '/': '<p>Playing</p><script async src="/never"></script>',
    '/never': () => {},
  })
  // An async script doesn't hold up parsing, but it does hold up the load event. Opening and
  // reloading therefore must not insist on `complete`.
  const game = await open()
  expect(game).toMatchObject({ text: 'Playing', readyState: 'interactive' })
  expect((await snapshot({ operation: 'reload', sessionId: game.sessionId })).text).toBe('Playing')
})

test('scrolls to what it clicks, as far as a person can', async () => {
  const hit = (name: string) => `<button onclick="hits.push('${name}')">${name}</button>`
  const far = (content: string) =>
    `<div style="height: 3000px"></div>${content}<div style="height: 3000px"></div>`
  // Each button adds its name to `hits`, the ones in frames by a message to the parent. Smooth
  // scrolling is switched on because a click aimed before the animation ends would miss. "Covered"
  // starts out beneath the fixed footer, so it has to be scrolled clear although it already lies
  // within the window.
  const { open, act } = await startPlaytests({
    '/': (request, response) =>
      response.setHeader('content-type', 'text/html')
        .end(`<!doctype html><script>var hits = []; onmessage = ({ data }) => hits.push(data)</script>
        <style>* { scroll-behavior: smooth }</style>${withState('{ hits, moved: hidden.scrollTop }')}
        <div style="height: 200px; overflow: auto">${far(hit('Listed'))}</div>
        <div id="hidden" style="height: 100px; overflow: hidden">${far(hit('Hidden'))}</div>
        ${far(hit('Below'))}
        <div style="position: absolute; top: 690px">${hit('Covered')}</div>
        <footer style="position: fixed; bottom: 0; width: 100%; height: 50px"></footer>
        ${['127.0.0.1', 'localhost'].map((host) => `<iframe src="http://${host}:${request.socket.localPort}/${host}"></iframe>`).join('')}`),
    ...Object.fromEntries(
      ['127.0.0.1', 'localhost'].map((host) => [
        `/${host}`,
        far(`<button onclick="parent.postMessage('${host}', '*')">${host}</button>`),
      ]),
    ),
    '/layer': `<button style="margin-top: 500px">Play</button><div style="height: 3000px"></div>
      <div style="position: fixed; inset: 0"></div>${withState('scrollY')}`,
  })
  const game = await open()
  const click = (text: string): PlaytestAction => ({ type: 'click', target: { text } })
  const names = ['Covered', 'Listed', 'Below', '127.0.0.1', 'localhost']
  await act(game, ...names.map(click))
  // A script could scroll a box with hidden overflow, but a person can't, so the click is refused
  // and `moved` must stay 0.
  await expect(act(game, click('Hidden'))).rejects.toThrow('outside the visible part')
  await expect(act(game, { type: 'touch', x: 100, y: 720 })).rejects.toThrow('outside the visible')
  expect((await act(game, press('a'))).gameState).toEqual({ hits: names, moved: 0 })
  // The fixed layer covers the button at every scroll position, so scrolling can't uncover it, and
  // the page must end up at 0.
  expect((await act(await open('/layer'), click('Play'))).gameState).toBe(0)
})

test('refuses what it must, and leaves no session behind', async () => {
  const { driver, open, ask, inspect } = await startPlaytests({
    '/': withState('undefined'),
    '/cut': (request) => request.destroy(),
  })
  for (const url of ['https://127.0.0.1/', 'http://192.168.1.2/', 'http://me@localhost/']) {
    await expect(open(url)).rejects.toThrow('Game use only supports local HTTP preview URLs')
  }
  await expect(open('/cut')).rejects.toThrow('net::ERR_EMPTY_RESPONSE')
  // The four openings aren't awaited before the fifth is tried, so an opening has to count from
  // its start. That four fit also shows that the failed ones above gave up their places.
  const opening = Promise.all([open(), open(), open(), open()])
  await expect(open()).rejects.toThrow('Close an existing game session before opening more than 4')
  const [game] = await opening
  const { sessionId } = game
  // `undefined` has no JSON form, so the state carries an error in its place and the opening still
  // succeeds.
  expect(game.gameState).toEqual({ playtestBridgeError: expect.stringContaining('JSON') })
  await expect(ask({ operation: 'network', sessionId, online: false })).rejects.toThrow(
    'opened without network control',
  )
  await expect(ask({ operation: 'recordStop', sessionId })).rejects.toThrow('is not recording')
  driver.close()
  await expect(inspect(game)).rejects.toThrow(`Game session not found: ${sessionId}`)
})

test('tells what the browser says of the scripts and what objects hold, and Escape frees the pointer', async () => {
  // The log must show what the objects hold, not just their type. The module is served as plain
  // text, which the browser refuses with a message of its own rather than one from the page's
  // console.
  const { open, act } = await startPlaytests({
    '/': `<script>console.log({ x: 1, name: 'Ann' }, [2, 'b'], new Map([['a', 1]]), null)</script>
      <script type="module" src="/module"></script><button onclick="requestPointerLock()">Play</button>
      ${withState('[keys, Boolean(document.pointerLockElement)]', 'var keys = 0; onkeydown = () => keys++')}`,
    '/module': (_, response) => response.setHeader('content-type', 'text/plain').end(''),
  })
  const game = await open()
  const locked = await act(
    game,
    { type: 'click', target: { text: 'Play' } },
    { type: 'wait', milliseconds: 50 },
  )
  expect(locked.logs).toMatchObject([
    { level: 'info', message: '{x: 1, name: "Ann"} [2, "b"] Map(1) {"a" => 1} null' },
    { level: 'error', message: expect.stringContaining('Failed to load module script') },
  ])
  const state = async (...actions: PlaytestAction[]) => (await act(game, ...actions)).gameState
  // The lock is granted some time after the click, hence the poll. A wait of 0 ms changes nothing
  // and only brings a fresh state.
  await expect.poll(() => state({ type: 'wait', milliseconds: 0 })).toEqual([0, true])
  await state(press('Escape'))
  // The first Escape releases the pointer and never reaches the page, so its key count stays 0.
  // With the pointer free, the second arrives as an ordinary key and makes it 1.
  await expect.poll(() => state({ type: 'wait', milliseconds: 0 })).toEqual([0, false])
  expect(await state(press('Escape'))).toEqual([1, false])
})

test('a crash and a dead browser fail their sessions with a sentence, and the next open works', async () => {
  const { driver, partitions, open, inspect, snapshot } = await startPlaytests({ '/': 'Fine' })
  const create = partitions.create.bind(partitions)
  const opened = Promise.withResolvers<Awaited<ReturnType<Awaited<ReturnType<typeof create>>['openPage']>>>()
  // Wraps the creation of a partition to get hold of the page that the driver opens, which no
  // snapshot exposes. The driver and the test share one promise, so both see the same page.
  partitions.create = async (options) => {
    const partition = await create(options)
    return { ...partition, openPage: (size) => (opened.resolve(partition.openPage(size)), opened.promise) }
  }
  const game = await open()
  partitions.create = create
  const page = await opened.promise
  // The crash may take the reply with it, so a rejection is ignored and the page's own event tells
  // when the process has ended.
  page.devtools.send('Page.crash').catch(() => {})
  await once(page, 'process-gone')
  await expect(inspect(game)).rejects.toThrow("The game's page crashed")
  expect((await snapshot({ operation: 'reload', sessionId: game.sessionId })).text).toBe('Fine')

  // This ends the whole browser and not just one page, so the session disappears instead of
  // waiting for a reload, and the next `open` has to work without it.
  page.devtools.send('Browser.crash').catch(() => {})
  await expect.poll(() => driver.watchState().activeSessions).toBe(0)
  await expect(inspect(game)).rejects.toThrow('Game session not found')
  expect((await open()).text).toBe('Fine')
})
