// The development mode: the service and the interface both reload when their files change.
import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createServer } from 'vite'
import { loadEnvironmentFiles } from '../daemon/core/environment.ts'

const SERVICE_PORT = 43_110
const INTERFACE_PORT = 43_120
const root = dirname(dirname(fileURLToPath(import.meta.url)))

const service = spawn(
  process.execPath,
  ['--watch', '--watch-preserve-output', join(root, 'daemon', 'server.ts'), '--dev'],
  {
    cwd: root,
    env: { ...process.env, DAEMON_PORT: String(SERVICE_PORT) },
    stdio: ['ignore', 'inherit', 'inherit'],
  },
)
// The interface signs in with the service's local debug token. Only this script hands it over, so no build holds it.
await loadEnvironmentFiles(root, 'development')
process.env.VITE_LOCAL_DEBUG_TOKEN = process.env.BRIVALTO_LOCAL_DEBUG_TOKEN ?? ''
const target = `http://127.0.0.1:${SERVICE_PORT}`
const vite = await createServer({
  root: join(root, 'renderer'),
  configFile: join(root, 'vite.config.ts'),
  server: {
    host: '127.0.0.1',
    port: INTERFACE_PORT,
    strictPort: true,
    proxy: {
      '/api': {
        target,
        changeOrigin: true,
        rewrite: (path) => path.replace(/^\/api/, ''),
        headers: { cookie: '' }, // games' cookies come along, and can exceed what the service takes
      },
    },
  },
})
try {
  await vite.listen()
} catch (error) {
  service.kill('SIGTERM')
  console.error(`The interface could not start. ${(error as Error).message}. Is Brivalto open already?`)
  process.exit(1)
}
vite.printUrls()

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => {
    service.kill('SIGTERM')
    void vite.close().finally(() => process.exit(0))
  })
}
