// OpenAI's own interfaces on this computer: responses over HTTP and over a WebSocket, and uploaded files.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer, json } from 'node:stream/consumers'
import { WebSocketServer, type WebSocket } from 'ws'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'
import { responsesAnswer } from './model-endpoint.ts'

/**
 * Requests of both ways go into one list in the order of their arrival, and `way` tells them
 * apart.
 */
export interface ResponsesRequest {
  way: 'http' | 'socket'
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into it freely
  body: any
}

/** Answers one request over the socket in place of the usual answer. */
type SocketStep = (socket: WebSocket) => void

/**
 * The three queues are used up from the front, one entry for each request or handshake. While a
 * queue is empty, the usual answer is given.
 */
export async function startOpenAIEndpoint() {
  const requests: ResponsesRequest[] = []
  const uploads: { id: string; bytes: number; form: FormData }[] = []
  const socketSteps: SocketStep[] = []
  const httpRefusals: { status: number; error: object }[] = []
  const handshakeRefusals: number[] = []

  // Numbers the answer by the requests so far, so the third one says "Answer 3" and has the id
  // "response-3". The request has to be in the list before this is called, and refused ones count
  // too. Replacing in the JSON text changes the id in the first and the last event alike.
  const answer = () => {
    const text = JSON.stringify(responsesAnswer(`Answer ${requests.length}`))
    return JSON.parse(text.replaceAll('response-1', `response-${requests.length}`)) as object[]
  }
  const reply = async (request: IncomingMessage, response: ServerResponse) => {
    const send = (status: number, body: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    if (request.url === '/v1/responses') {
      requests.push({ way: 'http', body: await json(request) })
      const refusal = httpRefusals.shift()
      if (refusal) return send(refusal.status, { error: refusal.error })
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      return response.end(
        answer()
          .map((event) => `data: ${JSON.stringify(event)}\n\n`)
          .join(''),
      )
    }
    if (request.method === 'GET') {
      // Only files that were uploaded here are found, and the address has to match exactly.
      const file = uploads.find(({ id }) => request.url === `/v1/files/${id}`)
      return file ? send(200, { id: file.id, bytes: file.bytes }) : send(404, { error: {} })
    }
    const headers = { 'content-type': request.headers['content-type']! }
    // `Response` does the parsing of the multipart form. It needs the original content type,
    // because that names the boundary between the parts.
    const form = await new Response(new Uint8Array(await buffer(request)), { headers }).formData()
    // The id is made before the file is added, so the first upload is "file-1".
    const file = { id: `file-${uploads.length + 1}`, bytes: (form.get('file') as File).size, form }
    uploads.push(file)
    return send(200, { id: file.id, bytes: file.bytes })
  }

  // Without a server of its own it takes no connection by itself, which leaves the handler below
  // free to refuse a handshake first.
  const sockets = new WebSocketServer({ noServer: true })
  const server = createServer((request, response) => void reply(request, response))
  server.on('upgrade', (request, stream, head) => {
    const refusal = handshakeRefusals.shift()
    // An upgrade comes with a bare stream and no response object, so the refusal is written out as
    // HTTP text.
    if (refusal) return stream.end(`HTTP/1.1 ${refusal} Refused\r\ncontent-length: 0\r\n\r\n`)
    sockets.handleUpgrade(request, stream, head, (socket) =>
      socket.on('message', (data: Buffer) => {
        requests.push({ way: 'socket', body: JSON.parse(data.toString()) })
        const step = socketSteps.shift()
        // The step takes over completely: nothing else is sent for this request, and it may just
        // as well close the socket.
        if (step) return step(socket)
        for (const event of answer()) socket.send(JSON.stringify(event))
      }),
    )
  })
  const { host } = new URL(await listen(server, 0))

  return {
    requests,
    uploads,
    /** The local address that stands for one of OpenAI's. */
    local: (url: string) =>
      url.replace('https://api.openai.com', `http://${host}`).replace('wss://api.openai.com', `ws://${host}`),
    /** What happens to the coming requests over the socket, one each. */
    nextOverSocket: (...steps: SocketStep[]) => void socketSteps.push(...steps),
    refuseHttp: (status: number, error: object) => void httpRefusals.push({ status, error }),
    refuseHandshake: (...statuses: number[]) => void handshakeRefusals.push(...statuses),
    connections: () => sockets.clients.size,
    close: () => {
      // Sockets that are still open would keep the server from closing, so they are cut off first.
      for (const socket of sockets.clients) socket.terminate()
      return closeServer(server)
    },
  }
}
