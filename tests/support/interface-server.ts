import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { closeServer, listen } from '../../daemon/core/http/loopback.ts'

declare module 'vitest' {
  interface ProvidedContext {
    interfaceUrl: string
  }
}

/** The pages, and modules that tests import in the page: `import('/client/models-changed.js')`. */
const ENTRIES = [
  'index.html',
  'kit.html',
  'client/general-preferences.ts',
  'client/models-changed.ts',
  'client/hooks-probe.tsx',
  'ui/appearance/appearance.ts',
  'ui/appearance/color-theme.ts',
]

/** Serves the interface to all test files of a run. It is built once, when the first of them asks for it. */
export default async function serveInterface({ provide }: Pick<TestProject, 'provide'>) {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-interface-'))
  let serveFiles: Promise<RequestListener> | undefined
  const server = createServer((request, response) => {
    serveFiles ??= buildInterface(folder)
    serveFiles.then(
      (serve) => serve(request, response),
      (error) => response.writeHead(500).end(String(error)),
    )
  })
  provide('interfaceUrl', `${await listen(server, 0)}/`)

  return async () => {
    await closeServer(server)
    await rm(folder, { recursive: true, force: true })
  }
}

async function buildInterface(outDir: string): Promise<RequestListener> {
  const [{ build }, { default: sirv }] = await Promise.all([import('vite'), import('sirv')])
  const input = Object.fromEntries(ENTRIES.map((path) => [path.replace(/\.\w+$/, ''), `renderer/${path}`]))
  const output = { entryFileNames: '[name].js' }
  await build({
    logLevel: 'error',
    build: { outDir, rolldownOptions: { input, output, preserveEntrySignatures: 'exports-only' } },
  })
  return sirv(outDir)
}
