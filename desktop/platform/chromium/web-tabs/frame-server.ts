import { randomUUID } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import { closeServer, listen } from '../../../../daemon/core/http/loopback.ts'

/** The newest picture of one tab, for an interface that asks again as soon as it has one. */
export class FrameFeed {
  /** Secret: whoever knows it sees the page. */
  readonly path = `/${randomUUID()}`
  #jpeg = ''
  #number = 0
  #waiting = new Set<ServerResponse>()

  /** In base64. */
  publish(jpeg: string) {
    this.#jpeg = jpeg
    this.#number++
    for (const response of this.#waiting) this.#send(response)
    this.#waiting.clear()
  }

  /** Answers once the newest frame is another than number `after`. */
  serve(response: ServerResponse, after: number) {
    if (after !== this.#number) return this.#send(response)
    this.#waiting.add(response.once('close', () => this.#waiting.delete(response)))
  }

  #send(response: ServerResponse) {
    const headers = {
      'content-type': 'image/jpeg',
      'cache-control': 'no-store',
      'access-control-allow-origin': '*',
      'access-control-expose-headers': 'x-frame',
      'x-frame': this.#number,
    }
    response.writeHead(200, headers).end(Buffer.from(this.#jpeg, 'base64'))
  }
}

/** Frames bypass the bridge: a browser reads its debugging pipe at about 5 MB a second, which is six frames of text. */
export async function startFrameServer(feeds: () => FrameFeed[]) {
  const server = createServer(({ url = '' }, response) => {
    const [path, after] = url.split('?after=')
    const feed = feeds().find((each) => each.path === path)
    if (feed) feed.serve(response, Number(after))
    else response.writeHead(404).end()
  })
  return { origin: await listen(server, 0), close: () => closeServer(server) }
}
