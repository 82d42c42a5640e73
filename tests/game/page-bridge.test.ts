/*
 * Drives real games in Chromium through the preview and checks what passes between the page and
 * the daemon: errors, location, reloads, picked elements, tuning values and gamepad input.
 * openGame writes the files into a new project, starts its preview, opens the page as client c1
 * and hands back the objects through which a test acts on either side. News from the page arrives
 * asynchronously, so the tests poll the project record, the picked list or the page itself. The
 * browser is shared, while each game has its own event bus, project and page.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import { previewPageUrl } from '#shared/preview/preview-page.ts'
import { GameTuning } from '../../daemon/preview/game-tuning/index.ts'
import { BRIDGE_PATH } from '../../daemon/preview/preview-proxy/bridge-script.ts'
import { launchChromium } from '../support/launch-chromium.ts'
import { previewManager } from '../support/preview-manager.ts'
import { projectManager } from '../support/project-manager.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

/**
 * Launched once, because starting Chromium is slow; each openGame call opens and closes its own
 * page in it.
 */
let browser: Browser
beforeAll(async () => {
  browser = await launchChromium()
})
afterAll(() => browser.close())

/** A game in its preview, opened as the editor's panel opens it. */
async function openGame(
  files: Record<string, string>,
  prepare: (
    page: Page,
    write: (path: string, text: string) => Promise<void>,
  ) => Promise<unknown> = async () => {},
) {
  const events = new RuntimeEventBus()
  const projects = projectManager(await temporaryFolder())
  // GameTuning and the preview manager need each other. The push callback reads previews only when
  // it is called, so it must not run before the constant below has its value.
  const tuning = new GameTuning({
    push: (project, values) => previews.setTuning(project, values),
    publish() {},
  })
  const previews = previewManager(events, { tuning })
  // Vitest runs these hooks in reverse order, so the page that is opened later closes before its
  // preview stops.
  onTestFinished(() => previews.stopAll())
  const project = await projects.create()
  const write = async (path: string, text: string) => {
    await mkdir(dirname(join(project.workspacePath, path)), { recursive: true })
    await writeFile(join(project.workspacePath, path), text)
  }
  // The files are written before the preview starts, so they count as the game's first state and
  // not as a change that asks for a reload.
  for (const [path, text] of Object.entries(files)) await write(path, text)
  // A game with a package.json runs through its own dev script. Linking the Vite of this
  // repository replaces an install, and the .bin entry is where npm looks up the command named
  // vite.
  if (files['package.json']) {
    const packages = fileURLToPath(new URL('../../node_modules', import.meta.url))
    await mkdir(join(project.workspacePath, 'node_modules'))
    await symlink(join(packages, 'vite'), join(project.workspacePath, 'node_modules/vite'))
    await mkdir(join(project.workspacePath, 'node_modules/.bin'))
    await symlink(join(packages, 'vite/bin/vite.js'), join(project.workspacePath, 'node_modules/.bin/vite'))
  }
  previews.acquire(project, 'editor:1')
  const url = await previews.ensureStarted(project)
  const page = await browser.newPage()
  onTestFinished(() => page.close())
  // Runs before the first navigation, so that routes, request listeners and init scripts already
  // apply to the first request of the page.
  await prepare(page, write)
  await page.goto(previewPageUrl(url, 'editor', 'c1'))
  const picked: RuntimeEvent['data'][] = []
  // Only picks published from here on are collected. The array is filled in place, so a test can
  // hold on to it and poll it.
  events.subscribe(project.id, ({ type, data }) => type === 'preview.picked' && picked.push(data))
  // problems is a function, because the diagnostics change over time and a poll has to read them
  // anew. A project without diagnostics counts as an empty list.
  return { previews, tuning, project, write, page, picked, problems: () => project.preview.diagnostics ?? [] }
}

test('a page tells where it is and what it throws, and keeps its client', async () => {
  const { page, project, problems, write } = await openGame({
    'index.html': '<!doctype html><title>Leap</title><h1>Level 1</h1>',
  })
  await expect.poll(() => project.preview.pages).toEqual([{ client: 'c1', source: 'editor', path: '/' }])
  // CSS1Compat means standards mode: the doctype still comes first in what the preview serves.
  // With a script tag ahead of it, the browser would lay the game out in quirks mode.
  expect(await page.evaluate('document.compatMode')).toBe('CSS1Compat')
  await page.evaluate(`history.pushState(null, '', 'level/2?hard')`)
  // The address keeps the client and the view although the game navigated by itself, so a reload
  // would still be the same client. An empty parameter may gain an equals sign when the query is
  // written again, hence the optional one. The reported path leaves both additions out.
  expect(page.url()).toMatch(/\/level\/2\?hard=?&__brivalto_client=c1&__brivalto_view=editor$/)
  await expect.poll(() => project.preview.pages?.[0]?.path).toMatch(/^\/level\/2\?hard=?$/)

  // The timeout makes the error uncaught in the page. Thrown directly, it would reject evaluate
  // instead.
  await page.evaluate(`setTimeout(() => { throw new Error('Fell through the floor') })`)
  await expect
    .poll(problems)
    .toMatchObject([
      { kind: 'runtime', message: expect.stringContaining('Fell through the floor'), client: 'c1' },
    ])
  await page.evaluate(
    `document.head.append(Object.assign(document.createElement('script'), { src: 'gone.js' }))`,
  )
  // Matching an array also compares its length, so the load problem now stands alone and the
  // earlier runtime problem is no longer listed.
  await expect.poll(problems).toMatchObject([{ kind: 'load', message: expect.stringContaining('/gone.js') }])
  await page.evaluate(`dispatchEvent(new CustomEvent('brivalto:preview-source', { detail: 'player' }))`)
  await expect.poll(problems).toMatchObject([{ source: 'player' }])

  // The wait starts before the write, because the reload could otherwise be over before anyone
  // listens. The page doesn't use game.js, yet the new file reloads it, and the problems of the
  // old document go away.
  const loaded = page.waitForEvent('load')
  await write('game.js', 'play()')
  await loaded
  await expect.poll(problems).toEqual([])
})

test('a page says that it lacks a script, but not when it plays without', async () => {
  // The failing import sits in an inline module, which has no address of its own, so the known
  // error names the page's path as the script.
  const dead = await openGame({
    'index.html': '<canvas></canvas><script type="module">import "./gone.js"</script>',
  })
  const knownError = { code: 'script_missing', values: { script: '/' } }
  await expect.poll(dead.problems).toMatchObject([{ kind: 'load', knownError }])
  // Here the file exists and loads. It is reported all the same, because it comes out of
  // node_modules.
  const packed = await openGame({
    'index.html': '<script src="node_modules/three/three.js"></script><canvas></canvas>',
    'node_modules/three/three.js': '',
  })
  const message = expect.stringContaining("players wouldn't get it")
  await expect
    .poll(() => packed.problems()[0])
    .toMatchObject({ kind: 'load', message, knownError: { code: 'build_needs_package' } })

  // Holds the body of each request the page makes, to count the problem reports that leave the
  // page and not just those the daemon lists.
  const reports: string[] = []
  const page = `<script src="cordova.js"></script><script src="game.js"></script>
    <script src="http://127.0.0.1:1/statistics.js"></script>`
  const playing = await openGame({ 'index.html': page, 'game.js': '' }, async (opened) => {
    opened.on('request', (request) => reports.push(request.postData() ?? ''))
  })
  // An empty list would prove little, as it could be read before a report arrives. The late error
  // gives the poll something to wait for, and it has to be the only problem, although two of the
  // three scripts fail to load.
  await playing.page.evaluate(`setTimeout(() => { throw new Error('Fell') })`)
  await expect.poll(playing.problems).toMatchObject([{ kind: 'runtime' }])
  await expect.poll(() => reports.filter((report) => report.includes('"kind"'))).toHaveLength(1)
})

test('a page that was still loading when the game changed shows the change', async () => {
  // The bridge script is held back while the game changes. The page already has the HTML with
  // Level 1, so Level 2 can only appear if the bridge learns, once it arrives, that it missed a
  // change, and reloads.
  const { page } = await openGame({ 'index.html': 'Level 1' }, (opened, write) =>
    opened.route(
      ({ pathname }) => pathname === BRIDGE_PATH,
      async (route) => {
        const { origin, href } = new URL(route.request().url())
        const headers = { origin, 'content-type': 'application/json' }
        const heartbeat = { method: 'POST', headers, body: '{"type":"heartbeat"}' }
        await write('index.html', 'Level 2')
        // The test speaks for the page with a heartbeat until the daemon has counted the change.
        // Letting the bridge go earlier would test an ordinary reload.
        await expect.poll(async () => (await fetch(href, heartbeat)).json()).toEqual({ reload: 1 })
        await route.continue()
      },
      { times: 1 },
    ),
  )
  await page.getByText('Level 2').waitFor()
})

test('the next click picks an element, and the game doesn’t hear of it', async () => {
  // The game declares its own Element, which hides the browser's class from every other script in
  // the page. Picking has to work regardless.
  const { page, previews, project, picked } = await openGame({
    'index.html': `<body style="margin: 0"><script>class Element {}</script><main id="menu"><button class="big">Play</button>
      <button class="big" onclick="clicked = true">Quit  now</button></main>`,
  })
  await expect.poll(() => project.preview.pages).toHaveLength(1)
  expect(previews.setPicking(project, 'c1', true)).toBe(true)
  // The cursor tells that the page has switched to picking. A click before that would go to the
  // game.
  await expect.poll(() => page.evaluate('document.documentElement.style.cursor')).toBe('crosshair')
  await page.getByText('Quit').click()
  // The double space in the label is collapsed. Both buttons have the class big, so the selector
  // starts at the id and needs the position to tell the second from the first.
  await expect
    .poll(() => picked)
    .toMatchObject([
      {
        client: 'c1',
        pick: { tag: 'button', text: 'Quit now', selector: '#menu > button.big:nth-of-type(2)', path: '/' },
      },
    ])
  // clicked is never declared, so only typeof can ask for it without an error. The second click
  // does reach the game, as picking ends after one element.
  expect(await page.evaluate('typeof clicked')).toBe('undefined')
  await page.getByText('Quit').click()
  expect(await page.evaluate('clicked')).toBe(true)

  previews.setPicking(project, 'c1', true)
  await expect.poll(() => page.evaluate('document.documentElement.style.cursor')).toBe('crosshair')
  await page.keyboard.press('Escape')
  // Escape also ends picking, and is told as an event without a pick.
  await expect.poll(() => picked[1]).toEqual({ client: 'c1' })
})

test('a game gets the values that the person tries out, also when it is late', async () => {
  // The default is 1 and the page starts with 0, so a 4 in the page can only come from the draft.
  const values = [{ id: 'speed', label: 'Speed', value: 1, min: 0, max: 9 }]
  const { page, tuning, project } = await openGame({
    'tuning.json': JSON.stringify({ schemaVersion: 1, values }),
    'index.html': `<script>
      class Map {}; let parent, history = []
      speed = 0
      start = () => { __BRIVALTO_TUNING__ = { set(id, value) { window[id] = value } } }
    </script>`,
  })
  await tuning.setDraft(project, { speed: 4 })
  // The draft exists before the game offers its set function, so nothing is connected yet. After
  // start, the value must be delivered without another setDraft.
  expect((await tuning.state(project)).connected).toBe(false)
  await page.evaluate('start()')
  await expect.poll(() => page.evaluate('speed')).toBe(4)
  await expect.poll(async () => (await tuning.state(project)).connected).toBe(true)
  await tuning.setDraft(project, { speed: 5 })
  await expect.poll(() => page.evaluate('speed')).toBe(5)
})

test('a page with many frames loads to its end, and all of them hear of changes', async () => {
  const values = [{ id: 'speed', label: 'Speed', value: 1, min: 0, max: 9 }]
  // Chromium opens at most six HTTP/1.1 connections to one host. If each of these nine documents
  // held one open, the rest of the page would wait for ever, and openGame would not get past its
  // navigation.
  const { page, tuning, project, write } = await openGame({
    'tuning.json': JSON.stringify({ schemaVersion: 1, values }),
    'index.html': '<h1>Level 1</h1>' + '<iframe src="part.html"></iframe>'.repeat(8),
    'part.html': '<script>__BRIVALTO_TUNING__ = { set(id, value) { window[id] = value } }</script>',
  })
  const speeds = () => Promise.all(page.frames().map((frame) => frame.evaluate('window.speed')))
  await tuning.setDraft(project, { speed: 4 })
  // The first entry is the main frame, which has no tuning object and so no speed; the eight
  // frames after it each got 4.
  await expect.poll(speeds).toEqual([undefined, ...Array.from({ length: 8 }, () => 4)])
  await write('index.html', '<h1>Level 2</h1>')
  await page.getByText('Level 2').waitFor()
})

test('a gamepad presses keys, until the game reads it itself', async () => {
  // Returns source text that sets the page's pad. Buttons are given by index among the 17 of the
  // standard mapping, and y is the value of axis 1.
  const pad = (buttons: number[], y = 0) => `pad = { connected: true, mapping: 'standard', axes: [0, ${y}],
    buttons: Array.from({ length: 17 }, (_, index) => ({ pressed: [${buttons.join()}].includes(index) })) }`
  const { page, previews, project } = await openGame(
    {
      'index.html': `<script>
        keys = []
        for (const type of ['keydown', 'keyup']) addEventListener(type, ({ code, key, keyCode, shiftKey, location }) =>
          keys.push([type, code, key, keyCode, shiftKey, location].join(' ')))
      </script>`,
    },
    (fresh) => fresh.addInitScript(`pad = null; navigator.getGamepads = () => [pad]`),
  )
  previews.setInputMap(project, {
    buttons: [
      [0, 'KeyA'],
      [1, 'ShiftLeft'],
    ],
    axes: [[1, -1, 'ArrowUp']],
    deadZone: 0.5,
  })
  // The stick is exactly at the dead zone of 0.5, which doesn't count yet. Shift goes down before
  // the letter although its button comes later, so the A carries shiftKey.
  await page.evaluate(pad([0, 1], -0.5))
  await expect
    .poll(() => page.evaluate('keys'))
    .toEqual(['keydown ShiftLeft Shift 16 true 1', 'keydown KeyA a 65 true 0'])
  // Clearing keys in the same call as the new pad keeps the rounds apart. Two releases and the
  // stick at -0.6, now past 0.5, make three events, with the releases first.
  await page.evaluate(`keys = []; ${pad([], -0.6)}`)
  await expect.poll(() => page.evaluate('keys.length')).toBe(3)
  expect(await page.evaluate('keys')).toEqual([
    'keyup ShiftLeft Shift 16 false 1',
    'keyup KeyA a 65 false 0',
    'keydown ArrowUp ArrowUp 38 false 0',
  ])
  const said = page.waitForEvent('console')
  // A call from outside the bridge counts as the game reading the pad. The ArrowUp that was held
  // is released, or the game would see it pressed for ever.
  await page.evaluate('keys = []; navigator.getGamepads()')
  expect((await said).text()).toBe('Brivalto: this game reads the gamepad itself, so the input map is off.')
  expect(await page.evaluate('keys')).toEqual(['keyup ArrowUp ArrowUp 38 false 0'])
})

test('a Vite game updates while it runs, and shows what it can’t build', async () => {
  const { page, project, write, problems } = await openGame({
    'package.json': JSON.stringify({ scripts: { dev: 'vite' }, devDependencies: { vite: '8' } }),
    'index.html': '<html><head></head><body><h1></h1><script type="module" src="/game.js"></script>',
    'game.js': `import { level } from './level.js'
      const show = (name) => (document.querySelector('h1').textContent = name)
      show(level)
      import.meta.hot.accept('./level.js', (module) => module && show(module.level))`,
    'level.js': `export const level = 'Forest'`,
  })
  // With strictPort Vite fails on a port that is taken instead of moving to another, so the game
  // is either at the expected address or not there.
  expect(project.preview.command).toMatch(/^npm run dev -- --host 127\.0\.0\.1 --port \d+ --strictPort$/)
  await expect.poll(() => page.textContent('h1')).toBe('Forest')
  const logged = async () => (await page.consoleMessages()).map((message) => message.text())
  await expect.poll(logged).toContain('[vite] connected.') // no other page is told of a change
  // A reload would wipe this mark, so finding it later shows that the level was swapped in the
  // running page.
  await page.evaluate('untouched = true')
  await write('level.js', `export const level = 'Desert'`)
  await expect.poll(() => page.textContent('h1')).toBe('Desert')
  expect(await page.evaluate('untouched')).toBe(true)

  // The import can't be resolved, so Vite fails to build the module. Once the file is mended, both
  // the heading and the problem list must recover.
  await write('level.js', `import './missing.js'; export const level = 'Sea'`)
  await expect
    .poll(problems)
    .toMatchObject([{ kind: 'compile', message: expect.stringContaining('./missing.js'), client: 'c1' }])
  await write('level.js', `export const level = 'Lake'`)
  await expect.poll(() => page.textContent('h1')).toBe('Lake')
  await expect.poll(problems).toEqual([])
})
