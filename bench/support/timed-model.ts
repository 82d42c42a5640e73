// A model server process. It puts a timestamp into every text delta and measures how late each arrives on the service's
// event streams. The prompt "Make a 3D model" gets a tool call instead.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

const PIECES = 200
const PIECE_INTERVAL = 10

const now = () => performance.timeOrigin + performance.now()

const server = createServer((request, response) => void answer(request, response))

async function answer(request: IncomingMessage, response: ServerResponse) {
  // The service also asks servers of local models for their limits.
  if (!request.url!.endsWith('/chat/completions')) return response.writeHead(404).end()
  const { tools, messages } = (await json(request)) as { tools?: unknown[]; messages: unknown[] }
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  const send = (choice: object) =>
    response.write(
      `data: ${JSON.stringify({ id: 'a', object: 'chat.completion.chunk', choices: [choice] })}\n\n`,
    )
  if (tools?.length && JSON.stringify(messages.at(-1)).includes('Make a 3D model')) {
    const call = { name: 'generate_3d_asset', arguments: '{"imagePath":"fox.png"}' }
    const delta = { tool_calls: [{ index: 0, id: 'call', type: 'function', function: call }] }
    send({ index: 0, delta, finish_reason: 'tool_calls' })
    return response.end('data: [DONE]\n\n')
  }
  // A request without tools is the title request.
  for (let piece = 0; piece < (tools?.length ? PIECES : 1); piece++) {
    send({ index: 0, delta: { content: `${now().toFixed(2)} ` }, finish_reason: null })
    await delay(PIECE_INTERVAL)
  }
  send({ index: 0, delta: {}, finish_reason: 'stop' })
  response.end('data: [DONE]\n\n')
}
server.listen(0, '127.0.0.1', () => {
  process.send?.({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1` })
})

interface Follow {
  streams: string[]
  token: string
}

process.once('message', ({ streams, token }: Follow) => void follow(streams, token))
process.once('disconnect', () => process.exit())

/** Reports the delay of every delta after each finished turn. */
async function follow(streams: string[], token: string) {
  const headers = { authorization: `Bearer ${token}` }
  const responses = await Promise.all(streams.map((url) => fetch(url, { headers })))
  process.send?.({ following: responses.every(({ ok }) => ok) })
  await Promise.all(responses.map(listen))
}

async function listen({ body }: Response) {
  let delays: number[] = []
  let rest = ''
  for await (const chunk of body!.pipeThrough(new TextDecoderStream())) {
    const frames = (rest + chunk).split('\n\n')
    rest = frames.pop() ?? ''
    for (const frame of frames) {
      const delta = /"delta":"([\d.]+) "/.exec(frame)?.[1]
      if (delta) delays.push(now() - Number(delta))
      if (!frame.includes('"agent.completed"')) continue
      process.send?.({ delays })
      delays = []
    }
  }
}
