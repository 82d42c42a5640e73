import type { Page } from 'playwright-core'
import { localDate, shiftDate, type UsageStats } from '#shared/models/usage-stats.ts'
import type { Interface } from '../../support/browser.ts'
import type { TestService } from '../../support/test-service.ts'

type PageOptions = NonNullable<Parameters<Interface['openPage']>[1]>

/** The settings page at an address below "#/settings/". */
export async function openSettings(app: Pick<Interface, 'openPage'>, path: string, options: PageOptions) {
  const opened = await app.openPage(`#/settings/${path}`, options)
  await opened.page.locator('.settings-body h1').waitFor()
  return opened
}

export async function goToSettings(page: Page, path: string) {
  await page.evaluate((hash) => location.assign(hash), `#/settings/${path}`)
}

export async function choose(page: Page, select: string, option: string | RegExp) {
  await page.getByRole('combobox', { name: select, exact: true }).click()
  await page.getByRole('option', { name: option }).click()
}

/** Reloads the page inside a desktop shell. `members` is source text; in it, `calls` collects what a test looks at. */
export async function enterDesktop(page: Page, { token }: Pick<TestService, 'token'>, members: string) {
  const runtime = JSON.stringify({ daemonUrl: new URL('/api', page.url()).href, token })
  await page.addInitScript(
    `globalThis.calls = []; globalThis.brivaltoDesktop = { runtime: ${runtime}, ${members} }`,
  )
  await page.reload()
}

/** A year of use that ends today, in `count` rows. */
export function sampleUsage(count = 400): UsageStats {
  const today = localDate(Date.now())
  const models = [
    ['anthropic', 'claude-opus-4-8'],
    ['openai', 'gpt-5.5'],
    ['custom-gone', 'gpt-5.5'],
    ['deepseek', `<b>${'long-'.repeat(40)}</b>`],
  ] as const
  const projects = Array.from({ length: 9 }, (_, at) => ({ id: `p${at}`, name: `Project ${at}` }))
  const rows = Array.from({ length: count }, (_, at) => {
    const [provider, model] = models[at % 7] ?? models[0]
    const size = 1 + ((at * 37) % 23)
    return {
      date: shiftDate(today, -Math.floor(365 * (at / count) ** 2)),
      projectId: `p${at % 9}`,
      provider,
      model,
      input: size * 8000,
      output: size * 900,
      cacheRead: size * 21_000,
      cacheWrite: 0,
      turns: 3,
      durationMs: size * 41_000,
    }
  })
  return {
    rows: rows.toReversed(),
    projects,
    providers: [
      { id: 'openai', name: 'OpenAI' },
      { id: 'anthropic', name: 'Anthropic' },
    ],
  }
}
