/*
 * Drives the preview and tuning routes with injected requests, against projects whose folders
 * really exist on disk. A call to `serve` gives each test its own managers and an `ask` function,
 * which reduces a response to its status and body so that one comparison covers both. The requests
 * within a test build on each other: a file written or a game started in one step decides what the
 * next request answers, so their order matters.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { RuntimeEventBus } from '#shared/core/events.ts'
import { previewManager } from '../../tests/support/preview-manager.ts'
import { projectManager } from '../../tests/support/project-manager.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { createHttpServer } from '../core/http/http-server.ts'
import { GameTuning } from './game-tuning/index.ts'
import { tuningRoutes } from './game-tuning/tuning-routes.ts'
import { previewRoutes } from './preview-routes.ts'

/**
 * Both groups of routes get the same project manager, so a project made through `projects` is
 * known to all of them. Tuning broadcasts go nowhere here, and `pluginWrites.run` calls `save` at
 * once and wraps what it returns in `result`.
 */
async function serve() {
  const projects = projectManager(await temporaryFolder())
  const previews = previewManager(new RuntimeEventBus())
  const tuning = new GameTuning({ push() {}, publish() {} })
  const server = createHttpServer()
  previewRoutes(server, { projects, previews, restoreLocalMultiplayer: async () => {} })
  tuningRoutes(server, {
    projects,
    tuning,
    pluginWrites: { run: async (_project, _action, save) => ({ result: await save() }) },
  })
  // Runs after a failed expectation too, so a preview that a test leaves running doesn't outlive
  // it.
  onTestFinished(() => previews.stopAll())
  const ask = async (method: 'GET' | 'PUT' | 'POST' | 'DELETE', url: string, payload?: object) => {
    const response = await server.inject({ method, url: `/projects/${url}`, payload })
    // An empty body is passed on as the empty string, because parsing it as JSON would throw. That
    // is why a 204 is compared with `[204, '']`.
    return [response.statusCode, response.body && response.json()]
  }
  return { projects, ask }
}

test('Play starts a game once, and says why it can’t', async () => {
  const { projects, ask } = await serve()
  const game = await projects.create('Leap')
  const cannot = 'This folder has no package.json dev script that starts a preview server.'
  // The type of this project is allowed to play, so the refusal comes from the attempt to start
  // and carries a code of its own.
  expect(await ask('POST', `${game.id}/preview?reuse=1`)).toEqual([
    409,
    { error: cannot, code: 'no_web_project' },
  ])

  // The index page is the only thing that changes between the refused request and the one that
  // succeeds.
  await writeFile(join(game.workspacePath, 'index.html'), '<h1>Leap</h1>')
  const [status, answer] = await ask('POST', `${game.id}/preview?reuse=1`)
  expect([status, answer]).toEqual([200, { url: game.preview.url, title: 'Leap' }])
  // With `reuse=1` the second request must get the same URL, and a revision that is still 1 shows
  // that nothing was started again.
  expect(await ask('POST', `${game.id}/preview?reuse=1`)).toEqual([200, answer])
  expect(game.preview.revision).toBe(1)
  expect((await ask('DELETE', `${game.id}/preview`))[1]).toMatchObject({ preview: { status: 'stopped' } })

  // An asset canvas is turned down by its type before any start is tried, so this answer has no
  // code. An unknown id ends earlier still, in the project lookup.
  const canvas = await projects.create('Art', 'asset-canvas')
  const refusal = 'Play requires a Web Game or General Game project.'
  expect(await ask('POST', `${canvas.id}/preview?reuse=1`)).toEqual([409, { error: refusal }])
  expect(await ask('POST', 'unknown/preview')).toEqual([404, { error: 'Project not found' }])
})

test('a project from elsewhere runs only once the person starts it', async () => {
  const { projects, ask } = await serve()
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'index.html'), '')
  const game = await projects.create(undefined, 'web-game', folder)
  expect(await ask('POST', `${game.id}/preview?background=1&reuse=1`)).toEqual([
    409,
    {
      error: 'This project came from elsewhere and runs only once the person starts it.',
      code: 'PROJECT_NOT_STARTED',
    },
  ])
  // A request without `background=1` counts as the person starting the game. It makes the route
  // call `engage`, after which the same background request that got 409 above gets 200.
  expect((await ask('POST', `${game.id}/preview?reuse=1`))[0]).toBe(200)
  expect((await ask('POST', `${game.id}/preview?background=1&reuse=1`))[0]).toBe(200)
})

test('settings are looked at without running anything', async () => {
  const { projects, ask } = await serve()
  const { id, workspacePath } = await projects.create()
  // Each case adds or replaces just the field it is about, on top of settings that are otherwise
  // complete.
  const inspect = (settings: object) =>
    ask('POST', `${id}/preview/inspect`, {
      startupDirectory: '.',
      startupScript: 'dev',
      previewPath: '/',
      previewViewport: 'fit',
      ...settings,
    })
  // Command mode without a command is wrong in itself, so validation answers 400. The next case
  // passes validation and gets 200 although the folder is absent: there the problem found is the
  // result of the inspection.
  expect(await inspect({ previewMode: 'command' })).toEqual([
    400,
    { error: 'Enter a command that starts a local web server' },
  ])
  expect(await inspect({ startupDirectory: 'none' })).toEqual([
    200,
    { error: 'Startup directory does not exist' },
  ])
  // Nothing installs Vite here. Declaring the script is enough, since the inspection reads the
  // configuration and doesn't run it.
  await writeFile(join(workspacePath, 'package.json'), '{"scripts":{"dev":"vite"}}')
  expect(await inspect({ packageManager: 'npm' })).toEqual([
    200,
    { mode: 'script', manager: 'npm', source: 'Project setting' },
  ])
})

test('pages are steered while the game runs, and values are saved', async () => {
  const { projects, ask } = await serve()
  const { id, workspacePath } = await projects.create()
  const pick = (active: boolean) => ask('PUT', `${id}/preview/picking`, { client: 'c1', active })
  // Turning picking on needs a running preview, while turning it off succeeds without one.
  expect(await pick(true)).toEqual([409, { error: 'The preview is not running' }])
  expect(await pick(false)).toEqual([204, ''])
  // The map is refused with a dead zone of 0.05 and accepted with 0.5, so that field alone causes
  // the 400. `null` is accepted as well and takes the map away.
  const map = { buttons: [[0, 'Space']], axes: [], deadZone: 0.05 }
  expect(await ask('PUT', `${id}/preview/input-map`, { map })).toEqual([400, { error: 'Invalid input map' }])
  expect(await ask('PUT', `${id}/preview/input-map`, { map: { ...map, deadZone: 0.5 } })).toEqual([204, ''])
  expect(await ask('PUT', `${id}/preview/input-map`, { map: null })).toEqual([204, ''])

  expect(await ask('POST', `${id}/tuning/save`)).toEqual([409, { error: 'There is no tuning file.' }])
  await mkdir(join(workspacePath, 'public'))
  const values = [{ id: 'speed', label: 'Speed', value: 1, min: 0, max: 9 }]
  await writeFile(join(workspacePath, 'public/tuning.json'), JSON.stringify({ schemaVersion: 1, values }))
  // The draft puts 5 over the 1 in the file, within its limits of 0 and 9. Saving makes 5 the
  // value in the state that comes back.
  await ask('PUT', `${id}/tuning/draft`, { values: { speed: 5 } })
  expect(await ask('POST', `${id}/tuning/save`)).toMatchObject([
    200,
    { state: { values: [{ value: 5 }], draft: {} } },
  ])
})
