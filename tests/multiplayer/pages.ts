import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest'
import type { Room } from '../../packages/game-sdk/src/protocol.ts'
import { launchChromium } from '../support/launch-chromium.ts'

export interface Snapshot {
  connection: string
  playerId: string
  room?: Room
  state?: Record<string, unknown>
  playerStates: Record<string, unknown>
  shared: Record<string, { x: number; y: number }>
  directPeers: string[]
}

/** One Chromium for a file. Returns the function that opens a page as a player of its own, who may throw nothing. */
export function sharedBrowser() {
  let browser: Browser
  beforeAll(async () => {
    browser = await launchChromium({
      // Data channels then open on a machine that has only a loopback interface and no multicast.
      args: ['--allow-loopback-in-peer-connection'],
      disabledFeatures: ['WebRtcHideLocalIpsWithMdns'],
    })
  })
  afterAll(() => browser.close())

  return async (url: string, prepare?: (page: Page) => Promise<unknown>) => {
    const page = await (await browser.newContext()).newPage()
    const errors: Error[] = []
    page.on('pageerror', (error) => errors.push(error))
    onTestFinished(async () => {
      await page.context().close()
      expect(errors).toEqual([])
    })
    await prepare?.(page)
    await page.goto(url)
    return page
  }
}

export const PLAYTEST = '?brivaltoPlaytest=1'

export function snapshot(page: Page) {
  return page.evaluate<Snapshot | undefined>('globalThis.__BRIVALTO_PLAYTEST__?.snapshot().multiplayer')
}

export function press(page: Page | ReturnType<Page['frameLocator']>, name: string) {
  return page.getByRole('button', { name, exact: true }).click()
}

/** Clicks a button of the lobby example once its script runs. */
export async function pressInLobby(page: Page, name: string) {
  await page.getByText('Press Play.').waitFor()
  await press(page, name)
}

/** A page's own way to the game service, which a test can cut. */
export async function startCable(serviceUrl: string) {
  const sockets = new Set<Socket>()
  let isCut = false
  const server = createServer((near) => {
    if (isCut) return void near.destroy()
    const far = connect(Number(new URL(serviceUrl).port), '127.0.0.1')
    near.pipe(far).pipe(near)
    for (const socket of [near, far]) sockets.add(socket.on('error', () => {}))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const cut = () => {
    isCut = true
    for (const socket of sockets) socket.destroy()
  }
  onTestFinished(() => {
    cut()
    server.close()
  })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    cut,
    mend: () => (isCut = false),
    plugInto: (page: Page) =>
      page.route('**/manifest.json', async (route) => {
        const response = await route.fetch()
        await route.fulfill({ response, body: (await response.text()).replaceAll(serviceUrl, url) })
      }),
  }
}
