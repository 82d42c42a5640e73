import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { expect, inject, onTestFinished, test, vi } from 'vitest'
import { startApplication } from '../support/desktop.ts'
import '../support/vitest/interface-server.ts'
import { isProcessRunning } from '../support/processes.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, testEnvironment } from '../support/test-service.ts'

const ENDED = { timeout: 30_000, interval: 100 }

test('the installed command opens the application once, and its project outlasts a killed service', async () => {
  await fetch(inject('interfaceUrl')) // waits for the run's one build
  const dataDirectory = await temporaryFolder()
  const shell = join(dataDirectory, 'shell')
  const environment = testEnvironment({
    CHROMIUM_PATH: join(shell, 'browser.sh'),
    BROWSER: join(shell, 'system-browser.sh'),
    XDG_DATA_DIRS: shell,
  }) as Record<string, string>
  const connect = async () => {
    const client = new Client({ name: 'codex', version: '1' })
    const command = join(shell, 'bin', 'brivalto-mcp')
    await client.connect(new StdioClientTransport({ command, env: environment, cwd: dataDirectory }))
    onTestFinished(() => client.close())
    const call = async (name: string, args = {}) => {
      const { content } = await client.callTool({ name, arguments: args }, undefined, { timeout: 60_000 })
      return (content as [{ text: string }])[0].text
    }
    return { client, call }
  }
  const file = (name: string) => join(dataDirectory, 'external-mcp', name)
  const pidIn = async (name: string) => JSON.parse(await readFile(file(name), 'utf8')).pid as number

  const service = await startTestService({ dataDirectory })
  const owl = await service.call('POST /projects', { body: { name: 'Owl' } })
  await service.call('POST /projects', { body: { name: 'Fox' } })
  await service.call('PUT /settings/external-agents', { body: { enabled: true } })
  await service.stop()

  {
    await using app = await startApplication(dataDirectory) // without a display, so it shows the plain tab
    await app.printed(/Brivalto is open at/)
    expect(await pidIn('app.json')).toBe(app.shell.pid)
    const { call } = await connect()
    await call('open_project', { project: owl.id })
    process.kill(await pidIn('endpoint.json'), 'SIGKILL')
    expect(JSON.parse(await call('get_project'))).toMatchObject({ name: 'Owl' })
  }
  expect([existsSync(file('app.json')), existsSync(file('endpoint.json'))]).toEqual([false, false])

  const { client, call } = await connect()
  expect((await client.listTools()).tools.map(({ name }) => name)).toContain('generate_image')
  expect(existsSync(file('app.json'))).toBe(false)
  const answers = await Promise.all([call('list_projects'), call('list_projects')])
  const pid = await pidIn('app.json')
  onTestFinished(async () => {
    if (isProcessRunning(pid)) process.kill(pid, 'SIGTERM')
    await vi.waitUntil(() => !isProcessRunning(pid), ENDED)
  })
  for (const answer of answers) expect(answer).toContain(owl.workspacePath)
  const log = await readFile(join(dataDirectory, 'logs', 'main.log'), 'utf8')
  expect(log.match(/Brivalto \S+ starting/g)).toHaveLength(2)
})
