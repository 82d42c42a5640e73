import { appendFile, readdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { SessionManager } from '@earendil-works/pi-coding-agent'
import { expect, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { promptContextBlock } from '../messages/prompt-context.ts'
import { ConversationImageStore } from './conversation-images.ts'
import { ConversationManager } from './index.ts'

async function conversationStore() {
  const folder = await temporaryFolder()
  const project = { id: 'game', workspacePath: folder, storagePath: folder } as ProjectRecord
  const images = new ConversationImageStore(join(folder, 'images'))
  const conversations = new ConversationManager(images, (_, id) => (id === 'gone' ? 'system' : id))
  /** A conversation with one question and its answer. */
  const talk = async (prompt = 'Build a level', answer = 'Done') => {
    const stored = await conversations.create(project)
    const session = await conversations.open(project, stored)
    session.appendMessage({ role: 'user', content: prompt, timestamp: Date.now() })
    const answerId = addAnswer(session, answer)
    return { id: stored.summary.id, stored, session, answerId }
  }
  return { project, conversations, images, talk, sessions: join(folder, 'session') }
}

function addAnswer(session: SessionManager, text: string, rest: object = {}) {
  return session.appendMessage({
    role: 'assistant',
    content: [{ type: 'text', text }],
    api: 'openai-completions',
    provider: 'test',
    model: 'scripted',
    usage: { input: 100, output: 50, cacheRead: 300, cacheWrite: 0, totalTokens: 450, cost: {} },
    stopReason: 'stop',
    timestamp: Date.now(),
    ...rest,
  } as Parameters<SessionManager['appendMessage']>[0])
}

test('a new conversation is listed before it has a file, and archiving it leaves nothing', async () => {
  const { project, conversations, sessions } = await conversationStore()
  const { summary } = await conversations.create(project, {
    model: { provider: 'test', id: 'scripted' },
    reasoningLevel: 'high',
  })
  expect(summary).toMatchObject({ title: 'New conversation', messageCount: 0 })
  expect(await conversations.list(project)).toEqual([summary])
  expect(await conversations.archive(project, summary.id)).toBe(true)
  expect(await conversations.archive(project, summary.id)).toBe(false)
  await expect(readdir(sessions)).rejects.toThrow('ENOENT')
})

test('a conversation that was named before its first message can be restored', async () => {
  const { project, conversations } = await conversationStore()
  const { summary } = await conversations.create(project, { id: 'aa0b7e1c-7d5e-4b53-9a41-5b1d0c3ad9f1' })
  await conversations.rename(project, summary.id, 'Snow')
  await conversations.archive(project, summary.id)
  expect(await conversations.archived(project)).toMatchObject([{ id: summary.id, title: 'Snow' }])
  await expect(conversations.create(project, { id: summary.id })).rejects.toThrow('already has')
  expect(await conversations.unarchive(project, summary.id)).toMatchObject({ title: 'Snow', messageCount: 0 })
})

test('a conversation from before its provider was renamed goes on with it', async () => {
  const { project, conversations } = await conversationStore()
  const stored = await conversations.create(project, {
    model: { provider: 'azure-openai-responses', id: 'large' },
  })
  expect(await conversations.model(project, stored)).toEqual({ provider: 'azure', id: 'large' })
})

test('the first message and what was chosen before it are in the file at once', async () => {
  const { project, conversations } = await conversationStore()
  const stored = await conversations.create(project, {
    model: { provider: 'test', id: 'scripted' },
    reasoningLevel: 'high',
  })
  conversations.setInitialTitle(project, stored.summary.id, '  Make\n it snow ')
  const session = await conversations.open(project, stored)
  session.appendMessage({ role: 'user', content: 'Make it snow', timestamp: 1 })
  const lines = (await readFile(stored.sessionPath, 'utf8')).trim().split('\n')
  expect(lines.map((line) => JSON.parse(line).type)).toEqual([
    'session',
    'model_change',
    'thinking_level_change',
    'session_info',
    'message',
  ])
  expect(await conversations.get(project, stored.summary.id)).toMatchObject({
    summary: { title: 'Make it snow', messageCount: 1 },
  })
  expect(await conversations.reasoningLevel(project, stored)).toBe('high')
})

test('a conversation that something is kept for is found after a restart, and goes on in its file', async () => {
  const { project, conversations, images } = await conversationStore()
  const stored = await conversations.create(project, { model: { provider: 'test', id: 'scripted' } })
  const session = await conversations.open(project, stored)
  for (let times = 0; times < 2; times++) conversations.store(project, stored.summary.id)
  const restarted = new ConversationManager(images, (_, id) => id)
  expect(await restarted.list(project)).toMatchObject([{ id: stored.summary.id, messageCount: 0 }])
  expect(await restarted.model(project, stored)).toEqual({ provider: 'test', id: 'scripted' })

  session.appendMessage({ role: 'user', content: 'Make it snow', timestamp: 1 })
  const lines = (await readFile(stored.sessionPath, 'utf8')).trim().split('\n')
  expect(lines.map((line) => JSON.parse(line).type)).toEqual(['session', 'model_change', 'message'])
})

test.each([
  { prompt: '  ', title: undefined },
  { prompt: 'x'.repeat(100), title: `${'x'.repeat(77)}...` },
  { prompt: '🙂'.repeat(80), title: '🙂'.repeat(80) },
])('the prompt "$prompt" gives the title "$title"', async ({ prompt, title }) => {
  const { project, conversations } = await conversationStore()
  const { summary } = await conversations.create(project)
  expect(conversations.setInitialTitle(project, summary.id, prompt)?.title).toBe(title)
  if (title) expect(conversations.setInitialTitle(project, summary.id, 'Another')).toBeUndefined()
})

test.each([
  { sent: `Add snow${promptContextBlock([], 'Two boards')}`, title: 'Add snow' },
  { sent: promptContextBlock([], 'Two boards'), title: 'New conversation' }, // an image without a word
])('without a title of its own a conversation is called "$title"', async ({ sent, title }) => {
  const { project, conversations, talk } = await conversationStore()
  await talk(sent)
  expect(await conversations.list(project)).toMatchObject([{ title }])
})

test('archived conversations come back, or are deleted for good', async () => {
  const { project, conversations, talk } = await conversationStore()
  const { id } = await talk()
  expect(await conversations.deleteArchived(project, id)).toBe(false)
  expect(await conversations.archive(project, id)).toBe(true)
  expect(await conversations.list(project)).toEqual([])
  expect(await conversations.get(project, id)).toBeUndefined()
  expect(await conversations.archived(project)).toMatchObject([{ id, title: 'Build a level' }])
  expect(await conversations.unarchive(project, id)).toMatchObject({ id })
  await conversations.archive(project, id)
  expect(await conversations.deleteArchived(project, id)).toBe(true)
  expect(await conversations.archived(project)).toEqual([])
})

test('renaming and archiving at once never writes to a file that moves', async () => {
  const { project, conversations, talk } = await conversationStore()
  const { id } = await talk()
  const [renamed] = await Promise.all([
    conversations.rename(project, id, ' Level  one '),
    conversations.archive(project, id),
  ])
  expect(renamed?.title).toBe('Level one')
  expect(await conversations.list(project)).toEqual([])
  expect(await conversations.archived(project)).toMatchObject([{ title: 'Level one' }])
  await conversations.unarchive(project, id)
  await expect(conversations.rename(project, id, ' ')).rejects.toThrow('Conversation title must not be empty')
})

test('a conversation copied in under another name, or cut in its last line, still opens', async () => {
  const { project, conversations, talk, sessions } = await conversationStore()
  const { id, stored } = await talk()
  await rename(stored.sessionPath, join(sessions, 'copy.jsonl'))
  await appendFile(join(sessions, 'copy.jsonl'), '{"type":"message","id":"cut')
  await writeFile(join(sessions, 'notes.jsonl'), 'not a session\n')
  const found = await conversations.get(project, id)
  expect(found?.summary).toMatchObject({ id, messageCount: 2 })
  expect(await conversations.list(project)).toHaveLength(1)

  const session = await conversations.open(project, found!)
  addAnswer(session, 'Still here')
  expect((await conversations.view(project, found!)).getBranch()).toHaveLength(3)
})

test('a branch ends at the chosen answer and is the newest conversation', async () => {
  const { project, conversations, talk } = await conversationStore()
  const { stored, session, answerId } = await talk('A title'.padEnd(80, '.'))
  const aborted = addAnswer(session, 'Stopped', { stopReason: 'aborted' })
  const source = (await conversations.get(project, stored.summary.id))!

  const branch = await conversations.branch(project, source, { entryId: answerId })
  expect(branch?.summary.title).toBe(`${'A title'.padEnd(71, '.')} (branch)`)
  expect((await conversations.list(project))[0]?.id).toBe(branch?.summary.id)
  expect(
    (await conversations.view(project, branch!)).getBranch().filter(({ type }) => type === 'message'),
  ).toHaveLength(2)
  await expect(conversations.branch(project, source, { entryId: aborted })).rejects.toThrow(
    'Choose a completed agent response on the current conversation branch',
  )

  vi.spyOn(SessionManager.prototype, 'appendSessionInfo').mockImplementationOnce(() => {
    throw new Error('No space left')
  })
  await expect(conversations.branch(project, source, { entryId: answerId })).rejects.toThrow('No space left')
  expect(await conversations.list(project)).toHaveLength(2)
})

test('choices for an outside agent hold for their model, and accounts for the whole conversation', async () => {
  const { project, conversations, talk } = await conversationStore()
  const { stored, session } = await talk()
  const [a, b] = [
    { provider: 'codex-cli', id: 'a' },
    { provider: 'codex-cli', id: 'b' },
  ] as const
  await conversations.setNativeReasoningLevel(project, stored, a, 'ultra')
  await conversations.setNativeFastMode(project, stored, a, true)
  expect(await conversations.nativeReasoningLevel(project, stored, a)).toBe('ultra')
  expect(await conversations.nativeReasoningLevel(project, stored, b)).toBeUndefined()
  expect(await conversations.nativeFastMode(project, stored, a)).toBe(true)

  await conversations.setAccountProfile(project, stored, 'codex-cli', 'work')
  await conversations.setAccountProfile(project, stored, 'claude-code-cli', 'gone')
  const edited = await conversations.open(project, stored)
  edited.branch(session.getBranch()[0]!.id)
  edited.appendMessage({ role: 'user', content: 'Edited', timestamp: 1 })
  expect(await conversations.accountProfiles(project, stored)).toEqual({
    'codex-cli': 'work',
    'claude-code-cli': 'system',
  })
  expect(await conversations.nativeFastMode(project, stored, a)).toBe(false)
})

test('tells speed, cache use and context of the latest answer', async () => {
  const { project, conversations, talk } = await conversationStore()
  const { stored, session } = await talk()
  addAnswer(session, 'Slow', { timestamp: Date.now() - 10_000 })
  const slow = await conversations.lastResponse(project, stored)
  expect(slow).toEqual({ outputTokens: 50, tokensPerSecond: 5, cacheHitPercent: 75, contextTokens: 450 })
  addAnswer(session, 'Turn', { provider: 'codex-cli', cacheHitPercent: 80 })
  session.appendCompaction('Summary', null, 450)
  expect(await conversations.lastResponse(project, stored)).toEqual({
    outputTokens: 50,
    cacheHitPercent: 80,
    cacheScope: 'turn',
  })
})

test('a view has links for images and bounded output, and goes on where the file ended', async () => {
  const { project, conversations, images, talk } = await conversationStore()
  const { stored, session } = await talk()
  const before = (await conversations.view(project, stored)).getEntries()
  const data = Buffer.from('pixels').toString('base64')
  session.appendMessage({
    role: 'toolResult',
    toolCallId: 'c',
    toolName: 'look',
    isError: false,
    timestamp: 1,
    content: [
      { type: 'text', text: 'a'.repeat(7000) },
      { type: 'image', mimeType: 'image/png', data },
      { type: 'text', text: 'b'.repeat(7000) },
      { type: 'image', mimeType: 'image/bmp', data },
    ],
  })
  const after = (await conversations.view(project, stored)).getEntries()
  expect(after.slice(0, -1).every((entry, index) => entry === before[index])).toBe(true)
  const url = expect.stringMatching(/^\/projects\/game\/conversation-images\/[0-9a-f]{64}\.png$/)
  expect(after.at(-1)).toMatchObject({
    message: {
      content: [
        { type: 'text', text: `${'a'.repeat(6000)}\n\n... output truncated ...\n\n${'b'.repeat(6000)}` },
        { type: 'image', data: '', url },
        { type: 'image', data: '' },
      ],
    },
  })
  const [name] = JSON.stringify(after.at(-1)).match(/[0-9a-f]{64}\.png/) ?? []
  expect(await images.read('game', name!)).toEqual({ data: Buffer.from('pixels'), mediaType: 'image/png' })
  expect(await images.read('game', `../${name}`)).toBeUndefined()
})

test('a file that was rewritten is read anew', async () => {
  const { project, conversations, talk } = await conversationStore()
  const { stored } = await talk()
  await conversations.view(project, stored)
  const text = await readFile(stored.sessionPath, 'utf8')
  await writeFile(stored.sessionPath, text.replace('Build a level', 'Build a bigger level'))
  expect((await conversations.get(project, stored.summary.id))?.summary.title).toBe('Build a bigger level')
})
