import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { addGame, publishGame, startLocalDebugService } from '../publish/games.ts'
import { launchChromium } from '../support/launch-chromium.ts'

const GAME = `
import './fox.css'
const art = { fox: '/art/fox.svg' }
let level = 0
async function play() {
  const { name, picture = art.fox } = await (await fetch(\`/levels/\${++level}.json\`)).json()
  document.body.innerHTML = \`<h1>\${name}</h1>\`
  document.body.append(Object.assign(new Image(), { src: picture }))
}
addEventListener('keydown', play)
play()`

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

  const browser = await launchChromium()
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  const missing: string[] = []
  page.on('response', (response) => response.ok() || missing.push(response.url()))
  await page.goto(game.playUrl)
  await page.getByRole('heading', { name: 'Forest' }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Cave' }).waitFor()
  await page.waitForFunction('document.images[0]?.naturalWidth === 9')
  expect(missing).toEqual([])
})
