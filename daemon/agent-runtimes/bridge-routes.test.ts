import Type from 'typebox'
import { expect, onTestFinished, test, vi } from 'vitest'
import { EventStreams } from '../core/http/event-stream.ts'
import { createHttpServer } from '../core/http/http-server.ts'
import { bridgeRoutes } from './routes.ts'
import { BRIDGE_PATH, BridgeRegistry } from './service/bridge-registry.ts'
import { ToolBridge } from './session/tool-bridge.ts'

const ANSWER = { jsonrpc: '2.0', id: 1, result: { content: [{ type: 'text', text: 'A fox' }] } }

const progress = (progress: number) =>
  `data: ${JSON.stringify({ jsonrpc: '2.0', method: 'notifications/progress', params: { progressToken: 'p1', progress } })}\n\n`

test.each([
  {
    name: 'a client that accepts a stream hears from a slow tool all the while',
    accept: 'application/json, text/event-stream',
    body: `: connected\n\n: heartbeat\n\n: heartbeat\n\ndata: ${JSON.stringify(ANSWER)}\n\n`,
  },
  {
    name: 'a failure ends the stream',
    accept: 'text/event-stream',
    observe: () => {
      throw new Error('The turn is gone')
    },
    body: ': connected\n\n: heartbeat\n\n: heartbeat\n\n',
  },
  {
    name: 'a client that asks for it hears of progress',
    accept: 'text/event-stream',
    meta: { progressToken: 'p1' },
    body: `: connected\n\n${progress(1)}${progress(2)}: heartbeat\n\n${progress(3)}: heartbeat\n\ndata: ${JSON.stringify(ANSWER)}\n\n`,
  },
  { name: 'any other client gets JSON', accept: 'application/json', body: JSON.stringify(ANSWER) },
])('$name', async ({ accept, meta, observe = () => {}, body }) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const started = Promise.withResolvers<void>()
  const generated = Promise.withResolvers<void>()
  const generate = {
    name: 'generate',
    label: 'Generate',
    description: 'Takes minutes.',
    parameters: Type.Object({}),
    async execute() {
      started.resolve()
      await generated.promise
      return { content: [{ type: 'text' as const, text: 'A fox' }], details: undefined }
    },
  }
  const bridges = new BridgeRegistry(() => 'http://127.0.0.1:1')
  const { token } = bridges.registerBridge(new ToolBridge([generate]), {
    signal: new AbortController().signal,
    active: () => true,
    observe,
  })
  const server = createHttpServer()
  bridgeRoutes(server, bridges, new EventStreams())

  const payload = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'generate', _meta: meta } }
  const headers = { authorization: `Bearer ${token}`, accept }
  const answer = server
    .inject({ method: 'POST', url: BRIDGE_PATH, headers, payload })
    .then((sent) => sent.body)
  await started.promise
  await vi.advanceTimersByTimeAsync(50_000)
  generated.resolve()
  expect(await answer).toBe(body)
})
