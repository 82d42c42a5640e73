/*
 * Starts a real Vite server from the repository's own configuration and asks it over HTTP for one
 * file it must refuse and one it must serve. The answers show the access rules as a browser would
 * meet them.
 */
import { join } from 'node:path'
import { createServer } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import { availablePort } from '../daemon/core/http/loopback.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

const ROOT = join(import.meta.dirname, '..')

test('the development server serves only the interface’s sources, and to no other origin', async () => {
  const vite = await createServer({
    root: join(ROOT, 'renderer'),
    configFile: join(ROOT, 'vite.config.ts'),
    cacheDir: await temporaryFolder(),
    logLevel: 'silent',
    server: { host: '127.0.0.1', port: await availablePort(), watch: null, preTransformRequests: false },
  })
  onTestFinished(() => vite.close())
  await vite.listen()
  const read = async (path: string) => {
    const address = new URL(`/@fs/${join(ROOT, path)}`, vite.resolvedUrls!.local[0])
    const { status, headers } = await fetch(address, { headers: { origin: 'http://127.0.0.1:5173' } })
    // Null means that no other origin was given leave to read the answer.
    return [status, headers.get('access-control-allow-origin')]
  }
  // The first version's data folder lies beside the README.
  expect([await read('README.md'), await read('shared/README.md')]).toEqual([
    [403, null],
    [200, null],
  ])
})
