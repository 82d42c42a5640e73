// A model in a process of its own: it writes the time into every piece of its answers, and reads how late each one
// arrives at the service's event stream.
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'

const PIECES = 200
const PIECE_INTERVAL = 10

const now = () => performance.timeOrigin + performance.now()

const server = createServer((request, response) => {
  request.resume()
  void tellTheTime(response)
})

async function tellTheTime(response: ServerResponse) {
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  const send = (choice: object) =>
    response.write(
      `data: ${JSON.stringify({ id: 'a', object: 'chat.completion.chunk', choices: [choice] })}\n\n`,
    )
  for (let piece = 0; piece < PIECES; piece++) {
    send({ index: 0, delta: { content: `${now().toFixed(2)} ` }, finish_reason: null })
    await delay(PIECE_INTERVAL)
  }
  send({ index: 0, delta: {}, finish_reason: 'stop' })
  response.end('data: [DONE]\n\n')
}
server.listen(0, '127.0.0.1', () => {
  process.send?.({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1` })
})

process.on('message', ({ events, answers }: { events: string; answers: number }) => {
  void listen(events, answers).then((delays) => process.send?.({ delays }))
})

/** How many milliseconds each piece took, until all answers are complete. */
async function listen(url: string, answers: number): Promise<number[]> {
  const delays: number[] = []
  const response = await fetch(url)
  process.send?.({ listening: true })
  let rest = ''
  let completed = 0
  for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
    const frames = (rest + chunk).split('\n\n')
    rest = frames.pop() ?? ''
    for (const frame of frames) {
      const delta = /"delta":"([\d.]+) "/.exec(frame)?.[1]
      if (delta) delays.push(now() - Number(delta))
      if (frame.includes('"agent.completed"') && ++completed === answers) return delays
    }
  }
  return delays
}
