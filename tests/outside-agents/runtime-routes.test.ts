import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startWithCodex } from './fake-cli.ts'

const runtimeId = 'codex-cli'
const PROFILES = '/agent-runtimes/codex-cli/profiles'

test('a person turns Codex on, adds an account, and new conversations begin on both', async () => {
  const { service, codex } = await startWithCodex()
  await service.call('GET /models', { query: { runtimes: '1' } })
  expect(codex.calls()).toEqual([])
  expect(await service.call('GET /agent-runtimes')).toMatchObject([
    { id: 'claude-code-cli', installed: false, diagnostics: [{ code: 'not-installed' }] },
    { id: runtimeId, installed: true, enabled: false, defaultProfileId: 'system' },
    { id: 'opencode-cli', installed: false },
  ])

  const add = (name: string) =>
    service.call('POST /agent-runtimes/:runtimeId/profiles', { params: { runtimeId }, body: { name } })
  const [, work] = [await add('Home'), await add(' Work ')]
  const params = { runtimeId, profileId: work.id }
  expect(await readFile(join(work.configDirectory!, 'config.toml'), 'utf8')).toContain('"file"')
  await service.call('POST /agent-runtimes/:runtimeId/profiles/:profileId/move', {
    params,
    body: { direction: -1 },
  })
  expect(
    await service.call('POST /agent-runtimes/:runtimeId/login', { params, query: { profileId: work.id } }),
  ).toEqual({ url: 'https://example.test/login' })
  expect(codex.calls('account/login/start')[0]!.env.CODEX_HOME).toBe(work.configDirectory)
  await service.call('PATCH /agent-runtimes/:runtimeId', {
    params,
    body: { enabled: true, defaultProfileId: work.id },
  })
  const auth = { status: 'signed-in', billing: 'subscription', account: 'jo@example.test' }
  expect(await service.call('GET /agent-runtimes/:runtimeId/profiles', { params })).toMatchObject(
    ['System default', 'Work', 'Home'].map((name) => ({ name, auth })),
  )

  const model = { provider: runtimeId, id: 'sol' }
  await service.call('PUT /models/default', { body: { model } })
  expect(await service.call('GET /models', { query: { runtimes: '1' } })).toMatchObject({
    defaultModel: model,
  })
  const project = await service.ask<{ id: string }>('/projects', { name: 'Game' })
  const conversations = `/projects/${project.id}/conversations`
  const { id } = await service.ask<{ id: string }>(conversations, {})
  const settings = async () => (await service.ask<{ settings: unknown }>(`${conversations}/${id}`)).settings
  expect(await settings()).toMatchObject({ model, accountProfiles: { [runtimeId]: work.id } })

  await service.call('DELETE /agent-runtimes/:runtimeId/profiles/:profileId', { params })
  expect(await settings()).not.toHaveProperty('accountProfiles')
})

test('what the routes refuse', async () => {
  const { service, home } = await startWithCodex()
  const { workspacePath } = await service.ask<{ workspacePath: string }>('/projects', { name: 'Game' })
  await mkdir(join(home, '.codex'))
  const managed = await service.ask<{ id: string; configDirectory: string }>(PROFILES, { name: 'Managed' })
  await service.ask(PROFILES, { name: 'Connected', configDirectory: join(home, 'bin') })
  const at = (configDirectory: string) => ({ name: 'New', configDirectory })
  const refusals: [request: string, body: unknown, status: number, error: string][] = [
    ['GET /agent-runtimes/opencode-cli/profiles', undefined, 404, 'not supported for this coding agent'],
    [`POST ${PROFILES}`, { name: ' ' }, 400, '1–80 characters'],
    [`POST ${PROFILES}`, at('relative'), 400, 'must be absolute'],
    [`POST ${PROFILES}`, at(workspacePath), 400, 'outside project workspaces'],
    [`POST ${PROFILES}`, at(join(home, 'bin/codex')), 400, 'Choose an existing configuration directory'],
    [`POST ${PROFILES}`, at(join(home, '.codex')), 400, 'System default already uses'],
    [`POST ${PROFILES}`, at(managed.configDirectory), 400, 'cannot be imported'],
    [`POST ${PROFILES}`, at(join(home, 'bin')), 400, 'already connected'],
    [`PATCH ${PROFILES}/system`, { name: 'Mine' }, 400, 'System default cannot be changed'],
    [`PATCH ${PROFILES}/${managed.id}`, at(home), 400, "A managed account's directory cannot be changed"],
    [`POST ${PROFILES}/system/move`, { direction: 1 }, 400, 'System default stays first'],
    [`POST ${PROFILES}/${managed.id}/move`, { direction: '1' }, 400, ''],
    [`DELETE ${PROFILES}/system`, undefined, 400, 'System default cannot be deleted'],
    [`DELETE ${PROFILES}/gone`, undefined, 404, 'Account configuration not found'],
    ['PATCH /agent-runtimes/agent.a.b.c', { enabled: true }, 404, 'Coding agent not found'],
    ['PATCH /agent-runtimes/codex-cli', {}, 400, ''],
    ['PATCH /agent-runtimes/codex-cli', { permissionMode: 'allow' }, 400, 'allow is not a permission mode'],
    ['PATCH /agent-runtimes/codex-cli', { binaryPath: '/tools/codex.bat' }, 400, 'Choose the program itself'],
    ['PATCH /agent-runtimes/codex-cli', { identifyAsBrivalto: false }, 400, 'only available for Claude Code'],
    [
      'POST /agent-runtimes/codex-cli/login?profileId=gone',
      undefined,
      409,
      'Account configuration not found',
    ],
    ['POST /agent-runtimes/opencode-cli/login', undefined, 409, 'OpenCode is not installed'],
    ['POST /agent-runtime-bridge/mcp', { id: 1, method: 'ping' }, 401, 'Unknown or revoked bridge token'],
    ['GET /agent-runtime-bridge/mcp', undefined, 405, ''],
  ]
  for (const [request, body, status, error] of refusals) {
    const [method, path] = request.split(' ')
    const response = await service.request(path!, { method, body })
    expect([response.status, await response.text()], request).toEqual([
      status,
      expect.stringContaining(error),
    ])
  }
})
