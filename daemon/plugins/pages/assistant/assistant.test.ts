import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { expect, test } from 'vitest'
import type { CodingAgentModel } from '#shared/models/provider-views.ts'
import type { PluginAssistantRequest } from '#shared/plugins/pages/plugin-assistant.ts'
import type { PluginAssistantEvent } from '#shared/plugins/pages/protocol.ts'
import { startTextModels } from '../../../../tests/support/agent/text-models.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { PluginModels } from '../../../text/plugin-models.ts'
import type { SealedAnswer, SealedTurn } from '../../../text/text-models/coding-agents.ts'
import { PluginAssistant } from './index.ts'
import type { AssistantTool } from './run.ts'
import { threadPath, writeThread } from './threads.ts'

const PANEL = { projectId: 'p', plugin: 'acme/kit', panel: 'main' }
/**
 * Spread into the agent model, asked for in the runs' requests and expected back as a result's
 * model, so one constant keeps the three equal.
 */
const AGENT = { provider: 'claude-code-cli', id: 'large' }
const PAINT = { name: 'paint', args: { colour: 'red' } }
const AT = '2026-01-01T00:00:00.000Z'

/**
 * Builds a fresh assistant around one tool, whose behaviour a test can replace to fail, block or
 * answer at length. Requests without a model go to the scripted server, and those that name AGENT
 * go to the scripted turns.
 */
async function start(paint: AssistantTool['run'] = async () => 'Painted.') {
  const agentModel = {
    ...AGENT,
    name: 'Large',
    standalone: true,
    nativeReasoningLevels: [] as string[],
  } as CodingAgentModel
  const turns: SealedTurn[] = []
  const script: ((turn: SealedTurn) => Promise<SealedAnswer>)[] = []
  const { server, textModels } = await startTextModels({
    agents: {
      isEnabled: () => true,
      models: async () => ({ models: [agentModel] }),
      model: async () => agentModel,
      defaultModel: () => undefined,
      // The turn is recorded before its script runs, so turns.length inside a script already
      // counts the current turn. An empty queue throws here, so each expected turn needs its own
      // script, retries included.
      run: (turn) => (turns.push(turn), script.shift()!(turn)),
    },
  })
  const directory = await temporaryFolder()
  const assistant = new PluginAssistant({
    directory,
    models: new PluginModels({ models: textModels, log() {} }),
  })
  const events: PluginAssistantEvent[] = []
  const tools = [{ name: 'paint', description: 'Paints.', parameters: { type: 'object' }, run: paint }]
  // The default signal is never aborted. Tests that stop a run pass their own.
  const run = (request: PluginAssistantRequest, signal = new AbortController().signal) =>
    assistant.run({
      ...PANEL,
      workspacePath: directory,
      request,
      tools,
      onEvent: (event) => events.push(event),
      signal,
    })
  // The path is the one the assistant itself derives for PANEL, so a test can put a damaged file
  // exactly where the next run will read.
  return { assistant, run, events, server, turns, script, path: threadPath(directory, PANEL) }
}

/** Calls the first tool as an agent's bridge does. */
function agentCall(turn: SealedTurn, id: string) {
  // The call is announced before the tool is executed, so text told so far can reach the page
  // ahead of the tool's event.
  turn.onToolCall!()
  return turn.tools![0]!.execute(id, PAINT.args, turn.signal, undefined, undefined as never)
}

test('a run tells its steps, goes on after a failed tool, and the next run reads them', async () => {
  // The tool answers with 25,000 characters to go past the limit for a kept result, which cuts it
  // to 20,000 and adds a note.
  const { assistant, run, events, server } = await start(async () => 'x'.repeat(25_000))
  const usage = { input: 10, output: 2 }
  const calls = [
    { ...PAINT, id: 'a' },
    { name: 'erase', args: {}, id: 'b' },
  ]
  // The first two replies serve the first run and the third serves the second run. The usage is
  // told twice, so the run's total is 20 in and 4 out.
  server.reply({ text: 'Painting.', calls, usage }, { usage, text: 'Do', finish: 'length' }, { text: 'Yes.' })

  expect(
    await run({ text: 'Paint', system: 'Be brief.', images: [{ data: 'AAAA', type: 'image/png' }] }),
  ).toMatchObject({
    text: 'Do',
    usage: { input: 20, output: 4 },
    steps: 2,
    stopped: 'length',
  })
  const cut = `${'x'.repeat(20_000)}\n… (cut at 20,000 characters)`
  // An unknown tool doesn't end the run: this text becomes the call's result, and the model is
  // asked again.
  const missing = 'There is no tool named erase. The tools: paint'
  expect(events).toEqual([
    { type: 'text', text: 'Painting.' },
    { type: 'tool', id: 'a', name: 'paint', input: PAINT.args },
    { type: 'tool.result', id: 'a', name: 'paint', result: cut },
    { type: 'tool', id: 'b', name: 'erase', input: {} },
    { type: 'tool.result', id: 'b', name: 'erase', result: missing, error: true },
    { type: 'text', text: 'Do' },
  ])

  await run({ text: 'Sure?' })
  // Index 2 is the second run's only request, after two from the first. Each text is compared in
  // its JSON form, quotes included, so it must be a whole string in the messages and not just a
  // part of one.
  const sent = JSON.stringify(server.requests[2]!.body.messages)
  for (const text of ['Paint\n\n[1 image sent here, not kept]', 'Painting.', cut, missing, 'Sure?'])
    expect(sent).toContain(JSON.stringify(text))
  await assistant.clear(PANEL)
  expect(await assistant.history(PANEL)).toEqual([])
})

test("the eighth answer's tools still run, and then the run ends", async () => {
  const { assistant, run, server } = await start()
  // Nine replies are queued although eight are allowed, so the run has to end by its own limit and
  // not because the server has nothing left to say.
  server.reply(...Array.from({ length: 9 }, () => ({ calls: [PAINT] })))
  expect(await run({ text: 'Paint' })).toMatchObject({ steps: 8, stopped: 'steps' })
  expect((await assistant.history(PANEL)).at(-1)).toMatchObject({ tools: [{ result: 'Painted.' }] })
})

test('a run holds its panel, and keeps the call that a stop cut short', async () => {
  // Resolved from inside the tool, after its abort listener is in place. Waiting for it makes sure
  // that the stop comes while the tool is at work, without relying on timers.
  const painting = Promise.withResolvers<void>()
  const { assistant, run, server } = await start(
    (_input, signal) =>
      new Promise((_, reject) => (signal.addEventListener('abort', reject), painting.resolve())),
  )
  // Two calls in one answer: the first is cut short by the stop and the second must not start. The
  // history below therefore expects a single tool use.
  server.reply({ calls: [PAINT, PAINT] })
  const stop = new AbortController()
  const running = run({ text: 'Paint' }, stop.signal)
  await painting.promise
  // Both refusals come while the run is held by its tool and not yet stopped. After the abort, the
  // same calls would wait for the run to end instead.
  await expect(run({ text: 'Again' })).rejects.toThrow('The assistant is still answering in this panel.')
  await expect(assistant.clear(PANEL)).rejects.toThrow('Stop it first.')

  stop.abort()
  // The tool's own rejection was turned into a result, so the error seen here comes from the check
  // before the second call.
  await expect(running).rejects.toMatchObject({ message: 'Cancelled', statusCode: 409 })
  expect(await assistant.history(PANEL)).toMatchObject([
    { role: 'user' },
    { tools: [{ result: 'Stopped by the person before it finished.', error: true }] },
  ])
})

test('a conversation can be cleared right after its run was stopped', async () => {
  const painting = Promise.withResolvers<void>()
  const { assistant, run, server } = await start(
    (_input, signal) =>
      new Promise((_, reject) => (signal.addEventListener('abort', reject), painting.resolve())),
  )
  server.reply({ calls: [PAINT] })
  const stop = new AbortController()
  // The rejection is caught at once, because it can arrive while the test is still waiting for the
  // clear, and would otherwise go unhandled.
  const ended = run({ text: 'Paint' }, stop.signal).catch(() => {})
  await painting.promise
  stop.abort()
  // The clear starts while the stopped run has yet to write its thread. If it didn't wait for that
  // write, the file would be back after its removal and the history wouldn't be empty.
  await Promise.all([assistant.clear(PANEL), ended])
  expect(await assistant.history(PANEL)).toEqual([])
})

test('a failure before any answer keeps nothing, and a damaged conversation stays as it is', async () => {
  const { assistant, run, server, path } = await start()
  server.reply({ status: 400, error: 'No credit' })
  await expect(run({ text: 'Hi' })).rejects.toMatchObject({
    message: expect.stringContaining('No credit'),
    statusCode: 502,
  })
  // This model can't read images, so the run is refused before anything is asked, with 400 rather
  // than the 502 of a failed model.
  const blind = {
    text: 'Hi',
    model: { provider: 'test', id: 'blind' },
    images: [{ data: 'AAAA', type: 'image/png' }],
  }
  await expect(run(blind)).rejects.toMatchObject({ statusCode: 400 })
  expect(await assistant.history(PANEL)).toEqual([])

  // Not recursive, so it would fail if the folder were there already. It works because the two
  // failed runs wrote no thread.
  await mkdir(dirname(path))
  // Text that isn't JSON, an unknown version and an entry of the wrong shape. Each must be refused
  // and left byte for byte as it was, so that a run can't replace a conversation it couldn't read.
  for (const text of ['{', '{"version":3,"entries":[]}', '{"version":2,"entries":[null]}']) {
    await writeFile(path, text)
    await expect(run({ text: 'Hi' })).rejects.toThrow('Clear it to start a new one.')
    expect(await readFile(path, 'utf8')).toBe(text)
  }
  // Version 1 is still read, and a session that makes no sense is dropped without losing the
  // entries beside it.
  await writeFile(
    path,
    JSON.stringify({ version: 1, entries: [{ role: 'user', text: 'Hi', at: AT }], session: 7 }),
  )
  expect(await assistant.history(PANEL)).toHaveLength(1)
})

// Entries alternate from a user at index 0. Of 81, the kept 79 begin at index 2, since index 1 is
// an assistant's. With too much text, dropping the first 200,000 leaves an assistant's entry in
// front, which goes too, so 2 remain. The huge answer stays although it is over the limit and
// isn't a user's, because the last entry is never dropped.
test.each([
  { name: '81 entries', sizes: Array<number>(81).fill(1), kept: 79 },
  { name: 'too much text', sizes: [200_000, 1, 100_000, 1], kept: 2 },
  { name: 'one huge answer', sizes: [1, 300_001], kept: 1 },
])('a conversation of $name keeps its newest $kept', async ({ sizes, kept }) => {
  const directory = await temporaryFolder()
  const entries = sizes.map((size, index) => ({
    role: index % 2 ? ('assistant' as const) : ('user' as const),
    text: 'x'.repeat(size),
    at: AT,
  }))
  await writeThread(`${directory}/thread.json`, PANEL, entries)
  expect(JSON.parse(await readFile(`${directory}/thread.json`, 'utf8')).entries).toEqual(entries.slice(-kept))
})

test("a coding agent's session is continued while nothing changed, and else told the conversation", async () => {
  const { run, events, turns, script } = await start()
  // The session is named after the number of turns so far: the first turn gives s1, and the third
  // gives s3.
  const answers = (text: string) => async () => ({
    text,
    stopReason: 'stop' as const,
    nativeSession: `s${turns.length}`,
  })
  script.push(async (turn) => {
    // Text arrives as the whole message so far, not as pieces to join. The events expect just the
    // last state, 'Painting.', told once before the tool.
    turn.onText!('Pain')
    turn.onText!('Painting.')
    await agentCall(turn, 'a')
    return answers('Done.')()
  })
  expect(await run({ text: 'Paint', model: AGENT })).toEqual({
    text: 'Done.',
    model: AGENT,
    usage: { input: 0, output: 0 },
    steps: 2,
  })
  expect(events.map((event) => (event.type === 'text' ? event.text : event.type))).toEqual([
    'Painting.',
    'tool',
    'tool.result',
    'Done.',
  ])

  // Four scripts for three runs: the first run here uses two, because its resumed session is
  // rejected and the message is then sent again without one.
  script.push(
    () => Promise.reject(new Error('No such session')),
    answers('Yes.'),
    answers('Oui.'),
    answers('Ja.'),
  )
  await run({ text: 'Sure?', model: AGENT })
  await run({ text: 'Really?', model: AGENT })
  await run({ text: 'And now?', model: AGENT, system: 'Speak German.' })
  // The second turn resumes s1 and fails, the third starts anew, and the fourth resumes s3 from
  // it. The last starts anew because the system text changed, which a session keeps from its
  // beginning.
  expect(turns.map(({ resume }) => resume)).toEqual([undefined, 's1', undefined, 's3', undefined])
  // A resumed session gets just the new message, as it knows the rest. A new one is told the whole
  // conversation first, tool results included.
  expect(turns.slice(1, 3).map(({ prompt }) => prompt)).toEqual([
    'Sure?',
    'The conversation in this panel so far:\n\nUser: Paint\n\nAssistant: Painting.\n  - used paint: Painted.\n\nAssistant: Done.\n\nAnswer this message:\n\nSure?',
  ])
})

test("a coding agent's ninth call stops its turn without failing the run", async () => {
  const { assistant, run, script } = await start()
  script.push(async (turn) => {
    // The loop has no end of its own, so the run can finish only if the limit breaks into it.
    for (let call = 0; ; call++) await agentCall(turn, String(call))
  })
  expect(await run({ text: 'Paint', model: AGENT })).toMatchObject({ steps: 8, stopped: 'steps' })
  // All eight calls belong to one entry, as the agent said nothing between them, and the ninth
  // leaves no trace.
  expect(await assistant.history(PANEL)).toMatchObject([
    { role: 'user' },
    { tools: Array(8).fill({ name: 'paint' }) },
  ])
})
