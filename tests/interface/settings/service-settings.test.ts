import { execFileSync } from 'node:child_process'
import { readFile, writeFile } from 'node:fs/promises'
import { createServer, request as httpRequest, type Server } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { sharedInterface } from '../../support/browser.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { startTestService } from '../../support/test-service.ts'
import { choose, goToSettings, openSettings } from './settings-window.ts'

const app = sharedInterface()
const SECRET = 'bearer-secret-4711'

async function serve(server: Server) {
  onTestFinished(() => closeServer(server))
  return listen(server, 0)
}

/** An MCP server with one search tool. */
async function startSearchServer() {
  const tokens: unknown[] = []
  const tools = [{ name: 'find', inputSchema: { properties: { query: { type: 'string' } } } }]
  const server = createServer((request, response) => {
    tokens.push(request.headers.authorization)
    void json(request).then((call) => {
      const isList = (call as { method: string }).method === 'tools/list'
      const result = isList ? { tools } : { content: [{ type: 'text', text: 'Frogs jump far.' }] }
      response
        .setHeader('content-type', 'application/json')
        .end(JSON.stringify({ jsonrpc: '2.0', id: 1, result }))
    })
  })
  return { url: await serve(server), tokens }
}

/** Forwards plain requests to the model server, whatever host they name, and refuses tunnels. */
async function startProxy(modelUrl: string) {
  const asked: unknown[] = []
  const server = createServer((incoming, response) => {
    const { url = '', method, headers } = incoming
    asked.push(url)
    const onward = httpRequest(new URL(new URL(url).pathname, modelUrl), { method, headers }, (answer) =>
      answer.pipe(response.writeHead(answer.statusCode!, answer.headers)),
    )
    incoming.pipe(onward).on('error', () => response.destroy())
  })
  server.on('connect', ({ url }, socket) => {
    asked.push(url)
    socket.on('error', () => {}).end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
  })
  return { url: await serve(server), asked }
}

test('fields that are being saved keep the focus and ignore what is typed', async () => {
  const { page } = await openSettings(app, 'web-search', { service: await startTestService() })
  const saved = Promise.withResolvers<void>()
  await page.route('**/web-search', async (route) => {
    if (route.request().method() === 'PUT') await saved.promise
    await route.fallback()
  })
  const key = page.getByLabel('Exa API key')
  await key.fill('exa')
  await key.press('Enter')
  await page.getByRole('button', { name: 'Saving…' }).waitFor()
  await page.keyboard.type('lost')
  expect(await key.inputValue()).toBe('exa')

  saved.resolve()
  await page.getByText('Web search settings saved.').waitFor()
  await page.keyboard.type('next')
  expect(await key.inputValue()).toBe('next')
})

test('after a restart a turn uses the saved model, instructions, search and proxy, and is counted', async () => {
  const { page, model, service, project, ask } = await openProjectWindow(app)
  const [search, proxy] = await Promise.all([startSearchServer(), startProxy(model.baseUrl)])
  const [scripted] = (model.provider as { models: object[] }).models
  const far = {
    name: 'Far',
    baseUrl: 'http://model.test/v1',
    models: [{ ...scripted, id: 'far', name: 'Far away' }],
  }
  await ask('/settings/models/providers/custom', { ...model.provider, ...far })
  const saves: string[] = []
  page.on('request', (request) => request.method() === 'PUT' && saves.push(new URL(request.url()).pathname))
  const save = () => page.getByRole('button', { name: 'Save', exact: true }).dblclick()
  await goToSettings(page, 'agents/brivalto')
  await page.reload()

  await choose(page, 'Chat model', /^Far away/)
  await page.getByRole('button', { name: 'Back to Agents' }).click()
  await page.getByText('now Far away').waitFor()
  await choose(page, 'Answer questions automatically', 'After 1 minute')
  await page.getByRole('button', { name: 'Open Agent instructions' }).click()
  await page.getByRole('textbox').fill('x'.repeat(8001))
  expect(await page.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true)
  await page.getByRole('textbox').fill('  Call me Captain.\n')
  await page.getByRole('button', { name: 'Back to Agents' }).click()
  await page.getByRole('button', { name: 'Open Agent instructions' }).click()
  await page.getByText('Not saved yet').waitFor()
  await save()
  await page.getByText('Saved', { exact: true }).waitFor()
  expect(await page.getByRole('textbox').inputValue()).toBe('Call me Captain.')

  await goToSettings(page, 'web-search')
  await page.getByText('Custom MCP server').click()
  const fields = {
    Name: 'Mine',
    'Server address': `${search.url}/mcp`,
    'Tool name': 'find',
    'Bearer token': ` ${SECRET} `,
  }
  for (const [label, text] of Object.entries(fields)) await page.getByLabel(label, { exact: true }).fill(text)
  await save()
  await page.getByText('Web search settings saved.').waitFor()
  expect((await page.content()) + (await page.evaluate(() => JSON.stringify(localStorage)))).not.toContain(
    SECRET,
  )

  await goToSettings(page, 'network')
  await page.getByRole('radio', { name: 'Manual' }).click()
  expect(await page.getByRole('button', { name: /^(Save|Test connection)$/, disabled: true }).count()).toBe(2)
  await page.getByLabel('Proxy address').fill(proxy.url)
  await page.getByRole('button', { name: 'Test connection' }).click()
  await page.getByRole('alert').waitFor()
  expect(proxy.asked).toEqual(['api.openai.com:443'])
  await page.getByText('Your changes aren’t saved yet.').waitFor()
  await save()
  await page.getByText('Saved. Restart Brivalto’s service to apply the change.').waitFor()
  expect(
    saves.filter((path) => path.startsWith('/api/settings/')).map((path) => path.split('/').at(-1)),
  ).toEqual(['questions', 'agent-instructions', 'web-search', 'network'])

  await service.stop()
  const restarted = await startTestService({ dataDirectory: service.dataDirectory })
  model.reply(
    { calls: [{ name: 'web_search', args: { query: 'frogs' } }], usage: { input: 400, output: 30 } },
    { text: 'They jump.', usage: { input: 300, output: 20 } },
  )
  const { page: next } = await app.openPage(`#/projects/${project.id}`, { service: restarted })
  await next.getByRole('textbox', { name: 'Prompt' }).fill('Do frogs jump?')
  await next.keyboard.press('Enter')
  await next.locator('.turn').getByText('They jump.').waitFor()
  const { body } = model.requests.findLast((request) => request.body.tools?.length)!
  expect(body.model).toBe('far')
  expect(JSON.stringify(body.messages)).toMatch(/Call me Captain\..*Frogs jump far\./)
  expect(search.tokens).toContain(`Bearer ${SECRET}`)
  expect(proxy.asked).toContain('http://model.test/v1/chat/completions')

  await expect.poll(async () => (await restarted.call('GET /usage')).rows[0]?.turns).toBe(1)
  await goToSettings(next, 'usage')
  await next.locator('.usage-totals').waitFor()
  expect((await next.locator('.ui-stat-value').allTextContents()).slice(0, 3)).toEqual(['750', '700', '50'])
  await goToSettings(next, 'agents')
  await next.getByText('After 1 minute').waitFor()

  await goToSettings(next, 'web-search')
  await next.getByText('Remove the saved key').click()
  await next.getByRole('button', { name: 'Save', exact: true }).click()
  await next.getByText('Web search settings saved.').waitFor()
  expect(await readFile(join(service.dataDirectory, 'web-search-settings.json'), 'utf8')).not.toContain(
    SECRET,
  )

  await goToSettings(next, 'about')
  const download = next.waitForEvent('download')
  await next.getByRole('button', { name: 'Export diagnostics' }).click()
  expect((await download).suggestedFilename()).toMatch(/^brivalto-diagnostics-.*\.zip$/)
  expect(String(execFileSync('unzip', ['-t', await (await download).path()]))).toContain('No errors detected')
})

const SETTINGS_FILES = {
  'file-history-settings.json': 'general',
  'questionnaire-settings.json': 'agents',
  'agent-instructions.json': 'agents/instructions',
  'web-search-settings.json': 'web-search',
  'network-settings.json': 'network',
}

test('a damaged file is named in its section and stays as it is', async () => {
  const first = await startTestService()
  const { dataDirectory } = first
  await first.stop()
  for (const name of Object.keys(SETTINGS_FILES)) await writeFile(join(dataDirectory, name), '{ damaged')
  const { page } = await openSettings(app, 'general', { service: await startTestService({ dataDirectory }) })
  for (const [name, path] of Object.entries(SETTINGS_FILES)) {
    await goToSettings(page, path)
    await page.getByRole('alert').filter({ hasText: name }).waitFor()
  }
  await page.getByRole('radio', { name: 'Manual' }).click()
  await page.getByLabel('Proxy address').fill('http://127.0.0.1:7890')
  const refused = page.waitForResponse((response) => response.request().method() === 'PUT')
  await page.keyboard.press('Enter')
  expect((await refused).ok()).toBe(false)
  for (const name of Object.keys(SETTINGS_FILES))
    expect(await readFile(join(dataDirectory, name), 'utf8')).toBe('{ damaged')
})

test('a service that dies during a save leaves the text, and other sections a way to try again', async () => {
  const service = await startTestService()
  const { page } = await openSettings(app, 'agents/instructions', { service })
  await page.getByRole('textbox').fill('Keep me.')
  await page.route('**/agent-instructions', (route) => service.stop().then(() => route.fallback()))
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('main').getByRole('alert').waitFor()
  expect(await page.getByRole('textbox').inputValue()).toBe('Keep me.')
  expect(await page.getByText('Saved', { exact: true }).count()).toBe(0)
  await goToSettings(page, 'network')
  await page.getByRole('button', { name: 'Retry' }).waitFor()
})
