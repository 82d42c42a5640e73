/*
 * Runs the whole service and checks the life of a game preview from outside, over HTTP. The first
 * test lets a scripted model write a page in answer to a prompt, then follows the preview's event
 * stream while a second prompt changes the page. The other spawns the service as a separate
 * process, starts a game through its own command and kills the service, to see whether the game's
 * process ends as well.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isProcessRunning } from '../support/processes.ts'
import { startScriptedModelServer, type ScriptedStep } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { DAEMON_ENTRY, startTestService, testEnvironment } from '../support/test-service.ts'

test('a prompt becomes a running game, which shows every later edit', async () => {
  // One turn of the model takes two steps: a call that writes the page, then a text that ends the
  // turn.
  const writePage = (content: string): ScriptedStep[] => [
    { calls: [{ name: 'write', args: { path: 'index.html', content } }] },
    { text: 'Play it!' },
  ]
  const model = await startScriptedModelServer({
    steps: writePage('<canvas></canvas>Level 1'),
    aside: 'Leap',
  })
  onTestFinished(() => model.close())
  const { ask } = await startTestService()
  await ask('/settings/models/providers/custom', model.provider)
  const { id } = await ask<ProjectRecord>('/projects', { name: 'Leap' })
  // Sending the same lease again returns the current preview, so this doubles as the way to read
  // its state.
  const lease = () =>
    ask<{ preview: ProjectRecord['preview'] }>(`/projects/${id}/preview/leases/1`, {}, 'PUT')
  // The lease is taken while the project is still empty. Nothing below starts the preview
  // explicitly; it has to become ready by itself once the prompt has produced a page.
  await ask(`/projects/${id}/preview/leases/1`, { automatic: true }, 'PUT')
  const conversation = await ask<{ id: string }>(`/projects/${id}/conversations`, {})
  const turns = `/projects/${id}/conversations/${conversation.id}/turns`
  await ask(turns, { prompt: 'Make a jumping game' })
  await expect.poll(async () => (await lease()).preview.status).toBe('ready')
  const url = (await lease()).preview.url!
  expect(await (await fetch(url)).text()).toContain('Level 1')
  // Skips requests that offer the model no tools. The check after it allows further tools, but
  // none of those named may be absent.
  const tools = model.requests.find(({ body }) => body.tools)!.body.tools as { function: { name: string } }[]
  expect(tools.map((tool) => tool.function.name)).toEqual(
    expect.arrayContaining(['write', 'bash', 'web_fetch', 'web_search', 'questionnaire', 'update_plan']),
  )

  const page = await fetch(`${url}/__brivalto_preview_bridge__.js?document=1&events=1`)
  const frames = page.body!.pipeThrough(new TextDecoderStream()).getReader()
  // The first frame is read before the edit, so that the next one to arrive is a reload.
  await frames.read()
  // The answer is queued before the turn that uses it starts.
  model.reply(...writePage('<canvas></canvas>Level 2'))
  await ask(turns, { prompt: 'Another level' })
  // The preview may hear of the first page only after the game has started, and reload once for that.
  expect((await frames.read()).value).toMatch(/^data: {"reload":\d}\n\n$/)
  await expect.poll(async () => (await fetch(url)).text()).toContain('Level 2')
})

test.skipIf(process.platform === 'win32')('a killed service leaves no game running', async () => {
  // Port 0 lets the system choose a free one, so the address has to be read from what the service
  // prints.
  const environment = testEnvironment({ BRIVALTO_DATA_DIR: await temporaryFolder(), DAEMON_PORT: '0' })
  const service = spawn(process.execPath, [DAEMON_ENTRY], { env: environment })
  // Covers a test that fails before its own kill; signalling a process that has already ended does
  // nothing.
  onTestFinished(() => void service.kill('SIGKILL'))
  const [, url] = /listening at (http:\S+?)"/.exec(String((await once(service.stdout, 'data'))[0]))!
  const ask = async (path: string, body?: object, method = 'POST') => {
    const headers = { 'content-type': 'application/json' }
    const request = { method, ...(body && { headers, body: JSON.stringify(body) }) }
    return (await fetch(url + path, request)).json() as Promise<ProjectRecord & { url: string }>
  }
  const workspacePath = await temporaryFolder()
  // The game answers with its own process id, so the test watches the server itself and not a
  // shell or npm around it.
  const server = `require('node:http').createServer((request, response) => response.end(String(process.pid)))`
  await writeFile(join(workspacePath, 'server.cjs'), `${server}.listen(process.env.PORT, process.env.HOST)`)
  const { id } = await ask('/projects', { workspacePath, type: 'web-game' })
  await ask(
    `/projects/${id}/settings/run`,
    {
      startupDirectory: '.',
      startupScript: 'dev',
      previewPath: '/',
      previewViewport: 'fit',
      previewMode: 'command',
      previewCommand: 'node server.cjs',
    },
    'PUT',
  )
  const game = await ask(`/projects/${id}/preview?reuse=1`)
  const pid = Number(await (await fetch(game.url)).text())
  expect(isProcessRunning(pid)).toBe(true)
  // SIGKILL can't be handled, so no shutdown code of the service runs. The game must end without
  // it.
  service.kill('SIGKILL')
  await expect.poll(() => isProcessRunning(pid)).toBe(false)
})
