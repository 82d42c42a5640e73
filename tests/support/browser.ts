import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import {
  type BrowserContext,
  type BrowserContextOptions,
  type ConsoleMessage,
  type Frame,
  type Page,
} from 'playwright-core'
import { afterAll, beforeAll, inject } from 'vitest'
import { launchChromium } from './launch-chromium.ts'
import './vitest/interface-server.ts'
import type { TestService } from './test-service.ts'

interface PageOptions extends BrowserContextOptions {
  /** Answers the page's requests. */
  service?: Pick<TestService, 'url' | 'token'>
}

export type Interface = Awaited<ReturnType<typeof openInterface>>

/** The interface in one browser, for all tests of a file. */
export function sharedInterface(
  build: 'interfaceUrl' | 'localDebugInterfaceUrl' = 'interfaceUrl',
): Pick<Interface, 'openPage'> {
  let app: Interface
  beforeAll(async () => {
    app = await openInterface(inject(build))
  })
  afterAll(() => app[Symbol.asyncDispose]())
  return { openPage: (path, options) => app.openPage(path, options) }
}

/** The built interface, and Chromium to look at it. Close it with `await using`. Outside a test run it needs the address. */
export async function openInterface(url = inject('interfaceUrl')) {
  const built = await fetch(url) // waits for the build
  if (!built.ok) throw new Error(await built.text())
  const browser = await launchChromium()
  let context: BrowserContext | undefined
  return {
    /** A page of the interface, in place of the one before it. What it reports as an error, `errors` holds. */
    async openPage(path: string, { service, ...options }: PageOptions = {}) {
      await context?.close()
      context = await browser.newContext({
        viewport: { width: 1440, height: 900 },
        reducedMotion: 'reduce',
        ...options,
      })
      if (service) await passRequestsTo(context, service)
      const page = await context.newPage()
      const errors: string[] = []
      page.on('pageerror', (error) => errors.push(String(error)))
      page.on('console', (message) => isError(message) && errors.push(message.text()))
      await page.goto(new URL(path, url).href)
      return { page, errors }
    },
    async [Symbol.asyncDispose]() {
      await browser.close()
    },
  }
}

/** Home asks for the community's games, and Chromium logs the 502 of a service that has no cloud. */
function isError(message: ConsoleMessage) {
  const isWithoutCloud =
    message.text().includes('502') && message.location().url.includes('/community/games?')
  return message.type() === 'error' && !isWithoutCloud
}

/** As the development server does. The service of the latest call answers. */
export function passRequestsTo(context: BrowserContext, { url, token }: Pick<TestService, 'url' | 'token'>) {
  return context.route('**/api/**', (route) => {
    const { pathname, search } = new URL(route.request().url())
    const headers = { ...route.request().headers(), authorization: `Bearer ${token}` }
    return route.continue({ url: url + pathname.replace('/api', '') + search, headers })
  })
}

const axeSource = readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** The accessibility violations inside an element, each as its rule and markup. */
export async function accessibilityProblems(page: Page | Frame, within = 'html'): Promise<string[]> {
  if (!(await page.evaluate('"axe" in globalThis'))) await page.evaluate(await axeSource)
  const rules = { 'label-content-name-mismatch': { enabled: true } }
  const parameters = [within, { rules }].map((parameter) => JSON.stringify(parameter))
  const { violations } = await page.evaluate<AxeResults>(`axe.run(${parameters.join()})`)
  return violations
    .flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html}`))
    .filter((problem) => !NAMED_BY_CHOICE.test(problem))
}

/** A control that shows its value is named by what it chooses: "Model", not "Opus". */
const NAMED_BY_CHOICE = /^label-content-name-mismatch: <[^>]*aria-haspopup/

/** The elements that overflow the window horizontally. */
export function overflowingElements(page: Page | Frame): Promise<string[]> {
  return page.evaluate(`
    document.documentElement.scrollWidth <= innerWidth ? [] : [...document.querySelectorAll('body *')]
      .filter((element) => element.getBoundingClientRect().right > innerWidth)
      .map((element) => element.outerHTML.slice(0, 120))
  `)
}
