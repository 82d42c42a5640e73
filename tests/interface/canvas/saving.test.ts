import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { boardFile, node } from '../../support/canvas/canvas-boards.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'

const app = sharedInterface()

const note = (id: string, text: string, x = 0) => node(id, 'text', { text }, { position: { x, y: 0 } })
const textOf = (nodes: { data: object }[]) => nodes.map(({ data }) => (data as { text?: string }).text)
const BOARD_ROUTE = /\/canvas\/boards\/main(\?|$)/

async function startTyping(note: Locator) {
  await note.locator('.canvas-node-label').click()
  const field = note.getByRole('textbox').first()
  await field.click()
  await field.press('Control+End')
  return field
}

function drafts(page: Page) {
  return page.evaluate<string[]>(
    `Object.keys(localStorage).filter((key) => /^canvas-(board|unsaved):/.test(key))`,
  )
}

test('the person, the agent and an outside editor write at the same time, and all three changes are on disk', async () => {
  const { page, model, nodeOf, savedNodes, askAgent, read, write } = await openCanvasWindow(app, {
    nodes: [
      note('mine', 'The fox'),
      note('theirs', 'The owl', 400),
      node('rules', 'document', { documentId: 'rules' }, { position: { x: 800, y: 0 } }),
    ],
    documents: { rules: 'One\nTwo\nThree\n' },
  })
  await askAgent({ op: 'update', id: 'theirs', data: { text: 'The owl sleeps' } })
  await model.request(0) // the message itself waits for saves
  // The person's saves hang until the others have written.
  const { promise: othersWrote, resolve } = Promise.withResolvers<void>()
  await page.route(BOARD_ROUTE, (route) => othersWrote.then(() => route.fallback()))
  await (await startTyping(nodeOf('mine'))).pressSequentially(' jumps')
  await write('documents/rules.md', 'One\nTwo\nThree lives\n')
  await page.locator('.turn').getByText('Edited.').waitFor()
  resolve()
  await page.keyboard.type(' twice')

  await expect
    .poll(async () => textOf(await savedNodes()))
    .toEqual(['The fox jumps twice', 'The owl sleeps', undefined])
  await expect.poll(() => nodeOf('theirs').getByRole('textbox').inputValue()).toBe('The owl sleeps')
  await nodeOf('rules').getByText('Three lives').last().waitFor()
  expect(await read('documents/rules.md')).toBe('One\nTwo\nThree lives\n')
  await expect.poll(() => drafts(page)).toEqual([])
})

test("undoing the agent's turn leaves the person's work, and asks about the node that both wrote in", async () => {
  const { page, nodeOf, savedNodes, askAgent } = await openCanvasWindow(app, {
    nodes: [note('mine', 'The fox'), note('theirs', 'The owl', 400)],
  })
  const added = ['both', 'new'].map((id, at) => ({
    op: 'add',
    type: 'text',
    id,
    position: { x: 400 * at, y: 400 },
  }))
  await askAgent({ op: 'update', id: 'theirs', data: { text: 'The owl sleeps' } }, ...added)
  await page.locator('.turn').getByText('Edited.').waitFor()
  await (await startTyping(nodeOf('mine'))).pressSequentially(' jumps')
  await (await startTyping(nodeOf('both'))).pressSequentially('Both')

  await page.getByRole('button', { name: 'Undo', exact: true }).click()
  const panel = page.getByRole('group', { name: 'Undo changes' })
  await panel.getByText('Main: Both').waitFor()
  await panel.getByRole('button', { name: 'Keep them' }).click()
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox jumps', 'The owl', 'Both'])
  await page.getByRole('button', { name: 'Undo the rest' }).click()
  await panel.getByRole('button', { name: 'Overwrite' }).click()
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox jumps', 'The owl'])
})

test('a field that has the focus shows an outside change, so that the next key keeps it', async () => {
  const { page, nodeOf, savedNodes, writeBoard } = await openCanvasWindow(app, {
    nodes: [note('mine', 'The fox')],
  })
  const field = await startTyping(nodeOf('mine'))
  await writeBoard([note('mine', 'The owl')])
  await expect.poll(() => field.inputValue()).toBe('The owl')
  await page.keyboard.type(' sleeps')
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The owl sleeps'])
})

test('what arrives leaves the undo history, and undo leaves what arrived', async () => {
  const { page, nodeOf, savedNodes, writeBoard } = await openCanvasWindow(app, {
    nodes: [note('a', 'The fox'), note('b', 'The owl', 400)],
  })
  const saved = async () => new Set(textOf(await savedNodes()))
  await startTyping(nodeOf('a'))
  await page.keyboard.insertText(' runs') // at once: slow typing would be several steps
  await nodeOf('b').locator('.canvas-node-label').click()
  await page.keyboard.press('Delete')
  await expect.poll(saved).toEqual(new Set(['The fox runs']))
  await writeBoard([note('a', 'The fox runs'), note('c', 'The bat', 800)])
  await nodeOf('c').waitFor()

  await page.keyboard.press('Control+z')
  await expect.poll(saved).toEqual(new Set(['The fox runs', 'The owl', 'The bat']))
  await page.keyboard.press('Control+z')
  await expect.poll(saved).toEqual(new Set(['The fox', 'The owl', 'The bat']))
  await page.keyboard.press('Control+Shift+z')
  await page.keyboard.press('Control+Shift+z')
  await expect.poll(saved).toEqual(new Set(['The fox runs', 'The bat']))

  const before = await savedNodes()
  const { x, y } = (await nodeOf('a').locator('.canvas-node-label').boundingBox())!
  await page.mouse.move(x + 5, y + 5)
  await page.mouse.down()
  await page.mouse.move(x + 5, y + 105, { steps: 5 })
  await writeBoard([...before, note('d', 'The cat', 1200)])
  await nodeOf('d').waitFor()
  await page.mouse.move(x + 5, y + 155, { steps: 5 })
  await page.mouse.up()
  await expect.poll(async () => (await savedNodes())[0]!.position.y).toBeGreaterThan(100)
  await page.keyboard.press('Control+z')
  await expect.poll(savedNodes).toEqual([...before, note('d', 'The cat', 1200)])
})

test('showing and panning the agent’s new board changes no byte; its turn is undone and reapplied with the canvas open', async () => {
  const { page, surface, nodeOf, askAgent, read } = await openCanvasWindow(app, { type: 'web-game' })
  await askAgent(
    { op: 'add', type: 'image', id: 'hero', data: { prompt: 'A fox', params: { aspectRatio: '16:9' } } },
    { op: 'add', type: 'video', id: 'intro' },
  )
  await page.locator('.turn').getByText('Edited.').waitFor()
  const boardPath = `boards/${JSON.parse(await read('index.json')).boards[0].id}.json`
  const written = await read(boardPath)

  await page.getByRole('tab', { name: 'Canvas' }).click()
  await surface.waitFor()
  await nodeOf('hero').locator('.canvas-node-label').click()
  const viewSaved = page.waitForResponse(/\/view$/)
  await surface.hover({ position: { x: 20, y: 300 } })
  await page.mouse.wheel(60, 40)
  await viewSaved
  expect(await read(boardPath)).toBe(written)

  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByText('This board is empty').waitFor()
  await page.getByRole('button', { name: 'Reapply' }).click()
  await nodeOf('hero').waitFor()
  expect(await read(boardPath)).toBe(written)
  expect(await page.locator('.retry-notice').count()).toBe(0)
})

test('the turn that made the canvas is undone whole beside the person’s work, though its guides and ignore rules stay', async () => {
  const { page, model, nodeOf, askAgent, read } = await openCanvasWindow(app, { type: 'web-game' })
  const command = 'mkdir node_modules; echo node_modules > .gitignore'
  model.reply({ calls: [{ name: 'bash', args: { command } }] })
  await askAgent({ op: 'add', type: 'document', id: 'plan', title: 'Plan', markdown: 'The fox leaps.' })
  await page.locator('.turn').getByText('Edited.').waitFor()
  await page.getByRole('tab', { name: 'Canvas' }).click()
  await nodeOf('plan').waitFor()
  await page.getByRole('button', { name: 'Add node' }).click()
  await page.getByRole('menuitem', { name: 'Text', exact: true }).click()
  await page.keyboard.type('My own words')
  const [{ id }] = JSON.parse(await read('index.json')).boards
  await expect.poll(() => read(`boards/${id}.json`)).toContain('My own words')

  await page.getByRole('button', { name: 'Undo', exact: true }).click()
  await nodeOf('plan').waitFor({ state: 'detached' })
  await expect.poll(() => read('README.md').catch(() => '')).toContain('Canvas')
  await page.getByText('4 files changed').click()
  // The document, and its place in the index.
  await expect.poll(() => page.locator('.turn-changes').getByText('Undone', { exact: true }).count()).toBe(2)
  expect(await page.getByRole('button', { name: 'Undo the rest' }).count()).toBe(0)
  expect(await read(`boards/${id}.json`)).toContain('My own words')
})

test('the service is killed and the page reloaded in mid-sentence, and the text comes back', async () => {
  const doomed = await startTestService()
  const { page, nodeOf, savedNodes } = await openCanvasWindow(app, {
    nodes: [note('a', 'The')],
    service: doomed,
  })

  // One save lands, but its answer is lost: the page must not take it for someone else's change.
  const { promise: landed, resolve } = Promise.withResolvers<void>()
  await page.route(BOARD_ROUTE, async (route) => {
    if (route.request().method() !== 'PUT') return route.fallback()
    const path = new URL(route.request().url()).pathname.replace('/api', '')
    await doomed.ask(path, route.request().postDataJSON(), 'PUT').then(
      () => resolve(),
      () => route.abort(),
    )
  })
  await (await startTyping(nodeOf('a'))).pressSequentially(' fox')
  await landed
  await doomed.kill()
  const { url, token } = await startTestService({ dataDirectory: doomed.dataDirectory })
  await page.keyboard.type(' jumps ov')

  await page.route('**/api/**', (route) => {
    const { pathname, search } = new URL(route.request().url())
    const headers = { ...route.request().headers(), authorization: `Bearer ${token}` }
    return route.continue({ url: url + pathname.replace('/api', '') + search, headers })
  })
  await page.reload()
  expect(await nodeOf('a').getByRole('textbox').inputValue()).toBe('The fox jumps ov')
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox jumps ov'])
})

test.for([
  { answer: 'Keep mine', kept: 'The fox runs' },
  { answer: 'Use saved version', kept: 'The owl' },
])('the same field changed on both sides asks, and “$answer” holds', async ({ answer, kept }) => {
  const { page, nodeOf, savedNodes, write } = await openCanvasWindow(app, { nodes: [note('a', 'The fox')] })
  const { promise: otherWrote, resolve } = Promise.withResolvers<void>()
  await page.route(BOARD_ROUTE, (route) => otherWrote.then(() => route.fallback()))
  await (await startTyping(nodeOf('a'))).pressSequentially(' runs')
  await write('boards/main.json', boardFile([note('a', 'The owl')]))
  resolve()

  await page.getByText('finished generations included').waitFor()
  await page.reload() // the question outlives the page
  await page.getByRole('button', { name: answer }).click()
  await expect.poll(() => drafts(page)).toEqual([])
  expect(textOf(await savedNodes())).toEqual([kept])
  await expect.poll(() => nodeOf('a').getByRole('textbox').inputValue()).toBe(kept)
})

test('what is written while a plugin’s command changes the board is merged and saved after it', async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), {
    manifest: { contributes: { commands: [{ id: 'dig', title: 'Dig', run: { native: 'dig' } }] } },
    native: `import fs from 'node:fs'
      export const activate = (context) => context.registerCommand('dig', (_, { signal }) => {
        const file = context.project.folder + '/canvas/boards/main.json'
        const board = JSON.parse(fs.readFileSync(file))
        const [fox] = board.nodes
        board.nodes.push({ ...fox, id: 'theirs', position: { x: 600, y: 0 }, data: { ...fox.data, text: 'The owl' } })
        fs.writeFileSync(file, JSON.stringify(board))
        return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
      })`,
  })
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  const { page, project, nodeOf, savedNodes } = await openCanvasWindow(app, {
    service,
    nodes: [note('mine', 'The fox')],
    prepare: (_, { id }) => service.ask(`/projects/${id}/plugins/acme/kit`, { on: true }, 'PUT'),
  })
  const command = service.request(`/projects/${project.id}/plugin-commands`, {
    body: { command: 'acme/kit:dig' },
  })
  const stop = page.getByRole('button', { name: 'Stop', exact: true })
  await stop.waitFor()
  await (await startTyping(nodeOf('mine'))).pressSequentially(' digs')
  await page.getByText('The board isn’t saved.').waitFor()
  await stop.click()
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox digs', 'The owl'])
  expect(await (await command).json()).toMatchObject({ change: { changed: ['canvas/boards/main.json'] } })
})

test('what is written while a turn is undone is saved after it, and the field keeps the focus', async () => {
  const { page, model, nodeOf, savedNodes } = await openCanvasWindow(app, { nodes: [note('a', 'The fox')] })
  model.reply({ calls: [{ name: 'write', args: { path: 'fox.txt', content: 'Fox' } }] }, { text: 'Written.' })
  const prompt = page.getByRole('textbox', { name: 'Prompt', exact: true })
  await prompt.fill('Write a file')
  await prompt.press('Enter')
  const undo = page.locator('.turn-changes').getByRole('button', { name: 'Undo' })
  await undo.waitFor()

  const undone = Promise.withResolvers<void>()
  await page.route(BOARD_ROUTE, async (route) => {
    if (route.request().method() === 'PUT') await undone.promise
    await route.fallback()
  })
  await page.route('**/undo*', async (route) => {
    await (await startTyping(nodeOf('a'))).pressSequentially(' runs')
    await route.fallback()
  })
  await undo.click()
  await page.getByText('1 file was put back.').waitFor()
  undone.resolve()
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox runs'])
  await page.keyboard.type(' on')
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox runs on'])
  await expect.poll(() => drafts(page)).toEqual([])
})

test('a second window leaves alone what is being typed in the first, which asks nothing', async () => {
  const { page, nodeOf, savedNodes } = await openCanvasWindow(app, {
    nodes: [note('mine', 'The fox'), note('other', 'The owl', 400)],
  })
  const otherSaved = Promise.withResolvers<void>()
  await page.route(BOARD_ROUTE, async (route) => {
    if (route.request().method() === 'PUT') await otherSaved.promise
    await route.fallback()
  })
  await (await startTyping(nodeOf('mine'))).pressSequentially(' runs')
  await expect.poll(() => drafts(page)).toHaveLength(1)

  const second = await page.context().newPage()
  await second.goto(page.url())
  await (await startTyping(second.locator('.react-flow__node[data-id="other"]'))).pressSequentially(' sleeps')
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox', 'The owl sleeps'])
  await page.keyboard.type(' on')
  otherSaved.resolve()
  await expect.poll(async () => textOf(await savedNodes())).toEqual(['The fox runs on', 'The owl sleeps'])
  await expect.poll(() => drafts(page)).toEqual([])
})

test('a board that couldn’t be opened opens once its file is mended', async () => {
  const { page, nodeOf, write } = await openCanvasWindow(app, { nodes: [note('a', 'The fox')] })
  await write('boards/main.json', '{ "nodes": ')
  await page.reload()
  await page.getByText('Couldn’t open this board').waitFor()
  await write('boards/main.json', boardFile([note('a', 'The owl')]))
  await expect.poll(() => nodeOf('a').getByRole('textbox').inputValue()).toBe('The owl')
})

test('unsaved work that can’t be restored is kept until it is copied or discarded', async () => {
  const { page, project, surface, nodeOf, read, write, path } = await openCanvasWindow(app, {
    nodes: [note('a', 'The fox')],
  })
  await page.route(BOARD_ROUTE, (route) =>
    route.request().method() === 'PUT' ? route.abort() : route.fallback(),
  )
  await (await startTyping(nodeOf('a'))).pressSequentially(' runs')
  await page.getByText('The board isn’t saved.').waitFor()
  await page.getByRole('button', { name: 'Board: Main' }).click()
  await page.getByText('New board').click()
  await page.keyboard.type('Levels\n')
  await page.getByRole('dialog').getByRole('alert').waitFor() // the notice lies behind the dialog
  await page.keyboard.press('Escape')

  await write('boards/other.json', { ...boardFile([]), id: 'other' })
  await write('index.json', { version: 1, boards: [{ id: 'other', name: 'Other' }], documents: [] })
  await rm(path('boards/main.json'))
  await page.getByText('because it has been deleted').waitFor()
  await page.getByRole('button', { name: 'Copy content' }).click()
  await expect.poll(() => page.evaluate('navigator.clipboard.readText()')).toBe('The fox runs')
  await surface.click({ position: { x: 300, y: 300 } })
  await page.keyboard.press('Control+v')
  await expect.poll(() => read('boards/other.json')).toContain('The fox runs')
  await page.getByRole('button', { name: 'Discard' }).click()

  await page.evaluate(`
    localStorage['canvas-board:${project.id}:other'] = '{"base":{},"local":{"nodes":"beyond a limit"}}'
    localStorage['canvas-board:${project.id}:other:older-version'] = '{}'
  `)
  await page.reload()
  await page.getByText('but can’t be restored').waitFor()
  await page.getByText('before the project’s files were restored').waitFor()
  expect(await drafts(page)).toHaveLength(2)
})
