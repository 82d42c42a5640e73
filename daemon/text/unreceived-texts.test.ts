import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RequestError } from '../core/http/error-reply.ts'
import { closeServer, listen } from '../core/http/loopback.ts'
import { UnreceivedTexts } from './unreceived-texts.ts'

test('a text whose page has left waits for the same request, and is written anew only if that isn’t a resumed one', async () => {
  const texts = new UnreceivedTexts<string>()
  const written = Promise.withResolvers<string>()
  const write = vi.fn(() => written.promise)
  const asked = Promise.withResolvers<ServerResponse>()
  const server = createServer((request, response) => {
    asked.resolve(response)
    const query = request.url === '/?resume' ? { resume: 'true' as const } : {}
    texts.answer({ params: {}, body: 'Write', query }, response, write).then(
      (text) => response.end(text),
      ({ statusCode }: RequestError) => response.writeHead(statusCode).end(),
    )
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

  const resume = () => fetch(new URL('?resume', address))
  expect(await (await resume()).text()).toBe('The fox leaps.')
  expect((await resume()).status).toBe(410)
  expect(write).toHaveBeenCalledTimes(1)
  await fetch(address)
  expect(write).toHaveBeenCalledTimes(2)
})
