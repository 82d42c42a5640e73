/*
 * Starts a service with one plugin and plays the part of that plugin's pages, checking what each
 * route grants, refuses and limits. startWith supplies the project and a send helper; openWindow
 * adds a conversation on a scripted model, needed wherever the service must reach an open window.
 * Page tools and screenshots make a round trip: the service emits an event with a request id, and
 * the test posts its answer under that id while the agent or command waits. Model and vendor
 * answers are queued before the request that uses them.
 */
import { cp, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { request as httpRequest, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PluginPanelEntry } from '#shared/plugins/pages/api.ts'
import { PROJECT_ARCHIVE_CONTENT_TYPE } from '#shared/projects/project-archive.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { PROJECT_NOT_STARTED } from '#shared/projects/project-runtime.ts'
import { joinConversation } from '../outside-agents/conversation.ts'
import { connectModel } from '../support/connected-model.ts'
import { startMediaProviders } from '../support/media/media-providers.ts'
import { solidImage } from '../support/media/sample-media.ts'
import { startVendorServer } from '../support/media/vendor-server/index.ts'
import type { ScriptedCall } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'
import { askAssistant, MAIN_PANEL, PAINT_TOOL, panelPlugin } from './panel-plugin.ts'
import { writePlugin, type TestPlugin } from './plugin-folders.ts'

/**
 * The one origin the service is told to allow. It turns up again in the panel page's
 * frame-ancestors rule.
 */
const INTERFACE = 'http://127.0.0.1:1'
const BYTES = { 'content-type': 'application/octet-stream' }

/** The real service with the plugin on in one project. */
async function startWith(plugin: TestPlugin, options: { dataDirectory?: string; environment?: object } = {}) {
  const bundled = await temporaryFolder()
  const source = await writePlugin(join(bundled, 'kit'), plugin)
  // The plugin folder comes last, so it wins over a caller's entry of the same name while the
  // caller's other settings are kept.
  const environment = { ...options.environment, BRIVALTO_BUNDLED_PLUGINS_DIR: bundled }
  const service = await startTestService({ ...options, environment, allowedOrigins: [INTERFACE] })
  const project = await service.call('POST /projects', { body: { name: 'Fox', type: 'web-game' } })
  const base = `/projects/${project.id}`
  const turnOn = (on = true, { id } = project) =>
    service.ask(`/projects/${id}/plugins/acme/kit`, { on }, 'PUT')
  await turnOn()

  /** The status of a request below the project, with the members of its answer. */
  async function send(path: string, body?: unknown, headers?: Record<string, string>) {
    const response = await service.request(`${base}/${path}`, { body, headers })
    const text = await response.text()
    // Uses the name http because some answers carry a status of their own, such as the 302 of a
    // fetched page. An empty body spreads to nothing, so a 204 gives just { http: 204 }.
    return { http: response.status, ...(text && JSON.parse(text)) }
  }

  /** A window of the project, and its agent on a scripted model. */
  async function openWindow() {
    const model = await connectModel(service)
    const { id } = await service.ask<{ id: string }>(`${base}/conversations`, {})
    const chat = await joinConversation(service, project, id)
    /** Runs a turn with one call, and returns what the model was told of it. */
    async function agentCall(call: ScriptedCall, meanwhile?: () => Promise<unknown>) {
      // Queues both answers of the turn before it starts: the first makes the tool call, the
      // second closes the turn after the model has been told the result.
      model.reply({ calls: [call], usage: { input: 5, output: 1 } }, { text: 'Done.' })
      await chat.send(`Use ${call.name}`)
      // Has to run before the turn is awaited, because a page tool's call stays open until
      // meanwhile answers it.
      await meanwhile?.()
      await chat.finished()
      // The turn's last request to the model carries the tool's result, so its last tool message
      // is the text wanted.
      return model.requests.at(-1)!.body.messages.findLast(({ role }: { role: string }) => role === 'tool')
        .content
    }
    return { model, chat, agentCall }
  }

  const log = async () =>
    (await service.ask<{ entries: { text: string }[] }>('/plugin-store/acme/kit/log')).entries.map(
      ({ text }) => text,
    )
  return { service, project, source, turnOn, send, openWindow, log }
}

test('panels get addresses, modules and builds wait for an engaged project, and a page has no right that its manifest lacks', async () => {
  const manifest = {
    capabilities: { 'project.files': 'read' },
    ui: { projectModules: ['./fx/'] },
    contributes: { commands: [{ id: 'upload', title: 'Upload', run: { native: 'upload', build: 'web' } }] },
  }
  const { service, project, source, turnOn, send } = await startWith(panelPlugin(manifest))
  const panelOf = async ({ id }: ProjectRecord) =>
    (await service.ask<PluginPanelEntry[]>(`/projects/${id}/plugin-panels`))[0]!
  // Takes the modules token from the panel's current address, then asks the same origin for a
  // project file. Each call fetches the panel again, so the token belongs to the project passed
  // in.
  const moduleStatus = async (of: ProjectRecord, path: string) => {
    const { origin, searchParams } = new URL((await panelOf(of)).url!)
    return (await fetch(`${origin}/_modules/${searchParams.get('modules')}/1/${path}`)).status
  }
  await mkdir(join(project.workspacePath, 'fx'))
  // Both files exist, but the manifest names just ./fx/, so the second must give 404.
  for (const path of ['fx/glow.js', 'other.js']) await writeFile(join(project.workspacePath, path), '')

  const { url } = await panelOf(project)
  expect(url).toMatch(/\/acme\/kit\/1\.0\.0\/ui\/main\.html\?revision=\w{16}&modules=[\w-]{24}$/)
  // Asking again gives the same address, token and revision included.
  expect((await panelOf(project)).url).toBe(url)
  expect((await fetch(url!)).headers.get('content-security-policy')).toContain(`frame-ancestors ${INTERFACE}`)
  expect([await moduleStatus(project, 'fx/glow.js'), await moduleStatus(project, 'other.js')]).toEqual([
    200, 404,
  ])

  // Export and import give a second project with the same files that nobody has started yet. Its
  // modules stay at 404 and the build is refused until the preview request below starts it.
  const archive = await service.request(`/projects/${project.id}/export`, { method: 'POST' })
  const headers = { 'content-type': PROJECT_ARCHIVE_CONTENT_TYPE }
  const imported = (await (
    await service.request('/projects/import', { body: await archive.bytes(), headers })
  ).json()) as ProjectRecord
  expect(await moduleStatus(imported, 'fx/glow.js')).toBe(404)
  const build = await service.request(`/projects/${imported.id}/plugin-commands`, {
    body: { command: 'acme/kit:upload' },
  })
  expect(await build.json()).toEqual({ error: PROJECT_NOT_STARTED })
  await service.request(`/projects/${imported.id}/preview`, { body: {} })
  await expect.poll(() => moduleStatus(imported, 'fx/glow.js')).toBe(200)

  const NO_MODELS = "This plugin can't use the person's AI models"
  const NO_MEDIA = "This plugin can't use the person's image and audio models"
  // Each row is a path, a body, a status and an error. Rights are checked before the body: an
  // empty request to models/complete gets 403, not 400. For answers to a page tool the shape comes
  // first: a null result passes and gets 404 because nothing waits, while sending both result and
  // error, or neither, gets 400.
  const refusals: [string, unknown, number, string][] = [
    ['plugin-data/acme/kit/history', undefined, 403, "This plugin can't read this project's history"],
    ['plugin-data/acme/kit/usage', undefined, 403, "This plugin can't read this project's usage"],
    ['plugin-net/acme/kit', { url: 'https://a.test' }, 403, "This page can't reach the network"],
    ['plugin-models/acme/kit', undefined, 403, NO_MODELS],
    ['plugin-models/acme/kit/complete', {}, 403, NO_MODELS],
    ['plugin-media/acme/kit?media=image', undefined, 403, NO_MEDIA],
    ['plugin-media/acme/kit/generate', {}, 403, NO_MEDIA],
    ['plugin-library/acme/kit', {}, 403, "This plugin can't add to the project's assets"],
    [
      'plugin-assistant/acme/kit',
      { panel: 'main', text: 'Hi' },
      403,
      "This panel can't use the person's AI models",
    ],
    ['plugin-errors/acme/kit', { text: 'Oops' }, 404, 'The project carries no such plugin'],
    ['plugin-panel-open', { plugin: 'kit', panel: 'main' }, 400, 'Plugin id is required'],
    ['plugin-panel-open', { plugin: 'acme/kit', panel: 'side' }, 409, 'acme/kit has no panel named side'],
    ['plugin-page-tools/r', { result: null, more: 1 }, 404, 'Nothing waits for this answer'],
    ['plugin-page-tools/r', { result: 1, error: 'Oops' }, 400, 'Bad Request'],
    ['plugin-page-tools/r', {}, 400, 'Bad Request'],
    ['plugin-panel-captures/r', { error: 'Oops' }, 404, 'Nothing waits for this answer'],
    ['plugin-panel-captures/r', { image: { panel: 'main' } }, 400, 'Bad Request'],
  ]
  for (const [path, body, http, error] of refusals)
    expect(await send(path, body), path).toMatchObject({ http, error })
  expect(await send('plugin-panel-open', { plugin: 'acme/kit', panel: 'main' })).toEqual({ http: 204 })

  await turnOn(false)
  expect(await panelOf(project)).toBeUndefined()

  // Puts a copy of the plugin inside the project. The panel must then come from that copy, and
  // error reports, refused with 404 above, are accepted.
  await cp(source, join(project.workspacePath, '.brivalto/plugins/acme/kit'), { recursive: true })
  await turnOn()
  await expect.poll(() => panelOf(project)).toMatchObject({ copy: true })
  expect(await (await fetch((await panelOf(project)).url!)).text()).toContain('<title>Main')
  // Sends two reports at once to check that neither is lost or mixed into the other. The pattern
  // below accepts them in either order, but wants exactly two whole lines.
  await Promise.all(['One', 'Two'].map((text) => send('plugin-errors/acme/kit', { text })))
  const errors = await readFile(
    join(project.workspacePath, '.brivalto/local/plugin-errors/acme__kit.log'),
    'utf8',
  )
  expect(errors).toMatch(/^(\S+Z (One|Two)\n){2}$/)
})

test("a page reaches its own hosts through the person's proxy, and no others", async () => {
  const host = 'pages.vendor.test'
  await using server = await startVendorServer([host])
  const plugin = panelPlugin({ capabilities: { network: [host, 'down.test:443', 'ports.test:8443'] } })
  const { send } = await startWith(plugin, await server.serviceOptions(await temporaryFolder()))
  const pageFetch = (url: string, rest?: object) => send('plugin-net/acme/kit', { url, ...rest })

  // The answer tests three things together: the redirect is handed to the page and not followed,
  // set-cookie is left out of the headers, and text beyond ASCII arrives intact.
  server.answer('POST /scores', (response) =>
    response.writeHead(302, { location: '/next', 'set-cookie': 'a=1' }).end('搬家'),
  )
  const url = `https://${host}:443/scores`
  expect(await pageFetch(url, { method: 'POST', headers: { 'x-game': 'fox' }, body: '{"best":7}' })).toEqual({
    http: 200,
    status: 302,
    statusText: 'Found',
    url,
    headers: { location: '/next' },
    body: '搬家',
  })
  // One recorded request also shows that /next was not fetched.
  expect(server.requests).toMatchObject([{ headers: { 'x-game': 'fox' }, body: { best: 7 } }])

  const limit = 5 * 1024 * 1024
  const tooLarge = { http: 502, error: 'The answer is larger than 5 MB' }
  // These are used in order: a body of exactly 5,242,880 bytes, one a single byte longer, and one
  // that passes the limit but never ends. The last must be refused while it is still arriving, as
  // waiting for its end would hang.
  server.answer(
    'GET /big',
    Buffer.alloc(limit, 'x'),
    Buffer.alloc(limit + 1),
    (response) => void response.write(Buffer.alloc(limit + 1)),
  )
  // A body given without a method still goes out as a GET, and a size equal to the limit is
  // accepted.
  expect((await pageFetch(`https://${host}/big`, { body: 'unsent' })).body).toHaveLength(limit)
  expect([await pageFetch(`https://${host}/big`), await pageFetch(`https://${host}/big`)]).toEqual([
    tooLarge,
    tooLarge,
  ])

  // Addresses of the wrong form get 400 and hosts outside the manifest get 403. The address with
  // an @ really points to other.test, as the part before the sign is a user name. Allowing a host
  // does not allow its subdomains, and a host allowed on port 8443 is not reachable on the default
  // port. down.test passes both checks but cannot be reached, hence 502.
  for (const [address, http, error] of [
    [`http://${host}/`, 400, 'net.fetch needs an https: address'],
    ['https://ports.test:8443/', 400, 'net.fetch needs an https: address'],
    [`https://${host}@other.test/`, 400, 'net.fetch needs an https: address'],
    ['https://ports.test/', 403, 'This page may not reach ports.test'],
    [`https://sub.${host}/`, 403, `This page may not reach sub.${host}`],
    ['https://down.test/', 502, 'down.test could not be reached: '],
  ] as const)
    expect(await pageFetch(address), address).toEqual({ http, error: expect.stringContaining(error) })
})

test('a window answers page tools and screenshots; the assistant edits with a tool, and native code asks as a page does', async () => {
  const commands = ['open', 'ask'].map((id) => ({
    id,
    title: id,
    run: { native: id, input: './input.json', changesFiles: false },
  }))
  // The project is a web game, so the condition on the side panel is false and opening it is
  // refused. The native open command turns a failure into its message, which lets the test read
  // refusals as ordinary results.
  const plugin = panelPlugin(
    {
      capabilities: { models: true, 'project.history': true, 'project.usage': true },
      contributes: {
        panels: [MAIN_PANEL, { ...MAIN_PANEL, id: 'side', title: 'Side', when: "project.type == 'general'" }],
        tools: [PAINT_TOOL, { ...PAINT_TOOL, name: 'look', panel: 'main' }],
        commands,
      },
    },
    `context.registerCommand('open', ({ panel }) =>
       (panel ? context.panels.open(panel, { state: 7 }) : context.browser.open('https://a.test')).catch((error) => error.message))
     context.registerCommand('ask', async () => {
       const [model] = await context.models.list()
       return (await context.models.complete({ model, messages: [{ role: 'user', text: 'Hi' }] })).text
     })`,
  )
  const { service, project, send, openWindow, log } = await startWith(plugin)
  const run = async (command: string, input = {}) =>
    (await send('plugin-commands', { command: `acme/kit:${command}`, input })).result
  // Must come before openWindow, since it checks the refusal given while no window is open.
  expect(await run('open', { panel: 'main' })).toContain("The project isn't open in Brivalto")
  const { model, chat, agentCall } = await openWindow()

  expect(await run('open')).toBe('The browser is only in the desktop app')
  expect(await run('open', { panel: 'side' })).toContain("acme/kit's panel side isn't shown in this project")
  await run('open', { panel: 'main' })
  expect((await chat.next('plugin.panel.open')).data).toMatchObject({
    plugin: 'acme/kit',
    panel: 'main',
    state: 7,
  })

  // The first answer is for the native command's question, the second for the page's request
  // below, which asks for JSON and gets the text parsed as { a: 1 }.
  model.reply({ text: 'Hello', usage: { input: 3, output: 1 } }, { text: '{"a":1}' })
  expect(await run('ask')).toBe('Hello')
  expect(await log()).toContainEqual(expect.stringMatching(/^Asked .*: 3 tokens in, 1 out$/))
  const question = { messages: [{ role: 'user', text: 'Hi' }], json: true }
  expect(await send('plugin-models/acme/kit/complete', question)).toMatchObject({ http: 200, json: { a: 1 } })
  expect(await send('plugin-models/acme/kit')).toMatchObject({ models: [{ id: 'scripted', default: true }] })

  /** Answers the next call as a page that reads the project's history first. */
  async function answerLook() {
    // Reports that it started, reads the history while the call is still open, and then answers.
    // If reading had to wait for the running turn, this would block for good.
    const { request, input } = (await chat.next('plugin.page.tool')).data
    await send(`plugin-page-tools/${request}`, { started: true })
    const { turns } = await send('plugin-data/acme/kit/history')
    await send(`plugin-page-tools/${request}`, { result: `${JSON.stringify(input)} after ${turns.length}` })
  }
  expect(await agentCall({ name: 'acme__kit__look', args: { colour: 'red' } }, answerLook)).toBe(
    '{"colour":"red"} after 0',
  )

  // No panel is named and two match, so the model gets the choices instead of a picture. The side
  // panel is listed even though its condition is false.
  expect(await agentCall({ name: 'panel_screenshot', args: {} })).toBe(
    'More than one panel matches; name its plugin and panel. Panels: acme/kit main (Main); acme/kit side (Side)',
  )
  const data = (await solidImage(2, 1).png().toBuffer()).toString('base64')
  const image = { panel: 'main', width: 2, height: 1, theme: 'dark' }
  const seen = await agentCall({ name: 'panel_screenshot', args: { panel: 'main' } }, async () => {
    const path = `plugin-panel-captures/${(await chat.next('plugin.panel.capture')).data.request}`
    // The first window to report a start takes the request; the second gets 404, so two windows
    // cannot both answer one screenshot.
    expect([await send(path, { started: true }), await send(path, { started: true })]).toMatchObject([
      { http: 204 },
      { http: 404 },
    ])
    await send(path, { image: { ...image, mediaType: 'image/png', data } })
  })
  // Compares serialized text, so the order of the members matters as well as their values.
  expect(seen).toContain(JSON.stringify({ plugin: 'acme/kit', ...image }))

  for (const path of ['a.txt', 'b.txt']) await agentCall({ name: 'write', args: { path, content: 'A\n' } })
  // A limit of 1 keeps the latest turn. Its file holds "A" and a line break, which counts as one
  // line added.
  expect((await send('plugin-data/acme/kit/history?limit=1')).turns).toEqual([
    {
      conversation: { id: chat.id, title: expect.any(String) },
      at: expect.stringMatching(/Z$/),
      message: 'Use write',
      changes: [{ path: 'b.txt', kind: 'added', lines: { added: 1, removed: 0 } }],
    },
  ])
  expect(await send('plugin-data/acme/kit/history?limit=101')).toEqual({
    http: 400,
    error: 'limit is a whole number from 1 to 100',
  })
  expect((await send('plugin-data/acme/kit/usage')).rows[0]).toMatchObject({ model: 'scripted' })

  // The assistant holds the workspace while its page tool reads the history.
  model.reply(
    {
      calls: [
        { name: 'look', args: {} },
        { name: 'paint', args: { colour: 'red' } },
      ],
    },
    { text: 'Red now.' },
  )
  // Both must run together: the assistant's answer is not complete until look has been answered
  // through the window.
  const [lines] = await Promise.all([askAssistant(service, project.id, { text: 'Paint' }), answerLook()])
  // Five agent turns have run, but look reports 2, because just the two that wrote files are in
  // the history. The two calls came in one model answer and the closing text in another, which
  // makes two steps.
  expect(lines).toMatchObject([
    { event: { type: 'tool', name: 'look' } },
    { event: { result: '{} after 2' } },
    { event: { type: 'tool', name: 'paint' } },
    { event: { result: 'Painted red' } },
    { event: { text: 'Red now.' } },
    { result: { text: 'Red now.', steps: 2 } },
  ])
  const [change] = await service.ask<{ id: string }[]>(`/projects/${project.id}/plugin-changes`)
  expect(change).toMatchObject({ action: 'assistant:paint', title: 'Kit: paint', changed: ['paint.txt'] })
  await service.ask(`/projects/${project.id}/plugin-changes/${change!.id}/undo`, undefined, 'POST')
  expect(chat.hasFile('paint.txt')).toBe(false)
  expect((await send('plugin-assistant/acme/kit?panel=main')).entries).toHaveLength(3)
  expect(await send('plugin-assistant/acme/kit?panel=none')).toMatchObject({ http: 403 })

  // The answer begins at once, and the model's request ends when the page leaves or the service closes.
  const beginRun = async () => {
    // Asks for the next request by its index before the run begins, so it cannot be confused with
    // an earlier one.
    const asked = model.request(model.requests.length)
    // The promise never settles, so the run can end only by being cancelled.
    model.reply({ until: new Promise(() => {}) })
    const response = await service.request(`/projects/${project.id}/plugin-assistant/acme/kit`, {
      body: { panel: 'side', text: 'Wait' },
    })
    return { response, request: await asked }
  }
  const left = await beginRun()
  await left.response.body!.cancel()
  expect(await left.request.ended).toBe('aborted')
  const clear = () =>
    service.request(`/projects/${project.id}/plugin-assistant/acme/kit?panel=side`, { method: 'DELETE' })
  // Polls because the run may still be winding down when the model's request ends; clearing
  // succeeds once the panel is free.
  await expect.poll(async () => (await clear()).status).toBe(204)
  const { response } = await beginRun()
  await service.stop()
  // The response had already begun when the service stopped, so the 409 travels in the body.
  expect(await response.json()).toEqual({ error: 'Cancelled', status: 409 })
})

test("a page makes an image and adds it to the project's media, two at a time", async () => {
  const { service, project, send, log } = await startWith(
    panelPlugin({ capabilities: { media: true, library: true } }),
  )
  const providers = await startMediaProviders()
  await service.ask('/settings/models/providers/custom', providers.customProvider)
  const { models, default: model } = await send('plugin-media/acme/kit?media=image')
  expect(models).toContainEqual(expect.objectContaining(model))
  const generate = () => send('plugin-media/acme/kit/generate', { media: 'image', prompt: 'A fox', model })

  const made = await generate()
  expect(made).toMatchObject({ http: 200, model, files: [{ type: 'image/png' }] })
  expect(await log()).toEqual([`Made 1 image with ${model.provider}/${model.id}`])
  // Making the image must leave no working folder behind.
  expect(await readdir(join(service.dataDirectory, 'tools/runs'))).toEqual([])

  // Collects a release for each request the provider receives. Both generations stay in flight
  // until the test calls them, and each then fails with a 400.
  const held: (() => void)[] = []
  const hold = (response: ServerResponse) => void held.push(() => response.writeHead(400).end())
  providers.answer(providers.paid()[0]!.line, hold, hold)
  const failing = [generate(), generate()]
  // Waits until both requests have reached the provider, so the third meets a full limit and not a
  // race.
  await expect.poll(() => held.length).toBe(2)
  expect(await generate()).toEqual({
    http: 429,
    error: 'A plugin makes at most 2 things at once. Wait for one to finish.',
  })
  for (const release of held) release()
  expect(await Promise.all(failing)).toMatchObject([
    { error: expect.any(String) },
    { error: expect.any(String) },
  ])
  expect((await log()).at(-1)).toMatch(/^Making an image: failed: /)

  const png = Buffer.from(made.files[0].data, 'base64')
  const add = (name: string, bytes: Uint8Array | string = png) =>
    send(`plugin-library/acme/kit?name=${name}&prompt=Fox`, bytes, BYTES)
  // The folder part of the name is dropped, so the file lands in the media folder and not above
  // it.
  expect(await add('../fox.png')).toEqual({
    http: 201,
    path: '.brivalto/media/generated/fox.png',
    name: 'fox.png',
    mediaType: 'image/png',
  })
  expect(await add('fox.png', '')).toEqual({ http: 400, error: 'The file is empty' })
  expect(await add('fox.svg', '<svg/>')).toMatchObject({
    http: 400,
    error: expect.stringContaining('not SVG'),
  })

  // Each upload announces 99 bytes and sends one, so it stays unfinished and keeps its place among
  // the two allowed.
  const stalled = [1, 2].map(() => {
    const headers = { ...BYTES, authorization: `Bearer ${service.token}`, 'content-length': 99 }
    const upload = httpRequest(`${service.url}/projects/${project.id}/plugin-library/acme/kit?name=a.png`, {
      method: 'POST',
      headers,
    })
    // Destroying the request later raises an error event, which would fail the run without this
    // handler. The headers are sent at once instead of waiting for the body.
    upload.on('error', () => {}).flushHeaders()
    return upload
  })
  await Promise.all(stalled.map((upload) => new Promise((resolve) => upload.write('x', resolve))))
  // Polls with an empty file because it adds nothing: the answer is 400 while a place is free and
  // 429 once both stalled uploads are counted.
  await expect
    .poll(() => add('fox.png', ''))
    .toEqual({ http: 429, error: 'A plugin adds at most 2 files at once. Wait for one to finish.' })
  for (const upload of stalled) upload.destroy()
  await expect.poll(async () => (await add('fox.png', '')).http).toBe(400)

  // One file was added above and this loop adds 19, which makes 20; the next is refused. The empty
  // and SVG attempts therefore do not count towards the limit, and repeating a name is no error.
  for (let count = 1; count < 20; count++) expect((await add('fox.png')).http).toBe(201)
  expect(await add('fox.png')).toEqual({
    http: 429,
    error: 'A plugin adds at most 20 files a minute. Wait a moment.',
  })
})
