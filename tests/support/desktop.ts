import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { chromium } from 'playwright-core'
import { onTestFinished, TestRunner } from 'vitest'
import { ifMissing } from '../../daemon/core/files/if-missing.ts'
import { availablePort, closeServer, createPageServer, listen } from '../../daemon/core/http/loopback.ts'
import { findBrowser } from '../../desktop/platform/chromium/find-program.ts'
import { isolatedEnvironment } from './service-environment.ts'

const START = join(import.meta.dirname, '..', '..', 'scripts', 'start.mjs')

export type Display = Awaited<ReturnType<typeof startDisplay>>

/** A screen with a window manager. Dispose of it. */
export async function startDisplay() {
  if (process.platform !== 'linux')
    throw new Error('Tests of real windows need an X11 display, so they run on Linux only.')
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1440x900x24', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  await once(server, 'spawn')
  const name = `:${String(await once(server.stdio[3] as Readable, 'data')).trim()}`
  const env = { PATH: process.env.PATH, DISPLAY: name, HOME: '/nonexistent' }
  const manager = spawn('openbox', ['--startup', 'echo ready'], { env, stdio: ['ignore', 'pipe', 'ignore'] })
  await once(manager.stdout, 'data')
  const display = {
    name,
    xdotool: async (...args: string[]) => (await promisify(execFile)('xdotool', args, { env })).stdout.trim(),
    [Symbol.dispose]() {
      manager.kill()
      server.kill()
    },
  }
  endWithTest(() => display[Symbol.dispose]())
  return display
}

/**
 * What `npm start` runs, on a data folder and with none of the machine's variables. Without a display it shows the
 * plain tab. Dispose of it.
 */
export async function startApplication(
  dataDirectory: string,
  display?: Display,
  variables: NodeJS.ProcessEnv = {},
) {
  const folder = join(dataDirectory, 'shell')
  const tools = await prepare(folder)
  const isolated = isolatedEnvironment({
    BRIVALTO_DATA_DIR: dataDirectory,
    DISPLAY: display?.name,
    ...tools,
    ...variables,
  })
  const shell = spawn(process.execPath, [START], {
    env: isolated.environment,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const exited = once(shell, 'exit').then(([code]) => code as number | null)
  let output = ''
  for (const stream of [shell.stdout, shell.stderr]) stream.on('data', (text) => (output += text))
  const hasEnded = () => shell.exitCode !== null || shell.signalCode !== null
  const read = (path: string) => readFile(path, 'utf8').catch(ifMissing(''))

  /** Waits until it has printed this, and gives the first group. */
  const printed = async (pattern: RegExp) => {
    while (!pattern.test(output)) {
      if (hasEnded() && shell.stdout.closed && shell.stderr.closed)
        throw new Error(`The application ended.\n${output}`)
      await delay(20)
    }
    return pattern.exec(output)![1] ?? ''
  }
  const application = {
    shell,
    exited,
    printed,
    log: (name: 'main' | 'daemon') => read(join(dataDirectory, 'logs', `${name}.log`)),
    /** The addresses that it gave to the person's browser. */
    openedLinks: async () => (await read(join(folder, 'opened-links'))).split('\n').filter(Boolean),
    /** Its window, once it is open. */
    async window() {
      await printed(/open in its own window/)
      const [port] = (await read(join(folder, 'window-profile', 'DevToolsActivePort'))).split('\n')
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true })
      const context = browser.contexts()[0]!
      context.on('dialog', () => {}) // or Playwright would answer them before the shell does
      return context.pages()[0]!
    },
    async [Symbol.asyncDispose]() {
      // The second signal is for a page that refuses to close.
      while (!hasEnded() && shell.kill('SIGTERM')) await Promise.race([exited, delay(3000)])
      isolated[Symbol.dispose]()
    },
  }
  endWithTest(() => application[Symbol.asyncDispose]())
  return application
}

/** Starts another program on the port of the application's interface. Resolves to the requests that reach it. */
export async function takeInterfacePort(dataDirectory: string) {
  const requests: string[] = []
  const stranger = createPageServer(({ url }, response) => {
    requests.push(url!)
    response.end('Not Brivalto')
  })
  onTestFinished(() => closeServer(stranger))
  const { port } = new URL(await listen(stranger, 0))
  await mkdir(join(dataDirectory, 'shell'), { recursive: true })
  await writeFile(join(dataDirectory, 'shell', 'interface-port'), port)
  return requests
}

/** A test that times out never disposes of what it started, which would go on and slow down all later ones. */
function endWithTest(end: () => Promise<void> | void) {
  if (TestRunner.getCurrentTest()) onTestFinished(end)
}

/** Stand-ins for the machine: a browser that a test can look into through a port, and a system browser that keeps a list. */
async function prepare(folder: string) {
  const tools = { CHROMIUM_PATH: join(folder, 'browser.sh'), BROWSER: join(folder, 'system-browser.sh') }
  const create = (path: string, text: string) =>
    writeFile(path, text, { mode: 0o755, flag: 'wx' }).catch(() => {}) // an earlier start's stays
  await mkdir(folder, { recursive: true })
  const port = await availablePort()
  await Promise.all([
    create(join(folder, 'interface-port'), String(port)),
    create(
      tools.CHROMIUM_PATH,
      `#!/bin/sh\nexec "${findBrowser(process.env)}" --remote-debugging-port=0 "$@"\n`,
    ),
    create(tools.BROWSER, `#!/bin/sh\necho "$1" >> "${join(folder, 'opened-links')}"\n`),
  ])
  return { ...tools, XDG_DATA_DIRS: folder } // or the machine's registered browser would come before `BROWSER`
}
