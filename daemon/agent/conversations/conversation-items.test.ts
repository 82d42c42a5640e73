import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import { expect, test } from 'vitest'
import type { UserMessageItem } from '#shared/agent/turns.ts'
import { promptHash } from '../messages/prompt-details.ts'
import { parseUserPrompt } from '../messages/wire-prompt.ts'
import { conversationItems } from './conversation-items.ts'
import { lastUserPrompt } from './last-user-prompt.ts'

const COMMIT = 'a'.repeat(40)

/** Entries e1, e2, … with timestamps a second apart. */
function branch(...parts: object[]): SessionEntry[] {
  return parts.map((part, index) => ({
    id: `e${index + 1}`,
    parentId: index === 0 ? null : `e${index}`,
    timestamp: new Date((index + 1) * 1000).toISOString(),
    ...part,
  })) as SessionEntry[]
}

const user = (content: unknown) => ({ type: 'message', message: { role: 'user', content } })
const custom = (type: string, data: object) => ({
  type: 'custom',
  customType: `brivalto-${type}`,
  data: { version: 1, ...data },
})
const call = (name: string, args: object, id = 'c') => ({ type: 'toolCall', id, name, arguments: args })
const text = (value: string) => ({ type: 'text', text: value })

function assistant(content: object[], stopReason = 'stop', rest: object = {}) {
  return { type: 'message', message: { role: 'assistant', content, stopReason, ...rest } }
}

function result(content: string, { toolCallId = 'c', isError = false, details = {} } = {}) {
  return {
    type: 'message',
    message: { role: 'toolResult', toolCallId, isError, details, content: [text(content)] },
  }
}

test('a turn reads back as it was shown', () => {
  const entries = branch(
    { type: 'model_change', provider: 'test', modelId: 'small' },
    custom('checkpoint', { commit: COMMIT }),
    user([text('Build a level'), { type: 'image', mimeType: 'image/png', data: 'eA==' }]),
    assistant(
      [{ type: 'thinking', thinking: ' hm ' }, text('On it'), call('write', { path: 'a.js', content: 'x' })],
      'toolUse',
    ),
    result('Written', { details: { exitCode: 0 } }),
    assistant([text('<thinking>x</thinking>Done')], 'stop', { timestamp: 5100 }), // when it began
    custom('turn-end', {
      checkpoint: 'e2',
      commit: COMMIT,
      files: 1,
      items: [{ path: 'a.js', kind: 'added' }],
    }),
    { type: 'model_change', provider: 'test', modelId: 'large' },
  )
  expect(conversationItems(entries)).toEqual([
    {
      id: 'e3',
      turnId: 'e3',
      type: 'userMessage',
      text: 'Build a level',
      images: [{ mediaType: 'image/png', data: 'eA==' }],
      checkpointId: 'e2',
      changes: { files: 1, items: [{ path: 'a.js', kind: 'added' }] },
      timestamp: 3000,
    },
    { id: 'e3:images', turnId: 'e3', type: 'imageRead', count: 1, status: 'completed', timestamp: 3000 },
    {
      id: 'e4:thinking:0',
      turnId: 'e3',
      type: 'reasoning',
      text: 'hm',
      status: 'completed',
      timestamp: 4000,
    },
    {
      id: 'e4:assistant:1',
      turnId: 'e3',
      type: 'agentMessage',
      text: 'On it',
      status: 'completed',
      phase: 'commentary',
      timestamp: 4000,
    },
    {
      id: 'e4:tool:c',
      turnId: 'e3',
      type: 'dynamicToolCall',
      toolCallId: 'c',
      tool: 'write',
      arguments: { path: 'a.js' },
      status: 'completed',
      exitCode: 0,
      output: 'Written',
      timestamp: 5000,
    },
    {
      id: 'e6:assistant:0',
      turnId: 'e3',
      type: 'agentMessage',
      branchEntryId: 'e6',
      text: 'Done',
      status: 'completed',
      phase: 'final_answer',
      timestamp: 6000,
    },
    {
      id: 'e8',
      turnId: 'e8',
      type: 'modelChange',
      model: { provider: 'test', id: 'large' },
      timestamp: 8000,
    },
  ])
})

test('the work on a message that waited begins when the turn before it has ended', () => {
  const waited = { role: 'user', content: 'Then some fog', timestamp: 1500 }
  const entries = branch(user('Build'), assistant([text('Done')]), { type: 'message', message: waited })
  const [, , last] = conversationItems(entries)
  expect(last).toMatchObject({ text: 'Then some fog', timestamp: 2000 })
})

test('a turn that never ended is interrupted, unless an agent may still work on it', () => {
  const entries = branch(
    user('Build'),
    assistant([call('bash', { command: 'ls' }, 'a'), call('bash', { command: 'sleep' }, 'b')], 'toolUse'),
    result('files', { toolCallId: 'a' }),
  )
  expect(
    conversationItems(entries).map(({ id, ...item }) => ('status' in item ? [id, item.status] : id)),
  ).toEqual(['e1', ['e2:tool:a', 'completed'], ['e2:tool:b', 'failed'], ['e1:interrupted', 'interrupted']])
  expect(conversationItems(entries, { markInterrupted: false }).at(-1)).toMatchObject({
    status: 'inProgress',
  })

  const cutOff = branch(
    custom('checkpoint', { commit: COMMIT }),
    user('Build'),
    custom('turn-end', { checkpoint: 'e1', commit: COMMIT, files: 0 }),
    user('Go on'),
  )
  const ids = conversationItems(cutOff, { markInterrupted: false }).map(({ id }) => id)
  expect(ids).toEqual(['e2', 'e2:interrupted', 'e4'])
})

test('a failed message shows the error that was kept for its turn, once', () => {
  const entries = branch(
    user('Build'),
    assistant([], 'error', { errorMessage: 'no' }),
    custom('agent-error', { error: { message: '429 limit', diagnostics: { provider: 'test' } } }),
    custom('agent-error', { error: { message: 'No API key' }, beforeUserMessage: true }),
  )
  expect(conversationItems(entries).slice(1)).toMatchObject([
    { id: 'e2:assistant', turnId: 'e1', status: 'failed', error: { code: 'rate_limited' } },
    { id: 'e4', turnId: 'e4', text: '', status: 'failed', error: { code: 'model_not_configured' } },
  ])
})

test.each([
  { name: 'an undo', undo: { kept: 2 }, changes: { files: 3, undone: true, kept: 2 } },
  {
    name: 'a partly reapplied undo',
    undo: { kept: 0, reapply: { a: COMMIT } },
    changes: { files: 3, undone: true },
  },
  { name: 'a whole reapply', undo: { kept: 2, reapply: {} }, changes: { files: 3 } },
])('$name shows on the message of its turn', ({ undo, changes }) => {
  const entries = branch(
    custom('checkpoint', { commit: COMMIT }),
    user('One'),
    assistant([text('Done')]),
    user('Two'),
    assistant([text('Done')]),
    custom('turn-end', { checkpoint: 'e1', commit: COMMIT, files: 3 }),
    custom('turn-end', { checkpoint: 'unknown', commit: COMMIT, files: 9 }),
    custom('checkpoint-undone', { checkpoint: 'e1', previous: COMMIT, ...undo }),
  )
  expect(conversationItems(entries)[0]).toMatchObject({ text: 'One', changes })
  expect(conversationItems(entries, { clearedBefore: 1500 })[0]).toMatchObject({ changes: { cleared: true } })
})

test('a message takes only the checkpoint taken right before it', () => {
  const lost = branch(
    custom('checkpoint', { commit: COMMIT }),
    custom('checkpoint-restored', {}),
    user('One'),
  )
  const failed = branch(custom('checkpoint', { commit: COMMIT }), custom('checkpoint', {}), user('One'))
  for (const entries of [lost, failed])
    expect(conversationItems(entries)[0]).not.toHaveProperty('checkpointId')
})

test('plans, questions and compactions read back', () => {
  const question = { id: 'q', prompt: 'Which?', options: [{ value: 'a', label: 'A' }] }
  const answers = [{ questionId: 'q', value: 'a', label: 'A', custom: false }]
  const steps = (status: string) => ({ details: { plan: { steps: [{ step: 'Draw', status }] } } })
  const entries = branch(
    user('Plan'),
    assistant(
      [call('update_plan', {}, 'p1'), call('questionnaire', { questions: [question] }, 'q1')],
      'toolUse',
    ),
    result('', { toolCallId: 'p1', ...steps('pending') }),
    result('', { toolCallId: 'q1', details: { cancelled: false, answers, autoAnswered: true } }),
    assistant(
      [call('update_plan', {}, 'p2'), call('questionnaire', { questions: [question] }, 'q2')],
      'toolUse',
    ),
    result('', { toolCallId: 'p2', ...steps('completed') }),
    result('', { toolCallId: 'q2', isError: true }),
    assistant([text('Done')]),
    { type: 'compaction', summary: 'Short', tokensBefore: 10 },
    custom('native-compaction', { error: 'Too long' }),
  )
  expect(conversationItems(entries).slice(1)).toMatchObject([
    { id: 'e1:input:q1', status: 'completed', answers, autoAnswered: true },
    { id: 'e1:plan', plan: { steps: [{ status: 'completed' }] } },
    { id: 'e1:input:q2', status: 'failed', error: { message: 'Questionnaire failed' } },
    { type: 'agentMessage' },
    { type: 'contextCompaction', turnId: 'e1', status: 'completed', summary: 'Short' },
    { type: 'contextCompaction', turnId: 'e1', status: 'failed', error: { message: 'Too long' } },
  ])
})

test('an attached image keeps the name of its file, so that it is shown once', () => {
  const attachment = (name: string, mediaType: string, size = 9) => ({
    name,
    relativePath: name,
    size,
    kind: 'image',
    mediaType,
  })
  const files = [
    attachment('huge.png', 'image/png', 1e9),
    attachment('fox.png', 'image/png'),
    attachment('a.svg', 'image/svg+xml'),
  ]
  const wire = `Draw\n\n<local-attachments>\n${JSON.stringify({ files })}\n</local-attachments>`
  const image = { type: 'image', mimeType: 'image/png', data: 'eA==' }
  const sent = branch(user([text(wire), image, image]))
  const [message] = conversationItems(sent)
  const shown = { mediaType: 'image/png', data: 'eA==' }
  const images = [shown, { ...shown, name: 'fox.png' }]
  expect((message as UserMessageItem).images).toEqual(images)
  expect(lastUserPrompt(sent)!.images).toEqual(images) // it is shown again with an edited text
})

test('what a person wrote comes from its own entry, when that is for this very message', () => {
  const details = (wirePrompt: string) =>
    custom('user-prompt', {
      wirePromptHash: promptHash(wirePrompt),
      prompt: 'Fix it',
      source: { plugin: 'me/helper' },
      mentions: [],
      references: [{ type: 'workspace-file', path: 'a.js' }],
      attachments: [],
      attachmentContext: '',
    })
  const notes = `[Image converted from image/bmp to image/png.]
[Image: original 2880x1800, displayed at 2000x1250. Multiply coordinates by 1.44 to map to original image.]`
  const entries = branch(details('wire'), user(`wire\n\n${notes}`), details('other'), user('wire'))
  expect(conversationItems(entries, { markInterrupted: false })).toMatchObject([
    { text: 'Fix it', source: { plugin: 'me/helper' } },
    { text: 'wire' },
  ])
  expect(lastUserPrompt(entries.slice(0, 2))).toMatchObject({ id: 'e2', references: [{ path: 'a.js' }] })
  expect(lastUserPrompt(entries)).toMatchObject({ id: 'e4', references: [] })
})

const SKILL = (name: string) =>
  `<skill name="${name}" location="/s/${name}">\nReferences are relative to /s.\n\nBody\n</skill>`

test.each([
  { name: 'plain text', wire: 'Build', text: 'Build' },
  {
    name: 'references',
    wire: 'Build\n\n<workspace-file-references>\n["a.js",1]\n</workspace-file-references>',
    text: 'Build',
    references: [{ type: 'workspace-file', path: 'a.js' }],
  },
  { name: 'broken references', wire: 'Build\n\n<workspace-file-references>\n[', text: 'Build' },
  {
    name: 'attachments',
    wire: 'Build\n\n<local-attachments>\n{"files":[{"name":"a","relativePath":"a","size":1,"kind":"text"},{}]}\n</local-attachments>',
    text: 'Build',
    attachments: [{ name: 'a', relativePath: 'a', size: 1, kind: 'text' }],
  },
  {
    name: 'broken attachments',
    wire: 'Build\n\n<local-attachments>\n{\n</local-attachments>',
    text: 'Build',
  },
  { name: 'Skill blocks', wire: `${SKILL('art')}\n\n${SKILL('music')}\n\nUse $art`, text: '$music Use $art' },
  {
    name: 'an approved plan of an earlier release',
    wire: 'Build\n\nApproved plan:\n1. Draw\n\nExecute the plan and keep update_plan current as steps complete.',
    text: 'Build',
  },
])(
  'a stored message with $name reads as "$text"',
  ({ wire, text: shown, references = [], attachments = [] }) => {
    expect(parseUserPrompt(wire)).toMatchObject({ text: shown, references, attachments })
  },
)
