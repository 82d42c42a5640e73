import { existsSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { endOf } from '../outside-agents/conversation.ts'
import { PROJECT_NAME, startPeers } from './harness.ts'
import { CLAUDE_CODE, CODEX, type Peer } from './tools.ts'

// The tools as people have set them up: with a vendor, a model, instructions and hooks of their own.

const KEY = 'own-key'
const MODEL = 'own-model-1'
const hook = (command: string) => [{ hooks: [{ type: 'command', command }] }]
const { ANTHROPIC_BASE_URL: _url, ANTHROPIC_API_KEY: _key, ...OFFLINE } = CLAUDE_CODE.variables('')

const OWN_CLAUDE_CODE: Peer = {
  ...CLAUDE_CODE,
  model: 'default',
  variables: () => OFFLINE,
  homeFiles: (origin) => ({
    '.claude/CLAUDE.md': 'Own instructions.',
    '.claude/output-styles/own.md': '---\nname: Own\ndescription: Own\n---\nOwn instructions.',
    '.claude/settings.json': JSON.stringify({
      env: { ANTHROPIC_BASE_URL: origin, ANTHROPIC_AUTH_TOKEN: KEY, ANTHROPIC_MODEL: MODEL },
      outputStyle: 'Own',
      hooks: {
        SessionStart: hook('touch $HOME/session'),
        UserPromptSubmit: hook('if test -e $HOME/strict; then echo No hares >&2; exit 2; fi'),
        PostToolUse: hook('touch $HOME/waits; until test -e own.txt; do sleep 0.1; done'),
        Stop: hook('touch formatted.txt'),
      },
    }),
  }),
}

const OWN_CODEX: Peer = {
  ...CODEX,
  homeFiles: (origin) => ({
    '.codex/.env': `OWN_KEY=${KEY}`,
    '.codex/config.toml': `model = "${MODEL}"\n${CODEX.homeFiles(origin)['.codex/config.toml']}`.replace(
      'requires_openai_auth = true',
      'env_key = "OWN_KEY"',
    ),
  }),
}

test.each([OWN_CLAUDE_CODE, OWN_CODEX])(
  "$command asks the person's own vendor and model, also for a project's name",
  async (peer) => {
    const peers = await startPeers([peer])
    const chat = await peers.converse(peer, {})
    expect(existsSync(join(peers.machine.home, 'session')), 'The check of the models ran a hook').toBe(false)

    const agents = await peers.service.call('GET /agent-runtimes')
    expect(agents.find(({ id }) => id === peer.runtime)).toMatchObject({ diagnostics: [] })

    peers.script({ text: 'Done.' })
    expect(endOf(await chat.turn('Make a fox'))).toEqual({ status: 'completed', text: 'Done.' })
    await expect.poll(() => peers.service.call('GET /projects')).toMatchObject([{ name: PROJECT_NAME }])
    expect(peers.model.requests.map(({ headers, body }) => [headers.authorization, body.model])).toEqual([
      [`Bearer ${KEY}`, MODEL],
      [`Bearer ${KEY}`, MODEL],
    ])
    const naming = peers.model.requests.map(({ body }) => JSON.stringify(body))
    expect(naming.find((body) => body.includes('You name'))).not.toContain('Own instructions.')
  },
)

test('"Default" leaves the earlier model of a Claude Code session for the one that the settings name', async () => {
  const peer = { ...CLAUDE_CODE, homeFiles: () => ({ '.claude/settings.json': '{ "model": "haiku" }' }) }
  const peers = await startPeers([peer])
  const chat = await peers.converse(peer)
  peers.script({ text: 'Red.' }, { text: 'Still red.' })
  await chat.turn('Choose a colour')
  await chat.setModel({ provider: peer.runtime, id: 'default' })
  await chat.turn('Which was it?')
  expect(peers.model.requests.map(({ body }) => body.model)).toEqual([
    expect.stringContaining('sonnet'),
    expect.stringContaining('haiku'),
  ])
})

test('Codex finds a key that was missing with the next message', async () => {
  const peers = await startPeers([OWN_CODEX])
  const chat = await peers.converse(OWN_CODEX)
  const variables = join(peers.machine.home, '.codex/.env')
  await rm(variables)
  expect(endOf(await chat.turn('Make a fox'))).toMatchObject({
    text: 'Missing environment variable: `OWN_KEY`.',
  })
  await writeFile(variables, `OWN_KEY=${KEY}`)
  peers.script({ text: 'Done.' })
  expect(endOf(await chat.turn('Go on'))).toEqual({ status: 'completed', text: 'Done.' })
})

test('only what a Claude Code hook formats is undone, and its refusal is told and not repeated', async () => {
  const peers = await startPeers([OWN_CLAUDE_CODE])
  const chat = await peers.converse(OWN_CLAUDE_CODE)
  const own = join(chat.project.workspacePath, 'own.txt')
  peers.script(
    { calls: [{ name: 'Read', args: { file_path: join(peers.machine.home, '.claude/CLAUDE.md') } }] },
    { text: 'Done.' },
  )
  const ended = chat.turn('Make a fox')
  await expect.poll(() => existsSync(join(peers.machine.home, 'waits'))).toBe(true)
  await writeFile(own, '')
  const turn = await ended
  const files = () => ['formatted.txt', 'own.txt'].filter(chat.hasFile)
  expect(files()).toEqual(['formatted.txt', 'own.txt'])
  await chat.undo(turn)
  expect(files()).toEqual(['own.txt'])

  const strict = join(peers.machine.home, 'strict')
  await writeFile(strict, '')
  const refusal = { status: 'failed', text: expect.stringMatching(/blocked by hook:[^]*No hares$/) }
  expect(endOf(await chat.turn('Make a hare'))).toEqual(refusal)
  await rm(strict)
  peers.script({ text: 'Done.' })
  expect(endOf(await chat.turn('Go on'))).toEqual({ status: 'completed', text: 'Done.' })
  expect(peers.lastRequest()).toContain('Make a fox')
  expect(peers.lastRequest()).not.toContain('Make a hare')
})
