/*
 * Runs plugins with native code in the service and checks what they can reach, and what happens
 * when they fail, hang or are stopped. Most tests write a small plugin as source text, bundle it,
 * turn it on in a project and call it through the HTTP API or a scripted agent. Plugin code runs
 * in a separate host process, so the tests watch it from outside: through answers, events, logs,
 * process ids and files that the code leaves behind. Several tests build up state from step to
 * step, such as a crash count or a recorded change, so the order of their calls matters.
 */
import { existsSync } from 'node:fs'
import { cp, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { RunningPluginCommand } from '#shared/plugins/plugin-views.ts'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { joinConversation } from '../outside-agents/conversation.ts'
import { node } from '../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../support/canvas/canvas-store.ts'
import { connectModel } from '../support/connected-model.ts'
import { startMediaProviders } from '../support/media/media-providers.ts'
import { isProcessRunning } from '../support/processes.ts'
import type { ScriptedCall } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'
import { EXAMPLE_PLUGIN, writePlugin, type TestPlugin } from './plugin-folders.ts'

const KIT = { publisher: 'acme', name: 'kit' }

/** A plugin with one read-only command for each handler, given as source code. */
function commandPlugin(handlers: Record<string, string>, run: object = {}): TestPlugin {
  // `run` is spread last, so its fields join each command and can replace the defaults; `{
  // timeoutSeconds: 2 }` gives all of them a limit of two seconds.
  const commands = Object.keys(handlers).map((id) => ({
    id,
    title: id,
    run: { native: id, changesFiles: false, ...run },
  }))
  // The handler's code is pasted inside `activate`, so it can use `context` there, and `fs` from
  // the import at the top of the module.
  const registrations = Object.entries(handlers).map(
    ([id, code]) => `context.registerCommand('${id}', ${code})`,
  )
  return {
    manifest: { contributes: { commands } },
    native: `import fs from 'node:fs'\nexport function activate(context) {\n${registrations.join('\n')}\n}`,
  }
}

/** The real service with the plugin installed, and a project in which it is on. */
async function startWith(plugin: TestPlugin | string, id = KIT) {
  const bundled = await temporaryFolder()
  // A string is the path of a plugin folder to copy; an object is written out as a new one.
  if (typeof plugin === 'string') await cp(plugin, join(bundled, 'plugin'), { recursive: true })
  else await writePlugin(join(bundled, 'plugin'), plugin)
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
  await turnOn(service, project, id)
  return { service, project, run: (command: string) => runCommand(service, project, command) }
}

function turnOn(service: TestService, project: ProjectRecord, id = KIT) {
  // `id` holds `publisher` and `name`, which fill the rest of the path. It has to match the
  // installed plugin, so a plugin other than acme/kit needs its own.
  const params = { projectId: project.id, ...id }
  return service.call('PUT /projects/:projectId/plugins/:publisher/:name', { params, body: { on: true } })
}

async function runCommand(service: TestService, { id }: ProjectRecord, command: string) {
  // Uses `request` instead of `call`, so a refused command comes back as a status and a body that
  // a test can compare. The prefix is fixed, so this runs commands of acme/kit alone.
  const response = await service.request(`/projects/${id}/plugin-commands`, {
    body: { command: `acme/kit:${command}` },
  })
  return { status: response.status, ...((await response.json()) as { result?: unknown }) }
}

async function startAgent(service: TestService, project: ProjectRecord) {
  const model = await connectModel(service, { aside: 'Fox' })
  const { id } = await service.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const conversation = await joinConversation(service, project, id)
  return {
    model,
    conversation,
    /** Runs a turn with one call, and returns what the model was told of it. */
    async call(call: ScriptedCall, meanwhile?: () => Promise<unknown>): Promise<string> {
      // Two replies make a full turn: the tool call, then a text that ends it once the result is
      // known.
      model.reply({ calls: [call] }, { text: 'Done.' })
      await conversation.send('Go on')
      // Runs while the turn is still open. A call that waits for a person's decision would
      // otherwise never finish, and neither would the turn.
      await meanwhile?.()
      await conversation.finished()
      // The last request that offered tools ends with the result of the call. Requests without
      // tools, made on the side, are passed over.
      return model.requests.findLast(({ body }) => body.tools)!.body.messages.at(-1).content
    },
  }
}

test("the agent calls a plugin's tool and reads its Skill; its gate denies one call and asks about others", async () => {
  const { service, project } = await startWith(EXAMPLE_PLUGIN, { publisher: 'example', name: 'level-kit' })
  const agent = await startAgent(service, project)
  const { conversation } = agent
  const write = (path: string) => ({ name: 'write', args: { path, content: '###' } })

  // A plugin's tool reaches the model as publisher, plugin and tool name joined by double
  // underscores. A room of 4 by 3 comes back as three rows of four characters, with walls around
  // two free cells.
  const room = { name: 'example__level-kit__make_room', args: { width: 4, height: 3 } }
  expect(await agent.call(room)).toBe('####\n#..#\n####')
  // The Skill's path is taken from the system prompt, as the agent itself would find it. The dot
  // before `SKILL` matches either kind of path separator.
  const [skill] = /[^\s"<>]+level-design.SKILL\.md/.exec(
    agent.model.requests.at(-1)!.body.messages[0].content,
  )!
  expect(await agent.call({ name: 'read', args: { path: skill } })).toContain('Mark the start with `S`')

  // The gate denies this one outright, so no decision is passed here; the next two calls wait for
  // one.
  expect(await agent.call(write('levels/final/1.txt'))).toBe('example/level-kit: This level is finished.')
  expect(await agent.call(write('levels/2.txt'), () => conversation.decide('deny'))).toBe(
    'example/level-kit: The person did not approve this call',
  )
  await agent.call(write('levels/3.txt'), async () => {
    const question = await conversation.decide('allow')
    expect(question).toMatchObject({ title: 'example/level-kit: write', reason: 'This changes a level.' })
  })
  // Looks at the files too, since a refusal told to the model doesn't prove that the write was
  // held back.
  const written = ['final/1', '2', '3'].map((name) => conversation.hasFile(`levels/${name}.txt`))
  expect(written).toEqual([false, false, true])
})

test('a host that exits or spins fails one call; three times quarantine the plugin until it is restarted', async () => {
  // `spin` blocks its host's event loop, so the host can't answer or stop itself and must be ended
  // from outside.
  const handlers = { ping: `() => 'pong'`, exit: '() => process.exit(7)', spin: '() => { for (;;); }' }
  const { service, run } = await startWith(commandPlugin(handlers, { timeoutSeconds: 2 }))
  const crashed = { status: 503, code: 'crashed', error: 'Extension host exited (7)' }

  // Counts the failures: this exit is the first, the spin the second and the next exit the third.
  // The `ping` between them shows that a new host starts after a crash, and its success doesn't
  // reset the count. The `ping` after the third is refused.
  expect(await run('exit')).toEqual(crashed)
  expect(await run('ping')).toEqual({ status: 200, result: 'pong' })
  expect(await run('spin')).toEqual({
    status: 503,
    code: 'timeout',
    error: 'Plugin call timed out after 2000 ms',
  })
  expect(await run('exit')).toEqual(crashed)
  expect(await run('ping')).toMatchObject({ status: 503, code: 'quarantined' })
  const log = await service.call('GET /plugin-store/:publisher/:name/log', { params: KIT })
  expect(log.quarantined).toBe(true)
  expect(log.entries.map(({ text }) => text)).toContain(
    'Turned off: it stopped its extension host 3 times in 5 minutes. It stays off until it is turned on again or Brivalto restarts.',
  )

  // A restart lifts the quarantine at once, without waiting for the five minutes to pass.
  await service.call('POST /plugin-store/:publisher/:name/restart', { params: KIT })
  expect(await run('ping')).toEqual({ status: 200, result: 'pong' })
})

test('a command goes on without its client; stopped, even one that ignores it leaves everything free', async () => {
  // The handler's promise never settles and the code doesn't look at any stop signal, so the
  // service has to end the command without its help. The title is a key into the locale files,
  // which is why the events carry it in both languages.
  const { service, project } = await startWith({
    manifest: { contributes: { commands: [{ id: 'dig', title: '%dig%', run: { native: 'dig' } }] } },
    files: { 'locales/en.json': { dig: 'Dig' }, 'locales/zh-CN.json': { dig: '挖掘' } },
    native: `import fs from 'node:fs'
      export const activate = (context) => context.registerCommand('dig', (_, { progress }) => {
        fs.writeFileSync(context.project.folder + '/hole.txt', 'deep')
        progress('Deep')
        return new Promise(() => {})
      })`,
  })
  const agent = await startAgent(service, project)
  const { next, hasFile, send } = agent.conversation
  const params = { projectId: project.id }
  const client = new AbortController()
  const dig = (signal?: AbortSignal) =>
    service.request(`/projects/${project.id}/plugin-commands`, { body: { command: 'acme/kit:dig' }, signal })
  // Aborting makes the request reject, which is expected here and would otherwise be an unhandled
  // rejection.
  const asked = dig(client.signal).catch(() => {})
  // Skips events that list no command, or one without a message yet. Once the message is there,
  // the file has been written, as the handler does that first.
  const digging = async (): Promise<RunningPluginCommand> => {
    const [command] = (await next('plugin.commands.running')).data.commands
    return command?.message ? command : digging()
  }
  const command = await digging()
  const work = { plugin: 'acme/kit', titles: { en: 'Dig', 'zh-CN': '挖掘' } }
  expect(command).toEqual({ ...work, id: command.id, message: 'Deep' })
  client.abort()
  await asked
  // The first command is still running although its client has left, so it keeps a second one from
  // starting and a turn from being sent.
  expect(await (await dig()).json()).toMatchObject({ code: 'plugin_working', values: { title: '挖掘' } })
  await expect(send('Go on')).rejects.toThrow('is running')

  const running = 'GET /projects/:projectId/plugin-commands/running'
  expect(await service.call(running, { params })).toEqual([command])
  const stop = () =>
    service.call('DELETE /projects/:projectId/plugin-commands/running/:id', {
      params: { ...params, id: command.id },
    })
  // Two stops at once, and one more after the end, must all resolve: stopping a command that is
  // already gone is no error.
  await Promise.all([stop(), stop()])
  // `change` is taken out because its id isn't known in advance; the undo below needs it. It
  // exists although the command never returned, so the file written before the stop can still be
  // removed.
  const { change, ...end } = (await next('plugin.command.ended')).data
  expect(end).toEqual({ ...work, stopped: true })
  await stop()
  expect(await service.call(running, { params })).toEqual([])
  await service.call('POST /projects/:projectId/plugin-changes/:changeId/undo', {
    params: { ...params, changeId: change!.id },
  })
  expect(hasFile('hole.txt')).toBe(false)
  // A turn that can write again shows that the stopped command and the undo no longer hold the
  // project.
  await agent.call({ name: 'write', args: { path: 'note.txt', content: 'Hello' } })

  // The same once more, but now the whole service stops while the command runs. Waiting for the
  // message first makes sure that there is a file to record.
  const leaving = new AbortController()
  const last = dig(leaving.signal).catch(() => {})
  await digging()
  leaving.abort()
  await Promise.all([last, service.stop()])
  // Read from disk after the stop: the first change is marked as undone, and the second has its
  // file listed. An entry left as pending would mean that the stop didn't finish recording it.
  const history = await readFile(join(project.storagePath, 'plugin-changes.json'), 'utf8')
  expect(JSON.parse(history)).toMatchObject({ changes: [{ undone: true }, { changed: ['hole.txt'] }] })
  expect(history).not.toContain('"pending"')
})

test.skipIf(process.platform === 'win32')(
  'a killed service leaves no host behind, not even a spinning one',
  async () => {
    // A host's parent process is the service, so `ppid` tells the test what to kill. The
    // `spinning` file is written just before the loop begins, as the command itself can't report
    // anything after that.
    const { service, project, run } = await startWith(
      commandPlugin({
        ids: `() => {
        context.onDispose(() => fs.writeFileSync(context.project.folder + '/disposed', ''))
        return { host: process.pid, service: process.ppid }
      }`,
        spin: `() => { fs.writeFileSync(context.project.folder + '/spinning', ''); for (;;); }`,
      }),
    )
    // A second project has a host that stays idle, to compare with the one that spins.
    const calm = await service.call('POST /projects', { body: { name: 'Owl' } })
    await turnOn(service, calm)
    const answers = await Promise.all([run('ids'), runCommand(service, calm, 'ids')])
    const ids = answers.map(({ result }) => result as { host: number; service: number })
    // Not awaited, since the command never returns; its request fails when the service dies, and
    // that error is dropped.
    void run('spin').catch(() => {})
    await expect.poll(() => existsSync(join(project.workspacePath, 'spinning'))).toBe(true)

    // SIGKILL can't be caught, so the service gets no chance to clean up and the hosts have to end
    // without it.
    process.kill(ids[0]!.service, 'SIGKILL')

    await expect.poll(() => ids.some(({ host }) => isProcessRunning(host))).toBe(false)
    // The idle host could still run its `onDispose` callback before it ended. The spinning one
    // isn't checked for this, as its event loop is blocked.
    expect(existsSync(join(calm.workspacePath, 'disposed'))).toBe(true)
  },
)

test("an edit of a project's copy applies to the next call; imported elsewhere, its code waits for the person", async () => {
  const service = await startTestService()
  // Kept outside the project, so it isn't exported with it. The plugin's module writes its last
  // process argument here as soon as it loads, which leaves a trace even if no command or hook is
  // called.
  const marker = join(await temporaryFolder(), 'ran')
  const workspacePath = await temporaryFolder()
  // Writes the plugin into the project's own folder, and a second call overwrites it. The answer
  // sits in a file that the command imports when called, so the edit is one to a module other than
  // the entry.
  const copy = (answer: string) => {
    const { native, manifest } = commandPlugin({ ping: `async () => (await import('./answer.js')).default` })
    const { contributes } = manifest as { contributes: object }
    return writePlugin(join(workspacePath, '.brivalto/plugins/acme/kit'), {
      manifest: {
        contributes: { ...contributes, hooks: ['turn.completed', 'files.changed', 'asset.added'] },
      },
      native: `${native}\nfs.writeFileSync(${JSON.stringify(marker)}, process.argv.at(-1))`,
      files: { 'answer.js': `export default '${answer}'` },
    })
  }
  await copy('first')
  await writeFile(join(workspacePath, 'index.html'), '<h1>Fox</h1>')
  // Node takes the module type of a `.js` file from the nearest package.json. The plugin's ES
  // modules must load even though the project around them says CommonJS.
  await writeFile(join(workspacePath, 'package.json'), '{ "type": "commonjs" }')
  const project = await service.call('POST /projects', { body: { workspacePath, type: 'web-game' } })
  await service.request(`/projects/${project.id}/preview`, { body: {} })
  await turnOn(service, project)
  expect(await runCommand(service, project, 'ping')).toEqual({ status: 200, result: 'first' })
  await copy('second')
  // Polls because the edit takes effect without any request to reload; a call made right after the
  // write may still get the old answer.
  await expect.poll(() => runCommand(service, project, 'ping')).toEqual({ status: 200, result: 'second' })

  const archive = await service.request(`/projects/${project.id}/export`, { method: 'POST' })
  const response = await service.request('/projects/import', {
    body: await archive.bytes(),
    headers: { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE },
  })
  const imported = (await response.json()) as ProjectRecord
  const agent = await startAgent(service, imported)
  // The preview, the agent's write and the finished turn are occasions for the hooks that the
  // plugin lists. None of them may load the imported code before a person turns it on.
  await service.request(`/projects/${imported.id}/preview`, { body: {} })
  await agent.call({ name: 'write', args: { path: 'note.txt', content: 'Hello' } })
  expect(await runCommand(service, imported, 'ping')).toMatchObject({ status: 409 })
  // The marker still names the first project's folder, so no host has loaded the code for the
  // imported one. This has to be read before `turnOn`, after which that code may run and overwrite
  // it.
  expect(await readFile(marker, 'utf8')).toBe(workspacePath)

  await turnOn(service, imported)
  expect(await runCommand(service, imported, 'ping')).toEqual({ status: 200, result: 'second' })
})

test("a plugin's hooks, commands, canvas node, asset source and editor reach the whole service", async () => {
  // Used in the manifest and in the plugin's code alike. These four return the same kind of
  // notice, while the image and asset hooks are registered separately because they return
  // something else.
  const hooks = ['turn.completed', 'build.started', 'build.completed', 'tool.afterCall']
  const { service, project, run } = await startWith({
    manifest: {
      contributes: {
        hooks: [...hooks, 'image.beforeGenerate', 'asset.added'],
        commands: [
          { id: 'upload', title: 'Upload', run: { native: 'upload', changesFiles: false, build: 'web' } },
          { id: 'open', title: 'Open', run: { native: 'open', changesFiles: false } },
          { id: 'ask', title: 'Ask', run: { prompt: 'Hello' } },
        ],
        canvasNodes: [{ id: 'poem', title: 'Poem', output: 'text', run: { native: 'poem' } }],
        assetSources: [{ id: 'art', title: 'Art', media: ['image'], search: 'search', fetch: 'fetch' }],
      },
    },
    native: `import fs from 'node:fs'
      export function activate(context) {
        for (const hook of ${JSON.stringify(hooks)})
          context.registerHook(hook, ({ status = 'now' }) => ({ notice: hook + ' ' + status }))
        context.registerCommand('upload', (_, { build, progress }) => {
          progress('Sign in', { url: 'https://example.com/sign-in?token=abc' })
          return { folder: build.folder, files: fs.readdirSync(build.folder) }
        })
        context.registerHook('image.beforeGenerate', ({ prompt }) => ({ prompt: prompt + ', in pixels' }))
        context.registerHook('asset.added', ({ origin }) => ({ notice: 'asset.added ' + origin }))
        context.registerCommand('poem', () => ({ text: 'Quick and brown' }))
        context.registerCommand('search', ({ query }) => ({ items: [{ id: '1', name: query, mediaType: 'image' }] }))
        context.registerCommand('open', async () => {
          await context.nativeSessions.start({ executable: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'], label: 'Editor' })
        })
      }`,
  })
  const params = { projectId: project.id }
  // Gives the web build something to put out; the upload command finds it again in the build
  // folder.
  await writeFile(join(project.workspacePath, 'index.html'), '<h1>Fox</h1>')
  const agent = await startAgent(service, project)
  const { events, next } = agent.conversation
  const notices = () => events.flatMap((event) => (event.type === 'plugin.notice' ? event.data.message : []))

  // One turn with one call sets off `tool.afterCall` and `turn.completed`; the build after it sets
  // off the other two. Reading the build's response to its end waits until the build is over.
  await agent.call({ name: 'write', args: { path: 'note.txt', content: 'Hello' } })
  await (await service.request(`/projects/${project.id}/build`, { method: 'POST' })).bytes()
  // Notices arrive on their own time, so this waits for the count and then sorts, as their order
  // isn't fixed. `build.started` has no status, so the hook's default `now` shows up.
  while (notices().length < hooks.length) await next('plugin.notice')
  expect(notices().sort()).toEqual([
    'build.completed succeeded',
    'build.started now',
    'tool.afterCall succeeded',
    'turn.completed completed',
  ])

  // The handler lists the build's files while it runs, and the folder is gone once the command has
  // answered. A plugin must be done with it before it returns.
  const upload = (await run('upload')).result as { folder: string; files: string[] }
  expect(upload.files).toContain('index.html')
  expect(existsSync(upload.folder)).toBe(false)
  expect((await next('plugin.command.progress')).data).toEqual({
    command: 'acme/kit:upload',
    message: 'Sign in',
    url: 'https://example.com/sign-in?token=abc',
  })
  // A command that is a prompt has no native code to run, so the service refuses it here.
  expect(await run('ask')).toEqual({ status: 400, error: 'This command runs in the app' })

  const { nodes } = await service.call('GET /projects/:projectId/plugin-canvas', { params, query: {} })
  expect(nodes).toMatchObject([{ id: 'acme/kit:poem', output: 'text' }])
  const canvas = canvasFolder(project.workspacePath)
  await canvas.writeBoard([node('poem', 'plugin', { node: 'acme/kit:poem' })])
  await service.call('POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/generate', {
    params: { ...params, boardId: 'main', nodeId: 'poem' },
  })
  // The node's text is written to the board's file after the request, so the file is polled for
  // it.
  await expect.poll(() => canvas.read('boards/main.json')).toContain('Quick and brown')

  // Comes before the image call, which needs a provider. The hook changes the prompt "A fox", and
  // the agent is told both which plugin did so and what was sent.
  await service.ask('/settings/models/providers/custom', (await startMediaProviders()).customProvider)
  expect(await agent.call({ name: 'generate_image', args: { prompt: 'A fox' } })).toContain(
    'acme/kit 1.0.0 (prompt). The prompt used was: A fox, in pixels',
  )
  // Checks the notices that are already there before waiting, as this one may have come in during
  // the turn; waiting first could then hang.
  while (!notices().includes('asset.added generated')) await next('plugin.notice')
  expect(
    await agent.call({ name: 'asset_search', args: { query: 'A red fox', source: 'acme/kit:art' } }),
  ).toContain('A red fox')

  // The interval keeps the started process alive, so the session is still open when the project is
  // to be removed. The refusal names it by its label.
  await run('open')
  const removal = await service.request(`/projects/${project.id}`, { method: 'DELETE' })
  expect([removal.status, await removal.json()]).toEqual([
    409,
    { error: 'Save your work and close Editor before removing this project.', editor: 'Editor' },
  ])
})

/**
 * The engine's whole game state is `keys`, kept at module level, so it lasts from call to call for
 * as long as the host runs and is shared by all who play. A frame is written only when the caller
 * gives an `output` path. `operations` leaves out reloading, which the test relies on.
 */
const ENGINE: TestPlugin = {
  manifest: {
    id: 'acme/engine',
    contributes: {
      projectTypes: [
        {
          id: 'game',
          title: 'Engine game',
          preview: 'native',
          template: './template',
          gameUse: { operations: ['act', 'captureFrame'], input: ['keyboard'], maxFrame: 100 },
        },
      ],
    },
  },
  files: { 'template/level.txt': '#' },
  native: `import fs from 'node:fs'
    const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg=='
    let keys = ''
    export const activate = (context) => context.registerProjectType('game', {
      gameUse({ operation, actions, output }) {
        if (operation === 'act') keys += actions.map(({ key }) => key).join('')
        if (output) fs.writeFileSync(output, Buffer.from(DOT, 'base64'))
        return { session: 'one', gameState: { keys }, notes: 'A dot' }
      },
    })`,
}

test("a game in a plugin's engine is played by the agent and by another plugin", async () => {
  // Catches the failed reload and returns its message, so one result shows the working operations
  // as well as the missing one. The frame number 7 is passed in and expected back.
  const player = commandPlugin({
    play: `async () => {
      const game = await context.game.open()
      const { gameState } = await game.act([{ type: 'press', key: 'd' }])
      const { frame, notes } = await game.captureFrame(7)
      return { gameState, frame, notes, reload: await game.reload().catch(({ message }) => message) }
    }`,
  })
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'engine'), ENGINE)
  // `commandPlugin` sets no capabilities, so the one for playing games is added on top of its
  // manifest.
  await writePlugin(join(bundled, 'kit'), {
    ...player,
    manifest: { ...player.manifest, capabilities: { game: true } },
  })
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  const project = await service.call('POST /projects', {
    body: { name: 'Fox', projectType: 'acme/engine:game' },
  })
  // Turns on the player alone; the engine comes in through the project's type.
  await turnOn(service, project)

  expect(await runCommand(service, project, 'play')).toEqual({
    status: 200,
    result: {
      gameState: { keys: 'd' },
      frame: 7,
      notes: 'A dot',
      reload: "This project's game can't reload",
    },
  })
  const agent = await startAgent(service, project)
  // Opening presses nothing, so the "d" is the key that the other plugin pressed: the agent joins
  // the same game. The pattern allows for JSON with or without a space after the colon.
  expect(await agent.call({ name: 'game_use', args: { operation: 'open' } })).toMatch(/"keys": ?"d"/)
})
