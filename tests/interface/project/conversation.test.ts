import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { UserMessageItem } from '#shared/agent/turns.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { connectModel } from '../../support/connected-model.ts'
import { startLongConversation } from '../../support/long-conversation.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import type { ScriptedModelOptions } from '../../support/scripted-model-server.ts'
import { startTestService } from '../../support/test-service.ts'

const app = sharedInterface()
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGP4DwABAQEAsTj2FAAAAABJRU5ErkJggg=='

/** A new game's window, and the model that answers in it. */
async function openGame(options?: ScriptedModelOptions) {
  const service = await startTestService()
  const model = await connectModel(service, {
    aside: 'Lighthouse',
    ...options,
  })
  const answer = await service.request('/projects', { body: { name: 'Tidekeeper', type: 'web-game' } })
  const { id } = (await answer.json()) as { id: string }
  const line = await startLine(service.url)
  const { page } = await app.openPage(`#/projects/${id}`, {
    service: { url: line.url, token: service.token },
  })
  const say = async (text: string) => {
    await page.locator('.chat-input').getByRole('textbox').click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  return { model, page, say, line, ask: service.ask }
}

/** Passes connections on to the service, except while it is cut. */
async function startLine(service: string) {
  const open = new Set<Socket>()
  let isCut = false
  const server = createServer((client) => {
    if (isCut) return client.destroy()
    const there = connect(Number(new URL(service).port), '127.0.0.1')
    for (const end of [client, there]) {
      open.add(end)
      end.on('close', () => open.delete(end)).on('error', () => {}) // it was cut
    }
    client.pipe(there).pipe(client)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const cut = () => {
    isCut = true // it goes on listening, or another process could take the port
    for (const end of open) end.destroy()
  }
  onTestFinished(() => {
    cut()
    server.close()
  })
  return { url: `http://127.0.0.1:${port}`, cut, mend: () => void (isCut = false) }
}

const game = (title: string) => ({
  calls: [{ name: 'write', args: { path: 'index.html', content: `<h1>${title}</h1>` } }],
})
const lastTurn = (page: Page) => page.locator('.turn').last()
const playing = (page: Page, title: string) =>
  page.frameLocator('.preview-frame').getByRole('heading', { name: title }).waitFor()

test('a turn writes a game that can be played, undone, reapplied and told anew', async () => {
  const { model, page, say } = await openGame()
  await page.getByText('Describe your game.').waitFor()
  model.reply(game('Striped lighthouse'), { text: 'A lighthouse at **dusk**.' })
  await say('Make a lighthouse game')
  await lastTurn(page).getByText('A lighthouse at dusk.').waitFor()
  await playing(page, 'Striped lighthouse')

  const changes = page.locator('.turn-changes')
  await changes.getByRole('button', { name: 'Undo' }).click()
  await changes.getByText('1 file was put back.').waitFor()
  await changes.getByRole('button', { name: 'Reapply' }).click()
  await changes.getByText('1 file was changed again.').waitFor()
  await playing(page, 'Striped lighthouse')
  await changes.getByRole('button', { name: '1 file changed' }).click()
  await changes.getByRole('button', { name: 'index.html' }).click()
  await changes.getByText('<h1>Striped lighthouse</h1>').waitFor()
  expect(await accessibilityProblems(page, '.agent-pane')).toEqual([])

  model.reply(game('Stone lighthouse'), { text: 'Now of stone.' })
  await page.locator('.user-input').hover()
  await page.getByRole('button', { name: 'Edit message' }).click()
  await page.keyboard.type(', of stone')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Now fog') // before the service has answered
  await lastTurn(page).getByText('Now of stone.').waitFor()
  await playing(page, 'Stone lighthouse')
  expect(await page.locator('.user-message').allInnerTexts()).toEqual(['Make a lighthouse game, of stone'])
  expect(await page.locator('.composer [role=textbox]').innerText()).toBe('Now fog')
})

test('the window tells which images a model has refused', async () => {
  const { model, page, say } = await openGame({ supportsImages: true })
  model.reply({ status: 500, error: 'image input is not supported' }, { text: 'A lighthouse, unseen.' })
  const buffer = Buffer.from(PICTURE, 'base64')
  const sketch = { name: 'sketch.png', mimeType: 'image/png', buffer }
  await page.locator('input[type=file]').setInputFiles(sketch)
  await page.getByRole('img', { name: 'sketch.png' }).waitFor()
  await say('Make this')
  await lastTurn(page).getByText('A lighthouse, unseen.').waitFor()
  await page.getByText('Scripted can’t see images here. The agent went on without them.').waitFor()
})

test('questions, waiting messages, a lost connection and another window lose nothing', async () => {
  const { model, page, say, line, ask } = await openGame()
  const options = ['Striped', 'Stone'].map((label) => ({ value: label, label }))
  const question = { id: 'look', prompt: 'How shall it look?', options }
  const writing = Promise.withResolvers<void>()
  model.reply(
    { calls: [{ name: 'questionnaire', args: { questions: [question] } }] },
    { text: 'Stone it is, and the sea', until: writing.promise },
    { text: 'Fog rolls in.' },
  )
  await say('Make a lighthouse game')
  const card = page.getByRole('region', { name: 'Questions' })
  await page.locator('.questionnaire:focus').waitFor() // in the place of the composer, which had it
  await card.getByRole('button', { name: 'Stone' }).press('Enter')
  await card.getByRole('button', { name: 'Submit' }).press('Enter')
  await page.locator('.chat-input [role=textbox]:focus').waitFor()
  await lastTurn(page).getByText('Stone it is, and the sea').waitFor()
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('Stone')

  // The text shows in the composer before the service has it, and a cut would then end the request.
  await Promise.all([page.waitForResponse(/\/turns\?/), say('Then some fog')])
  await page.locator('.message-queue-text').getByText('Then some fog').waitFor()
  line.cut()
  await page.getByText('Connection lost. Reconnecting…').waitFor()
  writing.resolve()
  line.mend()
  await lastTurn(page).getByText('Fog rolls in.').waitFor()
  expect(await page.locator('.user-message').allInnerTexts()).toEqual([
    'Make a lighthouse game',
    'Then some fog',
  ])

  model.reply({ text: 'A horn sounds.' })
  await page.locator('.user-input').last().hover()
  await page.getByRole('button', { name: 'Edit message' }).click()
  await ask(`${new URL(page.url()).hash.slice(1)}/turns`, { prompt: 'And a horn' })
  await lastTurn(page).getByText('A horn sounds.').waitFor()
  await page.keyboard.type(' at dawn')
  await page.keyboard.press('Enter')
  await page.locator('.chat-input').getByText('Then some fog at dawn').waitFor()
})

test('a question leaves the box to who is writing in it', async () => {
  const { model, page, say } = await openGame()
  const question = { id: 'look', prompt: 'How shall it look?', options: [{ value: 'Stone', label: 'Stone' }] }
  const asking = Promise.withResolvers<void>()
  model.reply(
    { calls: [{ name: 'questionnaire', args: { questions: [question] } }], until: asking.promise },
    { text: 'Stone it is.' },
  )
  await say('Make a lighthouse game')
  await page.keyboard.type('Then some')
  asking.resolve()
  const card = page.getByRole('region', { name: 'Questions' })
  await card.waitFor()
  await page.keyboard.type(' fog')
  await card.getByRole('button', { name: 'Stone' }).click()
  await page.keyboard.press('Enter') // sends the answer, not the message
  await lastTurn(page).getByText('Stone it is.').waitFor()
  expect(await page.getByRole('textbox', { name: 'Prompt' }).textContent()).toBe('Then some fog')
})

test('the chat stays at its end while long answers and questions come in', async () => {
  const { model, page, say } = await openGame()
  const question = { id: 'look', prompt: 'How shall it look?', options: [] }
  const wish = Array.from({ length: 40 }, (_, at) => `Wish ${at}`).join('\n\n')
  model.reply(
    { text: wish },
    { text: wish, calls: [{ name: 'questionnaire', args: { questions: [question] } }] },
  )
  await say('What do you wish for?')
  await lastTurn(page).getByText('Wish 39').waitFor()
  await page.locator('.agent-body').hover({ position: { x: 100, y: 100 } })
  await page.mouse.wheel(0, -10_000)
  await page.getByRole('button', { name: 'Latest messages' }).waitFor()
  await say('And what else?')
  await page.getByRole('region', { name: 'Questions' }).waitFor()
  await expect
    .poll(() =>
      page.locator('.agent-body').evaluate((chat) => chat.scrollHeight - chat.scrollTop - chat.clientHeight),
    )
    .toBeLessThan(2)

  model.reply({ text: 'A stone one.' })
  await page.getByRole('textbox', { name: 'How shall it look?' }).fill('Like stone')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('and glass')
  await page.keyboard.press('Enter')
  await lastTurn(page).getByText('A stone one.').waitFor()
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain(String.raw`Like stone\nand glass`)
})

test('whoever reads further up stays there when the answer ends', async () => {
  const { model, page, say } = await openGame()
  const end = Promise.withResolvers<void>()
  const lines = Array.from({ length: 60 }, (_, line) => `Line ${line}`)
  model.reply({ text: lines.join('\n\n'), until: end.promise })
  await say('Tell me a long story')
  const turn = lastTurn(page)
  const place = async (line: string) => (await turn.getByText(line, { exact: true }).boundingBox())!.y
  await turn.getByText('Line 59').waitFor()
  await turn.getByText('Thinking').waitFor() // the last thing to appear below
  const body = page.locator('.agent-body')
  const below = () =>
    body.evaluate(({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop)
  await expect.poll(below).toBeLessThan(1)
  const atEnd = await place('Line 40')
  await body.hover({ position: { x: 100, y: 100 } })
  await page.mouse.wheel(0, -300)
  await expect.poll(() => place('Line 40')).toBe(atEnd + 300)

  end.resolve()
  await turn.getByRole('button', { name: 'Copy answer' }).waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'Send' }).waitFor()
  await expect.poll(async () => Math.abs((await place('Line 40')) - atEnd - 300)).toBeLessThan(3)
})

test('what one selects or opens at the end stays there while the answer goes on', async () => {
  const { model, page, say } = await openGame()
  const [fog, rain, snow] = Array.from({ length: 3 }, () => Promise.withResolvers<void>())
  const look = { name: 'ls', args: {} }
  model.reply(
    { text: Array.from({ length: 30 }, (_, line) => `Line ${line}`).join('\n\n'), calls: [look] },
    { text: 'Fog', until: fog!.promise, calls: [look] },
    { text: 'Rain', until: rain!.promise, calls: Array.from({ length: 8 }, () => look) },
    { text: 'Snow', until: snow!.promise, calls: [look] },
    { text: 'Hail', until: new Promise(() => {}) },
  )
  await say('Tell me about the weather')
  const turn = lastTurn(page)
  const body = page.locator('.agent-body')
  const isAtEnd = () =>
    expect
      .poll(() => body.evaluate((chat) => chat.scrollHeight - chat.scrollTop - chat.clientHeight))
      .toBeLessThan(1)

  await turn.getByText('Fog').waitFor()
  await isAtEnd()
  const line = turn.getByText('Line 29')
  const { x, y } = (await line.boundingBox())!
  await page.mouse.move(x + 2, y + 5)
  await page.mouse.down()
  await page.mouse.move(x + 40, y + 5)
  fog!.resolve()
  await turn.getByText('Rain').waitFor({ state: 'attached' })
  await page.mouse.up()
  expect((await line.boundingBox())!.y).toBe(y)

  await page.mouse.wheel(0, 10_000)
  await isAtEnd()
  rain!.resolve()
  await turn.getByText('Snow').waitFor()
  await isAtEnd()
  const steps = turn.locator('.tool-group').nth(2).locator('summary').first()
  const before = await steps.boundingBox()
  await steps.click()
  snow!.resolve()
  await turn.getByText('Hail').waitFor({ state: 'attached' })
  expect(await steps.boundingBox()).toEqual(before)
})

test('what one unfolds at the end folds up again at the same place', async () => {
  const { model, page, say } = await openGame()
  model.reply(game('Tide'), { text: Array.from({ length: 30 }, (_, line) => `Line ${line}`).join('\n\n') })
  await say('Make a game')
  await page.getByRole('button', { name: 'Send' }).waitFor()
  const files = page.getByRole('button', { name: '1 file changed' })
  const body = page.locator('.agent-body')
  await expect
    .poll(() => body.evaluate((chat) => chat.scrollHeight - chat.scrollTop - chat.clientHeight))
    .toBeLessThan(1)
  const { x, y } = (await files.boundingBox())!
  for (const isOpen of [true, false, true]) {
    await page.mouse.click(x + 20, y + 10)
    await expect.poll(() => files.getAttribute('aria-expanded')).toBe(String(isOpen))
  }
})

test('a long result of a tool is there when one unfolds it after a reload', async () => {
  const { model, page, say } = await openGame()
  model.reply({ calls: [{ name: 'bash', args: { command: 'seq 900' } }] }, { text: 'Counted.' })
  await say('Count')
  await page.getByRole('button', { name: 'Send' }).waitFor()
  await page.reload()
  const lines = page.locator('.turn summary')
  for (const at of [0, 1, 2]) await lines.nth(at).click()
  await lastTurn(page)
    .getByText(/\b450\b/)
    .waitFor()
})

test('a failed turn says why, and can be tried again', async () => {
  const { model, page, say } = await openGame()
  model.reply({ status: 401, error: 'Bad key' })
  await say('Make a lighthouse game')
  const error = page.locator('.agent-error')
  await page.setViewportSize({ width: 1024, height: 420 })
  await error.getByRole('button', { name: 'Details' }).click()
  await error.getByText('Bad key').waitFor()
  const { y: end } = (await page.locator('.chat-input').boundingBox())!
  await expect.poll(() => error.boundingBox().then((card) => card!.y + card!.height)).toBeLessThan(end)
  expect(await accessibilityProblems(page, '.agent-error')).toEqual([])
  model.reply({ text: 'There it is.' })
  await error.getByRole('button', { name: 'Retry' }).click()
  await lastTurn(page).getByText('There it is.').waitFor()
  expect(await page.locator('.turn').count()).toBe(1)

  // What the agent has made isn't ordered again.
  model.reply(game('Lighthouse'), { status: 401, error: 'Bad key' }, { text: 'Now it shines.' })
  await say('Light it')
  await error.getByRole('button', { name: 'Retry' }).click()
  await lastTurn(page).getByText('Now it shines.').waitFor()
  expect(await page.locator('.user-message').allInnerTexts()).toEqual([
    'Make a lighthouse game',
    'Light it',
    'Continue where you left off.',
  ])
  expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('<h1>Lighthouse</h1>')
})

test('a conversation whose model is gone goes on with another at one press', async () => {
  const { model, page, prompt, ask } = await openProjectWindow(app, { steps: [{ text: 'Hello.' }] })
  const provider = model.provider as { models: { id: string }[] }
  await prompt.fill('Good morning')
  await prompt.press('Enter')
  await lastTurn(page).getByText('Hello.').waitFor()
  const listed = await ask<{ models: { provider: string }[] }>('/models')
  const models = provider.models.map((each) => ({ ...each, id: 'newer', name: 'Newer' }))
  await ask(`/settings/models/providers/${listed.models[0]!.provider}/custom`, { ...provider, models }, 'PUT')

  await prompt.fill('Make it rain')
  await prompt.press('Enter')
  const error = page.getByRole('group', { name: 'Model not available' })
  model.reply({ text: 'It rains.' })
  await error.getByRole('button', { name: 'Go on with Newer' }).click()
  await lastTurn(page).getByText('It rains.').waitFor()
  expect(model.requests.at(-1)!.body.model).toBe('newer')
})

test('the window says until when the agent waits for its provider, also after a reload', async () => {
  const { model, page, say } = await openGame()
  model.reply({ status: 429, error: 'Rate limit reached', headers: { 'retry-after': '300' } })
  await say('Make a lighthouse game')
  const pause = page.locator('.work-label', { hasText: 'Waiting for the provider, next attempt at' })
  const told = await pause.innerText()
  await page.reload()
  expect(await pause.innerText()).toBe(told)
  await page.getByRole('button', { name: 'Stop' }).click()
  await lastTurn(page).getByText('Stopped after').waitFor()
})

test('a window hears of what changes while its conversation opens, and of conversations made elsewhere', async () => {
  const { page, project, ask } = await openProjectWindow(app)
  const conversations = `/projects/${project.id}/conversations`
  await page.route(`**/api${conversations}/*`, async (route) => {
    await ask(`/projects/${project.id}`, { name: 'Foghorn' }, 'PATCH')
    await route.fallback()
  })
  await page.reload()
  await page.getByRole('button', { name: 'Foghorn' }).first().waitFor()

  await page.getByRole('button', { name: 'Conversations' }).click()
  await expect.poll(() => page.locator('.conversation-entry').count()).toBe(1)
  const { id } = await ask<{ id: string }>(conversations, {})
  await expect.poll(() => page.locator('.conversation-entry').count()).toBe(2)
  await ask(`${conversations}/${id}/archive`, undefined, 'POST')
  await expect.poll(() => page.locator('.conversation-entry').count()).toBe(1)

  await ask(`/projects/${project.id}`, undefined, 'DELETE')
  await page.getByText('It was removed.').waitFor()
})

test('what happens while the window reads a restored conversation again is there afterwards', async () => {
  const { page, prompt, model, project, ask } = await openProjectWindow(app)
  const say = async (text: string) => {
    await prompt.fill(text)
    await prompt.press('Enter')
  }
  model.reply(game('Lighthouse'), { text: 'It shines.' })
  await say('Make a lighthouse')
  await lastTurn(page).getByText('It shines.').waitFor()

  const later = Promise.withResolvers<void>()
  await page.route(/\/conversations\/[\w-]+\?reset=1/, async (route) => {
    const { pathname } = new URL(route.request().url())
    const json = await ask(pathname.replace('/api', ''))
    await later.promise
    await route.fulfill({ json })
  })
  const conversations = `/projects/${project.id}/conversations`
  const [{ id }] = await ask<[{ id: string }]>(conversations)
  const { turns } = await ask<ConversationView>(`${conversations}/${id}`)
  const { checkpointId } = turns[0]!.items.find(({ type }) => type === 'userMessage') as UserMessageItem
  const reading = page.waitForRequest(/reset=1/)
  await ask(`${conversations}/${id}/checkpoints/${checkpointId}/restore`, undefined, 'POST')
  await reading
  model.reply({ text: 'As you like.' })
  await say('Leave it dark')
  await lastTurn(page).getByText('As you like.').waitFor()

  const read = page.waitForResponse((response) => response.url().endsWith(`/projects/${project.id}`))
  later.resolve()
  await (await read).finished()
  await page.evaluate('new Promise((resolve) => setTimeout(resolve))')
  expect(await page.locator('.user-message').allInnerTexts()).toEqual(['Leave it dark'])
})

test('older turns come in above without moving what is read', async () => {
  const service = await startLongConversation()
  onTestFinished(() => service[Symbol.asyncDispose]())
  const { page } = await app.openPage('#/projects/game/conversations/long', { service })
  await page.locator('[data-turn=turn-499]').getByText('The fog').waitFor()
  expect(await page.locator('.turn').count()).toBe(40)

  const first = page.locator('[data-turn=turn-460]')
  const place = async () => (await first.boundingBox())!.y
  await expect.poll(place).toBeLessThan(0) // the chat has gone to its end
  await page.locator('.agent-body').hover({ position: { x: 100, y: 100 } })
  await page.mouse.wheel(0, -3000) // turns that come into sight turn out lower than expected
  await page.getByRole('button', { name: 'Latest messages' }).waitFor()
  // Measured in the same task: nearing the top brings the older turns by itself.
  const before = await first.evaluate((turn) => {
    turn.scrollIntoView({ block: 'center', behavior: 'instant' })
    return turn.getBoundingClientRect().y
  })
  await page.locator('[data-turn=turn-420]').waitFor({ state: 'attached' })
  await page.getByRole('button', { name: 'Show earlier messages' }).dispatchEvent('click') // without scrolling to it
  await page.locator('[data-turn=turn-380]').waitFor({ state: 'attached' })
  await expect.poll(async () => Math.abs((await place()) - before)).toBeLessThan(3)

  const prompt = page.locator('.composer [role=textbox]')
  await prompt.focus()
  await page.getByRole('button', { name: 'Latest messages' }).click()
  await page.locator('[data-turn=turn-499]').getByText('The fog').waitFor()
  await page.keyboard.type('More fog')
  expect(await prompt.textContent()).toBe('More fog')
})

test('whoever has just begun to scroll up isn’t moved by what changes above', async () => {
  const service = await startLongConversation()
  onTestFinished(() => service[Symbol.asyncDispose]())
  const { page } = await app.openPage('#/projects/game/conversations/long', { service })
  const last = page.locator('[data-turn=turn-499]')
  await last.getByText('The fog').waitFor()
  const body = page.locator('.agent-body')
  const below = () =>
    body.evaluate(({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop)
  await expect.poll(below).toBeLessThan(1)
  // As the scrolling is reported, since the chat returns to its end soon after.
  await body.evaluate((chat) => {
    const changeAbove = async () => {
      const last = chat.querySelector<HTMLElement>('[data-turn=turn-499]')!
      const { y } = last.getBoundingClientRect()
      chat.querySelector<HTMLElement>('[data-turn=turn-494]')!.style.paddingBottom = '300px'
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      chat.dataset.hasJumped = String(Math.abs(last.getBoundingClientRect().y - y) > 100) // further than the wheel
    }
    chat.addEventListener('scroll', () => void changeAbove(), { once: true })
  })
  await body.hover({ position: { x: 100, y: 100 } })
  await page.mouse.wheel(0, -20)
  await expect.poll(() => body.getAttribute('data-has-jumped')).toBe('false')
})
