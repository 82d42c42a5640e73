// Opens the application: the local service, and the interface in the browser.
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { RotatingLogFile } from '../desktop/logs/rotating-log-file.ts'
import { DaemonSupervisor } from '../desktop/service/daemon-supervisor.ts'
import { createLogRedactor } from '../shared/core/log-redaction.ts'
import { buildInterface } from './build-interface.ts'
import { keptKey, startWebHost } from './web-host.ts'

const INTERFACE_PORT = 43_120
const root = dirname(dirname(fileURLToPath(import.meta.url)))
const dataDirectory = process.env.BRIVALTO_DATA_DIR ?? join(root, '.data')
const logDirectory = join(dataDirectory, 'logs')
// The terminal keeps the address in sight, so what the service says goes to a file.
const log = new RotatingLogFile({
  directory: logDirectory,
  name: 'daemon',
  redact: createLogRedactor(homedir(), process.platform),
})

let isOpen = false
const supervisor = new DaemonSupervisor({
  daemonEntry: join(root, 'daemon', 'main.mjs'),
  token: randomBytes(32).toString('base64url'),
  dataDirectory,
  logDirectory,
  log,
  echo: false,
  allowedOrigins: [],
  healthTimeoutMs: 60_000,
  onState: ({ status, error }) => {
    if (isOpen && status === 'error')
      console.error(`${error?.split('\n')[0]}\nThe whole log is in ${logDirectory}`)
  },
})
for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void stop().finally(() => process.exit(0)))
}

try {
  const [folder] = await Promise.all([buildInterface(root), supervisor.start()])
  const options = { folder, key: await keptKey(dataDirectory), runtime: () => supervisor.runtime }
  const host = await startWebHost({ ...options, port: INTERFACE_PORT }).catch(
    (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE') throw error
      return startWebHost(options) // another start already shows its interface there
    },
  )
  console.log(`\nBrivalto is open at ${host.url}\nPress Ctrl+C to close it.`)
  isOpen = true
  openBrowser(host.singleUseUrl())
} catch (error) {
  const reason = (error as Error).message.replace(/\n {4}at .*/g, '') // where in the code it was is in the log
  console.error(`Brivalto could not start. ${reason}\nThe whole log is in ${logDirectory}`)
  await stop().catch(() => {})
  process.exit(1)
}

async function stop() {
  await supervisor.stop()
  await log.close()
}

function openBrowser(url: string) {
  if (
    process.env.CI ||
    (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
  )
    return
  const [program, ...parameters] = { darwin: ['open'], win32: ['cmd', '/c', 'start', ''] }[
    process.platform as string
  ] ?? ['xdg-open']
  // Without a browser the printed address is there.
  spawn(program!, [...parameters, url], { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref()
}
