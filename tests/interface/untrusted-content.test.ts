/*
 * Shows content from a project or an agent's answer in a real browser and checks what it may reach
 * and hold up. Some tests send a message and look at the scripted answer, others open the Assets
 * panel on prepared files. Where nothing may be requested, a counter of requests is set up first
 * and read only after the content has visibly been drawn.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'
import { makeGlb, withGlbJson } from '../support/media/glb.ts'
import { openProjectWindow, showPanel } from '../support/project-window.ts'

const app = sharedInterface()

/**
 * The text is scripted as the agent's only step, so whatever is typed, the window answers with it.
 * Returns without waiting for the answer; callers wait for what they need.
 */
async function showAnswer(text: string, files?: Record<string, string>) {
  const { page, prompt } = await openProjectWindow(app, { files, steps: [{ text }] })
  await prompt.click()
  await page.keyboard.type('Show me')
  await page.keyboard.press('Enter')
  return page
}

test("a project's SVG shows, and opened as a page it is not in the interface's origin", async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"><script>ran = 1</script></svg>'
  const page = await showAnswer('![Hero](hero.svg)', { 'hero.svg': svg })
  const picture = page.getByRole('img', { name: 'Hero' })
  // The natural width stays 0 until the picture has loaded, so 20 shows that the SVG itself was
  // drawn.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(20)

  const opened = await page.context().newPage()
  await opened.goto((await picture.getAttribute('src'))!)
  // In an `img` the SVG's script does not run, but in a tab of its own it could. An opaque origin
  // reads as the string `null` and shares no storage with the interface.
  expect(await opened.evaluate('origin')).toBe('null')
})

test('a remote picture names its host and loads on a click', async () => {
  const page = await showAnswer('![Map](https://pictures.example/map.svg?secret=1)')
  const requests: string[] = []
  await page.route('https://pictures.example/**', (route) => {
    requests.push(route.request().url())
    return route.fulfill({ contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' })
  })
  const load = page.getByRole('button', { name: 'Load picture from pictures.example' })
  await load.waitFor()
  // The button is on the screen by now, so the answer is drawn and an early request would have
  // been recorded.
  expect(requests).toEqual([])
  await load.click()
  await expect.poll(() => requests).toEqual(['https://pictures.example/map.svg?secret=1'])
})

test('code that takes too long to colour stays plain, and the next block is coloured', async () => {
  const page = await showAnswer(
    `\`\`\`js\n${'a'.repeat(300_000)}\n\`\`\`\n\n\`\`\`js\nconst lives = 3\n\`\`\``,
  )
  // The first block is 300,000 times the letter a and holds no keyword, so this can only match in
  // the second one.
  await page.locator('.code-keyword', { hasText: 'const' }).waitFor()
})

test('a 3D model asks no other server for its textures', async () => {
  const requests: (string | undefined)[] = []
  // Port 0 takes any free port. Requests are recorded and never answered, which is why the open
  // connections have to be closed by force at the end.
  const elsewhere = createServer(({ url }) => void requests.push(url)).listen(0, '127.0.0.1')
  await once(elsewhere, 'listening')
  onTestFinished(() => elsewhere.close().closeAllConnections())
  const { port } = elsewhere.address() as AddressInfo
  // Links the whole chain, from primitive to material 0, texture 0 and image 0, so that the model
  // really uses the remote address.
  const model = withGlbJson(await makeGlb(), (json) => {
    json.images = [{ uri: `http://127.0.0.1:${port}/?secret` }]
    json.textures = [{ source: 0 }]
    json.materials = [{ pbrMetallicRoughness: { baseColorTexture: { index: 0 } } }]
    json.meshes![0]!.primitives[0]!.material = 0
  })
  const { page } = await openProjectWindow(app, { files: { 'assets/model.glb': model } })
  await showPanel(page, 'Assets')
  // Once the thumbnail exists the model has been loaded and drawn, and only then does an empty
  // list mean something.
  await page.locator('.model-thumbnail > img').waitFor()
  expect(requests).toEqual([])
})

test('an SVG that takes minutes to draw holds up neither the window nor the next picture', async () => {
  const svg = (content: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 5000 5000">${content}</svg>`
  // Each curve is over 7,000 units long, and a dash with its gap takes 0.02, which makes more than
  // 350,000 dashes a curve and over 175 million for 500 curves.
  const dashes = '<path d="M0 0C5000 0 0 5000 5000 5000"/>'.repeat(500)
  const { page } = await openProjectWindow(app, {
    files: {
      'assets/slow.svg': svg(`<g fill="none" stroke="red" stroke-dasharray=".01">${dashes}</g>`),
      'assets/hero.svg': svg('<rect width="9" height="9"/>'),
    },
  })
  await showPanel(page, 'Assets')
  const tile = (name: string) => page.getByRole('button', { name }).first()
  await tile('hero.svg').locator('img').waitFor()
  // Only the tile is awaited, not its picture. The screenshot then needs a fresh frame from the
  // window, which a blocked page could not give.
  await tile('slow.svg').waitFor()
  await page.screenshot()
})
