/*
 * Checks the usage index against real session files in a temporary folder, and the route with a
 * request injected into the server. The helpers build entries at minutes after one start time, and
 * the tests compare the summed rows, so parsing, merging and reading on are covered together. Each
 * test begins with empty folders and a new index.
 */
import { appendFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { localDate } from '#shared/models/usage-stats.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { UsageIndex, registerUsageRoutes } from './index.ts'

const START = Date.parse('2026-03-11T12:00:00Z')
const MINUTE = 60_000
const iso = (minutes: number) => new Date(START + minutes * MINUTE).toISOString()
const lines = (...entries: object[]) => entries.map((entry) => `${JSON.stringify(entry)}\n`).join('')

const header = { type: 'session', version: 3, id: 's', timestamp: iso(0) }
/**
 * The order of the fields matters: the reader recognizes an entry by the start of its text. Id and
 * timestamp form the turn's key, so the same call in two files gives copies of one turn.
 */
const user = (minutes: number, id = 'u1') => ({
  type: 'message',
  id,
  timestamp: iso(minutes),
  message: { role: 'user', content: 'Hi' },
})
/**
 * `more` replaces fields of the message, not of the entry. Two answers with the same counts are
 * separate records only when their minutes differ.
 */
const assistant = (minutes: number, more: object = {}) => ({
  type: 'message',
  id: 'a',
  timestamp: iso(minutes),
  message: {
    role: 'assistant',
    provider: 'openai',
    model: 'gpt',
    api: 'openai-responses',
    usage: { input: 10, output: 5, cacheRead: 2, cacheWrite: 0 },
    timestamp: START + minutes * MINUTE,
    ...more,
  },
})

let folder: string
let index: UsageIndex<{ id: string; name: string }>
const projects = [
  { id: 'p1', name: 'One' },
  { id: 'p2', name: 'Two' },
]
const path = (name: string, project = 'p1') => join(folder, project, name)

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'usage-'))
  await mkdir(join(folder, 'p1/archived'), { recursive: true })
  await mkdir(join(folder, 'p2'))
  index = new UsageIndex(
    () => projects,
    ({ id }) => join(folder, id),
  )
})
afterEach(() => rm(folder, { recursive: true }))

const row = (more: object) => ({
  date: localDate(START),
  projectId: 'p1',
  provider: 'openai',
  model: 'gpt',
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  turns: 0,
  durationMs: 0,
  ...more,
})

test('tokens and working time add up; long pauses count as 15 minutes', async () => {
  // Minute 20 adds 15 instead of 20, the custom entry at 22 adds nothing, and minute 25 adds 5: 20
  // in all. The system message at 30 doesn't extend the turn, and the second user message opens
  // one without an answer, which isn't counted.
  await writeFile(
    path('a.jsonl'),
    lines(
      header,
      user(0),
      assistant(20),
      { type: 'custom', customType: 'x', timestamp: iso(22) },
      assistant(25),
      { type: 'message', id: 's1', timestamp: iso(30), message: { role: 'system', content: '' } },
      user(30, 'u2'),
    ),
  )
  expect(await index.stats()).toEqual({
    rows: [row({ input: 20, output: 10, cacheRead: 4, turns: 1, durationMs: 20 * MINUTE })],
    projects,
  })
})

test('a compaction counts for the model that was used before it, and not as working time', async () => {
  const usage = { input: 900, output: 30, cacheRead: 0, cacheWrite: 0 }
  // The long summary pushes the counts past the first 400 bytes, so they are found only by parsing
  // the whole line.
  const compaction = { type: 'compaction', id: 'c', timestamp: iso(90), summary: 'x'.repeat(500), usage }
  await writeFile(path('a.jsonl'), lines(header, user(0), assistant(4), compaction))
  expect((await index.stats()).rows).toEqual([
    row({ input: 910, output: 35, cacheRead: 2, turns: 1, durationMs: 4 * MINUTE }),
  ])
})

test('copies in a branch count once, a turn with its longest time', async () => {
  const shared = [header, user(0), assistant(4)]
  await writeFile(path('a.jsonl'), lines(...shared))
  await writeFile(path('archived/b.jsonl'), lines(...shared))
  await writeFile(path('c.jsonl', 'p2'), lines(...shared, assistant(6)))
  const { rows } = await index.stats()
  // The tokens of minute 4 stay with the first project, which is read first. The turn moves to the
  // second, where it lasted 6 minutes.
  expect(rows).toEqual([
    row({ input: 10, output: 5, cacheRead: 2 }),
    row({ projectId: 'p2', input: 10, output: 5, cacheRead: 2, turns: 1, durationMs: 6 * MINUTE }),
  ])
})

test("an outside agent's tokens come from its own entries", async () => {
  const data = {
    version: 1,
    runtime: 'codex-cli',
    model: 'gpt',
    input: 7,
    output: 1,
    cacheRead: 0,
    cacheWrite: 0,
    at: START + 3 * MINUTE,
  }
  // The answer gives the turn its model but no tokens. The padding keeps the data out of the
  // line's head, and with no timestamp there the time comes from `at`: 2 minutes, then 1 more.
  await writeFile(
    path('a.jsonl'),
    lines(user(0), assistant(2, { api: 'brivalto-native', provider: 'codex-cli' }), {
      type: 'custom',
      customType: 'brivalto-native-usage',
      padding: 'x'.repeat(500),
      data,
    }),
  )
  expect((await index.stats()).rows).toEqual([
    row({ provider: 'codex-cli', input: 7, output: 1, turns: 1, durationMs: 3 * MINUTE }),
  ])
})

test('a file is read on from where it grew, whole lines only, and anew when it was rewritten', async () => {
  const input = async () => (await index.stats()).rows.reduce((sum, each) => sum + each.input, 0)
  await writeFile(path('a.jsonl'), lines(header, user(0), assistant(1)))
  expect(await input()).toBe(10)
  const next = lines(assistant(2))
  // The first 50 characters hold no newline, so the offset stays and the rest completes the line
  // later.
  await appendFile(path('a.jsonl'), next.slice(0, 50))
  expect(await input()).toBe(10)
  await appendFile(path('a.jsonl'), next.slice(50))
  expect(await input()).toBe(20)
  await writeFile(path('a.jsonl'), lines(header, assistant(1)))
  expect(await input()).toBe(10)
  await rm(path('a.jsonl'))
  expect(await input()).toBe(0)
})

test('lines longer than a read are followed without keeping what holds no usage', async () => {
  const padding = 'x'.repeat(3_000_000)
  const tool = {
    type: 'message',
    id: 't',
    timestamp: iso(1),
    message: { role: 'toolResult', content: padding },
  }
  // Each padded line takes several reads of 1 MiB. The tool result is cut down to its head, while
  // the answer is joined whole, as its counts are needed.
  await writeFile(path('a.jsonl'), lines(user(0), tool, assistant(2, { content: padding }), assistant(3)))
  expect((await index.stats()).rows).toEqual([
    row({ input: 20, output: 10, cacheRead: 4, turns: 1, durationMs: 3 * MINUTE }),
  ])
})

test('the route adds names, and does without them when they fail', async () => {
  const server = createHttpServer()
  registerUsageRoutes(server, index, () => Promise.reject(new Error('no runtime')))
  expect((await server.inject('/usage')).json()).toEqual({ rows: [], projects, providers: [] })
})
