import { execFile } from 'node:child_process'
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { expect, inject, onTestFinished, test } from 'vitest'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { startApplication, startDisplay, takeInterfacePort } from '../support/desktop.ts'
import '../support/vitest/interface-server.ts'
import { probeVideo } from '../support/media/sample-media.ts'
import {
  startScriptedModelServer,
  type ScriptedRequest,
  type ScriptedStep,
} from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

/** What the interface's page has. */
declare const brivaltoDesktop: Required<DesktopBridge>

const IN_WEBGL = `const gl = canvas.getContext('webgl')
  gl.enable(gl.SCISSOR_TEST), gl.scissor(x, 100, 100, 100), gl.clearColor(1, pulse, 0, 1), gl.clear(gl.COLOR_BUFFER_BIT)`
/** Without a GPU, only the headless browser has WebGL. */
const IN_2D = `const pen = canvas.getContext('2d')
  pen.reset(), (pen.fillStyle = 'rgb(255 ' + pulse * 255 + ' 0)'), pen.fillRect(x, 100, 100, 100)`

/** A pulsing square that "d" moves, and a tone. With "?black" it draws nothing. It asks before it is left. */
const game = (draw: string) => `<!doctype html><title>Square</title><body style="margin: 0; background: #000">
  <canvas id="canvas" width="640" height="360" style="display: block; width: 100vw; height: 100vh"></canvas>
  <script src="missing.js"></script><script>throw new Error('Boom')</script>
  <script>
    let x = 0, isHeld = false
    onbeforeunload = (event) => event.preventDefault()
    onkeydown = onkeyup = (event) => (isHeld = event.type === 'keydown' && event.code === 'KeyD')
    const audio = new AudioContext(), tone = new OscillatorNode(audio)
    tone.connect(audio.destination), tone.start()
    requestAnimationFrame(function draw(time) {
      if (isHeld) x += 2
      const pulse = (time % 1000) / 1000
      if (!location.search.includes('black')) { ${draw} }
      requestAnimationFrame(draw)
    })
    __BRIVALTO_PLAYTEST__ = { snapshot: () => ({ x }) }
  </script>`

const toolAnswers = ({ body }: ScriptedRequest): string[] =>
  body.messages
    .filter(({ role }: { role: string }) => role === 'tool')
    .map(({ content }: { content: string }) => content)

/** A call of `game_use` on the session that was opened last. */
const play =
  (operation: string, args: object = {}): ScriptedStep =>
  (request) => {
    const sessionId = toolAnswers(request)
      .join()
      .match(/(?<="sessionId":")[^"]+/g)
      ?.at(-1)
    return {
      calls: [{ name: 'game_use', args: { operation, ...(operation !== 'open' && { sessionId }), ...args } }],
    }
  }

async function startProject(url: string, token: string) {
  const models = await startScriptedModelServer({ aside: 'Square' })
  onTestFinished(() => models.close())
  const post = async <Answer>(path: string, body: object) => {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    return (await (
      await fetch(url + path, { method: 'POST', headers, body: JSON.stringify(body) })
    ).json()) as Answer
  }
  await post('/settings/models/providers/custom', models.provider)
  const project = await post<ProjectRecord>('/projects', { name: 'Square' })
  const { id } = await post<{ id: string }>(`/projects/${project.id}/conversations`, {})
  /** Resolves to what the tools answered, once the steps are through. The turn ends with `until`. */
  const turn = async (steps: ScriptedStep[], until?: Promise<unknown>) => {
    const answers = Promise.withResolvers<string[]>()
    models.reply(...steps, (request) => (answers.resolve(toolAnswers(request)), { text: 'Played.', until }))
    await post(`/projects/${project.id}/conversations/${id}/turns`, { prompt: 'Play it' })
    return (await answers.promise).slice(-steps.length)
  }
  return { project, turn }
}

async function expectMovingPictureWithSound(path: string, size: { width: number; height: number }) {
  const video = await probeVideo(path)
  expect(video).toMatchObject(size)
  const filters = ['-af', 'volumedetect', '-vf', 'mpdecimate']
  const { stderr } = await promisify(execFile)('ffmpeg', [
    '-i',
    path,
    ...filters,
    '-fps_mode',
    'vfr',
    '-f',
    'null',
    '-',
  ])
  const last = (pattern: RegExp) => Number([...stderr.matchAll(pattern)].at(-1)![1])
  expect(last(/frame= *(\d+)/g), 'recorded frames that differ').toBeGreaterThan(1)
  expect(last(/time=00:00:([\d.]+)/g), 'recorded seconds').toBeGreaterThan(2)
  expect(last(/mean_volume: (\S+)/g), 'recorded decibels').toBeGreaterThan(-30)
}

test('beside a plain tab, an agent writes a game, plays it, sees it and records it', async () => {
  const [dataDirectory, temporary] = [await temporaryFolder(), await temporaryFolder()]
  await fetch(inject('interfaceUrl')) // waits for the run's one build
  await using application = await startApplication(dataDirectory, undefined, { TMPDIR: temporary })
  const [origin, key] = (await application.printed(/open at (\S+)\n/)).split('/#key=')
  const { project, turn } = await startProject(`${origin}/api`, key!)

  const [, opened, moved, captured, , , recorded, , black] = await turn([
    { calls: [{ name: 'write', args: { path: 'index.html', content: game(IN_WEBGL) } }] },
    play('open'),
    play('act', { actions: [{ type: 'press', key: 'd', duration: 1000 }] }),
    play('capture'),
    play('recordStart'),
    play('act', { actions: [{ type: 'wait', milliseconds: 3000 }] }),
    play('recordStop'),
    play('open', { path: '/?black' }),
    play('capture'),
  ])
  expect(JSON.parse(opened!)).toMatchObject({
    gameState: { x: 0 },
    canvases: [{ width: 640, visible: true }],
    logs: expect.arrayContaining([
      expect.objectContaining({ level: 'error', message: expect.stringContaining('Boom') }),
    ]),
    failedRequests: [{ url: expect.stringContaining('missing.js'), error: 'HTTP 404' }],
  })
  expect(JSON.parse(moved!).gameState.x).toBeGreaterThan(0)
  expect(captured).toMatch(/"width":1280,"height":720.*"likelyBlank":false/)
  expect(black).toContain('"likelyBlank":true')
  expect(recorded).toContain('Saved the recording to the project: ')
  const { path } = JSON.parse(recorded!.slice(recorded!.indexOf('{')))
  await expectMovingPictureWithSound(join(project.workspacePath, path), { width: 1280, height: 720 })
  expect((await readdir(temporary)).filter((name) => name.startsWith('brivalto-recording-'))).toEqual([])

  // The turn has ended, and its sessions with it.
  expect(await turn([play('inspect')])).toEqual(['Game session does not belong to this conversation'])
})

test('the person watches the agent play, then plays and records in a window', async () => {
  const dataDirectory = await temporaryFolder()
  await fetch(inject('interfaceUrl'))
  using display = await startDisplay()
  await takeInterfacePort(dataDirectory)
  await using application = await startApplication(dataDirectory, display)
  const page = await application.window()
  const { daemonUrl, token } = await page.evaluate(() => brivaltoDesktop.runtime)
  const { project, turn } = await startProject(daemonUrl, token)
  await writeFile(join(project.workspacePath, 'index.html'), game(IN_2D))
  await page.evaluate(`location.hash = '#/projects/${project.id}'; location.reload()`)
  const windowNamed = (title: string) =>
    expect
      .poll(() => display.xdotool('search', '--onlyvisible', '--name', `^${title}$`), { timeout: 30_000 })
      .toBeTruthy()
  const nextWindow = async (open: () => Promise<unknown>): Promise<Page> =>
    (await Promise.all([page.context().waitForEvent('page'), open()]))[0]
  const watchState = () => expect.poll(() => page.evaluate(() => brivaltoDesktop.agentPlaytests.state()))

  const [, , film] = await turn([play('open'), play('recordStart'), play('recordStop')])
  expect(film).toContain('Saved the recording to the project: ')

  await turn([play('open')], new Promise(() => {}))
  const first = await nextWindow(() => page.getByRole('button', { name: 'Agent playing' }).click())
  await windowNamed('Agent Playtest - View only')
  await first.locator('canvas[width="1280"]').waitFor()
  const stop = () => page.getByRole('button', { name: /^Stop/ }).first().click()
  await stop()
  await watchState().toEqual({ visible: true, activeSessions: 0 })

  // The next window leaves the keyboard to whoever writes.
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.click()
  const viewer = await nextWindow(() => turn([play('open')], new Promise(() => {})))
  await viewer.locator('canvas[width="1280"]').waitFor()
  await display.xdotool('type', 'Faster')
  await expect.poll(() => prompt.textContent()).toBe('Faster')
  await prompt.fill('') // or "Send" stands in the place of "Stop"
  await viewer.close()
  await watchState().toEqual({ visible: false, activeSessions: 1 })
  await stop()
  await watchState().toEqual({ visible: false, activeSessions: 0 })

  const player = await nextWindow(() => page.getByRole('button', { name: 'Play in a window' }).click())
  await windowNamed('Square - Play')
  await player.frameLocator('iframe').locator('canvas').waitFor()
  await page.getByText('The game is in its own window').waitFor()
  const playerX = () => player.frames()[1]!.evaluate('__BRIVALTO_PLAYTEST__.snapshot().x')
  await expect.poll(() => player.frames()[1]!.evaluate('document.hasFocus()')).toBe(true)
  const filter = () =>
    expect.poll(() => player.evaluate(`getComputedStyle(document.querySelector('iframe')).filter`))
  await page.evaluate(
    `brivaltoDesktop.webGamePlayer.setFilter('${project.id}', { colorSpace: 'sRGB', matrix: Array(3).fill([1, 0, 0]) })`,
  )
  await filter().toContain('url(')
  await display.xdotool('keydown', 'd')
  await expect.poll(playerX).toBeGreaterThan(0)
  await display.xdotool('keyup', 'd', 'key', 'ctrl+shift+r')
  await windowNamed('● Square - Play')
  await filter().toBe('none')
  await page.getByRole('button', { name: /^Recording, 0:0[3-9]/ }).waitFor()
  await display.xdotool('key', 'ctrl+shift+r')
  await page.getByText('Recording saved').waitFor()
  await windowNamed('Square - Play')
  const files = await readdir(project.workspacePath, { recursive: true })
  const recording = files.find((name) => /Square \d{4}.*\.(webm|mp4)$/.test(name))!
  await expectMovingPictureWithSound(join(project.workspacePath, recording), { width: 1224, height: 688 })
  const gameUrl = player.frames()[1]!.url()
  await display.xdotool('key', 'alt+F4')
  await page.frameLocator('iframe').locator('canvas').waitFor()

  const stranger = await nextWindow(() =>
    page.evaluate((url) => brivaltoDesktop.communityGameWindow.open('game', url, 'Square'), gameUrl),
  )
  expect(await stranger.evaluate('Notification.requestPermission()')).toBe('denied')
  await stranger.evaluate(`document.onclick = () => document.body.requestPointerLock()`)
  await stranger.locator('canvas').click()
  await stranger.waitForFunction('document.pointerLockElement !== null')
  await stranger.evaluate(`location = 'https://elsewhere.test/'`)
  await expect.poll(application.openedLinks).toEqual(['https://elsewhere.test/'])
  await page.evaluate(() => brivaltoDesktop.communityGameWindow.close('game'))
  await expect.poll(() => page.evaluate(() => brivaltoDesktop.communityGameWindow.isOpen('game'))).toBe(false)

  await turn([play('open')], new Promise(() => {}))
  await watchState().toMatchObject({ activeSessions: 1 })
  process.kill(Number(/"pid":(\d+)/.exec(await application.log('daemon'))![1]), 'SIGKILL')
  await watchState().toMatchObject({ activeSessions: 0 })
})
