import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openShellLogs } from '../desktop/logs/shell-logs.ts'
import { endOf, joinConversation } from './outside-agents/conversation.ts'
import { prepareBusyProject } from './support/busy-project.ts'
import { CLOUD_SESSION } from './support/media/cloud-server.ts'
import { jsonAnswer, MEDIA_KEY } from './support/media/media-providers.ts'
import { startScriptedModelServer } from './support/scripted-model-server.ts'
import { changeSettings } from './support/settings-changes.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { unzip } from './support/unzip.ts'

test('no key or token is in a log, a diagnostics archive, a conversation or an exported project', async () => {
  const logDirectory = await temporaryFolder()
  const { daemon: log } = openShellLogs(logDirectory)
  const { work, service, project, conversationId, providers } = await prepareBusyProject({
    options: { logDirectory, log },
  })
  const secrets = [service.token, MEDIA_KEY, CLOUD_SESSION.accessToken]
  /** Reads like a key, and looks different in each encoding. */
  const secret = (name: string) => {
    secrets.push(`sk-${name}+made/up=0123456789`)
    return secrets.at(-1)!
  }

  await work.check(service)
  await changeSettings(service, secret)
  await service.call('PUT /cloud/session', { body: CLOUD_SESSION })

  // Vendors like to repeat a wrong key in their answer.
  const wrongKey = (key: unknown) => ({ message: `Incorrect API key provided: ${String(key)}` })
  const strict = await startScriptedModelServer({
    aside: ({ headers }) => ({
      status: 401,
      error: wrongKey(headers.authorization?.slice('Bearer '.length)).message,
    }),
  })
  onTestFinished(() => strict.close())
  const { id: provider } = await service.ask<{ id: string }>('/settings/models/providers/custom', {
    ...strict.provider,
    name: 'Strict',
    authentication: 'api_key',
    apiKey: secret('model'),
  })
  const { id } = await service.call('POST /projects/:projectId/conversations', {
    params: { projectId: project.id },
    body: { model: { provider, id: 'scripted' } },
  })
  const refused = await (await joinConversation(service, project, id)).turn('Go on')
  expect(endOf(refused)).toMatchObject({
    status: 'failed',
    text: expect.stringContaining('Incorrect API key provided'),
  })
  providers.answer('POST /v1/images/generations', jsonAnswer(401, { error: wrongKey(MEDIA_KEY) }))
  await (await joinConversation(service, project, conversationId)).turn('turn-refused')

  const found: Record<string, Buffer> = {}
  const add = (place: string, files: Record<string, Buffer>) => {
    for (const [name, bytes] of Object.entries(files)) found[`${place}: ${name}`] = bytes
  }
  const post = async (path: string) => (await service.request(path, { method: 'POST' })).bytes()
  add('diagnostics', await unzip(await post('/diagnostics/export')))
  add('export', await unzip(await post(`/projects/${project.id}/export`)))
  await service.stop()
  log.flushSync()
  for (const folder of [logDirectory, project.storagePath]) {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true })
    for (const entry of entries.filter((each) => each.isFile())) {
      const path = join(entry.parentPath, entry.name)
      add('disk', { [path]: await readFile(path) })
    }
  }

  const leaks = Object.entries(found).flatMap(([place, bytes]) =>
    secrets
      .filter((each) => [...forms(each)].some((form) => bytes.includes(form)))
      .map((each) => `${each} in ${place}`),
  )
  expect(leaks).toEqual([])
})

/** A secret as it is, in a URL, and anywhere in Base64 text, whose letters depend on what stands before it. */
function forms(secret: string) {
  const encoded = [0, 1, 2].map((before) => {
    const text = Buffer.from('\0'.repeat(before) + secret).toString('base64url')
    return text.slice(before === 0 ? 0 : before + 1, -2)
  })
  const plainBase64 = encoded.map((text) => text.replaceAll('-', '+').replaceAll('_', '/'))
  return new Set([secret, encodeURIComponent(secret), ...encoded, ...plainBase64])
}
