import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { writeFileAtomic } from '../../daemon/core/files/atomic-file.ts'
import { openShellLogs } from '../../desktop/logs/shell-logs.ts'
import { createMemoryPlatform } from '../../desktop/platform/memory.ts'
import { initializeCrashReporting } from '../../desktop/preferences/crash-reporting.ts'
import { Shell } from '../../desktop/shell.ts'
import { temporaryFolder } from './temporary-folder.ts'
import { testEnvironment } from './test-service.ts'

/** Starts at once and answers what `serve` last wrote: by "METHOD target" a status and a body, and its open "editor". */
const SERVICE = `
  import { readFileSync } from 'node:fs'
  import { createServer } from 'node:http'
  const script = () => JSON.parse(readFileSync(process.env.BRIVALTO_DATA_DIR + '/script.json', 'utf8'))
  let token = ''
  process.stdin.on('data', (data) => (token += data))
  createServer(({ method, url, headers }, response) => {
    // Another test's shell may look for its own service on this port, which it found free a moment ago.
    const health = headers.authorization === 'Bearer ' + token ? 200 : 401
    const [status, body] = url === '/health' ? [health] : (script()[method + ' ' + url] ?? [404])
    response.writeHead(status).end(JSON.stringify(body))
  }).listen(Number(process.env.DAEMON_PORT), '127.0.0.1')
  process.on('disconnect', process.exit).on('message', ({ channel, id }) => {
    if (channel !== 'brivalto:prepare-editor-shutdown') return
    process.send({ channel: 'brivalto:editor-shutdown-result', id, editor: script().editor })
  })`

type Whole<Group> = {
  [Name in keyof Group]-?: NonNullable<Group[Name]> extends (...args: never) => unknown
    ? NonNullable<Group[Name]>
    : Required<NonNullable<Group[Name]>>
}

/** The whole shell, packaged, on the platform in memory. `files` are in its folders before it starts. */
export async function startMemoryShell(os: NodeJS.Platform, files: Record<string, string> = {}) {
  const folder = await temporaryFolder()
  const write = async (name: string, text: string) => {
    await mkdir(dirname(join(folder, name)), { recursive: true })
    await writeFileAtomic(join(folder, name), text) // the service may read it at any moment
  }
  const given = {
    'dist/service/main.js': SERVICE,
    'package.json': '{"type":"module"}',
    'desktop-config.json': '{}',
    'script.json': '{}',
    ...files,
  }
  await Promise.all(Object.entries(given).map(([name, text]) => write(name, text)))
  const folders = {
    root: folder,
    userData: folder,
    data: folder,
    agent: folder,
    logs: folder,
    resources: folder,
  }
  const { platform, world } = createMemoryPlatform(os, folders, testEnvironment())
  const shell = new Shell(
    platform,
    openShellLogs(folder),
    await initializeCrashReporting(platform, undefined),
  )
  // macOS's own framework is not what these tests ask.
  vi.spyOn(shell.notifications.permission, 'status').mockResolvedValue('unknown')
  onTestFinished(() => shell.shutdown.stopServices())
  expect([await shell.start(), world.done.filter((action) => action.includes('could not'))]).toEqual([
    true,
    [],
  ])
  const window = world.windows[0]!
  return {
    shell,
    world,
    window,
    folder,
    bridge: window.bridge as Whole<DesktopBridge>,
    serve: (script: Record<string, [status: number, body?: unknown] | string>) =>
      write('script.json', JSON.stringify(script)),
  }
}
