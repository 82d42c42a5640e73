import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'

type Handler = (request: IncomingMessage, response: ServerResponse) => void

let handler: Handler
let url: string
const server = createServer((request, response) => handler(request, response))

beforeEach(async () => {
  vi.resetModules() // runtime state and workspace versions live as long as a window
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  vi.stubGlobal('brivaltoDesktop', { runtime: { daemonUrl: url, token: 'secret' } })
})
afterEach(async () => {
  vi.unstubAllGlobals()
  server.closeAllConnections()
  await new Promise((resolve) => server.close(resolve))
})

function answer(status: number, body?: unknown, headers = {}): Handler {
  return (_, response) =>
    response.writeHead(status, headers).end(body === undefined ? '' : JSON.stringify(body))
}

test('a request carries token and workspace version; only reads move the known version', async () => {
  const { apiRequest } = await import('../../renderer/client/api-request.ts')
  const { getWorkspaceVersion } = await import('../../renderer/client/workspace-versions.ts')
  const seen: unknown[] = []
  handler = ({ method, headers }, response) => {
    seen.push([method, headers.authorization, headers['x-workspace-version'], headers['content-type']])
    answer(
      method === 'DELETE' ? 204 : 200,
      { ok: true },
      { 'x-workspace-version': `after ${method}` },
    )({} as never, response)
  }

  expect(await apiRequest('/projects/p1/files', { method: 'PUT', body: '{}' })).toEqual({ ok: true })
  expect(getWorkspaceVersion('p1')).toBe('0')
  await apiRequest('/projects/p1')
  expect(await apiRequest('/projects/p1', { method: 'DELETE' })).toBeUndefined()
  expect(seen).toEqual([
    ['PUT', 'Bearer secret', '0', 'application/json'],
    ['GET', 'Bearer secret', '0', undefined],
    ['DELETE', 'Bearer secret', 'after GET', undefined],
  ])
})

test('a restore during a slow read keeps its version', async () => {
  const { apiRequest } = await import('../../renderer/client/api-request.ts')
  const { getWorkspaceVersion, setWorkspaceVersion } =
    await import('../../renderer/client/workspace-versions.ts')
  handler = (_, response) => {
    setWorkspaceVersion('p1', 'restored')
    answer(200, {}, { 'x-workspace-version': 'old' })({} as never, response)
  }
  await apiRequest('/projects/p1')
  expect(getWorkspaceVersion('p1')).toBe('restored')
})

test.each([
  [404, { error: 'Project not found' }, { message: 'Project not found', code: undefined }],
  [500, 'broken', { message: 'That didn’t work (error 500). Try again.' }],
  [500, { code: 'ENOSPC', message: 'ENOSPC: x' }, { message: expect.stringMatching(/^The disk is full/) }],
  [409, { message: '', code: 'workspace_stale' }, { message: '', code: 'workspace_stale' }],
  [
    429,
    { errorCode: 'rate_limited', error: 'x' },
    { message: expect.stringMatching(/^Too many requests\. /) },
  ],
  [409, { error: 'x', conflicts: ['a', 1], blocked: 'true' }, { conflicts: undefined, blocked: undefined }],
  [
    409,
    { error: 'x', conflicts: [], blocked: true, panel: 'a/b:c' },
    { conflicts: [], blocked: true, panel: 'a/b:c' },
  ],
])('a failed answer %i %j', async (status, body, error) => {
  const { apiRequest } = await import('../../renderer/client/api-request.ts')
  handler = answer(status, body)
  await expect(apiRequest('/models')).rejects.toMatchObject({ ...error, status })
})

test('no service, and a service that is restarting', async () => {
  const { apiRequest } = await import('../../renderer/client/api-request.ts')
  const { exportDiagnostics, saveServiceDownload } = await import('../../renderer/client/downloads.ts')
  const { initRuntimeService } = await import('../../renderer/client/runtime-state.ts')
  vi.stubGlobal('brivaltoDesktop', { runtime: { daemonUrl: 'http://127.0.0.1:1', token: '' } })
  await expect(apiRequest('/models')).rejects.toThrow(
    'Brivalto’s background service isn’t answering. Try again in a moment, or restart Brivalto.',
  )
  await expect(saveServiceDownload('web', 'p1', 'game.zip')).rejects.toThrow(
    'Brivalto’s background service isn’t answering. Try again in a moment, or restart Brivalto.',
  )
  await expect(exportDiagnostics()).rejects.toThrow(
    'Brivalto’s background service isn’t answering. Try again in a moment, or restart Brivalto.',
  )

  vi.stubGlobal('brivaltoDesktop', {
    runtime: { daemonUrl: url, token: '' },
    runtimeService: {
      onState() {},
      state: async () => ({ status: 'recovering', generation: 2, recovered: true }),
    },
  })
  await initRuntimeService()
  await expect(apiRequest('/models')).rejects.toThrow('isn’t available right now')
})

test('reports of an older service change nothing', async () => {
  const { initRuntimeService, getRuntimeState, getReadyGeneration, subscribeRuntimeState } =
    await import('../../renderer/client/runtime-state.ts')
  let push!: (state: RuntimeServiceState) => void
  const late = Promise.withResolvers<RuntimeServiceState>()
  vi.stubGlobal('brivaltoDesktop', {
    runtime: { daemonUrl: url, token: '' },
    runtimeService: { onState: (listener: typeof push) => (push = listener), state: () => late.promise },
  })
  const started = initRuntimeService()
  const listener = vi.fn()
  subscribeRuntimeState(listener)

  push({ status: 'ready', generation: 3, recovered: true, runtime: { url, token: '', pluginUiUrl: '' } })
  push({ status: 'ready', generation: 2, recovered: true })
  push({ status: 'error', generation: 3, recovered: true })
  late.resolve({ status: 'ready', generation: 4, recovered: true }) // asked before the pushes
  await started
  expect(getRuntimeState()).toMatchObject({ status: 'error', generation: 3 })
  expect(getReadyGeneration()).toBe(3)
  expect(listener).toHaveBeenCalledTimes(2)
})

test('frames are split whatever pieces the stream comes in', async () => {
  const { parseRuntimeEventFrame, readEventStream } = await import('../../renderer/client/event-stream.ts')
  const text =
    ': connected\r\n\r\nevent: project.renamed\ndata: [1,\ndata:  "日本"]\n\nevent: unknown\ndata: 1\n\r\nevent: project.renamed'
  const bytes = new TextEncoder().encode(text)
  for (const size of [1, 7, bytes.length]) {
    const frames: unknown[] = []
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        for (let at = 0; at < bytes.length; at += size) controller.enqueue(bytes.slice(at, at + size))
        controller.close()
      },
    })
    await readEventStream(
      body,
      (frame) => frames.push(parseRuntimeEventFrame(frame)),
      new AbortController().signal,
    )
    expect(frames).toEqual([undefined, [1, '日本'], undefined])
  }
})

test('the project stream goes on where it was, and starts anew after lost events', async () => {
  const { subscribeProjectEvents } = await import('../../renderer/client/event-followers.ts')
  const asked: string[] = []
  const event = (id: number) => `event: project.renamed\ndata: {"id":${id}}\n\n`
  handler = ({ url: path }, response) => {
    asked.push(path!.split('?')[1]!)
    if (asked.length === 2) return response.writeHead(409).end()
    response.writeHead(200).end(asked.length === 1 ? event(4) + event(5) + event(5) : event(12))
  }

  const stop = new AbortController()
  const events: number[] = []
  const onError = vi.fn()
  await subscribeProjectEvents('p1', { cursor: 4, eventEpoch: 'a' }, stop.signal, {
    onOpen() {},
    onError,
    onReset: async () => ({ cursor: 11, eventEpoch: 'b' }),
    onEvent({ id }) {
      events.push(id)
      if (id === 12) stop.abort()
    },
  })
  expect(events).toEqual([5, 12])
  expect(asked).toEqual(['cursor=4&epoch=a', 'cursor=5&epoch=a', 'cursor=11&epoch=b'])
  expect(onError).toHaveBeenCalledTimes(1)
})

test.each([
  ['{"event":1}\n\n{"event":2}\n{"result":{"a":1}}', { a: 1 }],
  ['{"event":1}\n{"error":"Busy"}\n', 'Busy'],
  ['{"error":null}', "The assistant couldn't answer"],
  ['{"event":1}\n', 'The assistant stopped without an answer'],
])('a plugin assistant answers %j', async (body, result) => {
  const { runPluginAssistant } = await import('../../renderer/client/requests/plugin-assistant.ts')
  handler = ({ url: path }, response) => {
    expect(path).toBe('/projects/p1/plugin-assistant/publisher/name')
    response.end(body)
  }
  const answered = runPluginAssistant(
    'p1',
    'publisher/name',
    'panel',
    {},
    () => {},
    new AbortController().signal,
  )
  if (typeof result === 'string') await expect(answered).rejects.toThrow(result)
  else expect(await answered).toEqual(result)
})
