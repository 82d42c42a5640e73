import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { terminateProjectProcess } from './process-lifecycle.ts'
import { startProjectCommand, startProjectProgram } from './project-process.ts'

const surroundings = { cwd: import.meta.dirname, env: process.env }

test('a program keeps its arguments, output and exit code', async () => {
  const script = 'console.log(process.argv[1]); process.exit(3)'
  const child = startProjectProgram(process.execPath, ['-e', script, `a "b" $c 'd'`], surroundings)
  const output = once(child.stdout!, 'data')
  expect(await once(child, 'close')).toEqual([3, null])
  expect(String((await output)[0])).toBe(`a "b" $c 'd'\n`)
})

test('a command ends when it is asked to', async () => {
  const child = startProjectCommand('echo ready; sleep 60', surroundings)
  await once(child.stdout!, 'data')
  await terminateProjectProcess(child)
  expect(child.signalCode).toBe('SIGTERM')
})

test.skipIf(process.platform === 'win32')(
  'everything a project started ends when the service is killed',
  async () => {
    // A server that ignores SIGTERM, with a child in its own process group.
    const game = `
      process.on('SIGTERM', () => {})
      const child = require('node:child_process').spawn('sleep', ['60'], { detached: true, stdio: 'ignore' })
      console.log(JSON.stringify([process.pid, child.pid]))
      setInterval(() => {}, 1000)`
    const service = `
      const { startProjectProgram } = await import(${JSON.stringify(import.meta.resolve('./project-process.ts'))})
      const options = { cwd: '/', env: process.env }
      startProjectProgram(process.execPath, ['-e', ${JSON.stringify(game)}], options).stdout.pipe(process.stdout)`
    const killed = spawn(process.execPath, ['--input-type=module', '-e', service], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const pids = JSON.parse(String((await once(killed.stdout, 'data'))[0])) as number[]
    expect(pids.map(isProcessRunning)).toEqual([true, true])

    killed.kill('SIGKILL')
    await expect.poll(() => pids.map(isProcessRunning)).toEqual([false, false])
  },
)
