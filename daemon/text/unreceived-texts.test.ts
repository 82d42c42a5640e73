import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { closeServer, listen } from '../core/http/loopback.ts'
import { UnreceivedTexts } from './unreceived-texts.ts'

test('a text whose page has left waits for the same request, and is written anew after that', async () => {
  const texts = new UnreceivedTexts<string>()
  const written = Promise.withResolvers<string>()
  const write = vi.fn(() => written.promise)
  const asked = Promise.withResolvers<ServerResponse>()
  const server = createServer((_request, response) => {
    asked.resolve(response)
    void texts.answer({ instruction: 'Write' }, response, write).then((text) => response.end(text))
  })
  const address = await listen(server, 0)
  onTestFinished(() => closeServer(server))

  const page = new AbortController()
  const left = fetch(address, { signal: page.signal }).catch(() => 'left')
  const response = await asked.promise
  page.abort()
  await Promise.all([left, once(response, 'close')])
  written.resolve('The fox leaps.')
  await written.promise

  expect(await (await fetch(address)).text()).toBe('The fox leaps.')
  expect(write).toHaveBeenCalledTimes(1)
  await fetch(address)
  expect(write).toHaveBeenCalledTimes(2)
})
