/*
 * Runs once around all tests as Vitest's global setup: two HTTP servers start on free ports,
 * `provide` hands their addresses to the tests, and the returned function cleans up after the run.
 * The first request for a build starts it, and its promise is kept, so requests that arrive
 * meanwhile wait for the same build. Each build ends in a `sirv` handler for its output folder.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import sirv from 'sirv'
import type { TestProject } from 'vitest/node'
import { closeServer, listen } from '../../../daemon/core/http/loopback.ts'

declare module 'vitest' {
  interface ProvidedContext {
    interfaceUrl: string
    /** The interface as `npm run dev` has it: signed in as the local debug account. */
    localDebugInterfaceUrl: string
  }
}

const ROOT = join(import.meta.dirname, '../../..')
/** The kit's page, and modules that tests import in it: `import('/client/models-changed.js')`. */
const KIT_ENTRIES = [
  'kit.html',
  'client/general-preferences.ts',
  'client/models-changed.ts',
  'client/hooks-probe.tsx',
  'ui/appearance/appearance.ts',
  'ui/appearance/color-theme.ts',
]
const KIT_ASSETS = 'kit-assets'

/**
 * Serves all test files of a run the very build that `npm start` shows. It is made when the first of them asks for it,
 * and so is the kit, which no person gets.
 */
export default async function serveInterface({ provide }: Pick<TestProject, 'provide'>) {
  const kitFolder = await mkdtemp(join(tmpdir(), 'brivalto-kit-'))
  // Only the extension's letters go and the dot stays: `client/models-changed.ts` gives
  // `/client/models-changed.`, which also matches the built `/client/models-changed.js`. The
  // assets folder is added so that the kit's chunks aren't looked for in the application.
  const kitPaths = KIT_ENTRIES.map((path) => `/${path.replace(/\w+$/, '')}`).concat(`/${KIT_ASSETS}/`)
  let application: Promise<RequestListener> | undefined
  let kit: Promise<RequestListener> | undefined
  const server = createServer((request, response) => {
    const isKit = kitPaths.some((path) => request.url?.startsWith(path))
    const files = isKit ? (kit ??= buildKit(kitFolder)) : (application ??= buildApplication())
    serveWhenBuilt(files, request, response)
  })
  provide('interfaceUrl', `${await listen(server, 0)}/`)

  const localDebugFolder = await mkdtemp(join(tmpdir(), 'brivalto-local-debug-'))
  let localDebug: Promise<RequestListener> | undefined
  const localDebugServer = createServer((request, response) =>
    serveWhenBuilt((localDebug ??= buildLocalDebug(localDebugFolder)), request, response),
  )
  provide('localDebugInterfaceUrl', `${await listen(localDebugServer, 0)}/`)

  return async () => {
    // The servers close first, so that no request reads from a folder that is being removed.
    await Promise.all([server, localDebugServer].map(closeServer))
    for (const folder of [kitFolder, localDebugFolder]) await rm(folder, { recursive: true, force: true })
  }
}

/**
 * A rejected build stays in its variable too, so later requests get the same error with status
 * 500.
 */
function serveWhenBuilt(
  files: Promise<RequestListener>,
  ...[request, response]: Parameters<RequestListener>
) {
  files.then(
    (serve) => serve(request, response),
    (error) => response.writeHead(500).end(String(error)),
  )
}

async function buildLocalDebug(outDir: string): Promise<RequestListener> {
  const vite = join(ROOT, 'node_modules', 'vite', 'bin', 'vite.js')
  const args = [vite, 'build', '--mode', 'development', '--outDir', outDir, '--logLevel', 'error']
  // The mode sets `import.meta.env.MODE` to "development", while `NODE_ENV` keeps it a production
  // build. A child process leaves the environment of the test run as it is.
  await promisify(execFile)(process.execPath, args, {
    cwd: ROOT,
    env: { ...process.env, NODE_ENV: 'production' },
  })
  // `sirv` lists the folder's files when it is called, so the build must be complete by then.
  return sirv(outDir)
}

async function buildApplication(): Promise<RequestListener> {
  await promisify(execFile)(process.execPath, [join(ROOT, 'scripts', 'build-interface.ts')])
  return sirv(join(ROOT, 'dist', 'renderer'))
}

async function buildKit(outDir: string): Promise<RequestListener> {
  const { build } = await import('vite')
  const input = Object.fromEntries(
    KIT_ENTRIES.map((path) => [path.replace(/\.\w+$/, ''), `renderer/${path}`]),
  )
  // Entries get no hash and keep their folder, so tests can import them by a fixed path.
  const output = { entryFileNames: '[name].js', assetFileNames: `${KIT_ASSETS}/[name]-[hash][extname]` }
  await build({
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    oxc: { jsx: { development: false } },
    build: {
      outDir,
      assetsDir: KIT_ASSETS,
      rolldownOptions: { input, output, preserveEntrySignatures: 'exports-only' },
    },
  })
  return sirv(outDir)
}
