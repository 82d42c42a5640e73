/*
 * Runs plugins against a test service and checks what their pages and commands may do to a
 * project's files, and how those changes are recorded and undone. start writes two plugins, turns
 * them on and makes a project; windowOf then wraps service and project in short helpers that the
 * tests share. startTurn keeps an agent turn open, so a test can try requests while the workspace
 * is busy. Assertions compare status and body pairs, the recorded changes and the files on disk,
 * so the order of requests within a test matters.
 */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { joinConversation } from '../outside-agents/conversation.ts'
import { follow } from '../support/follow-stream.ts'
import { startScriptedModelServer } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'
import { PAINT_TOOL, panelPlugin } from './panel-plugin.ts'
import { writePlugin } from './plugin-folders.ts'

/**
 * Route prefix relative to the project, because send puts the project's own path in front of it.
 */
const FILES = 'plugin-files/acme/kit'
/**
 * Has the status and body shape that send returns, so a refusal can be compared whole.
 */
const BUSY = [409, { error: 'Wait for the agent, generation jobs and publishing to finish first.' }]
/**
 * May write anywhere in the project, but names just ./levels under projectFiles. That difference
 * decides what happens during a turn: a save to levels/1.txt waits, while one to other.txt is
 * refused. The draw tool is bound to a panel, so a page has to answer it. The crash command writes
 * its file first and then kills its parent process, which leaves a change half recorded.
 */
const KIT = panelPlugin(
  {
    capabilities: { 'project.files': 'write' },
    projectFiles: ['./levels'],
    contributes: {
      tools: [PAINT_TOOL, { ...PAINT_TOOL, name: 'draw', panel: 'main' }],
      commands: [
        { id: 'make', title: 'Make a level', run: { native: 'make' } },
        { id: 'ship', title: 'Ship', run: { native: 'ship', build: 'web' } },
        { id: 'crash', title: 'Crash', run: { native: 'crash' } },
        { id: 'draw', title: 'Draw', run: { tool: 'draw' } },
      ],
    },
  },
  `const { registerCommand, project } = context
  const make = () => fs.writeFileSync(project.folder + '/made.txt', 'made')
  registerCommand('make', make)
  registerCommand('ship', (_, { build }) => fs.copyFileSync(build.folder + '/index.html', project.folder + '/shipped.html'))
  registerCommand('crash', () => (make(), process.kill(process.ppid, 'SIGKILL')))`,
)

/**
 * Writes the plugin folders before the service starts, and turns both plugins on before the
 * project exists, so the new project has them from the beginning. The two differ in rights: kit
 * may write project files, viewer may read them.
 */
async function start() {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), KIT)
  const manifest = { id: 'acme/viewer', capabilities: { 'project.files': 'read' } }
  await writePlugin(join(bundled, 'viewer'), panelPlugin(manifest))
  const environment = { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled }
  const service = await startTestService({ environment })
  for (const name of ['kit', 'viewer'])
    await service.ask(`/plugin-store/acme/${name}/every-project`, { on: true }, 'PUT')
  const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
  // Starts another service on the same data directory and pairs it with the same project record.
  // The earlier service must be gone by then, through a kill or a stop.
  const restart = async () =>
    windowOf(await startTestService({ environment, dataDirectory: service.dataDirectory }), project)
  return { ...windowOf(service, project), restart }
}

/**
 * Binds the request helpers to one project, so a test can call it again for a second project or a
 * restarted service.
 */
function windowOf(service: TestService, project: ProjectRecord) {
  /** The status and the body of a request to a route of the project. */
  async function send(method: string, path: string, body?: unknown, headers?: Record<string, string>) {
    const response = await service.request(`/projects/${project.id}/${path}`, { method, body, headers })
    // An answer without a JSON content type is read as text, so an empty 204 becomes [204, '']
    // instead of failing in the JSON parser.
    const isJson = response.headers.get('content-type')?.includes('json')
    return [response.status, isJson ? await response.json() : await response.text()]
  }
  const changes = () =>
    service.call('GET /projects/:projectId/plugin-changes', { params: { projectId: project.id } })
  return {
    service,
    project,
    send,
    changes,
    save: (path: string, text: string, headers = {}) =>
      send('PUT', `${FILES}/content?path=${path}`, text, {
        'content-type': 'application/octet-stream',
        ...headers,
      }),
    run: (command: string) => send('POST', 'plugin-commands', { command: `acme/kit:${command}` }),
    // Takes the first entry because changes are listed newest first. It needs at least one
    // recorded change, otherwise reading the id throws.
    undoLast: async () => send('POST', `plugin-changes/${(await changes())[0]!.id}/undo`),
    // A failed read gives undefined, which lets a test assert that a file was not written without
    // catching an error.
    onDisk: (path: string) => readFile(join(project.workspacePath, path), 'utf8').catch(() => undefined),
  }
}

/** Starts a turn that runs until `finish` is called. */
async function startTurn(service: TestService, project: ProjectRecord) {
  // The model's answer stays open until this promise resolves, and that keeps the turn running.
  const answered = Promise.withResolvers<void>()
  const model = await startScriptedModelServer({
    aside: 'Fox',
    steps: [{ text: 'Working', until: answered.promise }],
  })
  // Also releases the answer when a test fails before calling finish, so the model server can
  // close. Resolving a second time has no effect.
  onTestFinished(() => (answered.resolve(), model.close()))
  await service.ask('/settings/models/providers/custom', model.provider)
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const conversation = await joinConversation(service, project, id)
  await conversation.send('Go on')
  // Waits for the agent's first message, so the turn is under way before the caller tries anything
  // against it.
  await conversation.nextItem('agentMessage')
  return { finish: () => (answered.resolve(), conversation.finished()) }
}

test("a page's requests are answered as far as its plugin may, and its changes can be undone", async () => {
  const { service, project, send, save, changes, undoLast, onDisk } = await start()
  const noAccess = [403, { error: "This plugin has no such access to this project's files" }]
  const noPath = [400, { error: 'File path is required' }]
  expect(await save('art/a.png', 'pixels')).toEqual([200, { value: 'art/a.png' }])
  const { headers } = await service.request(`/projects/${project.id}/${FILES}/content?path=art/a.png`)
  expect(Object.fromEntries(headers)).toMatchObject({
    'content-type': 'image/png',
    'content-length': '6',
    'content-security-policy': "default-src 'none'; sandbox",
    'x-workspace-version': '0',
  })

  // The rows run in order and build on each other. The file "empty" is written, read and moved to
  // a/c; with the folder a/b made just before, the listing of a then has two entries. The storage
  // rows show that each plugin has its own values: viewer reads back what it stored under
  // __proto__, while kit gets null for the same key.
  const requests: [method: string, path: string, body: unknown, reply: unknown[]][] = [
    ['GET', 'plugin-files/acme/viewer/content?path=art/a.png', undefined, [200, 'pixels']],
    ['DELETE', 'plugin-files/acme/viewer?path=art', undefined, noAccess],
    ['GET', 'plugin-files/acme/none', undefined, noAccess],
    ['GET', `${FILES}/content`, undefined, noPath],
    ['DELETE', 'plugin-files/acme/none', undefined, noPath],
    ['GET', `${FILES}/content?path=none`, undefined, [404, { error: 'File not found' }]],
    ['PUT', `${FILES}/content?path=x`, {}, [415, { error: 'Send the file as application/octet-stream' }]],
    ['PUT', `${FILES}/content?path=empty`, undefined, [200, { value: 'empty' }]],
    ['GET', `${FILES}/content?path=empty`, undefined, [200, '']],
    ['POST', `${FILES}/folder`, { path: 'a\\b' }, [200, { value: 'a/b' }]],
    ['POST', `${FILES}/move`, { from: 'empty', to: 'a/c' }, [200, { value: 'a/c' }]],
    [
      'GET',
      `${FILES}?path=a`,
      undefined,
      [200, expect.objectContaining({ entries: [expect.anything(), expect.anything()] })],
    ],
    ['DELETE', `${FILES}?path=art`, undefined, [200, { value: null }]],
    ['PUT', 'plugin-storage/acme/viewer/__proto__', { value: [1] }, [204, '']],
    ['GET', 'plugin-storage/acme/viewer/__proto__', undefined, [200, { value: [1] }]],
    ['GET', 'plugin-storage/acme/kit/__proto__', undefined, [200, { value: null }]],
    ['PUT', 'plugin-storage/acme/kit/a%20b', { value: 1 }, [400, expect.anything()]],
    ['PUT', 'plugin-storage/acme/kit/a', {}, [400, expect.anything()]],
    ['GET', 'plugin-storage/acme/none/a', undefined, [404, { error: 'No such plugin page in this project' }]],
  ]
  for (const [method, path, body, reply] of requests)
    expect(await send(method, path, body), `${method} ${path}`).toEqual(reply)
  // The whole list is compared, newest first. Creating the folder a/b adds no entry, and neither
  // do the storage writes.
  expect((await changes()).map(({ title }) => title)).toEqual([
    'Delete art',
    'Move empty to a/c',
    'Write empty',
    'Write art/a.png',
  ])

  await undoLast()
  expect(await onDisk('art/a.png')).toBe('pixels')
  // Three million random bytes become four million base64 characters, a size that tests large
  // files both when saved and when read back.
  const large = randomBytes(3_000_000).toString('base64')
  await save('art/a.png', large)
  // Compares to a boolean, so a mismatch does not print millions of characters.
  expect((await send('GET', `${FILES}/content?path=art/a.png`))[1] === large).toBe(true)
  // Writes past the plugin, straight to disk. Undoing the large save would now destroy this edit,
  // so the service must refuse and name the file.
  await writeFile(join(project.workspacePath, 'art/a.png'), 'mine')
  expect(await undoLast()).toEqual([
    409,
    { error: 'Files this change wrote were changed again', conflicts: ['art/a.png'] },
  ])
})

test('what a page changes of the start runs only once the person starts the game', async () => {
  const { service, project, send, save, run, onDisk } = await start()
  // Names the plugin whose change holds back the start, or is undefined when nothing does.
  const held = async () => (await service.ask<ProjectRecord>(`/projects/${project.id}`)).startChangedBy
  await save('index.html', '<h1>Fox</h1>')
  await save('levels.js', 'export {}')
  expect(await held()).toBeUndefined()
  const background = () => send('POST', 'preview?background=1')
  expect(await background()).toMatchObject([200, { url: expect.any(String) }])

  // The preview runs, follows changes, and would now start the script.
  await send('PUT', 'preview/leases/window', { automatic: true })
  // Makes the project's dev script run mark.js, which writes mark.txt. That file is the evidence
  // of whether the plugin's script was run.
  await save('package.json', JSON.stringify({ scripts: { dev: 'node mark.js' } }))
  await save('mark.js', "require('node:fs').writeFileSync('mark.txt', 'ran')")
  expect(await held()).toBe('acme/kit')
  await send('DELETE', 'preview')
  // With the preview stopped, a background start is refused, and so is the ship command, because
  // it needs a build. mark.txt must still be absent after both.
  expect(await background()).toMatchObject([409, { code: 'PROJECT_NOT_STARTED' }])
  expect(await run('ship')).toEqual([409, { error: expect.stringContaining('once the person starts it') }])
  expect(await onDisk('mark.txt')).toBeUndefined()

  // Without the background flag this counts as the person's own start: it clears the hold and runs
  // the script.
  await send('POST', 'preview')
  expect([await held(), await onDisk('mark.txt')]).toEqual([undefined, 'ran'])
})

test("a save during a turn lands after it as the plugin's own change", async () => {
  const { service, project, send, save, run, changes, undoLast, onDisk } = await start()
  const turn = await startTurn(service, project)
  expect(await save('levels/1.txt', 'page')).toEqual([200, { value: 'levels/1.txt' }])
  expect(await send('GET', `${FILES}/content?path=levels/1.txt`)).toEqual([200, 'page'])
  // None of these can wait for the turn: a file outside ./levels, a native command and a copy of
  // the plugin are refused at once.
  expect([
    await save('other.txt', ''),
    await run('make'),
    await send('POST', 'plugins/acme/kit/fork'),
  ]).toEqual([BUSY, BUSY, BUSY])
  // Fails if the folder is already there, so it also proves that the waiting save has not touched
  // the disk, although the page could read its text back.
  await mkdir(join(project.workspacePath, 'levels'))
  await writeFile(join(project.workspacePath, 'levels/1.txt'), 'agent')

  await turn.finish()
  await expect.poll(changes).toMatchObject([{ action: 'files:pending', title: 'Write levels/1.txt' }])
  expect(await onDisk('levels/1.txt')).toBe('page')
  // The change is listed a moment before the workspace is free again.
  await expect.poll(undoLast).toMatchObject([200, {}])
  // The undo returns to what the agent wrote during the turn, not to a missing file, so the save
  // was recorded against the state after the turn.
  expect(await onDisk('levels/1.txt')).toBe('agent')
})

test('commands, their page tools, copies of a plugin and tuning saves are changes that can be undone', async () => {
  const { service, project, send, save, run, changes, undoLast, onDisk } = await start()
  expect(await run('make')).toMatchObject([
    200,
    { result: null, change: { title: 'Make a level', changed: ['made.txt'] } },
  ])

  // The command holds the workspace while the page that answers its tool reads and writes.
  const events = await follow(service, `/projects/${project.id}/events`)
  // Left unawaited on purpose: the command finishes once its page tool is answered below. The
  // event stream is opened first, so the request cannot be missed.
  const drawn = run('draw')
  let event: RuntimeEvent | undefined
  while (event?.type !== 'plugin.page.tool') event = (await events.next<RuntimeEvent | undefined>()).data
  const answer = `plugin-page-tools/${event.data.request}`
  const panel = { 'x-plugin-panel': 'main' }
  await send('POST', answer, { started: true })
  await save('drawn.txt', 'line', panel)
  expect(await send('GET', `${FILES}/content?path=drawn.txt`, undefined, panel)).toEqual([200, 'line'])
  await send('POST', answer, { result: 'done' })
  // The page's save is counted in the command's change instead of getting an entry of its own.
  expect(await drawn).toMatchObject([
    200,
    { result: 'done', change: { action: 'command:draw', changed: ['drawn.txt'] } },
  ])

  const values = [{ id: 'speed', label: 'Speed', value: 1, min: 0, max: 9 }]
  const tuning = JSON.stringify({ schemaVersion: 1, values })
  await save('public/tuning.json', tuning)
  await send('PUT', 'tuning/draft', { values: { speed: 5 } })
  // The expected id is read after the save has answered, so the newest change is the one that save
  // made.
  expect(await send('POST', 'tuning/save')).toMatchObject([200, { changeId: (await changes())[0]!.id }])
  await undoLast()
  expect(await onDisk('public/tuning.json')).toBe(tuning)

  const path = '.brivalto/plugins/acme/kit'
  expect(await send('DELETE', 'plugins/acme/kit/fork')).toEqual([
    409,
    { error: 'The project has no copy of acme/kit' },
  ])
  expect(await send('POST', 'plugins/acme/kit/fork')).toEqual([200, { path, version: '1.0.0' }])
  expect(await send('DELETE', 'plugins/acme/kit/fork')).toEqual([204, ''])
  // Clearing keeps the snapshots of the changes that are newer.
  expect((await send('POST', 'checkpoints/history/clear', { before: 1 }))[0]).toBe(200)
  // Undoes the removal of the copy, so its folder is back. This works only if the clearing above
  // left that change's snapshot alone.
  await undoLast()
  expect(existsSync(join(project.workspacePath, path))).toBe(true)

  // Leaves invalid JSON in the record of changes. Clearing must then fail rather than go on as if
  // there were no changes.
  await writeFile(join(project.storagePath, 'plugin-changes.json'), '{')
  expect((await send('POST', 'checkpoints/history/clear', { before: 1 }))[0]).toBeGreaterThan(400)
})

test("in a project from elsewhere, a command builds inside its change and the person's own copy needs no consent", async () => {
  const { service } = await start()
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'index.html'), '<p>Fox</p>')
  // Opens an existing folder as a project in place of the one that start made, so the helpers are
  // bound again below.
  const project = await service.ask<ProjectRecord>('/projects', { workspacePath: folder, type: 'web-game' })
  const { send, run } = windowOf(service, project)
  const turn = await startTurn(service, project)
  // ship needs a build, and during a turn it gets this refusal with its own code, not the general
  // BUSY answer.
  expect(await run('ship')).toEqual([
    409,
    { error: 'Wait for the agent to finish before building', code: 'agent_busy_building' },
  ])
  await turn.finish()
  expect(await run('ship')).toMatchObject([200, { change: { changed: ['shipped.html'] } }])

  await send('POST', 'plugins/acme/kit/fork')
  const { plugins } = await service.call('GET /projects/:projectId/plugins', {
    params: { projectId: project.id },
  })
  expect(plugins[0]).toMatchObject({ id: 'acme/kit', copy: true, status: 'active' })
})

test.skipIf(process.platform === 'win32')(
  'after a kill, the change in flight is recorded before the next turn and waiting saves land',
  async () => {
    const first = await start()
    // The service dies before it can answer, so the request itself fails. made.txt is on disk by
    // then.
    await expect(first.run('crash')).rejects.toThrow()

    const { service, project, save, changes } = await first.restart()
    await startTurn(service, project)
    expect(await changes()).toMatchObject([{ title: 'Crash', late: true, changed: ['made.txt'] }])
    await save('levels/1.txt', 'page')
    // Stops while the turn is still open and the save is waiting. The next service has to find
    // that save and write it without a new request.
    await service.stop()

    const { onDisk } = await first.restart()
    await expect.poll(() => onDisk('levels/1.txt')).toBe('page')
  },
)
