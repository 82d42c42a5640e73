/*
 * Lets a test take a service's event stream one frame at a time. Reading goes on in the background
 * and fills a queue, from whose front `next` takes, so frames that arrive between two calls are
 * kept.
 */
import { expect } from 'vitest'
import { eventDataText, readEventStream } from '../../renderer/client/event-stream.ts'
import type { TestService } from './test-service.ts'

/** Reads a stream frame by frame; each call waits for the next one. */
export async function follow(service: TestService, path: string, headers?: Record<string, string>) {
  const response = await service.request(path, { headers })
  expect([response.status, response.headers.get('content-type')]).toEqual([200, 'text/event-stream'])
  const frames: string[] = []
  let arrived = Promise.withResolvers<void>()
  const add = (frame: string) => {
    frames.push(frame)
    // A promise resolves only once, so this wakes whoever waits now, and a new promise then takes
    // its place for the next frame.
    arrived.resolve()
    arrived = Promise.withResolvers()
  }
  // A failed read counts as an ordinary end: `next` reports both in the same way.
  const end = readEventStream(response.body!, add, new AbortController().signal).catch(() => {})
  return {
    headers: response.headers,
    async next<Data = unknown>() {
      while (frames.length === 0) {
        // If the stream ends with frames still queued, the loop goes on and they are handed out
        // first.
        const isOpen = await Promise.race([
          arrived.promise.then(() => true),
          end.then(() => frames.length > 0),
        ])
        if (!isOpen) throw new Error('The stream ended')
      }
      const frame = frames.shift()!
      const text = eventDataText(frame)
      return { frame, data: (text ? JSON.parse(text) : undefined) as Data }
    },
  }
}
