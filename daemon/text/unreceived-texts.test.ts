import { expect, onTestFinished, test, vi } from 'vitest'
import type { Unfinished, WrittenText } from '#shared/canvas/text-api.ts'
import { UnreceivedTexts } from './unreceived-texts.ts'

const FOX = { text: 'The fox leaps.', model: { provider: 'acme', id: 'writer' } }

/** A text whose model hasn't answered yet. */
async function orderText() {
  const texts = new UnreceivedTexts()
  const { promise, resolve } = Promise.withResolvers<WrittenText>()
  const write = vi.fn((_signal: AbortSignal) => promise)
  const order = (resume?: 'true') =>
    texts.order({ routeOptions: {}, params: {}, body: 'Write', query: { resume } }, write)
  await expect(order('true')).rejects.toMatchObject({ statusCode: 410 })
  const { id } = (await order()) as Unfinished
  return { texts, id, order, write, signal: write.mock.lastCall![0], finish: () => resolve(FOX) }
}

test('the same request gets a text that no page has received, and writes it anew only if it isn’t a resumed one', async () => {
  const { texts, id, order, write, finish } = await orderText()
  expect(await order()).toEqual({ status: 'writing', id })
  finish()
  expect(await order('true')).toEqual(FOX)
  expect(await texts.receive(id)).toEqual(FOX) // in another window
  expect(write).toHaveBeenCalledTimes(1)
  await order()
  expect(write).toHaveBeenCalledTimes(2)
})

test('the request to the model ends with a stop, and when no page has asked for long', async () => {
  const stopped = await orderText()
  stopped.texts.stop(stopped.id)
  expect(stopped.signal.aborted).toBe(true)
  await expect(stopped.texts.receive(stopped.id)).rejects.toMatchObject({ statusCode: 410 })

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const left = await orderText()
  await vi.advanceTimersByTimeAsync(9 * 60_000)
  await left.order('true')
  await vi.advanceTimersByTimeAsync(9 * 60_000)
  expect(left.signal.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(left.signal.aborted).toBe(true)
})
