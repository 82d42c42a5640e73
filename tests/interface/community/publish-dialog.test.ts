import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { LOCAL_DEBUG_ACCESS_TOKEN } from '#shared/core/local-debug.ts'
import {
  addGame,
  builtBy,
  entryNames,
  PAGE,
  publishGame,
  startLocalDebugService,
} from '../../publish/games.ts'
import { CLOUD_TOKEN, startPublishCloud } from '../../publish/publish-cloud.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { solidImage } from '../../support/media/sample-media.ts'
import { isProcessRunning } from '../../support/processes.ts'
import { startTestService } from '../../support/test-service.ts'

const app = sharedInterface('localDebugInterfaceUrl')
const withoutCloud = sharedInterface()

async function choose(page: Page, item: string) {
  await page.getByRole('button', { name: 'Publish', exact: true }).click()
  await page.getByRole('menuitem', { name: item }).click()
}

test('under local debug a game is exported, published with a cover, and played', async () => {
  const service = await startLocalDebugService()
  const { id } = await addGame(service, { 'index.html': PAGE, 'art/sky.png': Buffer.alloc(3_000_000) })
  await service.call('PUT /projects/:projectId/appearance', {
    params: { projectId: id },
    body: { cover: 'template' },
  })
  const { page } = await app.openPage(`#/projects/${id}`, {
    service,
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  const [download] = await Promise.all([page.waitForEvent('download'), choose(page, 'Export web build')])
  expect(await entryNames(await download.path())).toEqual(['art/sky.png', 'index.html'])
  const howToOpen = page.getByText('double-click index.html')
  await howToOpen.waitFor()
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await howToOpen.waitFor({ state: 'detached' })

  await choose(page, 'Publish to the community')
  const dialog = page.getByRole('dialog')
  const publish = dialog.getByRole('button', { name: 'Publish', exact: true })
  await dialog.getByText('2 files · 2.9 MB').waitFor()
  await page.keyboard.press('Control+a')
  await page.keyboard.type(' Leap ')
  await dialog.getByLabel('Description').fill('Jump over the moon.')
  await page.keyboard.press('Escape') // to look at the game
  await choose(page, 'Publish to the community')
  const chooser = dialog.locator('input[type=file]:enabled')
  await chooser.setInputFiles({
    name: 'broken.png',
    mimeType: 'image/png',
    buffer: Buffer.from('no picture'),
  })
  await dialog.getByRole('alert').waitFor()
  await chooser.setInputFiles({
    name: 'cover.png',
    mimeType: 'image/png',
    buffer: await solidImage(2000, 1500, 'teal').png().toBuffer(),
  })
  await dialog.getByText('Not applied').waitFor()
  expect(await publish.isDisabled()).toBe(true)
  await dialog.getByText('Largest files').click()
  expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
  await dialog.getByRole('button', { name: 'Apply cover' }).click()
  await dialog.getByText('The cover is saved.').waitFor()
  expect(await dialog.getByRole('switch', { name: 'Automatic cover' }).isChecked()).toBe(false)

  const sent = Promise.withResolvers<void>()
  await page.route('**/publish', (route) => sent.promise.then(() => route.fallback()))
  await publish.click()
  await dialog.getByRole('button', { name: 'Publishing…' }).waitFor()
  await page.keyboard.press('Escape')
  sent.resolve()
  await dialog.getByRole('heading', { name: 'Your game is published' }).waitFor()
  await dialog.getByAltText('The game’s cover').waitFor()
  await dialog.getByRole('button', { name: 'Copy link' }).click()
  expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
  const [played] = await Promise.all([
    page.context().waitForEvent('page'),
    dialog.getByRole('link', { name: 'Open the game in the browser' }).click(),
  ])
  await played.getByRole('heading', { name: 'Leap' }).waitFor()
  await played.close()

  const [game] = await service.call('GET /community/games', { query: { metrics: 'true' } })
  expect(game).toMatchObject({ title: 'Leap', description: 'Jump over the moon.', stats: { viewCount: 1 } })
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe(game!.playUrl)
  expect(await sharp(await (await fetch(game!.coverUrl!)).bytes()).metadata()).toMatchObject({
    format: 'webp',
    width: 1600,
    height: 1200,
  })

  await dialog.getByRole('button', { name: 'Publish update' }).click()
  await dialog.getByRole('switch', { name: 'Automatic cover' }).click()
  await dialog.getByRole('switch', { checked: true, disabled: false }).waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  await Promise.all([page.waitForEvent('download'), choose(page, 'Export web build')])
  await howToOpen.waitFor()
  const broken = await addGame(service, builtBy('console.error("Level 3 has no exit"); process.exit(1)'))
  await page.goto(page.url().replace(/#.*/, `#/projects/${broken.id}`))
  await howToOpen.waitFor({ state: 'detached' }) // it speaks of the other game
  await choose(page, 'Publish to the community')
  await dialog.getByText('The size is known once the game has been built.').waitFor()
  await publish.click()
  await dialog.getByRole('alert').getByText('Level 3 has no exit').waitFor()
  await dialog.getByRole('button', { name: 'Ask the agent to fix it' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).getByText('Level 3 has no exit').waitFor()

  const routed = await addGame(service, {
    'package.json': { scripts: { build: 'vite build' }, dependencies: { 'react-router': '7' } },
    'src/main.jsx': `import { BrowserRouter } from 'react-router'`,
  })
  await page.goto(page.url().replace(/#.*/, `#/projects/${routed.id}`))
  await choose(page, 'Publish to the community')
  await dialog.getByText('Players would see an empty page').waitFor()
  await dialog.getByRole('button', { name: 'Ask the agent to fix it' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).getByText('HashRouter').waitFor()
})

test('a publication that takes its time is still shown after a reload', async () => {
  const service = await startLocalDebugService()
  const wait = `const { existsSync } = require('node:fs')
    if (existsSync('dist')) return
    const timer = setInterval(() => { if (existsSync('finish')) throw new Error('It broke') }, 50)`
  const { id, workspacePath } = await addGame(service, builtBy(wait))
  const { page } = await app.openPage(`#/projects/${id}`, { service })
  await choose(page, 'Publish to the community')
  await page.getByRole('dialog').getByRole('button', { name: 'Publish', exact: true }).click()
  await expect
    .poll(() => service.call('GET /projects/:projectId/publish/state', { params: { projectId: id } }))
    .toEqual({ publishing: true })

  await page.reload()
  const publishing = page.getByTitle('Publishing…')
  await publishing.waitFor()
  await publishing.click()
  await page.getByRole('menuitem', { name: 'Cancel publishing' }).waitFor()
  await writeFile(join(workspacePath, 'finish'), '')
  await page.getByText('It broke').waitFor()
  await publishing.waitFor({ state: 'detached' })

  await mkdir(join(workspacePath, 'dist'))
  await writeFile(join(workspacePath, 'dist/index.html'), PAGE)
  await publishGame(service, id)
  await page.getByText('The game is published').waitFor()
})

test('an export and a publication are cancelled where they show that they run', async () => {
  const service = await startLocalDebugService()
  const script = 'fs.writeFileSync("pid", `${process.pid}`); setInterval(() => {}, 1000)'
  const { id, workspacePath } = await addGame(service, builtBy(script))
  const pid = async () => Number(await readFile(join(workspacePath, 'pid'), 'utf8').catch(() => 0))
  const { page } = await app.openPage(`#/projects/${id}`, { service })

  await choose(page, 'Export web build')
  await expect.poll(pid).toBeGreaterThan(0)
  const exporting = await pid()
  await page.getByRole('button', { name: /Publish$/ }).click()
  await page.getByRole('menuitem', { name: 'Cancel the export' }).click()
  await choose(page, 'Publish to the community')
  expect(isProcessRunning(exporting)).toBe(false)

  const dialog = page.getByRole('dialog')
  const publish = dialog.getByRole('button', { name: 'Publish', exact: true })
  await publish.click()
  await expect.poll(pid).not.toBe(exporting)
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await publish.waitFor()
  expect(isProcessRunning(await pid())).toBe(false)
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('without a cloud nothing is offered for publishing, and an export says where its rooms are', async () => {
  const service = await startTestService()
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const multiplayer = {
    enabled: true,
    mode: 'turn-based',
    gameId: 'leap',
    deploymentId: 'rooms',
    protocolVersion: 1,
    serverUrl: 'http://127.0.0.1:1',
    authPolicy: 'anonymous',
    roomPolicy: 'invite-or-public',
    maxClients: 2,
    reconnectSeconds: 120,
    adapterId: 'gomoku',
  }
  const { id } = await addGame(service, { 'index.html': PAGE, 'manifest.json': { multiplayer } })
  const { page } = await withoutCloud.openPage(`#/projects/${id}`, { service })
  await page.getByRole('button', { name: 'Publish', exact: true }).click()
  const publish = page.getByRole('menuitem', { name: 'Publish to the community' })
  expect(await publish.isDisabled()).toBe(true)
  expect(await publish.textContent()).toContain('isn’t connected to a community')
  await page.getByRole('menuitem', { name: 'Export web build' }).click()
  await page.getByText('its rooms run here').waitFor()
})

test('a game in the cloud gets its page, and the owner renames it', async () => {
  const cloud = await startPublishCloud()
  const service = await startTestService({ environment: { CLOUD_API_URL: cloud.url } })
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const { id } = await addGame(service)
  const { game } = await publishGame(service, id, { accessToken: CLOUD_TOKEN })
  Object.assign(cloud.games.get(game.id)!, { name: 'g7', pageUrl: 'https://www.games.example/g/g7' })
  cloud.tokens.add(LOCAL_DEBUG_ACCESS_TOKEN) // the interface's only sign-in

  const { page } = await app.openPage(`#/projects/${id}`, { service })
  await choose(page, 'Publish to the community')
  const dialog = page.getByRole('dialog', { name: 'Published game' })
  const rename = dialog.getByRole('button', { name: 'Change the page name' })
  await rename.click()
  await page.keyboard.press('Escape')
  await rename.click()
  const name = dialog.getByRole('textbox', { name: 'Page name' })
  const save = dialog.getByRole('button', { name: 'Save the page name' })
  for (const [typed, message, isBlocked] of [
    ['-x', 'Use 3 to 32 letters', true],
    ['Taken ', 'Another game has this name.', true],
    ['admin', 'This name is free.', false],
  ] as const) {
    await name.fill(typed)
    await dialog.getByText(message).waitFor()
    expect(await save.isDisabled()).toBe(isBlocked)
  }
  await save.click()
  await dialog.getByText('This name is reserved.').waitFor()
  await name.fill('Moon-Leap')
  await name.press('Enter')
  await expect
    .poll(() => dialog.getByRole('textbox', { name: 'Link' }).inputValue())
    .toBe('games.example/g/moon-leap')

  await page.goto(page.url().replace(/#.*/, '#/projects'))
  await page
    .getByRole('main')
    .getByRole('button', { name: /^Actions for/ })
    .click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await page.getByText('stays online and can’t be updated').waitFor()
})
