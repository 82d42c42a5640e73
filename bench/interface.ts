import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'
import type { Bench } from './run.ts'

/** What a word costs that is added to a long message, in the built interface with its layout. */
const bench: Bench = async () => {
  const outDir = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  await build({ logLevel: 'error', build: { outDir, rolldownOptions: { input: 'renderer/kit.html' } } })
  const server = await preview({ build: { outDir }, preview: { host: '127.0.0.1', port: 0 } })
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium',
    args: ['--no-sandbox'],
  })
  try {
    const page = await browser.newPage()
    await page.goto(new URL('kit.html', server.resolvedUrls!.local[0]).href)
    const result = page.locator('output', { hasText: / ms, / })
    await page.getByRole('button', { name: 'Measure' }).click()
    await result.waitFor()
    await page.getByRole('button', { name: 'Measure' }).click() // the first time also compiles
    const [short, long] = (await result.innerText()).split(', ').map(Number.parseFloat) as [number, number]
    return [
      {
        what: 'A word more in a Markdown message of 100 KB',
        ours: long,
        reference: short,
        referenceName: 'at its start',
      },
    ]
  } finally {
    await browser.close()
    await server.close()
    await rm(outDir, { recursive: true, force: true })
  }
}
export default bench
