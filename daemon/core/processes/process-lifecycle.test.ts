import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { terminateProjectProcess } from './process-lifecycle.ts'

test.skipIf(process.platform === 'win32')(
  'a process ends with what left its group, even when it won’t',
  async () => {
    // A server that ignores SIGTERM, with a child in its own process group, like a terminal's shell.
    const script = `
    const child = require('node:child_process').spawn('sleep', ['60'], { detached: true, stdio: 'ignore' })
    process.on('SIGTERM', () => process.exit())
    console.log(child.pid)
    setInterval(() => {}, 1000)`
    const server = spawn(process.execPath, ['-e', script], {
      detached: true,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const [output] = await once(server.stdout, 'data')
    const terminal = Number(String(output))
    expect(isProcessRunning(terminal)).toBe(true)

    await terminateProjectProcess(server)
    expect(server.exitCode ?? server.signalCode).not.toBeNull()
    await expect.poll(() => isProcessRunning(terminal)).toBe(false)
  },
)

test('a service ends with its parent, though nobody reads its last words', async () => {
  const script = `
    import { createHttpServer } from '${new URL('../http/http-server.ts', import.meta.url).href}'
    import { stopWhenParentLeaves } from '${new URL('process-lifecycle.ts', import.meta.url).href}'
    const { log } = createHttpServer({ logger: true })
    process.once('exit', () => (process.exitCode = 3)) // as MCP servers are ended
    stopWhenParentLeaves(() => {
      for (const words of ['The', 'last', 'words']) log.warn(words)
      process.exit()
    })
    process.send('ready')`
  const service = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  })
  onTestFinished(() => void service.kill('SIGKILL'))
  await once(service, 'message')
  service.stdout!.destroy()
  service.disconnect()
  expect(await once(service, 'exit')).toEqual([3, null])
})
