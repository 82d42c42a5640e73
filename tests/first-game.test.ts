import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, inject, onTestFinished, test } from 'vitest'
import { startApplication, startDisplay } from './support/desktop.ts'
import './support/vitest/interface-server.ts'
import { launchChromium } from './support/launch-chromium.ts'
import { startScriptedModelServer } from './support/scripted-model-server.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

const GAME = `<!doctype html><title>Stars</title><h1 id="score">0 stars</h1>
  <script>addEventListener('click', () => (score.textContent = '1 star'))</script>`

test(
  'a person comes from the first start to a game that plays in the window, and finds it again in a plain tab',
  { timeout: 180_000 },
  async () => {
    const models = await startScriptedModelServer({
      aside: '{"name":"Star Catcher"}',
    })
    onTestFinished(() => models.close())
    const dataDirectory = await temporaryFolder()
    await fetch(inject('interfaceUrl')) // waits for the run's one build
    using display = await startDisplay()
    await using first = await startApplication(dataDirectory, display)
    const page = await first.window()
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
    await page.locator('.turn').getByText('Click to catch a star.').waitFor()
    const game = page.frameLocator('iframe')
    await game.getByText('0 stars').click()
    await game.getByText('1 star', { exact: true }).waitFor()
    await page.locator('.project-thumb img').first().waitFor() // the sidebar has its picture at once

    await page.getByRole('button', { name: 'Undo', exact: true }).click()
    await page.getByRole('button', { name: /Reapply/ }).click()
    await game.getByText('0 stars').waitFor()

    const address = new URL(page.url()).hash
    first.shell.kill('SIGINT')
    expect(await first.exited).toBe(0)
    expect(existsSync(join(dataDirectory, 'cache', 'mcp-adapter'))).toBe(false) // nobody needed the MCP adapter

    await using second = await startApplication(dataDirectory)
    const url = await second.printed(/open at (\S+)\n/)
    await using browser = await launchChromium()
    const context = await browser.newContext()
    const tab = await context.newPage()
    await tab.goto(url)
    await tab.getByText('Star Catcher').first().waitFor()
    // A browser has few connections for all its windows: their event streams must leave some to the others.
    for (const shown of [tab, await context.newPage(), await context.newPage()]) {
      await shown.goto(new URL(address, url).href)
      await shown.getByText('Click to catch a star.').waitFor()
    }
    expect(await context.cookies()).toEqual([])
    expect(await second.log('main')).not.toContain(url.split('=')[1])
  },
)

async function connectModels(page: Page, baseUrl: string) {
  await page.getByRole('button', { name: 'Custom' }).click()
  await page.getByLabel('Display name').fill('My models')
  await page.getByLabel('Base URL').fill(baseUrl)
  await page.getByLabel('API key', { exact: true }).last().fill('key')
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.getByText('scripted', { exact: true }).click()
  await page.getByRole('button', { name: 'Add 1 model' }).click()
}
