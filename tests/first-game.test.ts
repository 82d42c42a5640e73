import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { onTestFinished, test } from 'vitest'
import { startScriptedModelServer } from './support/scripted-model-server.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { logShownOnFailure, testEnvironment } from './support/test-service.ts'

const START = fileURLToPath(new URL('../scripts/start.ts', import.meta.url))
const GAME = `<!doctype html><title>Stars</title><h1 id="score">0 stars</h1>
  <script>addEventListener('click', () => (score.textContent = '1 star'))</script>`

test(
  'a person comes from the first start to a game that plays, and finds it again',
  { timeout: 180_000 },
  async () => {
    const models = await startScriptedModelServer({
      aside: '{"name":"Star Catcher"}',
    })
    onTestFinished(() => models.close())
    const dataDirectory = await temporaryFolder()
    const browser = await chromium.launch({
      executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium',
    })
    onTestFinished(() => browser.close())

    const first = await startApplication(dataDirectory)
    const context = await browser.newContext({ reducedMotion: 'reduce' })
    const page = await context.newPage()
    await page.goto(first.url)
    await page.getByRole('button', { name: 'Continue' }).click()
    await connectModels(page, models.baseUrl)
    await page.getByRole('button', { name: 'Start making' }).click()

    models.reply(
      { text: 'A field of stars.', calls: [{ name: 'write', args: { path: 'index.html', content: GAME } }] },
      { text: 'Click to catch a star.' },
    )
    await page.getByRole('button', { name: /Web game/ }).click()
    await page.getByRole('textbox').fill('Catch the stars')
    await page.keyboard.press('Enter')
    await page.getByText('Click to catch a star.').waitFor()
    const game = page.frameLocator('iframe')
    await game.getByText('0 stars').click()
    await game.getByText('1 star', { exact: true }).waitFor()

    await page.getByRole('button', { name: 'Undo', exact: true }).click()
    await page.getByRole('button', { name: /Reapply/ }).click()
    await game.getByText('0 stars').waitFor()

    const address = new URL(page.url()).hash
    await first.stop()
    const second = await startApplication(dataDirectory)
    await page.goto(second.url)
    // A browser has few connections for all its windows: their event streams must leave some to the others.
    for (const shown of [page, await context.newPage(), await context.newPage()]) {
      await shown.goto(new URL(address, second.url).href)
      await shown.getByText('Click to catch a star.').waitFor()
    }
    await second.stop()
  },
)

/** What `npm start` runs, until it says where the application is. */
async function startApplication(dataDirectory: string) {
  const application = spawn(process.execPath, [START], {
    env: testEnvironment({ CI: 'true', BRIVALTO_DATA_DIR: dataDirectory }),
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const log = logShownOnFailure().stream()
  application.stderr.on('data', (chunk: Buffer) => log.write(chunk))
  const stop = async () => {
    if (application.exitCode !== null) return
    application.kill('SIGTERM')
    await once(application, 'close')
  }
  onTestFinished(stop)
  let output = ''
  for await (const text of application.stdout.setEncoding('utf8').iterator({ destroyOnReturn: false })) {
    output += text
    const url = /open at (\S+)/.exec(output)?.[1]
    if (url) return { url, stop }
  }
  throw new Error(`The application ended before it was open.\n${output}`)
}

async function connectModels(page: Page, baseUrl: string) {
  await page.getByRole('button', { name: 'Custom' }).click()
  await page.getByLabel('Display name').fill('My models')
  await page.getByLabel('Base URL').fill(baseUrl)
  await page.getByLabel('API key', { exact: true }).last().fill('key')
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.getByText('scripted', { exact: true }).click()
  await page.getByRole('button', { name: 'Add 1 model' }).click()
}
