import type { Page } from 'playwright-core'
import { openInterface } from '../../tests/support/browser.ts'
import serveInterface from '../../tests/support/vitest/interface-server.ts'

/** The built interface for a bench. Close it with `await using`. */
export async function openBuiltInterface() {
  let url = ''
  const close = await serveInterface({
    provide: (build, address) => {
      if (build === 'interfaceUrl') url = address
    },
  })
  const app = await openInterface(url)
  return {
    openPage: (...page: Parameters<typeof app.openPage>) => app.openPage(...page),
    async [Symbol.asyncDispose]() {
      await app[Symbol.asyncDispose]()
      await close()
    },
  }
}

/** The size of the scripts loaded so far that contain `marker`: a class name or text key of the code in question. */
export async function loadedKilobytes(page: Page, marker: RegExp) {
  const urls = await page.evaluate<string[]>(
    `performance.getEntriesByType('resource').map(({ name }) => name)`,
  )
  const scripts = await Promise.all(
    urls.filter((url) => url.endsWith('.js')).map(async (url) => (await fetch(url)).text()),
  )
  return scripts.filter((script) => marker.test(script)).join('').length / 1000
}
