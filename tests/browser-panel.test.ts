import { execFileSync } from 'node:child_process'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, onTestFinished, test, vi } from 'vitest'
import type { BrowserUseResult } from '#shared/game/browser-use.ts'
import { askService, browseTo, openNewProject, startSite } from './support/browser-panel.ts'
import { startApplication, startDisplay, type Display } from './support/desktop.ts'
import './support/vitest/interface-server.ts'
import { startScriptedModelServer } from './support/scripted-model-server.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

vi.setConfig({ testTimeout: 180_000 })

/** Controls stand in rows of 30 pixels, so that a test can point at them. */
const rows = (...controls: string[]) =>
  `<style>body > :not(script) { display: block; box-sizing: border-box; width: 240px; height: 30px; margin: 0; border-width: 1px }</style>${controls.join('')}`
const CONTROLS = {
  field: `<input id="field" oninput="log('field ' + value)" onpaste="log('pasted')">`,
  select: `<select onmousedown="setTimeout(() => matches(':open') && log('list open'), 100)" onchange="log('chose ' + value)"><option>Easy<option>Hard</select>`,
  link: `<a href="/second">Second page</a>`,
  prompt: `<button onclick="log('answer ' + prompt('Your name?'))">Ask</button>`,
  signIn: `<button onclick="onmessage = ({ data }) => log(data); window.open('/sign-in', 'in', 'width=400,height=500')">Sign in</button>`,
  copy: `<button onclick="navigator.clipboard.writeText('npm start')">Copy</button>`,
  download: `<a href="/sprites.zip">Sprites</a>`,
  mail: `<a href="mailto:ada@example.com">Mail</a>`,
  upload: `<input type="file" onchange="files[0].text().then((text) => log(files[0].name + ' ' + text))">`,
  drag: `<div draggable="true">Drag me</div>`,
  drop: `<div ondragover="event.preventDefault(); log('over')" ondrop="log('dropped')">Drop here</div>`,
  blank: `<a href="/second" target="_blank">In a new tab</a>`,
  frame: `<iframe id="frame" scrolling="no"></iframe><script>frame.src = 'http://localhost:' + location.port + '/framed'</script>`,
}
const PAGES = {
  '/': `<title>Controls</title>${rows(...Object.values(CONTROLS))}<p style="height: 3000px"></p><script>onscroll = () => log('scrolled')</script>`,
  '/framed': `<input style="width: 100%" oninput="log('framed ' + value)">`,
  '/second': '<title>Second</title>',
  '/long': `<title>Long</title><p style="height: 3000px"></p><a href="/second" target="_blank" onclick="log('followed')">Read on</a>`,
  '/sign-in': rows(`<button onclick="opener.postMessage('signed in'); window.close()">Allow</button>`),
  '/form': `<title>Form</title><form onsubmit="event.preventDefault(); document.cookie = 'who=' + first.value + second.value + '; max-age=9999'; log(document.cookie)">
    ${rows('<input id="first" autofocus oninput="log(value)">', '<input id="second">', '<button>Send</button>')}</form>
    <script>log('cookie ' + document.cookie); log(navigator.userAgent.includes('Headless') + ' ' + devicePixelRatio)</script>`,
  '/endless': `<title>Endless</title><script>onload = () => { log('looping'); setTimeout(() => { for (;;); }, 100) }</script>`,
  '/alerts': `<script>for (;;) alert('Again')</script>`,
}

let display: Display
beforeAll(async () => {
  await fetch(inject('interfaceUrl')) // waits for the run's one build
  display = await startDisplay()
}, 120_000)
afterAll(() => display[Symbol.dispose]())

test('the person works in a page with a real pointer and keyboard', async () => {
  const [folder, home] = [await temporaryFolder(), await temporaryFolder()]
  await using site = await startSite(PAGES)
  await using app = await startApplication(folder, display, { HOME: home })
  const window = await app.window()
  const { xdotool } = display
  const logs = (text: string) => expect.poll(() => site.logged).toContain(text)
  const repeatUntil = (text: string, act: () => Promise<unknown>) =>
    expect.poll(() => act().then(() => site.logged)).toContain(text)
  const pointAt = (name: keyof typeof CONTROLS, below = 0) =>
    point(window, 40, Object.keys(CONTROLS).indexOf(name) * 30 + 15 + below)
  const click = (name: keyof typeof CONTROLS, button = '1') =>
    pointAt(name).then(() => xdotool('click', button))
  const clipboard = () => window.evaluate('navigator.clipboard.readText()')
  await openNewProject(window)
  await browseTo(window, site.url.replace('http://', ''))
  await shown(window, 'Controls')

  await click('field')
  await xdotool('type', 'Hi!')
  await xdotool('key', 'BackSpace')
  // Twice: before the "!" and after it. The input method comes by another way, and could overtake the keys.
  await expect.poll(() => site.logged.filter((text) => text === 'field Hi')).toHaveLength(2)
  const input = await window.context().newCDPSession(window)
  await input.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await logs('field Hini')
  await input.send('Input.insertText', { text: '你' })
  await logs('field Hi你')
  await xdotool('key', 'ctrl+a', 'ctrl+c', 'End')
  await expect.poll(clipboard).toBe('Hi你')
  await xdotool('key', 'ctrl+v')
  await logs('field Hi你Hi你')
  await logs('pasted')
  await click('copy')
  await expect.poll(clipboard).toBe('npm start')
  await click('field', '3')
  await window.getByRole('menuitem', { name: 'Paste' }).click()
  await expect.poll(() => site.logged.join()).toContain('npm start')

  await click('select')
  await logs('list open')
  await pointAt('select', 54)
  await xdotool('click', '1')
  await logs('chose Hard')
  await pointAt('link')
  await expect
    .poll(() => window.locator('.browser-page canvas').getAttribute('style'))
    .toContain('cursor: pointer')
  await pointAt('drag')
  await xdotool('mousedown', '1')
  await repeatUntil('over', async () => {
    for (const below of [0, 3]) await pointAt('drop', below)
  })
  await xdotool('mouseup', '1')
  await logs('dropped')

  await click('prompt')
  await window.getByRole('alertdialog').getByRole('textbox', { name: 'Your name?' }).fill('Ada')
  await xdotool('key', 'Return')
  await logs('answer Ada')
  await click('signIn')
  await window.getByText(/^Pop-up · 127/).waitFor()
  await repeatUntil('signed in', () => click('field')) // a new page takes no press before it is drawn
  await window.getByText(/^Pop-up/).waitFor({ state: 'detached' })

  await mkdir(join(home, 'Downloads'))
  await writeFile(join(home, 'Downloads', 'sprites.zip'), 'older')
  await click('download')
  await window.getByText('sprites (1).zip').waitFor()
  expect(await readdir(join(home, 'Downloads'))).toEqual(['sprites (1).zip', 'sprites.zip'])
  await click('mail')
  await expect.poll(app.openedLinks).toEqual(['mailto:ada@example.com'])
  await window.getByRole('button', { name: 'Open in your own browser' }).click()
  await expect.poll(app.openedLinks).toContain(`${site.url}/`)
  const [chooser] = await Promise.all([window.waitForEvent('filechooser'), click('upload')])
  await chooser.setFiles({ name: 'hero.txt', mimeType: 'text/plain', buffer: Buffer.from('brave') })
  await logs('hero.txt brave')
  await click('frame')
  await xdotool('key', 'ctrl+v')
  await logs('framed npm start')

  for (const open of [() => click('blank'), () => click('link', '2')]) {
    await open()
    await shown(window, 'Second')
    await click('field')
    await xdotool('key', 'ctrl+w')
    await shown(window, 'Controls')
  }
  await click('link')
  await shown(window, 'Second')
  await xdotool('key', 'alt+Left')
  await shown(window, 'Controls')
  await repeatUntil('scrolled', () => xdotool('click', '5'))

  await xdotool('key', 'ctrl+t')
  await window.getByRole('button', { name: 'Edit', exact: true }).click()
  await window.getByRole('button', { name: 'Move Kenney left' }).click()
  await window.getByRole('button', { name: 'Remove Freesound' }).click()
  await window.getByRole('button', { name: 'Add shortcut' }).click()
  await window.getByRole('textbox', { name: 'Name' }).fill('Mine')
  await window.getByRole('textbox', { name: 'Shortcut address' }).fill('example.com')
  await window.getByRole('button', { name: 'Add', exact: true }).click()
  await window.getByRole('button', { name: 'Remove Second from this list' }).click()
  await expect
    .poll(async () =>
      (
        await askService<{ shortcuts: { title: string }[] }>(window, 'GET', '/settings/browser')
      ).shortcuts.map(({ title }) => title),
    )
    .toEqual(['MDN Web Docs', 'itch.io', 'Kenney', 'OpenGameArt', 'Mine'])
  await window.getByRole('button', { name: 'Done' }).click()

  await window.getByRole('tab', { name: 'Controls' }).click()
  await shown(window, 'Controls')
  await xdotool('key', 'ctrl+w')
  await window.getByRole('textbox', { name: 'Address', exact: true }).and(window.locator(':focus')).waitFor()
})

test('the person and the agent fill in one page, whose cookie outlives a restart until it is cleared', async () => {
  const folder = await temporaryFolder()
  await using site = await startSite(PAGES)
  const logs = (text: string) => expect.poll(() => site.logged).toContain(text)
  let projectId: string
  {
    await using app = await startApplication(folder, display)
    const window = await app.window()
    const agent = await connectAgent(window)
    projectId = await openNewProject(window)
    const { state } = JSON.parse(
      await agent({ operation: 'open', url: `${site.url}/form` }),
    ) as BrowserUseResult
    const tabId = state.active
    await logs('false 1')
    await shown(window, 'Form')
    await point(window, 40, 10)
    await display.xdotool('click', '1', 'type', 'Ada')
    await logs('Ada') // before the message to the agent takes the focus
    const actions = [
      { type: 'type', target: { selector: '#second' }, text: 'Bot' },
      { type: 'press', key: 'Enter' },
    ]
    await agent({ operation: 'act', tabId, actions })
    await logs('who=AdaBot')
    expect(await window.context().cookies()).toEqual([])
    const { page, screenshot } = JSON.parse(
      await agent({ operation: 'capture', tabId }).then((text) => text.split('\n')[0]!),
    ) as BrowserUseResult
    expect(screenshot).toEqual(page!.viewport)

    const long = JSON.parse(await agent({ operation: 'open', url: `${site.url}/long` })) as BrowserUseResult
    const follow = { type: 'click', target: { text: 'Read on' } }
    const onLong = (...next: object[]) =>
      agent({ operation: 'act', tabId: long.state.active, actions: [follow, ...next] })
    const followed = JSON.parse(await onLong({ type: 'wait', milliseconds: 500 })) as BrowserUseResult
    expect([followed.page?.title, followed.state.tabs.length]).toEqual(['Second', 4])
    expect(await onLong({ type: 'wait', milliseconds: 500 }, follow)).toContain('opened a new tab')
    expect(
      await agent({ operation: 'act', tabId, actions: [{ type: 'click', target: { x: 8000, y: 5 } }] }),
    ).toContain('outside the visible')

    site.logged.length = 0
    const waits = Array.from({ length: 19 }, () => ({ type: 'wait', milliseconds: 1000 }))
    const stopped = agent({
      operation: 'act',
      tabId,
      actions: [{ type: 'click', target: { text: 'Send' } }, ...waits],
    })
    await logs('who=AdaBot')
    await window.getByRole('tab', { name: 'New tab' }).click()
    expect(await stopped).toContain('The user closed or switched the browser tab')

    expect(await agent({ operation: 'open', url: `${site.url}/redirect?file:///etc/passwd` })).toContain(
      'ERR_UNSAFE_REDIRECT',
    )
    await window.getByText('This page can’t be shown').waitFor()
    expect(await agent({ operation: 'open', url: `${site.url}/never` })).toContain('so far')
    expect(await agent({ operation: 'open', url: `${site.url}/alerts` })).toContain('alert() "Again"')
    await window.getByRole('alertdialog').getByRole('button', { name: 'OK' }).click()
    await window.getByRole('tab', { selected: true, name: /127/ }).press('Delete')
    await browseTo(window, `${site.url}/endless`)
    await logs('looping')
    await window.getByRole('tab', { name: 'Endless' }).press('Delete')
    expect(await agent({ operation: 'read', tabId })).toContain('Send')
  }

  site.logged.length = 0
  await using app = await startApplication(folder, display)
  const window = await app.window()
  await window.evaluate(`location.hash = '#/projects/${projectId}'`)
  await logs('cookie who=AdaBot')
  await window.getByRole('tab', { name: 'New tab' }).click()
  await window.getByRole('button', { name: 'Clear browsing data' }).click()
  await window.getByRole('button', { name: 'Clear', exact: true }).click()
  await logs('cookie ')
  await window.getByRole('tab', { name: 'Form' }).click()
  await shown(window, 'Form')
})

test('on a dense display the picture is sharp, and a browser that died comes back', async () => {
  const folder = await temporaryFolder()
  await using site = await startSite(PAGES)
  await using app = await startApplication(folder, display, { GDK_SCALE: '2' })
  const window = await app.window()
  await openNewProject(window)
  await browseTo(window, `${site.url}/form`)
  await expect.poll(() => site.logged).toContain('false 2')
  await expect
    .poll(() =>
      window.evaluate(
        `((canvas) => canvas.width / canvas.clientWidth)(document.querySelector('.browser-page canvas'))`,
      ),
    )
    .toBe(2)

  const processes = execFileSync('ps', ['-o', 'pid=,args=', '-ww', '--ppid', String(app.shell.pid)])
    .toString()
    .split('\n')
  process.kill(parseInt(processes.find((line) => line.includes('brivalto-browser'))!), 'SIGKILL')
  await window.getByText('The page stopped. Reload it to try again.').waitFor()
  await window.getByRole('button', { name: 'Try again' }).click()
  await shown(window, 'Form')
})

/** Waits until this tab is selected and loaded, and the panel has drawn it. */
async function shown(window: Page, title: string) {
  await window.getByRole('tab', { name: title, selected: true, exact: true }).waitFor()
  await window.locator('.browser-page canvas[width]').waitFor()
}

/** Moves the real pointer to a point of the page. */
async function point(window: Page, x: number, y: number) {
  const place = await window.evaluate<
    number[]
  >(`((box) => [screenX + (outerWidth - innerWidth) / 2 + box.x + ${x}, screenY + outerHeight - innerHeight + box.y + ${y}])(
    document.querySelector('.browser-page canvas').getBoundingClientRect())`)
  await display.xdotool('mousemove', ...place.map((value) => String(Math.round(value))))
}

/** Gives a function that runs a turn with one call of `browser_use`, and answers what the model read. */
async function connectAgent(window: Page) {
  const model = await startScriptedModelServer({ aside: 'Leap' })
  onTestFinished(() => model.close())
  await askService(window, 'POST', '/settings/models/providers/custom', model.provider)
  return async (args: object) => {
    const asked = model.requests.length
    const text = `Finished ${asked}.`
    model.reply({ calls: [{ name: 'browser_use', args }] }, { text })
    await window.getByRole('textbox', { name: 'Prompt' }).fill('Go on')
    await window.getByRole('button', { name: /^Send/ }).click()
    const { messages } = (await model.request(asked + 1)).body as {
      messages: { role: string; content: string }[]
    }
    await window.locator('.turn').getByText(text).waitFor()
    return messages.findLast(({ role }) => role === 'tool')!.content
  }
}
