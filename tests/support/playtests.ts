import { createServer, type RequestListener } from 'node:http'
import { onTestFinished } from 'vitest'
import type { PlaytestAction } from '#shared/game/playtest-actions.ts'
import type {
  GameUseRequest,
  GameUseResult,
  GameUseSnapshot,
  PlaytestSnapshot,
} from '#shared/game/playtest.ts'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'
import { DesktopPlaytestDriver } from '../../desktop/game/playtest-driver/index.ts'
import { findBrowser } from '../../desktop/platform/chromium/find-program.ts'
import { ChromiumPartitions } from '../../desktop/platform/chromium/partitions.ts'
import { temporaryFolder } from './temporary-folder.ts'

/** The shell's playtest driver on a real headless browser, and a site with these pages. Both end with the test. */
export async function startPlaytests(pages: Record<string, string | RequestListener>, hangCheckMs?: number) {
  const server = createServer((request, response) => {
    const page = pages[request.url!.split('?')[0]!]
    if (typeof page === 'function') return page(request, response)
    response
      .writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html; charset=utf-8' })
      .end(page)
  })
  const site = await listen(server, 0)
  const setup = {
    executable: findBrowser(process.env)!,
    environment: process.env,
    proxy: { mode: 'direct' as const },
  }
  const partitions = new ChromiumPartitions(setup, await temporaryFolder())
  onTestFinished(() => closeServer(server))
  onTestFinished(() => partitions.close())
  const driver = new DesktopPlaytestDriver({ partitions, hangCheckMs })
  const ask = <Operation extends GameUseRequest['operation']>(
    request: GameUseRequest & { operation: Operation },
    signal?: AbortSignal,
  ) => driver.request(request, signal) as Promise<GameUseResult & { operation: Operation }>
  const snapshot = async (request: GameUseRequest, signal?: AbortSignal) =>
    ((await driver.request(request, signal)) as { snapshot: GameUseSnapshot }).snapshot as PlaytestSnapshot
  return {
    server,
    site,
    partitions,
    driver,
    ask,
    snapshot,
    open: (path = '/', options: { networkControl?: boolean } = {}, signal?: AbortSignal) =>
      snapshot(
        { operation: 'open', target: { runtime: 'web', url: new URL(path, site).href }, ...options },
        signal,
      ),
    act: ({ sessionId }: PlaytestSnapshot, ...actions: PlaytestAction[]) =>
      snapshot({ operation: 'act', sessionId, actions }),
    inspect: ({ sessionId }: PlaytestSnapshot, signal?: AbortSignal) =>
      snapshot({ operation: 'inspect', sessionId }, signal),
  }
}
