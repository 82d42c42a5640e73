import type { Page } from 'playwright-core'
import { LOCAL_DEBUG_ACCESS_TOKEN } from '#shared/core/local-debug.ts'
import type { CommunityGame } from '#shared/publish/community.ts'
import { PAGE } from '../../publish/games.ts'
import { startPublishCloud } from '../../publish/publish-cloud.ts'
import type { Interface } from '../../support/browser.ts'
import { startTestService } from '../../support/test-service.ts'

/** A cloud that lists these games and accepts the interface's debug sign-in, and a service that uses it. */
async function startCommunity(games: CommunityGame[]) {
  const cloud = await startPublishCloud()
  cloud.tokens.add(LOCAL_DEBUG_ACCESS_TOKEN)
  for (const game of games) cloud.games.set(game.id, game)
  const service = await startTestService({ environment: { CLOUD_API_URL: cloud.url } })
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  return { cloud, service }
}

/** The community's list, in a browser that can play the sample games. */
export async function openCommunity(app: Pick<Interface, 'openPage'>, games: CommunityGame[]) {
  const { cloud, service } = await startCommunity(games)
  const { page } = await app.openPage('#/community', {
    service,
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  await page
    .context()
    .route('https://play.example/**', (route) => route.fulfill({ body: PAGE, contentType: 'text/html' }))
  await page.getByRole('article').first().waitFor()
  return { cloud, service, page }
}

export async function goTo(page: Page, hash: string) {
  await page.evaluate((address) => location.assign(address), hash)
}

export function cardTitles(page: Page): Promise<string[]> {
  return page.locator('.community-card h2').allTextContents()
}
