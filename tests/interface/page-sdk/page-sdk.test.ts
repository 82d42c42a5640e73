import { mkdir, mkdtempDisposable, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, expect, test, vi } from 'vitest'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { startPluginUiServer } from '../../../daemon/plugins/pages/server/index.ts'
import type { Host } from '../../../packages/plugin-ui/index.js'
import type {} from '../../../packages/plugin-ui/ui/1/index.js'
import type { PluginManifest } from '../../../shared/plugins/manifest/schema.ts'
import { accentTokens, PAGE_TOKENS } from '../../../shared/plugins/pages/page-theme.ts'
import { readPluginUiRequest } from '../../../shared/plugins/pages/read-request.ts'
import { accessibilityProblems, overflowingElements, sharedInterface } from '../../support/browser.ts'

declare const host: Host
declare const port: MessagePort
declare function hear(message: unknown): void

const app = sharedInterface()
const tokens = await readFile(new URL('../../../renderer/ui/look/tokens.css', import.meta.url), 'utf8')
const windowServer = createServer((_, response) =>
  response.end(`<!doctype html><style>${tokens}</style><body>`),
)
const windowUrl = await listen(windowServer, 0)
const manifest = {
  contributes: { panels: [{ id: 'main', entry: './gallery/index.html' }] },
} as PluginManifest
const pages = await startPluginUiServer({
  index: { get: () => ({ root: import.meta.dirname, manifest }) },
  frameAncestors: [windowUrl],
})
const project = await mkdtempDisposable(join(tmpdir(), 'brivalto-page-sdk-'))
const modules = pages.modulesToken('key', 'a/b', async () => ({ root: project.path, folders: ['rules'] }))
afterAll(() => Promise.all([pages.close(), closeServer(windowServer), project.remove()]))

async function openGallery({ appearance = 'light' as 'light' | 'dark', locale = 'en' } = {}) {
  const { page, errors } = await app.openPage(windowUrl, { viewport: { width: 400, height: 1560 } })
  const heard: Record<string, unknown>[] = []
  await page.exposeFunction('hear', (message: Record<string, unknown>) => {
    if (message.event !== 'text') heard.push(message) // comes with each letter
  })
  const values = await page.evaluate(
    ([names, appearance]) => {
      document.documentElement.dataset.appearance = appearance
      const style = getComputedStyle(document.documentElement)
      return Object.fromEntries(names.map((name) => [name, style.getPropertyValue(name)]))
    },
    [PAGE_TOKENS, appearance] as const,
  )
  const theme = {
    event: 'theme',
    appearance,
    tokens: { ...values, ...accentTokens(undefined, appearance, values) },
  }
  const plugin = { id: 'a/b', version: '1.0.0', panel: 'main' }
  await page.evaluate(
    async ([src, hello]) => {
      const frame = Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', src })
      frame.style = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0'
      await new Promise((resolve) => document.body.appendChild(frame).addEventListener('load', resolve))
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = ({ data }) => hear(data)
      Object.assign(globalThis, { port: port1 })
      frame.contentWindow!.postMessage(hello, '*', [port2])
    },
    [
      `${pages.panelUrl('a/b', '1.0.0', 'main')}?modules=${modules}`,
      { type: 'brivalto-plugin-ui', protocol: 1, plugin, locale, theme },
    ] as const,
  )
  const frame: Frame = page.frames()[1]!
  await frame.evaluate(
    `import('/_brivalto/plugin-ui.js').then(async (sdk) => void (window.host = await sdk.connect()))`,
  )

  const send = (message: object) => page.evaluate((data) => port.postMessage(data), message)
  const next = () => vi.waitUntil(() => heard.shift(), 30_000)
  /** Takes the page's next message, which must be a request that the window would read. */
  async function request(method: string) {
    const message = await next()
    expect(readPluginUiRequest(message)).toMatchObject({ ok: true, request: { method } })
    const reply = (answer: object) => send({ id: message.id, ...answer })
    return { params: message.params as Record<string, unknown>, reply }
  }
  expect(await next()).toEqual({ event: 'ready' })
  return { page, frame, errors, send, next, request }
}

test.each([
  { appearance: 'light', locale: 'en', empty: 'Nothing here yet' },
  { appearance: 'dark', locale: 'zh-CN', empty: '暂无内容' },
] as const)('all components are accessible in a narrow panel: $appearance, $locale', async (options) => {
  const { frame, errors } = await openGallery(options)
  await frame.getByText(options.empty).waitFor()
  expect(errors).toEqual([]) // before axe, which tries to fetch the stylesheet
  expect(await accessibilityProblems(frame)).toEqual([])
  expect(await overflowingElements(frame)).toEqual([])
})

test('the controls work by keyboard, and a command button shows progress and failure', async () => {
  const { page, frame, send, request } = await openGallery()
  const events = await frame.evaluateHandle(() => {
    const seen: unknown[] = []
    const note = ({ type, target }: Event) => {
      const { value, checked, textContent } = target as HTMLInputElement
      seen.push([type, checked ?? value ?? textContent])
    }
    for (const type of ['change', 'brv-submit']) document.addEventListener(type, note)
    for (const button of document.querySelectorAll('brv-button')) button.addEventListener('click', note)
    return seen
  })
  await frame.getByRole('textbox', { name: 'Name' }).focus()
  for (const key of 'End s Enter Tab Tab ArrowUp Tab Tab Space Tab Enter Tab Enter Tab Enter'.split(' '))
    await page.keyboard.press(key)
  expect(await events.jsonValue()).toEqual([
    ['brv-submit', 'Forests'],
    ['change', 'Forests'],
    ['change', 'summer'],
    ['change', false],
    ['click', 'Delete'],
  ])

  const added = await frame.evaluate(() => {
    const input = document.body.appendChild(document.createElement('brv-input'))
    Object.assign(input, { value: null })
    input.focus()
    return [input.value, document.activeElement === input]
  })
  expect(added).toEqual(['', true])

  const bake = await request('command.run')
  expect(bake.params).toEqual({ command: 'bake', input: { fast: true } })
  await send({ event: 'progress', command: 'bake', message: 'Half done' })
  await frame.getByText('Half done').waitFor()
  await bake.reply({ error: 'The oven is cold' })
  await frame.getByText('The oven is cold').waitFor()

  await frame.evaluate(() =>
    document.addEventListener('brv-files', (event) => {
      document.querySelector('brv-image-preview')!.file = (event as CustomEvent<File[]>).detail[0]
    }),
  )
  const choose = (name: string, mimeType: string) =>
    frame
      .locator('[type=file]')
      .setInputFiles({ name, mimeType, buffer: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>') })
  await choose('a.txt', 'text/plain')
  await frame.getByText('That kind of file can’t be used here').waitFor()
  await choose('a.svg', 'image/svg+xml')
  await frame.getByRole('img', { name: 'The tile' }).waitFor()
})

test('the host orders file changes, cancels calls, answers tools and pings, and reports errors', async () => {
  const { frame, send, next, request } = await openGallery()
  await frame.evaluate(() => {
    void host.files.write('a.json', 'x'.repeat(300_000))
    void host.files.delete('a.json')
  })
  expect(await next()).toMatchObject({ id: 0, method: 'files.write' })
  await send({ event: 'ping' })
  expect(await next()).toEqual({ event: 'pong' }) // the delete still waits
  await send({ id: 0, result: 'a.json' })
  await (await request('files.delete')).reply({ error: 'The project is busy' })
  expect(await next()).toEqual({ event: 'error', message: expect.stringContaining('The project is busy') })

  const stopped = frame.evaluate(() => {
    const stop = new AbortController()
    const asked = host.media.generate({ media: 'image', prompt: 'A fox' }, stop)
    stop.abort('enough')
    return asked.catch(String)
  })
  const generate = await request('media.generate')
  expect((await request('media.cancel')).params).toEqual({ call: generate.params.call })
  await generate.reply({ error: 'Cancelled' })
  expect(await stopped).toBe('enough')

  await send({ toolCall: 0, name: 'count', input: { to: 3 } }) // before its handler exists
  await frame.evaluate(() =>
    host.tools.handle<{ to: number }>('count', async ({ to }, { signal, progress }) => {
      progress('Counting')
      await new Promise((resolve) => signal.addEventListener('abort', resolve))
      return to
    }),
  )
  expect([await next(), await next()]).toEqual([
    { toolCall: 0, accepted: true },
    { toolCall: 0, progress: 'Counting' },
  ])
  await send({ toolCall: 0, cancel: true })
  expect(await next()).toEqual({ toolCall: 0, result: 3 })
})

test('a project’s module is imported anew after a failure and after a change', async () => {
  const { frame, send, next } = await openGallery()
  const speed = () =>
    frame.evaluate(() =>
      host.modules.import('rules/fox.js').then(
        ({ speed }) => speed,
        () => 'failed',
      ),
    )
  const write = (value: number) =>
    writeFile(join(project.path, 'rules/fox.js'), `export const speed = ${value}`)
  expect(await speed()).toBe('failed')
  await mkdir(join(project.path, 'rules'))
  await write(1)
  expect(await speed()).toBe(1)
  await write(2)
  expect(await speed()).toBe(1)
  await send({ event: 'files' })
  await send({ event: 'ping' })
  await next()
  expect(await speed()).toBe(2)
})

test('an assistant session loads its conversation, follows a run and stops it', async () => {
  const { frame, send, request } = await openGallery()
  const session = await frame.evaluateHandle(() => host.assistant.session({ system: () => 'Be brief' }))
  const state = () => session.evaluate(({ state }) => state)
  const model = { provider: 'p', id: 'm', name: 'M', images: false, default: true }
  const tool = { id: 't', name: 'paint', input: {} }
  await (await request('models.list')).reply({ result: [model] })
  const entries = [
    { role: 'user', text: 'Paint' },
    { role: 'assistant', text: '', tools: [{ ...tool, result: 'Painted' }] },
    { role: 'assistant', text: 'Done' },
  ]
  await (await request('assistant.history')).reply({ result: entries })
  await (await request('storage.get')).reply({ result: { provider: 'gone', id: 'm' } })
  await expect.poll(state).toMatchObject({
    status: 'ready',
    using: model,
    turns: [{ text: 'Paint' }, { text: 'Done', steps: [{ name: 'paint', status: 'done' }] }],
  })

  await session.evaluate((it) => void it.send('Again', { images: [new Blob(['x'])] }))
  const run = await request('assistant.run')
  expect(run.params).toMatchObject({ text: 'Again', system: 'Be brief', images: [] })
  await send({ event: 'assistant', call: run.params.call, type: 'tool', ...tool })
  await expect
    .poll(state)
    .toMatchObject({ status: 'running', turns: [{}, {}, {}, { steps: [{ status: 'running' }] }] })
  await session.evaluate((it) => it.stop())
  await request('models.cancel')
  await run.reply({ error: 'Cancelled' })
  await expect.poll(state).toMatchObject({
    status: 'ready',
    turns: [{}, {}, {}, { stopped: 'person', steps: [{ status: 'failed' }] }],
  })
})

test('a session takes a message as soon as it says "ready", and none while it clears', async () => {
  const { frame, request } = await openGallery()
  const session = await frame.evaluateHandle(() => {
    const session = host.assistant.session()
    const drafts = ['Paint']
    session.subscribe(({ status }) => status === 'ready' && void session.send(drafts.pop() ?? ''))
    return session
  })
  async function answerLoad() {
    await (await request('models.list')).reply({ result: [{ provider: 'p', id: 'm' }] })
    await (await request('assistant.history')).reply({ result: [] })
    await (await request('storage.get')).reply({ result: null })
  }
  await answerLoad()
  const run = await request('assistant.run')

  await session.evaluate((it) => void it.clear())
  await request('models.cancel')
  await run.reply({ error: 'Cancelled' })
  const clear = await request('assistant.clear')
  await session.evaluate((it) => void it.send('Too early'))
  await clear.reply({ result: null })
  await answerLoad()
  await expect
    .poll(() => session.evaluate(({ state }) => state))
    .toMatchObject({ status: 'ready', turns: [] })
})
