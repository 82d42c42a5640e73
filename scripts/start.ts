// Opens the application: the local service, and the interface in the browser.
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { DaemonSupervisor } from '../daemon/start/daemon-supervisor.ts'
import { buildInterface } from './build-interface.ts'
import { startWebHost } from './web-host.ts'

const INTERFACE_PORT = 43_120
const root = dirname(dirname(fileURLToPath(import.meta.url)))

let isOpen = false
const supervisor = new DaemonSupervisor({
  daemonEntry: join(root, 'daemon', 'main.mjs'),
  token: randomBytes(32).toString('base64url'),
  dataDirectory: process.env.BRIVALTO_DATA_DIR ?? join(root, '.data'),
  allowedOrigins: [],
  healthTimeoutMs: 60_000,
  onState: ({ status, error }) => {
    if (isOpen && status === 'error') console.error(error)
  },
})
for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void supervisor.stop().finally(() => process.exit(0)))
}

try {
  const [folder] = await Promise.all([buildInterface(root), supervisor.start()])
  const options = { folder, runtime: () => supervisor.runtime }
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
  const [reason] = (error as Error).message.split('\n') // what the service said stands above
  console.error(`Brivalto could not start. ${reason}`)
  await supervisor.stop().catch(() => {})
  process.exit(1)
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
