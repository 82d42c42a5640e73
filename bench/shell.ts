/*
 * Measures the desktop shell: the memory a large download adds, the start of a browser window, the
 * cost of a bridge call, the start up to a usable Home, and the idle load. The measurements run
 * one after the other on one virtual display, with their files in one temporary folder. The time
 * of an empty window is taken before the shell's own, as it is both the reference for Home and
 * what is subtracted from it.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempDisposable, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { closeServer, listen } from '../daemon/core/http/loopback.ts'
import { saveServiceDownload } from '../desktop/files/service-download.ts'
import { findBrowser } from '../desktop/platform/chromium/find-program.ts'
import { ChromiumWindows } from '../desktop/platform/chromium/windows.ts'
import { startApplication, startDisplay, type Display } from '../tests/support/desktop.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Bench, Measurement } from './run.ts'
import { timed } from './support/timing.ts'

const MEGABYTE = 1024 * 1024
const STARTS = 3
const CALLS = 3000
const IDLE_SECONDS = 20
/** A gigabyte for whoever asks. */
const DOWNLOAD_SERVER = `const chunk = Buffer.alloc(${MEGABYTE})
  const server = http.createServer((_, response) => stream.Readable.from(Array(1024).fill(chunk)).pipe(response))
  server.listen(0, '127.0.0.1', () => process.stdout.write(String(server.address().port)))`

/** The shell on Chromium, under Xvfb. It reads "/proc", so it needs Linux. */
const bench: Bench = async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  using display = await startDisplay()
  const download = await measureDownload(folder.path)
  const { emptyWindow, call } = await measureBrowser(folder.path, display)
  const { home, idle } = await measureShell(folder.path, display)
  return [
    {
      what: 'From the start to a usable Home',
      ours: home,
      reference: emptyWindow,
      referenceName: 'an empty app window',
    },
    { what: 'The same, beyond the empty window', ours: home - emptyWindow, limit: 1000 },
    call,
    download,
    ...idle,
  ]
}
export default bench

async function measureDownload(folder: string): Promise<Measurement> {
  // The sender is a child process, so its buffers don't count towards the memory measured here.
  // "using" ends it with the function.
  using server = spawn(process.execPath, ['-e', DOWNLOAD_SERVER])
  // The child prints its port only once it listens, so its first output is also the sign that it
  // can be asked.
  const runtime = { url: `http://127.0.0.1:${String(await once(server.stdout, 'data'))}`, token: '' }
  const before = process.memoryUsage.rss()
  let peak = before
  // Sampled every 10 ms, because the memory after the download would not show a peak during it.
  // The interval ends with the function.
  using _ = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 10)
  await saveServiceDownload({
    runtime,
    path: '/',
    fileName: 'a.zip',
    // Takes the place of asking the user where to save.
    chooseFile: async (name) => join(folder, name),
  })
  return { what: 'Memory added by saving 1 GB', ours: (peak - before) / MEGABYTE, unit: 'MB', limit: 32 }
}

async function measureBrowser(folder: string, display: Display) {
  using isolated = isolatedEnvironment({ DISPLAY: display.name })
  const setup = {
    executable: findBrowser(process.env)!,
    environment: isolated.environment,
    proxy: { mode: 'direct' as const },
  }
  const ignored = {
    flags: () => [],
    chooseFolder: undefined,
    openElsewhere() {},
    onAllClosed() {},
    onLost() {},
  }
  const windows = new ChromiumWindows({ setup, profile: join(folder, 'empty'), ...ignored })
  const times: number[] = []
  // Four runs, of which the last three count. Making and closing the window falls outside the
  // time, but has to be over before the next run starts.
  for (let run = 0; run <= STARTS; run++) {
    const start = performance.now()
    await windows.workArea() // the window's page answers
    times.push(performance.now() - start)
    await windows.create({ width: 1200, height: 780 })
    await windows.close()
  }

  const server = createServer((_, response) => response.end())
  const pageUrl = `${await listen(server, 0)}/`
  const facts = {
    url: pageUrl,
    token: 'token',
    platform: 'linux',
    integratedTitleBar: false,
    channels: ['brivalto:read-usage-data' as const],
  }
  // The handler answers at once, so what is timed is the way through the bridge and not any work
  // behind it.
  const { page } = await windows.create({
    width: 1200,
    height: 780,
    bridge: { pageUrl, facts, call: async () => true },
  })
  await page.load(pageUrl)
  // The loop runs inside the page, so one "run" covers all 3,000 calls; the reference sends each
  // of its messages from this process. Both wait for one answer before the next call.
  const bridged = () =>
    page.run(`(async () => { for (let n = 0; n < ${CALLS}; n++) await brivaltoDesktop.readUsageData() })()`)
  const bare = async () => {
    for (let count = 0; count < CALLS; count++)
      await page.devtools.send('Runtime.evaluate', { expression: '1' })
  }
  const rounds = { ours: [] as number[], bare: [] as number[] }
  // The two alternate, so that a change in the machine's load reaches both. 900 ms for 3,000 calls
  // make 0.3 ms a call.
  for (let round = 0; round < 3; round++) {
    rounds.ours.push((await timed(bridged)) / CALLS)
    rounds.bare.push((await timed(bare)) / CALLS)
  }
  await Promise.all([windows.close(), closeServer(server)])
  const call = {
    what: 'A bridge call',
    ours: Math.min(...rounds.ours),
    reference: Math.min(...rounds.bare),
    referenceName: 'a bare protocol call',
    limit: 1.5,
  }
  return { emptyWindow: Math.min(...times.slice(1)), call } // the first start makes the profile
}

async function measureShell(folder: string, display: Display) {
  // The block closes this first application before the timed starts, which use the same folder.
  {
    // Builds everything, makes the profile and leaves the first set-up behind.
    await using first = await startApplication(folder, display)
    const { daemonUrl, token } = await (
      await first.window()
    ).evaluate<DesktopBridge['runtime']>('brivaltoDesktop.runtime')
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
    await fetch(`${daemonUrl}/settings/onboarding`, {
      method: 'PUT',
      headers,
      body: '{"status":"skipped","step":"welcome"}',
    })
  }
  const times: number[] = []
  for (;;) {
    const start = performance.now()
    await using app = await startApplication(folder, display)
    await (
      await app.window()
    )
      .getByRole('button', { name: /Web game/ })
      .first()
      .waitFor()
    // "push" returns the new length, so the third start ends the loop. The idle measurement is
    // awaited before "app" is disposed of, so it still finds the shell running; earlier rounds
    // close theirs at the end of each pass.
    if (times.push(performance.now() - start) === STARTS)
      return { home: Math.min(...times), idle: await measureIdle(app.shell.pid!) }
  }
}

async function measureIdle(pid: number): Promise<Measurement[]> {
  const ticksPerSecond = Number(execFileSync('getconf', ['CLK_TCK']))
  const busySeconds = async () => {
    // The program's name stands in brackets and may contain spaces, so counting starts after it.
    // The rest begins with the third field, which puts the user and system ticks, fields 14 and
    // 15, at 11 and 12. They cover this process and not its children.
    const [user, system] = (await readFile(`/proc/${pid}/stat`, 'utf8')).split(') ')[1]!.split(' ').slice(11)
    return (Number(user) + Number(system)) / ticksPerSecond
  }
  // Lets the work of starting settle before the first reading.
  await delay(2000)
  const before = await busySeconds()
  await delay(IDLE_SECONDS * 1000)
  // With 100 ticks a second, 30 ticks are 0.3 s, which over 20 s is a load of 1.5 %.
  const busy = (await busySeconds()) - before
  const kilobytes = Number(/VmRSS:\s+(\d+)/.exec(await readFile(`/proc/${pid}/status`, 'utf8'))![1])
  return [
    { what: 'Memory of the idle shell', ours: kilobytes / 1024, unit: 'MB', limit: 80 },
    { what: 'Load of the idle shell', ours: (100 * busy) / IDLE_SECONDS, unit: '%', limit: 1 },
  ]
}
