import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderWith } from '../../tests/support/temporary-folder.ts'
import { AgentRuntimeSettingsStore } from './settings.ts'

const PLUGIN_AGENT = 'agent.acme.tools.coder'

async function load(content: unknown) {
  const text = typeof content === 'string' ? content : JSON.stringify(content)
  const folder = await folderWith({ 'agent-runtimes.json': text })
  const store = new AgentRuntimeSettingsStore(folder)
  await store.load()
  return { store, read: (ending = '') => readFile(join(folder, `agent-runtimes.json${ending}`), 'utf8') }
}

test.each([
  { version: 1, id: 'codex-cli', stored: 'standard', mode: ':danger-full-access' },
  { version: 2, id: 'claude-code-cli', stored: 'standard', mode: 'acceptEdits' },
  { version: 2, id: PLUGIN_AGENT, stored: 'standard', mode: 'allow' },
  { version: 2, id: 'codex-cli', stored: 'auto', mode: ':danger-full-access' },
  { version: 3, id: 'opencode-cli', stored: 'default', mode: 'default' },
])('version $version: "$stored" of $id is $mode', async ({ version, id, stored, mode }) => {
  const { store } = await load({ version, runtimes: { [id]: { permissionMode: stored } } })
  expect(store.get(id).permissionMode).toBe(mode)
})

test('what is invalid is dropped, and an absent plugin keeps its settings', async () => {
  const work = { id: 'work', name: 'Work', configDirectory: '/accounts/work', managed: true }
  const invalid = [
    work,
    { ...work, id: 'system' },
    { ...work, id: 'a', name: ' ' },
    { ...work, id: 'b', configDirectory: 'b' },
    null,
  ]
  const { store, read } = await load({
    version: 2,
    runtimes: {
      'codex-cli': { binaryPath: 'codex', defaultProfileId: 'gone' },
      [PLUGIN_AGENT]: { enabled: true },
      other: {},
    },
    accountProfiles: { 'codex-cli': [work, ...invalid] },
    defaultModel: { model: { provider: 'openai', id: 'sol' } },
  })
  await Promise.all([
    store.update('codex-cli', { enabled: true }),
    store.update('codex-cli', { autoContinue: false }),
  ])
  expect(JSON.parse(await read())).toEqual({
    version: 2,
    runtimes: {
      'codex-cli': {
        enabled: true,
        autoContinue: false,
        identifyAsBrivalto: true,
        permissionMode: ':danger-full-access',
      },
      [PLUGIN_AGENT]: {
        enabled: true,
        autoContinue: true,
        identifyAsBrivalto: true,
        permissionMode: 'allow',
      },
    },
    accountProfiles: { 'claude-code-cli': [], 'codex-cli': [{ ...work, managed: false }] },
  })
})

test('a damaged file is kept beside the one that replaces it', async () => {
  const { store, read } = await load('{"accountProfiles": {')
  await store.update('codex-cli', { enabled: true })
  await store.update('opencode-cli', { enabled: true })
  expect(await read('.damaged')).toBe('{"accountProfiles": {')
  expect(Object.keys(JSON.parse(await read()).runtimes)).toEqual(['codex-cli', 'opencode-cli'])
})
