import { symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { addGame, publishGame, startLocalDebugService, unzip } from '../publish/games.ts'
import { launchChromium } from '../support/launch-chromium.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

/** With a helper for its addresses, as games have that were made for a folder. */
const GAME = `
import './fox.css'
const asset = (path) => '.' + path
const art = { fox: '/art/fox.svg' }
let level = 0
async function play() {
  const { name, picture = art.fox } = await (await fetch(asset(\`/levels/\${++level}.json\`))).json()
  document.body.innerHTML = \`<h1>\${name}</h1>\`
  document.body.append(Object.assign(new Image(), { src: picture }))
}
addEventListener('keydown', play)
play()`

async function openPage(): Promise<Page> {
  const browser = await launchChromium()
  onTestFinished(() => browser.close())
  return browser.newPage()
}

test('a Vite game that loads files of public/ from the root is published, and played in its folder', async () => {
  const service = await startLocalDebugService()
  const { id, workspacePath } = await addGame(service, {
    'package.json': { type: 'module', scripts: { build: 'vite build' } },
    'index.html': '<!doctype html><script type="module" src="/src/main.js"></script>',
    'src/main.js': GAME,
    'src/fox.css': 'h1 { background: url(/art/fox.svg) }',
    'public/levels/1.json': { name: 'Forest', picture: '/art/fox.svg' },
    'public/levels/2.json': { name: 'Cave' },
    'public/art/fox.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  })
  await symlink(join(import.meta.dirname, '../../node_modules'), join(workspacePath, 'node_modules'))
  const { game } = await publishGame(service, id)

  const page = await openPage()
  const missing: string[] = []
  page.on('response', (response) => response.ok() || missing.push(response.url()))
  await page.goto(game.playUrl)
  await page.getByRole('heading', { name: 'Forest' }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Cave' }).waitFor()
  await page.waitForFunction('document.images[0]?.naturalWidth === 9')
  expect(missing).toEqual([])
})

test('the exported examples run from a folder, without a server', async () => {
  const service = await startLocalDebugService()
  const page = await openPage()
  const examples = await service.call('GET /examples')
  expect(examples).not.toEqual([])
  for (const { id: exampleId } of examples) {
    const { id } = await service.call('POST /projects', { body: { exampleId } })
    const folder = await temporaryFolder()
    const archive = join(folder, 'game.zip')
    await writeFile(
      archive,
      await (await service.request(`/projects/${id}/build`, { method: 'POST' })).bytes(),
    )
    await unzip(archive, '-d', folder)

    await page.goto(pathToFileURL(join(folder, 'index.html')).href)
    // Its script has planted the garden, or has fitted the picture to the window.
    await page.waitForFunction(
      `document.querySelector('.bed') || document.querySelector('canvas').width > 300`,
    )
    const contents = await service.call('GET /projects/:projectId/publish/contents', {
      params: { projectId: id },
    })
    expect(contents.opensFromFolder).toBe(true)
  }
})
