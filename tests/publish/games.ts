/*
 * Helpers that take a game through the service: write its files to a temporary folder, add it as a
 * project, give it a cover and publish it. The last two functions read a finished archive with the
 * `unzip` program, so its contents are judged by a tool other than the service.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { LOCAL_DEBUG_ACCESS_TOKEN } from '#shared/core/local-debug.ts'
import { solidImage } from '../support/media/sample-media.ts'
import { folderWith, type Files } from '../support/temporary-folder.ts'
import { startTestService, type TestService } from '../support/test-service.ts'

export const PAGE = '<!doctype html><title>Leap</title><h1>Leap</h1>'

/** A game whose build runs `script`, a CommonJS module with `fs` in scope. */
export function builtBy(script: string): Files {
  // The `.cjs` ending keeps `require` working whatever `type` a test gives the package. The
  // `.npmrc` line stops npm from looking for a newer version of itself during a build.
  return {
    'package.json': { scripts: { build: 'node build.cjs' } },
    '.npmrc': 'update-notifier=false\n',
    'build.cjs': `const fs = require('node:fs')\n${script}`,
  }
}

/** The service as `npm run dev` starts it without an account backend, past the first set-up. */
export async function startLocalDebugService(environment?: NodeJS.ProcessEnv): Promise<TestService> {
  const service = await startTestService({ development: true, environment })
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  return service
}

export async function addGame(service: TestService, files: Files = { 'index.html': PAGE }) {
  return service.call('POST /projects', {
    body: { workspacePath: await folderWith(files), type: 'web-game' },
  })
}

export async function setCover(service: TestService, projectId: string): Promise<Buffer> {
  // The same bytes are sent and returned, so a test can compare them with what the service later
  // hands out.
  const cover = await solidImage(320, 180, 'teal').webp().toBuffer()
  await service.request(`/projects/${projectId}/cover`, {
    method: 'PUT',
    body: cover,
    headers: { 'content-type': 'image/webp' },
  })
  return cover
}

export function publishGame(
  service: TestService,
  projectId: string,
  { title = 'Leap', description = '', accessToken = LOCAL_DEBUG_ACCESS_TOKEN } = {},
) {
  return service.call('POST /projects/:projectId/publish', {
    params: { projectId },
    body: { accessToken, title, description },
  })
}

/** What the `unzip` program prints. Rejects when it finds a fault. */
export async function unzip(...args: string[]): Promise<Buffer> {
  // `buffer` keeps binary entries intact. Without the raised `maxBuffer`, Node would stop the
  // program and reject once the output passed its default limit.
  return (await promisify(execFile)('unzip', args, { encoding: 'buffer', maxBuffer: Infinity })).stdout
}

export async function entryNames(archive: string): Promise<string[]> {
  // `-Z1` prints one name per line. Without the trim, the final line break would add an empty
  // name: `a\nb\n` has to give `a` and `b`.
  return String(await unzip('-Z1', archive))
    .trim()
    .split('\n')
}
