import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { ALL_FORMATS, BufferSource, Input } from 'mediabunny'
import { expect, onTestFinished, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'

const app = sharedInterface()

test('a game is played in a frame of its own, in other colours if wanted', async () => {
  const server = createServer((_, response) => response.end('<title>Leap</title><h1>Level 1</h1>'))
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const { page } = await app.openPage('web-game-host.html')
  const load = (address: string) => page.evaluate(`loadGame(${JSON.stringify(address)})`)

  await load(`${url}?brivaltoPlaytest=1`)
  await page.frameLocator('iframe').getByText('Level 1').waitFor()
  expect(page.frames()[1]!.url()).toBe(url)
  const background = () => page.locator('iframe').evaluate((frame) => getComputedStyle(frame).backgroundColor)
  await expect.poll(background).toBe('rgb(255, 255, 255)') // the game sets none
  await expect(load('https://127.0.0.1/')).rejects.toThrow('Play requires a local game server.')
  await expect(load('http://example.com/')).rejects.toThrow('Play requires a local game server.')

  const filter = () => page.locator('iframe').evaluate((frame) => getComputedStyle(frame).filter)
  const swap = '{ colorSpace: "sRGB", matrix: [[0, 1, 0], [1, 0, 0], [0, 0, 1]] }'
  await page.evaluate(`setFilter(${swap})`)
  expect(await filter()).toBe('url("#brivalto-filter")')
  expect(await page.locator('feColorMatrix').getAttribute('values')).toBe(
    '0 1 0 0 0 1 0 0 0 0 0 0 1 0 0 0 0 0 1 0',
  )
  await page.evaluate('setFilter({ colorSpace: "sRGB", matrix: [[5, 0, 0], [0, 1, 0], [0, 0, 1]] })')
  expect([await filter(), await page.locator('svg').count()]).toEqual(['none', 0])
})

test('a recording is handed over whole, and ends once', async () => {
  const { page } = await app.openPage('game-recorder.html')
  const recording = await page.evaluate(`(async () => {
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = 64
    const paint = () => { canvas.getContext('2d').fillRect(0, 0, performance.now() % 64, 64); requestAnimationFrame(paint) }
    paint()
    navigator.mediaDevices.getDisplayMedia = async () => canvas.captureStream(30)
    const pieces = [], ends = []
    const ended = new Promise((resolve) => {
      globalThis.brivaltoRecorder = {
        chunk: async (bytes) => { pieces.push(bytes) },
        finished: (seconds) => { ends.push(seconds); resolve() },
        failed: (message) => { ends.push(message); resolve() },
      }
    })
    const file = await startRecording({ bitrate: 400_000, frameRate: 30, maxEdge: 640 })
    setTimeout(() => void stopRecording(), 1000)
    await ended
    await stopRecording()
    return { file, ends, bytes: [...new Uint8Array(await new Blob(pieces).arrayBuffer())] }
  })()`)
  const { file, ends, bytes } = recording as { file: { extension: string }; ends: number[]; bytes: number[] }
  expect(ends).toEqual([expect.any(Number)])
  expect(ends[0]).toBeGreaterThan(1)

  using video = new Input({ source: new BufferSource(new Uint8Array(bytes)), formats: ALL_FORMATS })
  expect((await video.getFormat()).name.toLowerCase()).toBe(file.extension)
  expect(await video.computeDuration()).toBeCloseTo(ends[0]!, 0)
})
