/*
 * Runs one HTTP server for a whole test run and provides its address as `interfaceUrl`. Each
 * request goes by its path to one of two builds, the application's or the kit's. The returned
 * function is the teardown: it closes the server and then deletes the kit's temporary folder.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import sirv from 'sirv'
import type { TestProject } from 'vitest/node'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'

/**
 * Makes the key known to Vitest's types, so that `provide` here and `inject` in tests agree on a
 * string.
 */
declare module 'vitest' {
  interface ProvidedContext {
    interfaceUrl: string
  }
}

const ROOT = join(import.meta.dirname, '..', '..')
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
  // Drops the extension but keeps the dot: `client/models-changed.ts` becomes
  // `/client/models-changed.`, which matches the built `.js` file.
  const kitPaths = KIT_ENTRIES.map((path) => `/${path.replace(/\w+$/, '')}`).concat(`/${KIT_ASSETS}/`)
  let application: Promise<RequestListener> | undefined
  let kit: Promise<RequestListener> | undefined
  const server = createServer((request, response) => {
    const isKit = kitPaths.some((path) => request.url?.startsWith(path))
    // Keeps the promise, not its result, so requests during a build wait for that build instead of
    // starting another. A failed build is kept too: each request for it gets a 500 with the error.
    const files = isKit ? (kit ??= buildKit(kitFolder)) : (application ??= buildApplication())
    files.then(
      (serve) => serve(request, response),
      (error) => response.writeHead(500).end(String(error)),
    )
  })
  provide('interfaceUrl', `${await listen(server, 0)}/`)

  return async () => {
    await closeServer(server)
    await rm(kitFolder, { recursive: true, force: true })
  }
}

async function buildApplication(): Promise<RequestListener> {
  // Rejects if the script exits with an error, which the server then shows in its answer.
  await promisify(execFile)(process.execPath, [join(ROOT, 'scripts', 'build-interface.ts')])
  return sirv(join(ROOT, 'dist', 'renderer'))
}

async function buildKit(outDir: string): Promise<RequestListener> {
  const { build } = await import('vite')
  // The names keep their folder, so `client/hooks-probe.tsx` comes out as `client/hooks-probe.js`.
  const input = Object.fromEntries(
    KIT_ENTRIES.map((path) => [path.replace(/\.\w+$/, ''), `renderer/${path}`]),
  )
  const output = { entryFileNames: '[name].js', assetFileNames: `${KIT_ASSETS}/[name]-[hash][extname]` }
  // `preserveEntrySignatures` keeps the entries' exports, which the bundler could otherwise drop
  // as unused although tests import them by URL.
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
