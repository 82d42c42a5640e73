import { expect, test } from 'vitest'
import { keepingKeys } from './keeping-keys.ts'

const headers = { authorization: 'Bearer secret-key' }

function answer(chunks: Iterable<string>) {
  const body = ReadableStream.from(chunks).pipeThrough(new TextEncoderStream())
  const request = async () => new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  return keepingKeys(request)('http://provider.test', { headers })
}

test('a stream keeps its text, but for the key that it repeats', async () => {
  const response = await answer(['data: "é', '"\n\nda', 'ta: Wrong key: sec', 'ret-key\r', '\n\r\nend'])
  expect(await response.text()).toBe('data: "é"\n\ndata: Wrong key: [redacted]\r\n\r\nend')
})

test('a line that never ends is given up', async () => {
  function* endless() {
    for (;;) yield 'x'.repeat(1024 * 1024)
  }
  await expect((await answer(endless())).text()).rejects.toThrow('The provider sent a line of over 32 MiB')
})
