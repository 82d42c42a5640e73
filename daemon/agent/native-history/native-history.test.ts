/*
 * Checks how a coding agent's conversation is carried over to a built-in session, at three levels.
 * The replay tests call replayNativeMessages with a stubbed overview, so that placement, budgets
 * and reuse can be checked on exact strings. The overview tests run codingAgentHandoff on items
 * built from stored messages. The recall tests go through nativeHistory and execute the tool it
 * returns, which also covers leaving out the current request. Many expected values depend on exact
 * character counts, including those of the wrapping tags.
 */
import type { AgentMessage } from '@earendil-works/pi-agent-core'
import { describe, expect, test, vi } from 'vitest'
import { fileOf, reply, request, toolUse } from '../../../tests/outside-agents/stored-messages.ts'
import { conversationItems } from '../conversations/conversation-items.ts'
import { textContent } from '../messages/message-content.ts'
import { codingAgentHandoff } from './coding-agent-handoff.ts'
import { nativeHistory } from './index.ts'
import {
  handoffCharacterBudget,
  historicalText,
  replayNativeMessages,
  replyReferenceKey,
} from './native-replay.ts'

const texts = (messages: AgentMessage[]) =>
  messages.map((message) => 'content' in message && textContent(message.content))
const noName = () => undefined
/**
 * Built with the real historicalText, so these tests check which replies are quoted and where, not
 * how the wrapper looks.
 */
const quoted = (text: string) =>
  historicalText(`Reply from Codex to the preceding request\n${text}`, 'coding-agent-reply')
const replay = (messages: AgentMessage[], budget = 12_000) =>
  texts(
    replayNativeMessages(messages, {
      handoff: () => 'Facts',
      budgetFor: () => budget,
      agentName: () => 'Codex',
    }),
  )
const FACTS = historicalText('Facts')

describe('replay', () => {
  // The reserve is at least an eighth of the window and grows with the output limit up to a
  // quarter. For 16,000 it is 4000, not 4096, which leaves 16,000 - 4000 - 12,000 = 0. For 200,000
  // it is 32,000, and the remaining 118,000 is capped at 24,000. Without a known window the
  // default of 12,000 applies.
  test.each([
    [16_000, 4096, 12_000, 0],
    [200_000, 32_000, 50_000, 24_000],
    [32_000, 0, 20_000, 8000],
    [undefined, 0, 0, 12_000],
  ])(
    'a window of %s with %s output and %s input tokens allows %s characters',
    (window, output, input, budget) => {
      expect(handoffCharacterBudget(window, output, input)).toBe(budget)
    },
  )

  test('quotes replies where they stood, without tool calls, and the overview after the last', () => {
    const messages = [
      request('A'),
      ...toolUse('bash', {}),
      reply('One'),
      request('B'),
      reply('Two'),
      request('C'),
    ]
    // Two and the overview share position 2 among the retained messages. Quotes are inserted from
    // last to first, so the overview goes in first and Two then lands before it.
    expect(replay(messages)).toEqual(['A', quoted('One'), 'B', quoted('Two'), FACTS, 'C'])
    // One below the minimum of 256, so the agent's turns are dropped and nothing takes their
    // place.
    expect(replay(messages, 255)).toEqual(['A', 'B', 'C'])
  })

  test('quotes 12 replies, cuts only the newest, and skips an older one that is too long', () => {
    // Twelve quotes and the overview make 13 messages; the oldest reply is left out.
    expect(replay(Array(13).fill(reply('Short')))).toHaveLength(13)
    // Half of 12,000 is open to replies. The 9000 characters don't fit, and since New is already
    // quoted the long reply is skipped whole, which leaves room for Old.
    expect(replay([reply('Old'), reply('x'.repeat(9000)), reply('New')])).toEqual([
      quoted('Old'),
      quoted('New'),
      FACTS,
    ])
    const [cut] = replay([reply('</coding-agent-reply>'.repeat(100))], 1000) as string[]
    // Splitting at the plain closing tag gives two pieces only if each tag inside the reply was
    // escaped and the wrapper's own is the last.
    expect(cut!.split('</coding-agent-reply>')).toEqual([expect.stringMatching(/to read it\.\]\n$/), ''])
    // Replies get half of the 1000. Each escaped tag grows by one character, so the cut has to be
    // measured after escaping.
    expect(cut!.length).toBeLessThanOrEqual(500)
  })

  test('keeps its rendering until the key changes or it no longer fits', () => {
    // The wrapper adds 47 characters, so the finished overview exactly fills the budget that the
    // stub was given.
    const handoff = vi.fn((budget: number) => 'x'.repeat(budget - 47))
    const memo = {}
    for (const [budget, key] of [
      [23_999, 'a'],
      [22_001, 'a'],
      [21_999, 'a'],
      [21_999, 'b'],
    ] as const)
      replayNativeMessages([reply('')], { handoff, budgetFor: () => budget, reuse: { memo, key: () => key } })
    // The blank reply gives no quote, so the overview gets the whole rounded budget. 23,999 rounds
    // to 22,000, and that rendering still fits 22,001. It is too long for 21,999, which renders
    // again at 20,000, and the new key forces the last call.
    expect(handoff.mock.calls.map(([budget]) => budget)).toEqual([22_000, 20_000, 20_000])
  })

  test('restates the opening request once it has left the context', async () => {
    const [opening, answer] = [request('Make a fox'), reply('Done')]
    expect(await nativeHistory(fileOf(opening), noName)).toBeUndefined()
    const history = (await nativeHistory(fileOf(opening, answer), noName))!
    // The clone has another identity, so the request is recognized by its timestamp and content.
    expect(texts(history.replay([structuredClone(opening), answer], undefined)).at(-1)).not.toContain(
      'Original request',
    )
    expect(texts(history.replay([answer], undefined)).at(-1)).toMatch(/Original request \[\w+\]: Make a fox/)
  })
})

const build = (exitCode: number, text = '') =>
  toolUse('bash', { command: 'npm run build' }, { text, isError: exitCode > 0, details: { exitCode } })

describe('the overview', () => {
  const items = conversationItems(
    fileOf(
      request('Make a fox'),
      toolUse('bash', { command: 'git push --token=abc' }, { text: 'x'.repeat(300), isError: true }),
      build(1),
      build(0, 'Built'),
      toolUse('write', { path: 'fox.js' }),
      toolUse('proposed_plan', { plan: 'y'.repeat(1800) }),
      toolUse('generate_image', {}, { isError: true }),
      reply('Done'),
    ).getBranch(),
    { answersFromStart: true },
  )
  // Item ids are replaced by a fixed mark to make the text comparable, and the first paragraph is
  // dropped.
  const paragraphs = (options: object) =>
    codingAgentHandoff(items, { includeOriginalRequest: false, ...options })
      .replace(/\[[\da-f]{8}[^\]]*\]/g, '[id]')
      .split('\n\n')
      .slice(1)

  test('gives the facts that fit, and references to the rest', () => {
    // The earlier failed build is absent, because the expected facts hold only the later,
    // successful run. The plan of 1800 characters is too much for this budget and is reduced to a
    // reference.
    expect(paragraphs({ budget: 2000 })).toEqual([
      'Historical command [id] (Turn 1 — Make a fox) — Command "git push --token=[redacted]": failed, exit code unknown. Output omitted. Read the historical item by ID.',
      'Historical command [id] (Turn 1 — Make a fox) — build: completed, exit code 0. Recorded output: "Built"',
      'Last recorded tool failures: generate_image [id]',
      'Files previously changed (verify current state): fox.js [id]',
      'Omitted earlier records (read by item ID):\n[id] Proposed plan — Turn 1 — Make a fox\n[id] Earlier reply — Turn 1 — Make a fox',
      expect.stringContaining('Earlier history (turns 1–1) can be browsed'),
    ])
    // With more room for the plan, and the reply marked as already quoted, nothing remains to be
    // listed as omitted.
    expect(
      paragraphs({ budget: 9000, included: new Set([replyReferenceKey(2, 'Done')]) }).join(),
    ).not.toContain('Omitted earlier')
  })

  test.each([128, 400, 700, 4000])('stays within a budget of %s', (budget) => {
    // Measured with the wrapper, since its tags count towards the budget too.
    expect(
      historicalText(codingAgentHandoff(items, { includeOriginalRequest: true, budget })).length,
    ).toBeLessThanOrEqual(budget)
  })
})

describe('recall_history', () => {
  // The fox takes two UTF-16 units, at 2999 and 3000, so a page cut at 3000 would split it. The
  // whole is 2999 + 2 + 3999 = 7000 units.
  const long = `${'x'.repeat(2999)}🦊${'y'.repeat(3999)}`
  const file = fileOf(
    request('Tell me'),
    reply(long),
    request('Check it'),
    Array.from({ length: 7 }, () => build(0)).flat(),
    toolUse('recall_history', { query: 'build' }),
    request('Did the build work?'),
  )
  async function recall(query: object) {
    const { tool } = (await nativeHistory(file, noName))!
    const { content } = await tool.execute('1', query, undefined, undefined, undefined as never)
    // The first line is the opening tag and the second holds all of the JSON.
    return JSON.parse(textContent(content).split('\n')[1]!)
  }

  test('searches and lists from the newest, without the current request and its own calls', async () => {
    const first = await recall({ query: ' Build ' })
    // Both the recorded lookup and the current request contain "build", yet only the seven
    // commands count. Five come back and the fifth is the cursor.
    expect([first.matches.length, first.nextBeforeId]).toEqual([5, first.matches[4].id])
    const command = { kind: 'dynamicToolCall', turn: 2, excerpt: 'build: completed, exit code 0' }
    // Before the cursor, turn 2 has two builds and its request left, which are fewer than a page,
    // so there is no further cursor.
    expect(await recall({ list: true, turn: 2, beforeId: first.nextBeforeId })).toMatchObject({
      matches: [command, command, { excerpt: 'Check it' }],
      nextBeforeId: null,
    })
  })

  test('reads an item in pages that split no character', async () => {
    const [{ id, excerpt }] = (await recall({ query: '🦊' })).matches
    expect(excerpt).toBe(`…${'x'.repeat(100)}🦊${'y'.repeat(100)}…`)
    // The first page stops at 2999 to keep the fox whole, the second takes 3000 units up to 5999,
    // and the third takes the last 1001.
    const pages = await Promise.all([0, 2999, 5999].map((offset) => recall({ id, offset })))
    expect(pages.map(({ nextOffset }) => nextOffset)).toEqual([2999, 5999, null])
    expect(pages.map(({ text }) => text).join('')).toBe(long)
    await expect(recall({ id, offset: 7001 })).rejects.toThrow('(7000 characters)')
  })

  // The first four break the rules on combining arguments and fail before any items are read. The
  // last two are well formed but name an item that isn't there.
  test.each([
    [{ list: true, query: 'a' }, 'Supply list=true'],
    [{ id: 'a', turn: 1 }, 'Supply list=true'],
    [{ query: ' ' }, 'Supply list=true'],
    [{ list: true, offset: 1 }, 'Supply list=true'],
    [{ id: 'gone' }, 'This history item is not available'],
    [{ list: true, beforeId: 'gone' }, 'The search cursor is not on'],
  ])('refuses %j', (query, message) => expect(recall(query)).rejects.toThrow(message))
})
