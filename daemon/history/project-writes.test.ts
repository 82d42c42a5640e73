/*
 * Checks the gate that requests, writes, snapshots and exclusive operations pass to reach a
 * project's workspace. Tests hold the workspace with one kind of work, start others and watch
 * which get in, wait or are refused. `enter` resolves to a function that releases the admission,
 * so a test that calls the result at once only asks whether entry is possible. Timers are faked to
 * let minutes pass immediately, except in the last test, which sends real requests to a server.
 */
import { Readable } from 'node:stream'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createHttpServer } from '../core/http/http-server.ts'
import { ENTER_WAIT_MS, ProjectWrites, SHORT_WORK_MS } from './project-writes.ts'

const busy = { code: 'workspace_busy', statusCode: 409 }
const stale = { code: 'workspace_stale', statusCode: 409 }

let writes: ProjectWrites
const warn = vi.fn()
beforeEach(() => {
  vi.useFakeTimers()
  warn.mockClear()
  writes = new ProjectWrites({ warn })
})
afterEach(() => vi.useRealTimers())

/** Holds the workspace until the returned function is called. */
function hold(kind: 'snapshot' | 'exclusive') {
  const { promise, resolve } = Promise.withResolvers<void>()
  const ended = writes[kind]('game', () => promise)
  // Waits for the gate to finish too, so the workspace is free once this resolves.
  return async () => {
    resolve()
    await ended
  }
}

describe('while a snapshot is taken', () => {
  test('reads go on, writes wait and are then compared with the version', async () => {
    const end = hold('snapshot')
    const read = await writes.enter('game', { isRead: true })
    // This version is current on entry but not when the snapshot ends, because `changed` replaces
    // it in between. The comparison has to happen after the wait.
    const write = writes.enter('game', { isRead: false, version: writes.version('game') })
    const outdated = writes.enter('game', { isRead: false, version: '0' })
    // Marks the rejection as handled, since it may come before the expectation below is attached.
    outdated.catch(() => {})
    const version = writes.changed('game')
    const current = writes.enter('game', { isRead: false, version })
    write.catch(() => {})
    await end()
    await expect(write).rejects.toMatchObject(stale)
    await expect(outdated).rejects.toMatchObject(stale)
    ;(await current)()
    read()
  })

  test('a write is refused 120 seconds after it came, however many snapshots it met', async () => {
    const endFirst = hold('snapshot')
    const write = writes.enter('game', { isRead: false })
    const refused = expect(write).rejects.toMatchObject(busy)
    // The second snapshot begins 100 seconds into the wait and is never ended. The write must
    // still fail 20 seconds later, at 120 in total, so meeting another snapshot doesn't restart
    // its time.
    await vi.advanceTimersByTimeAsync(100_000)
    void hold('snapshot')
    await endFirst()
    await vi.advanceTimersByTimeAsync(ENTER_WAIT_MS - 100_000)
    await refused
  })
})

describe('while the workspace is changed', () => {
  test('writes are refused at once; reads wait, at most 120 seconds', async () => {
    const end = hold('exclusive')
    expect(writes.isMutating('game')).toBe(true)
    await expect(writes.enter('game', { isRead: false })).rejects.toMatchObject(busy)
    await expect(writes.exclusive('game', () => {})).rejects.toMatchObject(busy)

    // The expectation is attached before the clock moves, so the rejection finds a handler when it
    // comes.
    const refused = expect(writes.enter('game', { isRead: true })).rejects.toMatchObject(busy)
    await vi.advanceTimersByTimeAsync(ENTER_WAIT_MS)
    await refused

    // A new read starts its own wait, and is let in when the work ends after 30 seconds.
    const admitted = writes.enter('game', { isRead: true })
    await vi.advanceTimersByTimeAsync(30_000)
    await end()
    ;(await admitted)()
  })

  test("the service's own writes and snapshots wait for their turn", async () => {
    const end = hold('exclusive')
    const order: string[] = []
    const write = writes.write('game', () => order.push('write'))
    const snapshot = writes.snapshot('game', () => order.push('snapshot'))
    // Ten times the limit for requests passes, and these two are neither run nor refused.
    await vi.advanceTimersByTimeAsync(10 * ENTER_WAIT_MS)
    expect(order).toEqual([])
    await end()
    await Promise.all([write, snapshot])
    // Sorted because the order between the two isn't part of the promise.
    expect(order.toSorted()).toEqual(['snapshot', 'write'])
  })

  test('a cancelled write never runs', async () => {
    const end = hold('exclusive')
    const cancel = new AbortController()
    const operation = vi.fn()
    const write = writes.write('game', operation, cancel.signal)
    cancel.abort(new Error('removed'))
    await expect(write).rejects.toThrow('removed')
    // The workspace becomes free after the cancellation, which is when a write left in the queue
    // would run.
    await end()
    expect(operation).not.toHaveBeenCalled()
  })
})

test('a save, a message and an export wait for what a plugin saves, and are refused once it takes longer', async () => {
  const titles = { en: 'Draw maps', 'zh-CN': '绘制地图' }
  // Three ways to wait: entering to write, entering for a read that needs the files whole, and
  // waiting without entering.
  const waiting = () => [
    writes.enter('game', { isRead: false }).then((release) => release()),
    writes.enter('game', { isRead: true, isWhole: true }).then((release) => release()),
    writes.untilFree('game'),
  ]
  const save = Promise.withResolvers<void>()
  const saving = writes.exclusive('game', () => save.promise, titles)
  const passed = Promise.all(waiting())
  // One millisecond before the limit, the three are still waiting and pass once the save ends.
  await vi.advanceTimersByTimeAsync(SHORT_WORK_MS - 1)
  save.resolve()
  await Promise.all([saving, passed])

  // This work never ends, so the waiting calls can only be refused.
  void writes.exclusive('game', () => new Promise(() => {}), titles)
  const refused = Promise.allSettled(waiting())
  await vi.advanceTimersByTimeAsync(SHORT_WORK_MS)
  // The refusal carries the `zh-CN` title of the work. An ordinary read, tried last, still gets
  // in.
  const refusal = { status: 'rejected', reason: { code: 'plugin_working', values: { title: '绘制地图' } } }
  expect(await refused).toMatchObject([refusal, refusal, refusal])
  ;(await writes.enter('game', { isRead: true }))()
})

test('snapshots that wait for the same holder are taken one after the other', async () => {
  const end = hold('snapshot')
  // `taking` counts the snapshots running now, and `most` keeps the highest count seen.
  let [taking, most] = [0, 0]
  const take = () =>
    writes.snapshot('game', async () => {
      most = Math.max(most, ++taking)
      // Gives the others a chance to start while this one is still running; without a pause an
      // overlap could go unnoticed.
      await vi.advanceTimersByTimeAsync(1)
      taking--
    })
  const taken = [take(), take(), take()]
  await end()
  await Promise.all(taken)
  expect(most).toBe(1)
})

test('a snapshot waits for writes alone, and no longer than its turn', async () => {
  // This read is never released, yet the snapshot below is taken.
  await writes.enter('game', { isRead: true })
  expect(await writes.snapshot('game', () => 'taken')).toBe('taken')

  const written = await writes.enter('game', { isRead: false, route: 'POST /files' })
  const stop = new AbortController()
  const operation = vi.fn()
  const snapshot = writes.snapshot('game', operation, stop.signal)
  const stopped = expect(snapshot).rejects.toThrow('stopped')
  await vi.advanceTimersByTimeAsync(10_000)
  // After ten seconds a warning has named the holder of each open admission; the read came without
  // a route and appears as `a request`.
  expect(warn.mock.calls.map(([{ holder }]) => holder)).toEqual(['a request', 'POST /files'])
  stop.abort(new Error('stopped'))
  // The snapshot gives up while the write is still admitted, so its end comes from the signal and
  // not from a free workspace.
  await stopped
  ;(await writes.enter('game', { isRead: false }))() // nothing is held any more
  written()
  expect(operation).not.toHaveBeenCalled()
})

test('an operation waits for admitted work, releases once, and frees the workspace when it fails', async () => {
  const first = await writes.enter('game', { isRead: false })
  const second = await writes.enter('game', { isRead: true })
  const operation = vi.fn(() => Promise.reject(new Error('disk full')))
  const running = writes.exclusive('game', operation)
  running.catch(() => {})
  // Releasing twice must count once. Otherwise the second call would stand in for the read that is
  // still admitted, and the operation would start too early.
  first()
  first()
  // Advancing by nothing lets pending promises run, so an operation that was wrongly let in would
  // show up here.
  await vi.advanceTimersByTimeAsync(0)
  expect(operation).not.toHaveBeenCalled()
  second()
  await expect(running).rejects.toThrow('disk full')
  ;(await writes.enter('game', { isRead: false }))()
})

test('an admission ends with its handler, or when its answer begins to be sent', async () => {
  // Real connections don't move with a faked clock.
  vi.useRealTimers()
  const server = createHttpServer()
  writes.install(server)
  const handling = Promise.withResolvers<void>()
  const finish = Promise.withResolvers<void>()
  server.addHook('preHandler', async (request) => {
    // Ties the admission to the request, so the handlers below never release it themselves.
    writes.track(request, await writes.enter('game', { isRead: false }))
  })
  server.post('/save', async () => {
    handling.resolve()
    await finish.promise
    return {}
  })
  server.post('/fail', async () => {
    throw new Error('no')
  })
  // The answer never ends by itself, so an admission that lasted until its end would block the
  // workspace for good.
  server.get('/film', async (_request, reply) => reply.send(Readable.from(endless())))
  const url = await server.listen({ port: 0, host: '127.0.0.1' })
  try {
    await fetch(`${url}/fail`, { method: 'POST' })
    const film = await fetch(`${url}/film`)
    // Gets in although the film is still being sent, and after a handler that threw. If either
    // kept its admission, this would wait.
    await writes.exclusive('game', () => {})
    await film.body!.cancel()

    const client = new AbortController()
    const gone = fetch(`${url}/save`, { method: 'POST', signal: client.signal }).catch(() => {})
    // The client may leave only once the handler runs; earlier, the request might not have been
    // admitted yet.
    await handling.promise
    client.abort()
    await gone
    let entered = false
    const exclusive = writes.exclusive('game', () => (entered = true))
    // A short real pause in which the operation would enter if the lost connection had ended the
    // admission. The handler is still at work and may yet write.
    await new Promise((resolve) => setTimeout(resolve, 30))
    expect(entered).toBe(false)
    finish.resolve()
    await exclusive
  } finally {
    server.server.closeAllConnections() // `fetch` may have opened one that it never used
    await server.close()
  }
})

/**
 * Yields a chunk whenever the stream asks for one, until the reader cancels.
 */
function* endless() {
  for (;;) yield Buffer.alloc(64 * 1024)
}
