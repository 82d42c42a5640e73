/*
 * Runs the desktop application on a display of its own and checks what a browser test can't: the
 * keyboard focus of the real window, and pictures of plugin panels taken for the agent. Both tests
 * begin with the same start-up, which returns the window's page, the display and a client for the
 * application's own service. The first test follows panels through the chat with a scripted model
 * and reads the pictures out of the requests that the model gets. The second sends mouse and key
 * events through the display, so the window has to route them itself.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import sharp from 'sharp'
import { expect, inject, onTestFinished, test } from 'vitest'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { PREVIEW_CLIENT_QUERY } from '#shared/preview/preview-page.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { openNewProject } from '../../support/browser-panel.ts'
import { startApplication, startDisplay } from '../../support/desktop.ts'
import { startScriptedModelServer } from '../../support/scripted-model-server.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { serviceClient } from '../../support/test-service.ts'
import { NOTES_PLUGIN } from './notes-plugin.ts'
import { connectedPage } from './plugin-window.ts'

/** Shows the keys that it gets. */
const GAME = `<!doctype html><output></output><script>
  addEventListener('keydown', ({ key }) => (document.querySelector('output').textContent += key))
</script>`

/** The application, by `npm start`, on a screen of its own. A new project can turn on "acme/kit". */
async function startWithNotes() {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), NOTES_PLUGIN)
  await fetch(inject('interfaceUrl')) // waits for the run's one build
  const display = await startDisplay()
  const variables = { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled }
  const page = await (await startApplication(await temporaryFolder(), display, variables)).window()
  // The service belongs to the application, so its address and token have to be read from the
  // bridge in the page before the test can call it.
  const { daemonUrl, token } = await page.evaluate<DesktopBridge['runtime']>('brivaltoDesktop.runtime')
  return { display, page, ...serviceClient({ url: daemonUrl, token }) }
}

test(
  'under `npm start` a panel shows and saves, and the agent sees a closed one and its own draft',
  { timeout: 120_000 },
  async () => {
    // The first model step asks for a picture of the `draft` panel and the second ends the turn
    // with text. The picture is therefore in the request that leads to the second step.
    const model = await startScriptedModelServer({
      aside: 'Leap',
      supportsImages: true,
      steps: [
        { calls: [{ name: 'panel_screenshot', args: { panel: 'draft' } }] },
        { text: 'It looks fine.' },
      ],
    })
    onTestFinished(() => model.close())
    const { page, ask, call } = await startWithNotes()
    await ask('/settings/models/providers/custom', model.provider)
    const id = await openNewProject(page)
    await ask(`/projects/${id}/plugins/acme/kit`, { on: true }, 'PUT')

    const notes = await connectedPage(page, 'Notes')
    // Its policy doesn't close WebRTC, which would be a network of its own. A frame in it is a new chance.
    await notes.evaluate(`const frame = document.createElement('iframe')
      frame.srcdoc = '<p>Inner</p>'
      document.body.append(frame)`)
    // The inner frame loads on its own after it is appended, so its address is polled before the
    // loop below uses the frame.
    await expect.poll(() => notes.childFrames()[0]?.url()).toBe('about:srcdoc')
    for (const frame of [notes, notes.childFrames()[0]!])
      expect(await frame.evaluate('[typeof RTCPeerConnection, typeof webkitRTCPeerConnection]')).toEqual([
        'undefined',
        'undefined',
      ])
    // The page around the panel still has the constructor, so the two `undefined` values come from
    // how the panel is shown and not from a browser that lacks it.
    expect(await page.evaluate('typeof RTCPeerConnection')).toBe('function')
    await notes.evaluate('host.files.write("notes.txt", "More lava")')
    const { workspacePath } = await ask<ProjectRecord>(`/projects/${id}`)
    // The panel's write goes through the host, and reading the file from disk proves that it ended
    // up in this project's workspace.
    expect(await readFile(join(workspacePath, 'notes.txt'), 'utf8')).toBe('More lava')

    // Sends one prompt, waits for the answer in the chat, then takes the first WebP picture from
    // the latest request that offers tools. An evenly coloured picture has an entropy near 0, so
    // the bound tells a drawn panel from an empty one.
    async function agentSees(answer: string) {
      const prompt = page.getByRole('textbox', { name: 'Prompt' })
      await prompt.fill('Look at the draft')
      await prompt.press('Enter')
      await page.locator('.turn').getByText(answer).waitFor()
      const { body } = model.requests.findLast((request) => request.body.tools)! // the project's naming may be later
      const [, picture] = /data:image\/webp;base64,([^"]+)/.exec(JSON.stringify(body))!
      expect((await sharp(Buffer.from(picture!, 'base64')).stats()).entropy).toBeGreaterThan(0.05) // not blank
    }
    await agentSees('It looks fine.')
    // The agent got its picture of the panel without a tab being opened for the person.
    expect(await page.getByRole('tab', { name: 'Draft', exact: true }).count()).toBe(0)

    const { projectId } = await call('POST /plugins/setup-sessions', { body: undefined })
    const workspace = await ask<ProjectRecord>(`/projects/${projectId}`)
    // The setup project gets the same plugin under an id of its own, so it doesn't share one with
    // the bundled "acme/kit".
    const manifest = { ...NOTES_PLUGIN.manifest, id: 'personal/notes' }
    await writePlugin(join(workspace.workspacePath, 'notes'), { ...NOTES_PLUGIN, manifest })
    const manage = (args: object) => ({ calls: [{ name: 'plugin_manage', args }] })
    // These three replies serve one turn, in this order: the folder is prepared as a draft, a
    // picture of its `notes` panel is asked for, and text ends the turn. They must be queued
    // before the prompt is sent.
    model.reply(
      manage({ action: 'prepare', input: { path: 'notes' } }),
      manage({ action: 'preview', input: { panel: 'notes' } }),
      { text: 'The preview too.' },
    )
    await page.evaluate(`location.hash = '#/projects/${projectId}'`)
    await page.waitForURL(/#\/plugins\/builder\//) // until then, the first project's prompt may still stand
    await agentSees('The preview too.')
  },
)

// A page that a test drives believes that it has the focus, so these keys and presses come from outside.
test(
  'the next keys are for the frame that was pressed last, also for a game that was still loading',
  { timeout: 120_000 },
  async () => {
    const { display, page, ask } = await startWithNotes()
    const workspacePath = await temporaryFolder()
    // The game has to be in the folder before the project is made from it, as the project is only
    // given the path.
    await writeFile(join(workspacePath, 'index.html'), GAME)
    await ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
    const { id } = await ask<ProjectRecord>('/projects', { workspacePath, type: 'web-game' })
    await ask(`/projects/${id}/plugins/acme/kit`, { on: true }, 'PUT')
    await page.evaluate(`location.hash = '#/projects/${id}'`)
    // Changing the hash doesn't load the document again, so the reload makes the interface start
    // anew with the settings and plugin written above.
    await page.reload()

    // Presses the middle of an element with the display's own mouse. The box is relative to the
    // page, so the window's place and frame are added: with `screenX` 0, no side borders, 28
    // pixels above the page and a 40 by 20 box at 100, 50, the press lands at 120, 88.
    const press = async (place: Locator) => {
      const { x, y, width, height } = (await place.boundingBox())!
      // The width that isn't page is split over two side borders, while the height that isn't page
      // is taken to be wholly above it.
      const [left, top] = await page.evaluate<[number, number]>(
        '[screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight]',
      )
      const point = [left + x + width / 2, top + y + height / 2].map((value) => String(Math.round(value)))
      await display.xdotool('mousemove', ...point, 'click', '1')
    }
    const hasFocus = (place: Locator) =>
      expect.poll(() => place.evaluate((element) => document.activeElement === element)).toBe(true)
    // Types through the display and never presses the field first, so the text arrives only if the
    // field already has the focus. `expected` is the whole content afterwards and is needed when
    // the field wasn't empty.
    const write = async (field: Locator, text: string, expected = text) => {
      // An element can match `:focus` within its own frame while the keys go elsewhere, so the
      // document must have the focus as well.
      const isReady = () => field.evaluate((element) => document.hasFocus() && element.matches(':focus'))
      await expect.poll(isReady).toBe(true)
      await display.xdotool('type', text)
      // An input has a `value`, while an element without one gives `undefined` and falls back to
      // its text.
      const written = () =>
        field.evaluate((element: HTMLInputElement) => element.value ?? element.textContent)
      await expect.poll(written).toBe(expected)
    }
    const notes = await connectedPage(page, 'Notes')
    const title = notes.getByRole('textbox', { name: 'Title' })
    const note = notes.getByRole('textbox', { name: 'Note' })
    const [prompt, frame] = [page.getByRole('textbox', { name: 'Prompt' }), page.locator('.preview-frame')]
    const keys = page.frameLocator('.preview-frame').getByRole('status')
    // The key is sent again at each try, because one that comes before the game listens is lost.
    // The game appends what it gets, so the check looks for "ArrowLeft" within the text and not
    // for an exact match.
    const play = () =>
      expect.poll(() => display.xdotool('key', 'Left').then(() => keys.textContent())).toContain('ArrowLeft')
    await press(page.getByRole('button', { name: 'Start the game' }))
    // The output is empty until a key arrives and may have no size, so the wait is for its
    // presence and not for its visibility.
    await keys.waitFor({ state: 'attached' })

    await press(title)
    await write(title, 'A brave')
    // Neither tab press touches the title, yet the plugin's frame must have the focus again after
    // both. The text " fox" then lands behind "A brave" without another press on the field.
    for (const name of ['Canvas', 'Game']) {
      await press(page.getByRole('tab', { name }))
      await page.getByRole('tab', { name, selected: true }).waitFor()
      await hasFocus(page.locator('.plugin-frame'))
    }
    await write(title, ' fox', 'A brave fox')
    await press(frame)
    await play()
    await press(page.getByRole('button', { name: 'Reload the game' }))
    // Waiting until the frame is no longer marked as drawn makes sure that the reload has begun.
    // Otherwise the next key could still be answered by the game from before it.
    await frame.and(page.locator(':not(.is-drawn)')).waitFor()
    await play()
    await press(prompt)
    await write(prompt, 'Leap')
    await press(note)
    await write(note, 'Lava')

    // Holds back the requests for the preview client until the frame has been pressed, which fixes
    // the order that the test is about: press first, loaded game second.
    const pressed = Promise.withResolvers<void>()
    await page.route(`**/*${PREVIEW_CLIENT_QUERY}*`, (route) => pressed.promise.then(() => route.continue()))
    await page.reload()
    await frame.waitFor()
    // The prompt takes the focus first, so the frame can only have it afterwards through the press
    // on it.
    await press(prompt)
    await hasFocus(prompt)
    await press(frame)
    await hasFocus(frame)
    pressed.resolve()
    await play()
  },
)
