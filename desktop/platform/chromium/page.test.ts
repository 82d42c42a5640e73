/*
 * Plays the browser's end of the DevTools connection over two streams to check when `load` of a
 * page ends. Commands get an empty result, except `Page.navigate`: around its answer, the empty
 * document reports its load first and the game's document follows.
 */
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import type { Browser } from './browser.ts'
import { Connection } from './connection.ts'
import { ChromiumPage } from './page.ts'

test('a load ends with its own document, not with the empty one before it', async () => {
  const [output, input] = [new PassThrough(), new PassThrough()]
  const send = (message: object) => input.write(`${JSON.stringify({ sessionId: 'session', ...message })}\0`)
  const showDocument = (loaderId: string, url: string) => {
    send({ method: 'Page.frameNavigated', params: { frame: { id: 'page', loaderId, url } } })
    send({ method: 'Page.loadEventFired', params: {} })
  }
  output.on('data', (message: Buffer) => {
    // The last character is the NUL that ends a message, which `JSON.parse` would refuse.
    const { id, method, params } = JSON.parse(message.toString().slice(0, -1))
    if (method !== 'Page.navigate') return send({ id, result: {} })
    showDocument('empty', 'about:blank')
    send({ id, result: { loaderId: 'game' } })
    // Comes a turn later, so a load that ended with the empty document would show in the URL.
    setImmediate(() => showDocument('game', params.url))
  })
  const browser = { connection: new Connection(output, input) } as Browser
  const page = new ChromiumPage(browser, 'session', { targetId: 'page', url: '' } as never)
  await page.load('http://127.0.0.1/game')
  expect(page.url).toBe('http://127.0.0.1/game')
})
