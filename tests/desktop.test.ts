/*
 * Drives the whole desktop application on a display of its own: shell, service and browser run as
 * real processes, keys come from xdotool, and pages are reached through Playwright. Most tests
 * start the application in a temporary folder, set up a project over the service's HTTP interface,
 * and then load the page again so that it shows that project. They check what a person would
 * notice, such as focus, dialogs, windows and saved work, as well as what is left after crashes
 * and kills. The display is shared by the tests, while folders, servers and applications belong to
 * a single test. Helpers at the end reach the service, the notifications and the process tree.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { get, type IncomingMessage, type RequestListener } from 'node:http'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, onTestFinished, test, vi } from 'vitest'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import { closeServer, createPageServer, listen } from '../daemon/core/http/loopback.ts'
import { startApplication, startDisplay, takeInterfacePort, type Display } from './support/desktop.ts'
import './support/vitest/interface-server.ts'
import { isProcessRunning } from './support/processes.ts'
import { startScriptedModelServer } from './support/scripted-model-server.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

vi.setConfig({ testTimeout: 120_000 })

let display: Display
// The request holds back the first test until the interface is built, so that no test spends its
// own time limit on the build.
beforeAll(async () => {
  await fetch(inject('interfaceUrl')) // waits for the run's one build
  display = await startDisplay()
}, 120_000)
afterAll(() => display[Symbol.dispose]())

test('closing the window saves first, a failed save keeps it open, and a reload is no close', async () => {
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  // An editor of the test's own in place of the interface, whose answer would come first.
  await page.route('**/assets/index-*.js', (route) =>
    route.fulfill({
      contentType: 'text/javascript',
      body: `brivaltoDesktop.onPrepareClose(() => { console.warn('saving'); if (!document.title.includes('room')) throw new Error('Disk full') })
        brivaltoDesktop.onCancelClose((reason) => (document.title = reason))`,
    }),
  )
  // The first load came before the route was set, so it takes this reload to bring in the replaced
  // script.
  await page.reload()
  // The page is now reloaded by its own script and by a real key press. If either were treated as
  // a close, "saving" would appear in the log more often than the two times expected at the end.
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')])
  await Promise.all([page.waitForEvent('load'), display.xdotool('key', 'F5')])
  // From here on a key press also adds history entries, one at once and one a moment later, so the
  // next F5 overlaps with navigations inside the page.
  await page.evaluate(`addEventListener('keydown', () => {
    history.pushState({}, '', '#/b')
    setTimeout(() => history.pushState({}, '', '#/c'))
  })`)
  await Promise.all([page.waitForEvent('load'), display.xdotool('key', 'F5')])
  // Neither a refused navigation nor a route may make the close that follows look like a navigation.
  for (const address of ['http://127.0.0.1:1/', '#/a', '#/a'])
    await page.evaluate(`location.href = '${address}'`)
  // A game hears of the close, but its own "beforeunload" dialog must not take the place of the save.
  const game = await serve((_, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<button>Play</button><script>
      addEventListener('beforeunload', (event) => { document.body.append('Progress kept'); event.preventDefault() })</script>`),
  )
  const frame = await addFrame(page, game)
  // Chromium shows a "beforeunload" dialog only for a page the person has interacted with, so
  // without this click the game could not get in the way.
  await frame.getByRole('button').click()
  await display.xdotool('key', 'alt+F4')
  await eventually(() => page.title()).toBe('Disk full')
  await frame.getByText('Progress kept').waitFor()

  // The new title contains "room", so the next save succeeds and the window may close.
  await page.evaluate(`document.title = 'There is room'`)
  await display.xdotool('key', 'alt+F4')
  expect(await app.exited).toBe(0)
  // Two saves for two presses of alt+F4: the reloads and navigations before them caused none, and
  // the service stopped after the second.
  expect((await app.log('main')).match(/saving|\[service\] stopped/g)).toEqual([
    'saving',
    'saving',
    '[service] stopped',
  ])
})

test('a crashed page comes back twice, then the person is asked; a second Ctrl+C ends a page that never answers', async () => {
  await using app = await startApplication(await temporaryFolder(), display)
  const first = await app.window()
  // This session belongs to the browser and not to a page, so it goes on working after the
  // renderers are killed.
  const browser = await first.context().browser()!.newBrowserCDPSession()
  const readyPages = async () => (await app.log('main')).match(/page is back/g)?.length
  // An init script runs on later loads and not on the page that is already there, so the count
  // stays undefined until the first recovery.
  await first.addInitScript(`brivaltoDesktop.runtimeService.state().then(() => console.warn('page is back'))`)
  const crash = async () => {
    // Kills the renderer processes by their process ids, which gives the page no chance to react.
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
    for (const { type, id } of processInfo) if (type === 'renderer') process.kill(id, 'SIGKILL')
  }
  for (const count of [1, 2]) {
    await crash()
    await eventually(readyPages).toBe(count)
  }
  // Waiting for the new page starts together with the third crash, so the dialog can't appear
  // unnoticed. This time no page comes back by itself.
  const [dialog] = await Promise.all([first.context().waitForEvent('page'), crash()])
  await dialog.getByText('The Brivalto window stopped unexpectedly.').waitFor()
  // Again, because the window manager may still be giving the dialog the focus.
  await eventually(() => display.xdotool('key', 'Return').then(readyPages)).toBe(3)

  const page = await app.window()
  // The loop starts from a timer so that evaluate can return first. The console message proves
  // that the page has reached the loop and will answer nothing more.
  await Promise.all([
    page.waitForEvent('console'),
    page.evaluate(`setTimeout(() => { console.log('busy'); for (;;); })`),
  ])
  // The first interrupt asks for an orderly close, which the stuck page can't answer. The timer
  // repeats it until the log says that the service has stopped.
  const interrupts = setInterval(() => app.shell.kill('SIGINT'), 4000)
  app.shell.kill('SIGINT')
  await eventually(() => app.log('main'))
    .toContain('[service] stopped')
    .finally(() => clearInterval(interrupts))
  await app.exited
})

test('a turn that ends in the background notifies once, and the chat goes on after the service is killed', async () => {
  const model = await startScriptedModelServer({ aside: 'Leap' })
  onTestFinished(() => model.close())
  const folder = await temporaryFolder()
  // Another server holds the interface's usual port from the start. Its list of requests has to
  // stay empty, or the application has talked to a stranger.
  const strangersRequests = await takeInterfacePort(folder)
  await using app = await startApplication(folder, display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  await ask(page, 'POST', '/settings/models/providers/custom', model.provider)
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { name: 'Leap', type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  // A change of the hash loads nothing anew. The reload makes the interface read the settings and
  // the project that were just created behind its back.
  await page.reload()
  const send = async (text: string) => {
    await page.getByRole('textbox', { name: 'Prompt' }).fill(text)
    await page.keyboard.press('Enter')
  }
  // Holds back the model's answer until the window is minimized, so that the turn surely ends in
  // the background.
  const away = Promise.withResolvers<void>()
  model.reply({ text: 'It jumps.', until: away.promise }, { text: 'It jumps higher.' })
  await send('Make it jump')
  await model.request(0)
  await page.evaluate(`location.hash = '#/projects'`)
  await minimize(page)
  away.resolve()
  const shown = () => withNotifications(page, 'this.map(({ title, body }) => [title, body])')
  await eventually(shown).toEqual([['Leap', 'The agent has finished']])
  expect(strangersRequests).toEqual([])
  // No one can press a system notification here, so the event is sent to the notification object
  // itself. It should lead back to the project's chat and give the window the focus.
  await withNotifications(page, `this[0].dispatchEvent(new Event('click'))`)
  await page.locator('.turn').getByText('It jumps.').waitFor()
  await eventually(() => page.evaluate('document.hasFocus()')).toBe(true)

  const before = await serviceState(page)
  // The leading ".*" is greedy and, with the s flag, runs across line breaks, so the match ends at
  // the last "pid" in the log.
  process.kill(Number(/.*pid (\d+)/s.exec(await app.log('daemon'))![1]), 'SIGKILL') // the last one: a start may take two
  await eventually(() => serviceState(page)).toMatchObject({ status: 'ready', generation: 2 })
  // The restarted service has a new address, so the page has to pick it up before the next message
  // can be sent.
  expect((await serviceState(page)).runtime!.url).not.toBe(before.runtime!.url)
  await send('Higher')
  await page.locator('.turn').getByText('It jumps higher.').waitFor()
  // Before the notifier page exists the list is undefined, which counts as 0. One notification
  // from the first turn may remain, but the second turn, watched by the person, must not add
  // another.
  expect((await shown())?.length ?? 0).toBeLessThan(2)

  await page.evaluate(`brivaltoDesktop.removeProject('${id}')`)
  expect(await ask(page, 'GET', '/projects')).toEqual([])
})

test('a game that wants everything at once leaves the person to write, and the window as it is', async () => {
  const model = await startScriptedModelServer({ steps: [{ text: 'It jumps.' }], aside: 'Leap' })
  onTestFinished(() => model.close())
  const workspacePath = await temporaryFolder()
  // Every 16 milliseconds the game takes the focus, opens a modal dialog again, notifies, prints
  // and raises an alert. Its 30 cookies of 4000 characters make 120,000, far above the 16 KiB that
  // a Node server accepts as request headers by default.
  const game = `<canvas tabindex="0"></canvas><dialog><input></dialog><script>
    globalThis.frames = globalThis.shown = 0
    for (let index = 0; index < 30; index++) document.cookie = 'level' + index + '=' + 'x'.repeat(4000)
    setInterval(() => {
      globalThis.frames++
      document.querySelector('canvas').focus()
      document.querySelector('dialog').close()
      document.querySelector('dialog').showModal()
      new Notification('Play me').onshow = () => globalThis.shown++
      print()
      alert('Game over!')
    }, 16)
  </script>`
  await writeFile(join(workspacePath, 'index.html'), game)
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  await ask(page, 'POST', '/settings/models/providers/custom', model.provider)
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { workspacePath, type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  await page.reload()
  await page.getByRole('button', { name: 'Start the game' }).click()
  const canvas = page.frameLocator('.preview-frame').locator('canvas')
  // Reads one of the game's own counters inside its frame; the element that evaluate passes first
  // is not needed.
  const heard = (name: string) => canvas.evaluate((_, key) => Reflect.get(globalThis, key) as number, name)
  // An open alert stops the game's timers, so "frames" grows only while dialogs are being answered
  // or no longer come. More than ten frames means that the game runs again.
  const silenceDialogs = async () => {
    const pressing = setInterval(() => void display.xdotool('key', 'Return'), 500) // "OK", while there is one
    await eventually(() => heard('frames'))
      .toBeGreaterThan(10)
      .finally(() => clearInterval(pressing))
    // The game may have heard the last press, which gives it one more. That holds up its timers.
    const playsOn = () => canvas.evaluate('new Promise((resolve) => setTimeout(resolve, 200, true))')
    // A timer of 200 milliseconds inside the game races against three seconds outside. If the
    // outer one wins, a dialog is still open and gets one more press.
    while (!(await Promise.race([playsOn(), delay(3000, false)]))) await display.xdotool('key', 'Return')
  }
  await silenceDialogs()
  expect(await canvas.evaluate('document.cookie.split("; ").length')).toBe(30)

  // The cookies exist by now, so this load shows whether the game still opens with them. The new
  // document starts its counters at 0 again.
  await page.reload()
  await silenceDialogs()
  await page.getByRole('textbox', { name: 'Prompt' }).click()
  // The 25 characters at 30 milliseconds apart take about 750, in which the game's timer can fire
  // more than forty times. A single stolen focus would leave a gap in the text.
  await page.keyboard.type('Make the fish jump higher', { delay: 30 })
  await page.getByRole('button', { name: 'Send' }).click()
  await page.locator('.turn').getByText('It jumps.').waitFor()
  expect(JSON.stringify(await model.request(0))).toContain('Make the fish jump higher')
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const { targetInfos } = await browser.send('Target.getTargets')
  // "shown" counts notifications that really appeared, and a print preview would be listed as a
  // target of its own.
  expect([await heard('shown'), targetInfos.filter(({ url }) => url.startsWith('chrome://print'))]).toEqual([
    0,
    [],
  ])

  // A published game in its own window opens a page of the person's browser only when they press something.
  const advertisement = 'http://127.0.0.1:1/advertisement'
  // Playwright may take a refused navigation for one that goes on, and then waits before it looks at anything in the
  // page. So the page itself tells when it has given up, and its button is everywhere.
  let gaveUp = false
  // The page tries the advertisement 20 times, from 0 to 950 milliseconds, and then requests
  // "/gave-up" at 1000. The server answers any path with the same page and remembers that request.
  const published = await serve(({ url }, response) => {
    gaveUp ||= url === '/gave-up'
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<script>
      const advertise = () => (location.href = '${advertisement}')
      for (let time = 0; time < 1000; time += 50) setTimeout(advertise, time)
      setTimeout(fetch, 1000, '/gave-up')</script><button onclick="advertise()" style="position: fixed; inset: 0">Play</button>`)
  })
  // The leading void keeps evaluate from waiting for the result of open, so the test goes on as
  // soon as the window is there.
  const [play] = await Promise.all([
    page.context().waitForEvent('page'),
    page.evaluate(`void brivaltoDesktop.communityGameWindow.open('snake', '${published}', 'Snake')`),
  ])
  await eventually(() => gaveUp).toBe(true)
  // Twenty attempts without a press have opened nothing. The one click after this accounts for the
  // one link expected below.
  expect(await app.openedLinks()).toEqual([])
  await play.mouse.click(50, 50)
  await eventually(app.openedLinks).toEqual([advertisement])
})

test('a game asks its questions, but neither they nor a watched playtest take the keyboard from whoever writes', async () => {
  const model = await startScriptedModelServer({ aside: 'Leap' })
  onTestFinished(() => model.close())
  const workspacePath = await temporaryFolder()
  // The page asks for a name while it loads and writes the answer down; a question without an
  // answer gives "Hello, null". The button counts up after its alert has been closed, so its label
  // tells how many alerts were answered.
  const quiz = (
    title: string,
  ) => `<h1>${title}</h1><button onclick="alert('Right!'); this.textContent++">0</button>
    <script>document.body.append('Hello, ' + prompt('Your name?'))</script>`
  await writeFile(join(workspacePath, 'index.html'), quiz('Fish'))
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  await ask(page, 'POST', '/settings/models/providers/custom', model.provider)
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { workspacePath, type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  await page.reload()
  const game = page.frameLocator('.preview-frame')
  // The dialog blocks the page that raises it, so waiting for it has to begin together with the
  // press. The optional text is the answer to a prompt.
  const answer = async (button: Locator, text?: string) => {
    const [dialog] = await Promise.all([page.waitForEvent('dialog'), button.dispatchEvent('click')])
    await dialog.accept(text)
  }
  await answer(page.getByRole('button', { name: 'Start the game' }), 'Bo')
  await game.getByText('Hello, Bo').waitFor()
  // Five alerts in a row, each raised by a press, all have to appear: a game that is being played
  // keeps its right to ask.
  for (const count of [1, 2, 3, 4, 5]) {
    const asked = page.waitForEvent('dialog')
    await Promise.all([game.getByRole('button').click(), asked.then((dialog) => dialog.accept())])
    await game.getByRole('button', { name: String(count) }).waitFor()
  }

  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await page.evaluate('brivaltoDesktop.agentPlaytests.setVisible(true)')
  const seen = Promise.withResolvers<void>()
  // The first reply makes the agent open the game for a playtest. The second is held back so that
  // the turn is still running while the person writes.
  model.reply(
    { calls: [{ name: 'game_use', args: { operation: 'open' } }] },
    { text: 'It swims.', until: seen.promise },
  )
  await prompt.fill('Play it')
  await page.keyboard.press('Enter')
  await model.request(0)
  await writeFile(join(workspacePath, 'index.html'), quiz('Whale'))
  let written = ''
  // Each round types through the display into whatever has the focus and notes what was typed. It
  // ends once the preview shows the changed game and the playtest has its own page, so typing
  // covers both moments at which the focus could be lost.
  await eventually(async () => {
    await display.xdotool('type', 'fish')
    written += 'fish'
    return [await game.getByText('Whale').count(), page.context().pages().length]
  }).toEqual([1, 2])
  seen.resolve()
  // The reloaded game's question was answered with null and not shown, since the person was
  // writing in the chat.
  await game.getByText('Hello, null').waitFor()
  // The prompt has to hold exactly the typed words, so not one key went to the game or to the
  // playtest.
  await eventually(() => prompt.textContent()).toBe(written)
})

test('a game that loads again after each of its dialogs leaves pauses to stop it', async () => {
  const workspacePath = await temporaryFolder()
  // The reload gives a new document after each alert, so a limit that is kept per document would
  // start over each time.
  const game = `<script>alert('The level is missing.'); location.reload()</script>`
  await writeFile(join(workspacePath, 'index.html'), game)
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { workspacePath, type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  await page.reload()
  const pauses: number[] = []
  // Infinity makes the first pause minus infinity, so the time before the first dialog can't pass
  // for a pause.
  let closedAt = Infinity
  page.on('dialog', async (dialog) => {
    pauses.push(Date.now() - closedAt)
    await dialog.accept().catch(() => {}) // the game goes on asking while the window closes
    closedAt = Date.now()
  })
  await page.getByRole('button', { name: 'Start the game' }).click()
  // Waits for one gap of more than two and a half seconds between the end of a dialog and the
  // start of the next. Without any dialog Math.max gives minus infinity, and the poll goes on.
  await eventually(() => Math.max(...pauses)).toBeGreaterThan(2500)
})

test('a game that is caught in a loop says so, and plays again once it is mended', async () => {
  const workspacePath = await temporaryFolder()
  const loop = '<h1>Level 1</h1><button onclick="for (;;);">Play</button>'
  await writeFile(join(workspacePath, 'index.html'), loop)
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { workspacePath, type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  await page.reload()
  await page.getByRole('button', { name: 'Start the game' }).click()
  const game = page.frameLocator('.preview-frame')
  // The press starts the endless loop and so does not complete. It is not awaited, and the catch
  // takes the rejection that comes when the frame goes away.
  void game
    .getByRole('button')
    .click()
    .catch(() => {}) // it never answers
  const notice = page.getByRole('alert').filter({ hasText: 'The game doesn’t respond' })
  await notice.waitFor()
  // The file is mended while the old page is still caught in its loop, so the reload has to
  // replace a page that no longer answers.
  await writeFile(join(workspacePath, 'index.html'), '<h1>Level 2</h1>')
  await notice.getByRole('button', { name: 'Reload the game' }).click()
  await game.getByText('Level 2').waitFor()
  // The notice has to disappear by itself once the game answers again.
  await notice.waitFor({ state: 'detached' })
})

test('a film of the game is kept when the application closes, also after an undo', async () => {
  // The agent's turn has to change a file, because the Undo button used below belongs to a turn's
  // changes.
  const write = { name: 'write', args: { path: 'level.js', content: 'let level = 2' } }
  const model = await startScriptedModelServer({
    steps: [{ calls: [write] }, { text: 'Harder.' }],
    aside: 'Leap',
  })
  onTestFinished(() => model.close())
  const workspacePath = await temporaryFolder()
  // The colour changes with every frame, which gives the recording new pictures. The hue is the
  // time divided by 10, so it reaches 180 after 1800 milliseconds and comes full circle after
  // 3600.
  const paint = `(function paint(time) {
    document.body.style.background = 'hsl(' + time / 10 + ' 80% 50%)'
    requestAnimationFrame(paint)
  })(0)`
  await writeFile(join(workspacePath, 'index.html'), `<body><script>${paint}</script>`)
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  await ask(page, 'POST', '/settings/models/providers/custom', model.provider)
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { workspacePath, type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  await page.reload()
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Make it harder')
  await page.keyboard.press('Enter')
  await page.locator('.turn-changes').getByRole('button', { name: 'Undo' }).click()
  // "Reapply" appears once the undo is done, so the recording begins after it.
  await page.getByRole('button', { name: 'Reapply' }).waitFor()

  const viewport = { width: 480, height: 320 }
  await page.evaluate(
    `brivaltoDesktop.webGamePlayer.open('${id}', { path: '/', viewport: ${JSON.stringify(viewport)} })`,
  )
  await page.evaluate(`brivaltoDesktop.webGamePlayer.recording.start('${id}')`)
  // The player has opened beside the main window, so the main one is looked up by the end of its
  // title and activated before the keys are sent; otherwise alt+F4 could go to the player.
  const [main] = (await display.xdotool('search', '--name', 'Brivalto$')).split('\n')
  await display.xdotool('windowactivate', '--sync', main!, 'key', 'alt+F4')
  expect(await app.exited).toBe(0)
  // The test does not stop the recording itself, so the one film in the folder was finished by the
  // closing application.
  const films = await readdir(join(workspacePath, '.brivalto', 'media', 'imported'))
  expect(films).toEqual([expect.stringMatching(/\.(mp4|webm)$/)])
})

test('the browser’s own keys and menu, and a dropped file or link, change nothing, wherever the person is', async () => {
  const folder = await temporaryFolder()
  const file = join(folder, 'notes.txt')
  await writeFile(file, 'Faster')
  const workspacePath = await temporaryFolder()
  await writeFile(join(workspacePath, 'index.html'), '<h1>Leap')
  await using app = await startApplication(folder, display)
  const page = await app.window()
  await ask(page, 'PUT', '/settings/onboarding', { status: 'skipped', step: 'welcome' })
  const { id } = await ask<{ id: string }>(page, 'POST', '/projects', { workspacePath, type: 'web-game' })
  await page.evaluate(`location.hash = '#/projects/${id}'`)
  await page.reload()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.fill('Make it')
  // Lists the visible windows of the application by id. The same list at the end means that no
  // key, menu or drop has opened or closed one.
  const windows = () => display.xdotool('search', '--onlyvisible', '--class', 'Brivalto')
  const before = await windows()

  const game = page.frameLocator('.preview-frame').getByText('Leap')
  await page.getByRole('button', { name: 'Start the game' }).click()
  const keys =
    'ctrl+s ctrl+t ctrl+f ctrl+w ctrl+F4 ctrl+shift+w ctrl+shift+n ctrl+shift+t ctrl+h ctrl+j ctrl+u ctrl+o ctrl+p ctrl+d ' +
    'ctrl+shift+d ctrl+shift+o ctrl+shift+m ctrl+shift+Delete F1 F7 shift+Escape alt+Home'
  const tab = (name: string) => page.getByRole('tab', { name })
  // The keys are pressed again in each place, because a focused text field, a tab and a framed
  // game can handle the same key differently.
  for (const place of [prompt, tab('Canvas'), tab('Game'), game]) {
    await place.click()
    await display.xdotool('key', ...keys.split(' '))
  }
  const devtools = await page.context().newCDPSession(page)
  // Sends the three events of a real drag, in their order, to the middle of the given element.
  // This goes through the browser's own input handling, so its default reaction to a dropped file
  // or link would happen too.
  const drop = async (
    place: Locator,
    dropped: { items?: { mimeType: string; data: string }[]; files?: string[] },
  ) => {
    const { x, y, width, height } = (await place.boundingBox())!
    const data = { items: [], ...dropped, dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await devtools.send('Input.dispatchDragEvent', { type, x: x + width / 2, y: y + height / 2, data })
  }
  const chat = page.locator('.agent-body')
  // The chat does accept a file, which shows that the simulated drop works. The name is counted
  // once at the end, so the later drops have attached nothing.
  await drop(chat, { files: [file] })
  await page.getByText('notes.txt').waitFor()
  const link = { items: [{ mimeType: 'text/uri-list', data: 'http://127.0.0.1:1/' }] }
  for (const place of [game, page.getByRole('navigation').first()]) {
    await drop(place, { files: [file] })
    await drop(place, link)
  }
  await drop(chat, link)

  // The timer reads defaultPrevented after the listeners have run. True means that the browser
  // shows its menu, so the chat is expected to give false and the text field true.
  await page.evaluate(`globalThis.menus = []
    addEventListener('contextmenu', (event) => setTimeout(() => menus.push(!event.defaultPrevented)))`)
  for (const place of [chat, prompt]) await place.click({ button: 'right' })
  await eventually(() => page.evaluate('menus')).toEqual([false, true])
  // Closes the menu that the text field has opened, which would otherwise take the keys typed
  // next.
  await display.xdotool('key', 'Escape')

  await prompt.click()
  await display.xdotool('key', 'End')
  await display.xdotool('type', ' faster')
  // The draft "Make it" has survived the shortcuts, drops and menus, and still takes typing at its
  // end.
  await eventually(() => prompt.textContent()).toBe('Make it faster')
  await game.waitFor()
  expect([await windows(), page.context().pages().length, await page.getByText('notes.txt').count()]).toEqual(
    [before, 1, 1],
  )
})

test('other pages find no bridge and can’t lead the window away; links and a sign-in go through the browser', async () => {
  await using app = await startApplication(await temporaryFolder(), display)
  const page = await app.window()
  const site = await serve((_, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end('<p>A stranger'),
  )
  // Taken before the attempts below, so that the final address is compared with where the window
  // began.
  const { origin } = new URL(page.url())
  const { token } = (await serviceState(page)).runtime!
  expect(
    await page.evaluate(`navigator.clipboard.writeText('A node').then(() => navigator.clipboard.readText())`),
  ).toBe('A node')
  // The same server under two host names counts as two origins, so both a numeric address and
  // "localhost" are tried as strangers.
  for (const address of [site, site.replace('127.0.0.1', 'localhost')]) {
    // Not even in a sandbox.
    const frame = await addFrame(page, address)
    expect(
      await frame.evaluate('Object.getOwnPropertyNames(globalThis).filter((name) => /brivalto/i.test(name))'),
    ).toEqual([])
    await expect(frame.evaluate('navigator.clipboard.readText()')).rejects.toThrow('NotAllowedError')
    // The frame tries to send the whole window to its own address and to an empty page. Both have
    // to fail, while a window it opens goes to the person's browser.
    for (const away of [address, 'about:blank']) await frame.evaluate(`top.location = '${away}'`)
    await frame.evaluate(`void open('${address}/link')`)
    await eventually(app.openedLinks).toContain(`${address}/link`)
  }
  // Now the interface's own page tries to leave, first for another site and then for another
  // address of its own origin.
  for (const away of [site, `${origin}/?another`]) await page.evaluate(`location.href = '${away}'`)
  await page.evaluate(`void open('${site}/plain', '_blank', 'noopener,noreferrer')`)
  await eventually(app.openedLinks).toContain(`${site}/plain`)
  await eventually(() =>
    page
      .context()
      .pages()
      .map((open) => open.url().split('#')[0]),
  ).toEqual([`${origin}/`])
  // The two added frames exist in this document alone. If the window had been loaded again in
  // between, they would be gone.
  expect(await page.evaluate('document.querySelectorAll("iframe").length')).toBe(2)

  const callback = await page.evaluate<string>('brivaltoDesktop.auth.callbackUrl()')
  // The ", 0" gives evaluate a plain value. Otherwise it would wait for a promise that resolves
  // only after the sign-in further down.
  await page.evaluate('globalThis.signedIn = new Promise(brivaltoDesktop.auth.onCallback), 0')
  // The path "//[" can't be parsed as a URL and fetch would reject it, so it is sent as it stands
  // through Node's get. The callback server has to answer 404 and keep running.
  const [broken] = (await once(get(callback, { path: '//[' }), 'response')) as [IncomingMessage]
  expect([broken.resume().statusCode, (await fetch(`${callback}x`)).status]).toEqual([404, 404])
  expect(await (await fetch(`${callback}?code=7`)).text()).toContain('Sign-in complete.')
  const take = 'signedIn.then(() => brivaltoDesktop.auth.takeCallback())'
  // The callback can be taken once: the second call finds it used up and gets undefined.
  expect([await page.evaluate(take), await page.evaluate(take)]).toEqual([`${callback}?code=7`, undefined])

  const picture = `brivaltoDesktop.capturePage({ x: 5, y: 5, width: 40, height: 30 })
    .then((bytes) => createImageBitmap(new Blob([bytes]))).then(({ width, height }) => [width, height])`
  // The picture has the size that was asked for, 40 by 30, and decoding it shows that the bytes
  // are a real image.
  expect(await page.evaluate(picture)).toEqual([40, 30])
  expect(
    await page.evaluate(
      `['updates', 'clipboard', 'zoom', 'gpuFallback'].filter((name) => name in brivaltoDesktop)`,
    ),
  ).toEqual([])
  // The e and ww flags make ps print the environment and the full command lines, where other
  // programs on the machine could read a token. The larger buffer is needed because that can
  // exceed the default of execFileSync.
  const readable = [
    execFileSync('ps', ['axeww'], { maxBuffer: 1e8 }).toString(),
    await app.log('main'),
    await app.log('daemon'),
  ]
  expect(readable.map((text) => text.includes(token))).toEqual([false, false, false])
})

test('a game’s sign-in gets a window; the folder chooser answers, and ends with the application', async () => {
  const folder = await temporaryFolder()
  const pidFile = join(folder, 'chooser-pid')
  // Stands in for the system's folder dialog. If the third argument ends in "workspace" it answers
  // at once; otherwise it writes down its process id and waits. Because of exec the waiting sleep
  // keeps that id, so the file names the process to look for later.
  const chooser = `#!/bin/sh
    case "$3" in *workspace) echo '/games/my game' ;; *) echo $$ > '${pidFile}'; exec sleep 300 ;; esac`
  await writeFile(join(folder, 'zenity'), chooser, { mode: 0o755 })
  // The test's folder comes first in PATH, so its "zenity" is found before an installed one.
  await using app = await startApplication(folder, display, { PATH: `${folder}:${process.env.PATH}` })
  const page = await app.window()
  const site = await serve((_, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end('<p>Sign in'),
  )
  const game = await addFrame(page, site)
  // The site gives the same page for any path, so the popup shows "Sign in" too. It reports to its
  // opener what type the bridge has there, and "undefined" means that it has none.
  const [popup] = await Promise.all([
    page.context().waitForEvent('page'),
    game.evaluate(`globalThis.answer = new Promise((heard) => (onmessage = ({ data }) => heard(data)))
      void open('/v1/game-auth/authorize', 'brivalto-sign-in', 'popup')`),
  ])
  await popup.getByText('Sign in').waitFor()
  await popup.evaluate(`opener.postMessage(typeof brivaltoDesktop, '*')`)
  expect(await game.evaluate('answer')).toBe('undefined')

  expect(await page.evaluate('brivaltoDesktop.selectProjectDirectory()')).toBe('/games/my game')
  await page.evaluate('void brivaltoDesktop.selectPluginDirectory()')
  // Reading fails until the file exists, and poll then tries again. The line break at the end
  // shows that the whole number has been written.
  await eventually(() => readFile(pidFile, 'utf8')).toMatch(/\n/)
  app.shell.kill('SIGINT')
  expect(await app.exited).toBe(0)
  const pid = Number(await readFile(pidFile, 'utf8'))
  // The chooser would sleep for 300 seconds, so its early end is the application's doing.
  await eventually(() => isProcessRunning(pid)).toBe(false)
})

test('a second start brings the window forward; it restarts, also when its port is taken; a killed shell leaves nothing, a killed browser the plain tab', async () => {
  const folder = await temporaryFolder()
  await using first = await startApplication(folder, display)
  const page = await first.window()
  await minimize(page)
  await using second = await startApplication(folder, display)
  // The second start finds the first one through the shared folder, says so and exits without an
  // error, leaving the first to show its window.
  expect([await second.printed(/(open already)/), await second.exited]).toEqual(['open already', 0])
  await eventually(() => page.evaluate('document.hasFocus()')).toBe(true)

  await page.evaluate(`localStorage.draft = 'Make it jump'; void brivaltoDesktop.restartApp()`)
  // The line about the window is printed once for each start, so finding it twice shows that the
  // restart is complete; "[^]*" also spans line breaks.
  await first.printed(/own window[^]*own window/)

  // The list is made before the kill, because orphaned processes get another parent and could no
  // longer be found through this one.
  const started = descendants(first.shell.pid!)
  // SIGKILL can't be caught, so the shell has no chance to stop its children; they have to end on
  // their own.
  first.shell.kill('SIGKILL')
  await eventually(() => started.filter(isProcessRunning)).toEqual([])
  // A stranger takes the port of the last run, which forces the third start onto another. Browsers
  // keep localStorage per origin, port included, so the draft would not simply be there again.
  const port = Number(await readFile(join(folder, 'shell', 'interface-port'), 'utf8'))
  const stranger = createPageServer((_, response) => response.end('Not Brivalto'))
  await listen(stranger, port)
  onTestFinished(() => closeServer(stranger))
  await using third = await startApplication(folder, display)
  const next = await third.window()
  expect(await next.evaluate('localStorage.draft')).toBe('Make it jump')
  const { url, token } = (await serviceState(next)).runtime!
  const asked = `fetch('${url}/projects', { headers: { authorization: 'Bearer ${token}' } })`
  // The request is made inside the page, so it also shows that the service accepts the page's
  // present origin.
  expect(await next.evaluate(`${asked}.then(({ ok }) => ok)`)).toBe(true)
  const browser = await next.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  // Kills the browser's main process and not just a page, after which the shell offers the
  // interface as a tab in the person's browser.
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL')
  await third.printed(/The browser stopped \(SIGKILL\)\. .*tab[^]*open at/)
  await eventually(third.openedLinks).toEqual([expect.stringContaining('/#key=')])
})

test.each([
  { enabled: false, reports: 0 },
  { enabled: true, reports: 1 },
])(
  'a crash with usage data $enabled is reported $reports times; a browser that refuses gives the tab',
  async ({ enabled, reports }) => {
    const heard: string[] = []
    // Takes the place of the server that receives reports, and collects the body of any request
    // sent to it.
    const endpoint = await serve((request, response) => {
      request.on('data', (chunk) => heard.push(String(chunk))).on('end', () => response.end('{}'))
    })
    const folder = await temporaryFolder()
    const fault = join(folder, 'fault.cjs')
    // The script is loaded into the application's Node processes through NODE_OPTIONS, so a signal
    // can raise an uncaught error at a chosen moment.
    await writeFile(fault, `process.on('SIGUSR2', () => { throw new Error('A made-up fault') })`)
    await mkdir(join(folder, 'shell'))
    // The choice is written before the start, so it applies from the first moment of the run.
    await writeFile(join(folder, 'shell', 'usage-data.json'), JSON.stringify({ version: 1, enabled }))
    await using app = await startApplication(folder, display, {
      SENTRY_DSN: `${endpoint.replace('//', '//key@')}/1`,
      NODE_OPTIONS: `--require ${fault}`,
      CHROMIUM_PATH: '/bin/false',
    })
    await app.printed(/The browser stopped \(exit code 1\)\. .*tab[^]*open at/)
    app.shell.kill('SIGUSR2')
    expect(await app.exited).toBe(1)
    expect(await app.log('main')).toContain('[fatal] uncaughtException: Error: A made-up fault')
    // With usage data off, not one byte may arrive, which is stricter than no event. With it on,
    // other reports may arrive too, but exactly one event.
    expect([heard.length > 0, heard.join('').match(/"type":"event"/g)?.length ?? 0]).toEqual([
      enabled,
      reports,
    ])
  },
)

/**
 * Resolves when the frame has loaded, so a caller can use its content at once. The address is
 * pasted into a script between single quotes and must not contain one.
 */
async function addFrame(page: Page, address: string) {
  const element = await page.evaluateHandle(`new Promise((loaded) => document.body.append(
    Object.assign(document.createElement('iframe'), { src: '${address}', onload: (event) => loaded(event.target) })))`)
  return (await element.asElement()!.contentFrame())!
}

/** Reads an expression whose `this` is the list of the shell's notifications. They belong to a hidden page. */
async function withNotifications(page: Page, expression: string): Promise<unknown[] | undefined> {
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const { targetInfos } = await browser.send('Target.getTargets')
  const notifier = targetInfos.find(({ url }) => url.startsWith('http://localhost:'))
  // The hidden page may not exist yet. Callers that poll take undefined as "not yet" and read
  // again.
  if (!notifier) return undefined
  const { targetId } = notifier
  // Without flattening, commands for the page travel as JSON text inside messages of the browser's
  // session, and the answers come back as events.
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: false })
  const ask = async (method: string, params: object) => {
    // Listening starts before the command is sent, so a quick answer is not missed. It takes the
    // next message without looking at its id, so calls must follow one another and not overlap.
    const answered = new Promise<string>((resolve) =>
      browser.once('Target.receivedMessageFromTarget', ({ message }) => resolve(message)),
    )
    const message = JSON.stringify({ id: 1, method, params })
    await browser.send('Target.sendMessageToTarget', { sessionId, message })
    return JSON.parse(await answered).result
  }
  const prototype = await ask('Runtime.evaluate', { expression: 'Notification.prototype' })
  // Finds the live objects that have this prototype, which reaches notifications that the page
  // keeps in no global variable.
  const { objects } = await ask('Runtime.queryObjects', { prototypeObjectId: prototype.result.objectId })
  const functionDeclaration = `function () { return ${expression} }`
  const { objectId } = objects
  // The found objects form an array that becomes "this" in the function. The result comes back by
  // value, so an expression has to give something JSON can hold, or nothing of use.
  const read = await ask('Runtime.callFunctionOn', { objectId, functionDeclaration, returnByValue: true })
  await browser.detach()
  return read.result.value
}

async function minimize(page: Page) {
  // Playwright makes every page believe that it has the focus. Another session can take that back once it has set it too.
  const session = await page.context().newCDPSession(page)
  for (const enabled of [true, false]) await session.send('Emulation.setFocusEmulationEnabled', { enabled })
  await display.xdotool('getactivewindow', 'windowminimize', '--sync')
  await eventually(() => page.evaluate('document.hasFocus()')).toBe(false)
}

/** Whole processes start and end here, which takes long on a busy machine. */
function eventually<Value>(read: () => Value) {
  return expect.poll(read, { timeout: 45_000 })
}

function serviceState(page: Page) {
  return page.evaluate<RuntimeServiceState>('brivaltoDesktop.runtimeService.state()')
}

/**
 * Calls the service from the test's own process. Address and token are read anew for each call,
 * because a restarted service has a different address. Without a body JSON.stringify gives
 * undefined, so a GET request carries none.
 */
async function ask<Answer>(page: Page, method: string, path: string, body?: object) {
  const { url, token } = (await serviceState(page)).runtime!
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const response = await fetch(url + path, { method, headers, body: JSON.stringify(body) })
  expect(response.ok).toBe(true)
  return (await response.json()) as Answer
}

/**
 * Port 0 lets the system choose a free port, and the address is returned. The server closes when
 * the current test finishes, so this must be called from within a test.
 */
function serve(listener: RequestListener) {
  const server = createPageServer(listener)
  onTestFinished(() => closeServer(server))
  return listen(server, 0)
}

/**
 * Reads one table of processes and follows it downwards, leaving out the given process itself.
 * With the rows "11 10" and "12 11", descendants(10) is [11, 12].
 */
function descendants(pid: number): number[] {
  const rows = execFileSync('ps', ['-axo', 'pid=,ppid=']).toString().trim().split('\n')
  const parents = rows.map((row) => row.trim().split(/\s+/).map(Number) as [number, number])
  const below = (parent: number): number[] =>
    parents.filter((row) => row[1] === parent).flatMap(([child]) => [child, ...below(child)])
  return below(pid)
}
