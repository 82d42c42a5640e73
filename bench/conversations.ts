/*
 * Measures how long a conversation with a very long session file takes to open, to open again, to
 * list and to send to a window. `longConversation` generates the file. The first three call the
 * conversation code directly and are compared with merely parsing the file. The last goes through
 * the service over HTTP and is compared with a conversation of as many entries but short results.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { groupThreadItems } from '#shared/agent/turns.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ConversationImageStore } from '../daemon/agent/conversations/conversation-images.ts'
import { conversationItems } from '../daemon/agent/conversations/conversation-items.ts'
import { ConversationManager } from '../daemon/agent/conversations/index.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { median } from './support/timing.ts'

const TURNS = 2500
const RUNS = 7
const RESULT_LINES = 60

/** Opening a long conversation: 10,000 items in a session file of 50 MB. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    const sessions = join(folder, 'session')
    await mkdir(sessions)
    const path = join(sessions, '2026_long.jsonl')
    await writeFile(path, longConversation())
    // Only these three fields are filled in. The session file lies in the folder `session` below
    // `storagePath`.
    const project = { id: 'game', workspacePath: folder, storagePath: folder } as ProjectRecord
    const newStore = () =>
      new ConversationManager(new ConversationImageStore(join(folder, 'images')), (_, id) => id)

    const parsing: number[] = []
    const opening: number[] = []
    const again: number[] = []
    const listing: number[] = []
    for (let run = 0; run < RUNS; run++) {
      // Parsing goes first in each run, so the file has just been read when the others need it. A
      // new store has nothing in memory: the first opening has to load the file, the second may
      // use what the store kept, and listing gets another new store so that it cannot profit from
      // either.
      parsing.push(await time(() => parseLines(path)))
      const store = newStore()
      opening.push(await time(() => openConversation(store, project)))
      again.push(await time(() => openConversation(store, project)))
      listing.push(await time(() => newStore().list(project)))
    }
    const [shown, shownShort] = await viewingTimes()
    return [
      {
        what: 'Opening a conversation of 10,000 items (50 MB)',
        ours: median(opening),
        reference: median(parsing),
        referenceName: 'parsing its JSON',
        limit: 1.5,
      },
      {
        what: 'Opening it again',
        ours: median(again),
        limit: 50,
      },
      {
        what: 'Listing it for the first time',
        ours: median(listing),
        reference: median(parsing),
        referenceName: 'parsing its JSON',
      },
      {
        what: 'Sending it to a window',
        ours: shown,
        reference: shownShort,
        referenceName: 'one with short results',
        limit: 2,
      },
    ]
  } finally {
    await rm(folder, { recursive: true })
  }
}
export default bench

/** How long a window waits for the conversation, and for one of the same length whose tools answer in a line. */
async function viewingTimes(): Promise<[long: number, short: number]> {
  await using service = await startBenchService()
  const response = await service.send('/projects', { type: 'web-game' })
  const { id, storagePath } = (await response.json()) as ProjectRecord
  const sessions = join(storagePath, 'session')
  // Sessions are written straight into the project's storage, without asking the service, so their
  // folder may not exist yet.
  await mkdir(sessions, { recursive: true })
  const viewingTime = async (conversation: string, resultLines: number) => {
    await writeFile(join(sessions, `2026_${conversation}.jsonl`), longConversation(conversation, resultLines))
    const view = async () => (await service.send(`/projects/${id}/conversations/${conversation}`)).json()
    // Not timed: the first request may have to load the file, and only sending is of interest
    // here.
    await view()
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) times.push(await time(view))
    return median(times)
  }
  // One after the other, so that the two do not compete for the processor.
  return [await viewingTime('long', RESULT_LINES), await viewingTime('short', 1)]
}

/**
 * The least that a reader of this file has to do. `trimEnd` removes the last newline, which would
 * otherwise leave an empty line that `JSON.parse` rejects.
 */
async function parseLines(path: string) {
  const text = (await readFile(path)).toString('utf8')
  return text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line) as unknown)
}

/**
 * Goes the whole way from the stored file to grouped turns. The count at the end makes sure that
 * the time belongs to a complete conversation: 2,500 turns with 4 items each have to give 10,000,
 * or the benchmark stops.
 */
async function openConversation(store: ConversationManager, project: ProjectRecord) {
  const stored = await store.get(project, 'long')
  if (!stored) throw new Error('The long conversation was not found')
  const view = await store.view(project, stored)
  const turns = groupThreadItems('long', conversationItems(view.getBranch()))
  const items = turns.reduce((sum, turn) => sum + turn.items.length, 0)
  if (items !== TURNS * 4) throw new Error(`Expected ${TURNS * 4} items, got ${items}`)
}

async function time(work: () => Promise<unknown>) {
  // `gc` exists only when Node runs with `--expose-gc`; otherwise this does nothing. With it, the
  // garbage of earlier work is not collected at the expense of this one.
  globalThis.gc?.()
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** Turns in which the agent edits a file and runs the tests. */
function longConversation(conversation = 'long', resultLines = RESULT_LINES): string {
  const timestamp = new Date(0).toISOString()
  const header = { type: 'session', version: 3, id: conversation, timestamp, cwd: '/game' }
  // This text makes up most of the file. It occurs five times a turn: once in the tool call, twice
  // in the patch and twice in the output. 60 lines of about 60 characters, five times in 2,500
  // turns, are some 45 MB.
  const code = Array.from(
    { length: resultLines },
    (_, line) => `  const value${line} = compute(${line}) // keep the player on the ground`,
  )
  const patch = `--- a\n+++ a\n@@ -1,60 +1,60 @@\n${code.map((line) => `-${line}\n+${line}!`).join('\n')}\n`
  const output = `${code.join('\n')}\n`.repeat(2)
  const entries: object[] = []
  // Links each entry to the one before it, so the session is a single branch: e0 has no parent, e1
  // follows e0, and so on. Without these links, following the branch back from its end would not
  // reach the whole conversation.
  const add = (entry: object) => {
    const parentId = entries.length > 0 ? `e${entries.length - 1}` : null
    entries.push({ id: `e${entries.length}`, parentId, timestamp, ...entry })
  }
  const usage = { input: 1000, output: 50, cacheRead: 9000, cacheWrite: 0, totalTokens: 10_050 }
  const assistant = { role: 'assistant', api: 'openai-completions', provider: 'test', model: 'large', usage }
  // A turn adds five entries: checkpoint, request, tool call, its result and the answer. The
  // reader is expected to make four items of them, so a change here also changes the count in
  // `openConversation`.
  for (let turn = 0; turn < TURNS; turn++) {
    const id = `call${turn}`
    add({ type: 'custom', customType: 'brivalto-checkpoint', data: { version: 1, commit: 'a'.repeat(40) } })
    add({
      type: 'message',
      message: { role: 'user', content: `Make step ${turn} smoother`, timestamp: turn },
    })
    const call = {
      type: 'toolCall',
      id,
      name: 'edit',
      arguments: { path: 'src/player.ts', edits: [{ newText: code.join('\n') }] },
    }
    const text = { type: 'text', text: 'The player slips on slopes, so I change how the ground is found.' }
    add({
      type: 'message',
      message: { ...assistant, content: [text, call], stopReason: 'toolUse', timestamp: turn },
    })
    // `toolCallId` repeats the id of the call above, which is what ties a result to its call.
    const result = { role: 'toolResult', toolCallId: id, toolName: 'edit', isError: false, timestamp: turn }
    add({
      type: 'message',
      message: { ...result, content: [{ type: 'text', text: output }], details: { patch } },
    })
    const answer = { type: 'text', text: '**Done.** The player stays on slopes now.\n\n'.repeat(10) }
    add({
      type: 'message',
      message: { ...assistant, content: [answer], stopReason: 'stop', timestamp: turn },
    })
  }
  // One JSON object a line, the header first, and a newline after the last one too.
  return [header, ...entries].map((entry) => `${JSON.stringify(entry)}\n`).join('')
}
