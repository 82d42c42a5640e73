/*
 * Runs `DaemonSupervisor` against a small service in a real process, to test how it replaces one
 * that crashes or hangs and how it reports a failed start. `supervise` writes the script to a
 * temporary folder, records the reported states and stops the supervisor when the test ends. The
 * tests start it themselves, break the service by a request or an environment variable, and then
 * compare status and generation.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RuntimeServiceState } from '#shared/core/runtime-service.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { testEnvironment } from '../../tests/support/test-service.ts'
import { DaemonSupervisor, type DaemonSupervisorOptions } from './daemon-supervisor.ts'

/** A service that answers as the real one does, and ends or breaks when asked. */
const SERVICE = `
  const { createServer } = require('node:http')
  let token = ''
  process.stdin.on('data', (text) => (token += text)).on('end', () => {
    if (process.env.BREAK) throw new Error('broken \\x1b[31mred\\x1b[0m')
    createServer((request, response) => {
      if (request.url === '/crash') process.exit(3)
      if (request.url === '/hang') {
        response.flushHeaders()
        for (;;);
      }
      if (request.url === '/mode') return response.end(process.env.BRIVALTO_SAFE_MODE ?? 'normal')
      response.writeHead(request.headers.authorization === 'Bearer ' + token ? 200 : 401).end()
    }).listen(Number(process.env.DAEMON_PORT), '127.0.0.1')
  })
  process.on('message', ({ channel, id }) => {
    if (channel === 'brivalto:shutdown') process.exit(0)
    if (channel === 'brivalto:prepare-editor-shutdown') {
      process.send({ channel: 'brivalto:editor-shutdown-result', id, editor: 'Scene editor' })
    }
  })`

async function supervise(options: Partial<DaemonSupervisorOptions> = {}) {
  const folder = await temporaryFolder()
  const daemonEntry = join(folder, 'service.cjs')
  await writeFile(daemonEntry, SERVICE)
  const states: RuntimeServiceState[] = []
  const supervisor = new DaemonSupervisor({
    daemonEntry,
    token: 'secret',
    dataDirectory: folder,
    allowedOrigins: [],
    echo: false,
    environment: testEnvironment(),
    onState: (state) => states.push(state),
    ...options,
  })
  onTestFinished(() => supervisor.stop())
  // The generation matters: "ready" alone would already match the run before the crash.
  const reached = (status: RuntimeServiceState['status'], generation: number) =>
    expect.poll(() => supervisor.state()).toMatchObject({ status, generation })
  // The service exits without replying, so this request is expected to fail.
  const crash = () => fetch(`${supervisor.runtime.url}/crash`).catch(() => {})
  return { supervisor, states, reached, crash }
}

test('a service that crashes comes back twice, then waits for the person', async () => {
  const { supervisor, states, reached, crash } = await supervise()
  // Two starts at once must share one run; a second one would also add to the list of states
  // below.
  const [first, second] = await Promise.all([supervisor.start(), supervisor.start()])
  expect(first).toEqual(second)
  expect(await supervisor.prepareEditorShutdown()).toBe('Scene editor')
  // The first start is generation 1 and each recovery adds one. The third crash gets no recovery,
  // so the generation stays at 3.
  for (const generation of [2, 3]) {
    await crash()
    await reached('ready', generation)
  }
  await crash()
  await reached('error', 3)
  expect(() => supervisor.runtime).toThrow('The background service is unavailable.')
  expect(states.map(({ status }) => status).join(' ')).toBe(
    'starting ready error recovering ready error recovering ready error',
  )
  // Index 3 is the first "recovering". It still carries the crash's error, with the code from
  // `process.exit(3)`.
  expect(states[3]).toMatchObject({ recovered: true, error: 'The background service exited (3)' })

  const safe = await supervisor.restart({ safeMode: true })
  expect(safe).toMatchObject({ status: 'ready', generation: 4, safeMode: true })
  expect(await (await fetch(`${safe.runtime!.url}/mode`)).text()).toBe('1')
  // Safe mode holds for one restart only. This restart makes generation 5, which `stop` leaves
  // unchanged.
  expect((await supervisor.restart()).safeMode).toBeUndefined()
  await supervisor.stop()
  expect(supervisor.state()).toMatchObject({ status: 'stopped', generation: 5 })
  await expect(supervisor.restart()).rejects.toThrow('The background service has stopped.')
})

test('a service that no longer answers is replaced twice, however long that takes to notice', async () => {
  // Only the date is faked, so timers and polling still run in real time.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { supervisor, states, reached } = await supervise({ checkTimeMs: 500 })
  await supervisor.start()
  for (const [status, generation] of [
    ['ready', 2],
    ['ready', 3],
    ['error', 3],
  ] as const) {
    // Resolves because the headers are flushed before the endless loop, which then keeps the
    // service from answering anything else.
    await fetch(`${supervisor.runtime.url}/hang`)
    // Three rounds move the clock 210 seconds in all, yet the third hang must still end in "error"
    // and not in another replacement.
    vi.setSystemTime(Date.now() + 70_000)
    await reached(status, generation)
  }
  expect(states.at(-1)).toMatchObject({ error: 'The background service exited (no answer)' })
})

test('a failed start says what the service said', async () => {
  // The script throws once it has read the token and before it listens, so the process ends with
  // code 1.
  const { supervisor } = await supervise({ environment: testEnvironment({ BREAK: '1' }) })
  await expect(supervisor.start()).rejects.toThrow(
    /^Daemon exited before becoming ready \(1\)\n\nDaemon output:\n/,
  )
  // The script puts colour codes around "red", so this text matches only if they have been removed
  // from the output.
  expect(supervisor.state()).toMatchObject({ status: 'error', error: expect.stringContaining('broken red') })
})
