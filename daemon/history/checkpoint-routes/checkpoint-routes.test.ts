/*
 * Sends undo, reapply, restore, recovery and history requests to the checkpoint routes in process,
 * and checks the answers against the workspace files, the conversation entries and the published
 * events. `startProject` builds a fixture around one project called `game`, plays the given turns
 * with scripted model replies and returns helpers that work on that state. Turns are addressed by
 * number, counted over the `checkpoint.created` events of the whole project, so a turn in another
 * conversation or an edited message takes the next number. A turn has to be closed before the next
 * step, which `takeTurn` and `edit` see to. The last group tests the gate that admits or refuses
 * requests by workspace version and by running work.
 */
import { readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { SessionManager } from '@earendil-works/pi-coding-agent'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { startAgentFixture } from '../../../tests/support/agent/agent-fixture.ts'
import { boardFile, node } from '../../../tests/support/canvas/canvas-boards.ts'
import type { ScriptedStep } from '../../../tests/support/scripted-model-server.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { conversationItems } from '../../agent/conversations/conversation-items.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { formatCanvasJson } from '../../projects/canvas-files.ts'
import { AgentWork } from '../agent-work/index.ts'
import { CHECKPOINT_UNDONE_ENTRY, type SessionEntry } from '../checkpoint-extension.ts'
import { CheckpointStore } from '../checkpoint-store/index.ts'
import { ProjectWrites, SHORT_WORK_MS } from '../project-writes.ts'
import { referencedSnapshots } from '../referenced-snapshots.ts'
import { latestWorkspaceNotice, readWorkspaceNotice, readWorkspaceVersion } from '../workspace-notice.ts'
import { registerCheckpointRoutes } from './index.ts'

/** An agent's step that writes files, and its answer. */
const writing = (files: Record<string, string>): ScriptedStep[] => [
  { calls: Object.entries(files).map(([path, content]) => ({ name: 'write', args: { path, content } })) },
  { text: 'Done.' },
]

const isMessage = ({ type }: { type: string }) => type === 'message'
/**
 * Entries that aren't messages have no `message`, hence the optional access.
 */
const isPrompt = ({ message }: SessionEntry) => message?.role === 'user'

/** A project on the real server, store and agent, after one turn for each of `turns`. */
async function startProject(turns: Record<string, string>[] = []) {
  const store = new CheckpointStore()
  const work = new AgentWork(store, () => true)
  const writes = new ProjectWrites({ warn() {} })
  // The fixture's turns, the session and the routes share this one function, so each snapshot goes
  // through the same write gate that the requests go through.
  const snapshot = (project: ProjectRecord) => writes.snapshot(project.id, () => store.snapshot(project))
  const fixture = await startAgentFixture(await temporaryFolder(), {
    manager: {
      checkpoints: {
        snapshot,
        changed: async (record, turn, replaced) => {
          // A turn that replaces another, as an edited message does, is joined with the one it
          // replaced. The commits and the summary then cover both, so undoing the edited turn also
          // takes back what the first attempt wrote.
          const { before, after, asked } = replaced ? await work.joined(record, replaced, turn) : turn
          return { before, asked, commit: after, ...(await store.summarize(record, before, after)) }
        },
      },
      openFile: (record, stored) => fixture.conversations.open(record, stored),
      otherConversations: (...stored) => fixture.conversations.others(...stored),
    },
    session: { snapshotBeforeMessage: () => snapshot(fixture.project) },
  })
  const { agents, conversations, project, events, published } = fixture
  const conversation = await conversations.create(project)
  const server = createHttpServer()
  writes.install(server)
  // The routes get closures over this object, so a test can set `isBusy` or `generating` after
  // they are registered and the next request sees it.
  const state: { isBusy: boolean; generating?: string } = { isBusy: false }
  // Stands for resuming the game: `previews.interrupt` hands it to the route. Whether it was
  // called tells a test if a request got as far as stopping the game.
  const playAgain = vi.fn()
  registerCheckpointRoutes(server, {
    store,
    writes,
    events,
    agents,
    rewind: agents.rewind,
    conversations,
    projects: {
      get: (id) => (id === project.id ? project : undefined),
      touch: async () => {},
      refreshPreviewReadiness: async () => {},
    },
    previews: { interrupt: async () => playAgain },
    snapshot,
    settle: async () => {},
    // Fixed values: the history test expects 3 turns although its project has played one.
    history: async () => ({ named: [], turns: 3 }),
    busy: () => state.isBusy,
    generating: () => state.generating,
    removeUntouchedCanvas: async () => {},
  })
  const routes = ['files', 'export', 'canvas', 'publish', 'tuning/save', 'plugin-files/:publisher/:name']
  for (const route of [...routes, 'conversations', 'conversations/:conversationId/turns']) {
    server.all(`/projects/:projectId/${route}`, async () => ({ done: true }))
  }
  const takeTurn = async (files: Record<string, string>, talk = conversation) => {
    // The replies must be queued before the prompt asks for them. The result alone isn't enough to
    // go on: a turn takes its snapshot while it closes, so without the wait for `turnsClosed` the
    // next step could run before the checkpoint exists.
    fixture.models.reply(...writing(files))
    await agents.prompt(project, talk, { prompt: 'Go on' }).result
    await agents.turnsClosed(project.id)
  }
  for (const files of turns) await takeTurn(files)
  /** Edits the last message of a conversation. */
  const edit = async (files: Record<string, string>, { summary } = conversation) => {
    const stored = (await conversations.get(project, summary.id))!
    // The branch ends with the agent's answer, so the search runs backwards to the last user
    // message. The revised turn publishes a checkpoint of its own: after turns 0 and 1, an edit is
    // turn 2.
    const turnId = (await conversations.view(project, stored)).getBranch().findLast(isPrompt)!.id
    fixture.models.reply(...writing(files))
    const revision = { turnId, prompt: 'Go on again' }
    await (
      await agents.rewind.reviseLast(project, stored, revision, async (reference) => reference)
    ).result
    await agents.turnsClosed(project.id)
  }

  const request = async (method: 'GET' | 'POST' | 'DELETE', path: string, options = {}) => {
    const reply = await server.inject({ method, url: `/projects/game/${path}`, ...options })
    // A 204 has an empty body, which isn't valid JSON. It stays an empty string here and isn't
    // parsed.
    return { status: reply.statusCode, body: reply.body && reply.json(), headers: reply.headers }
  }
  const turn = (index: number) => {
    // The conversation comes from the event as well, so `turn(2)` leads to the right one even if
    // turn 2 was taken elsewhere. The assertion fails on a number that has no checkpoint yet.
    const { conversationId, data } = published.filter((event) => event.type === 'checkpoint.created')[index]!
    return `conversations/${conversationId}/checkpoints/${data.checkpointId}`
  }
  return {
    ...fixture,
    conversation,
    store,
    writes,
    state,
    server,
    playAgain,
    request,
    takeTurn,
    edit,
    turn,
    /** Does a step such as "undo 1", and returns it with whether it asked before it overwrote something. */
    overwrite: async (step: string) => {
      // Accepts its own result as input: "undo 1, asked" splits into "undo", "1", an empty part
      // and "asked", of which the first two count. The tables of steps can so use one string both
      // as the instruction and as the expected outcome.
      const [direction, index] = step.split(/[ ,]/)
      const url = `${turn(Number(index))}/${direction}`
      const { status, body } = await request('POST', url)
      const payload = { conflicts: 'overwrite', expected: body.conflicts }
      // The second request confirms just the conflicts that the first one reported. A 409 for
      // another reason, such as a busy workspace, lists none to confirm and fails here if the
      // repeated request is refused too.
      if (status === 409) expect(await request('POST', url, { payload })).toMatchObject({ status: 200 })
      return `${direction} ${index}${status === 409 ? ', asked' : ''}`
    },
    write: (path: string, content: string) => writeFile(join(project.workspacePath, path), content),
    files: async () => {
      // Names that start with a dot are left out. What remains must be files at the top level,
      // since reading a folder as a file fails; tests with a board therefore read it by its path.
      const names = (await readdir(project.workspacePath)).filter((name) => !name.startsWith('.')).sort()
      const texts = names.map((name) => readFile(join(project.workspacePath, name), 'utf8'))
      return Object.fromEntries((await Promise.all(texts)).map((text, index) => [names[index], text]))
    },
    /** Of each turn of a conversation, whether it counts as undone, and how many of its files were left. */
    undone: async (talk = conversation) => {
      const stored = (await conversations.get(project, talk.summary.id))!
      const items = conversationItems((await conversations.view(project, stored)).getBranch())
      // `['applied', 0, 2]` means that the first turn stands, the second is undone completely, and
      // the third counts as undone although two of its files were left. Entries other than user
      // messages add nothing, so positions match the turns of this conversation and not the
      // project-wide numbers.
      return items.flatMap((item) =>
        item.type === 'userMessage' ? [item.changes?.undone ? (item.changes.kept ?? 0) : 'applied'] : [],
      )
    },
    /** A branch of the conversation. */
    branch: async () => {
      const stored = (await conversations.get(project, conversation.summary.id))!
      // Branching at the last message gives the branch the whole conversation so far, including
      // turns whose checkpoints can then be addressed through either conversation.
      const answer = (await conversations.view(project, stored)).getBranch().findLast(isMessage)!
      return (await conversations.branch(project, stored, { entryId: answer.id }))!
    },
    /** The types of what was published from now on. */
    listen: () => {
      const from = published.length
      return () => published.slice(from).map(({ type }) => type)
    },
  }
}

describe("a turn's changes", () => {
  test('are listed with what became of them', async () => {
    await using game = await startProject([{ a: 'a\n', b: 'b\n', c: 'c\n' }])
    // The turn created all three files. An edit makes `b` differ from both sides of the turn,
    // while deleting `c` brings back what was there before the turn, which counts as undone.
    await game.write('b', 'edited')
    await rm(join(game.project.workspacePath, 'c'))
    const lines = { added: 1, removed: 0 }
    const changes = [
      { path: 'a', kind: 'added', lines, state: 'applied' },
      { path: 'b', kind: 'added', lines, state: 'changed' },
      { path: 'c', kind: 'added', lines, state: 'undone' },
    ]
    expect((await game.request('GET', `${game.turn(0)}/changes`)).body).toEqual({ changes })
    game.state.isBusy = true
    // While the project is busy, the list still comes, but without `state`, which depends on the
    // files in the workspace at that moment.
    const stateless = changes.map(({ path, kind }) => ({ path, kind, lines }))
    expect((await game.request('GET', `${game.turn(0)}/changes`)).body).toEqual({ changes: stateless })
    // One character too many makes the checkpoint id unknown.
    expect(await game.request('GET', `${game.turn(0)}x/changes`)).toMatchObject({
      status: 404,
      body: { error: 'Checkpoint not found' },
    })
  })

  test('show both sides of a file', async () => {
    // The limit is 256 KiB, or 262,144 bytes. The 262,143 letters leave room for one byte, but "ü"
    // takes two in UTF-8 and would be cut in half. The expected content ends before it, with no
    // broken character at the end.
    const cut = `${'x'.repeat(256 * 1024 - 1)}ü and more`
    await using game = await startProject([
      { a: 'old', long: cut, 'a.png': 'png', binary: '\0' },
      { a: 'new' },
    ])
    const side = async (turn: number, path: string) =>
      (await game.request('GET', `${game.turn(turn)}/file?path=${path}`)).body
    expect(await side(1, 'a')).toEqual({
      path: 'a',
      before: { binary: false, content: 'old' },
      after: { binary: false, content: 'new' },
    })
    expect(await side(0, 'long')).toEqual({
      path: 'long',
      before: null,
      after: { binary: false, content: 'x'.repeat(256 * 1024 - 1), truncated: true },
    })
    // The content of `a.png` is plain text, so its name makes it binary. The file `binary` has no
    // extension and is recognized by its NUL character.
    expect(await side(0, 'a.png')).toMatchObject({ after: { binary: true } })
    expect(await side(0, 'binary')).toMatchObject({ after: { binary: true } })
    // `long` is still in the workspace, but turn 1 didn't change it, and the route serves the
    // files of the given turn.
    expect(await side(1, 'long')).toEqual({ error: 'File not found' })
    expect(await side(1, '')).toEqual({ error: 'File path is required' })
  })
})

describe('undoing a turn', () => {
  test('takes its files back, tells everyone once the workspace is free, and can be reapplied', async () => {
    await using game = await startProject([
      { a: '1', b: '1' },
      { a: '2', c: '2' },
    ])
    const heard = game.listen()
    let wasHeld = false
    // Once true, it stays true, so a single event that arrives while the gate is still held is
    // enough to fail the check below. A listener that reacts by reading files would otherwise run
    // into the very change it was told of.
    game.events.subscribe('game', () => (wasHeld ||= game.writes.isMutating('game')))
    expect(await game.request('POST', `${game.turn(1)}/undo`)).toMatchObject({
      status: 200,
      body: { changed: ['a', 'c'], conflicts: [], undone: true, kept: 0 },
    })
    // `a` returns to the text of turn 0, and `c`, which turn 1 created, is deleted. `b` belongs to
    // turn 0 and stays.
    expect(await game.files()).toEqual({ a: '1', b: '1' })
    expect(heard()).toEqual(['workspace.undone', 'workspace.restored'])
    expect(wasHeld).toBe(false)
    expect(game.playAgain).toHaveBeenCalledOnce()
    expect(await readWorkspaceNotice(game.project)).toBe(
      'The user undid file changes from an earlier turn. The conversation was preserved. ' +
        'Inspect the current files before continuing. Changed workspace paths: ["a","c"].',
    )
    expect(await readWorkspaceVersion(game.project)).toBe(game.writes.version('game'))

    expect((await game.request('POST', `${game.turn(1)}/reapply`)).body).toEqual({
      changed: ['a', 'c'],
      conflicts: [],
      undone: false,
      kept: 0,
    })
    expect(await game.files()).toEqual({ a: '2', b: '1', c: '2' })
  })

  test('asks before it loses later changes', async () => {
    await using game = await startProject([{ a: '1', b: '1' }])
    await game.write('a', 'mine')
    const undo = (payload?: object) => game.request('POST', `${game.turn(0)}/undo`, { payload })
    expect(await undo()).toMatchObject({ status: 409, body: { conflicts: ['a'] } })
    // Overwriting needs the list of files that the person agreed to lose. Without a list the
    // request is invalid; with one that misses a current conflict it is refused as a conflict
    // again, so a file that changed after the question isn't lost unasked.
    expect(await undo({ conflicts: 'overwrite' })).toMatchObject({
      status: 400,
      body: { error: 'The files to overwrite are required' },
    })
    expect(await undo({ conflicts: 'overwrite', expected: [] })).toMatchObject({ status: 409 })
    expect(await readWorkspaceNotice(game.project)).toBe(
      'The workspace operation was refused or rolled back.',
    )
    // A refusal leaves the version alone, so editors that hold version 0 can go on saving.
    expect(game.writes.version('game')).toBe('0')
    expect(game.playAgain).not.toHaveBeenCalled() // the game went on
    // Keeping the conflicting file still undoes the rest: `b` is deleted, `a` stays, and the turn
    // counts as undone with one file kept. A later undo with `overwrite` can then finish the job
    // and bring `kept` to 0.
    expect(await undo({ conflicts: 'keep' })).toMatchObject({
      body: { changed: ['b'], conflicts: ['a'], undone: true, kept: 1 },
    })
    const notice = await latestWorkspaceNotice(game.project)
    expect(await undo({ conflicts: 'overwrite', expected: [] })).toMatchObject({ status: 409 })
    expect(await latestWorkspaceNotice(game.project)).toEqual(notice) // agents aren't told of it again
    expect(await undo({ conflicts: 'overwrite', expected: ['a'] })).toMatchObject({
      body: { changed: ['a'], conflicts: [], kept: 0 },
    })
    expect(await game.files()).toEqual({})
  })

  test('of a board in two steps is reapplied whole', async () => {
    const path = 'canvas/boards/main.json'
    const board = (...notes: string[]) =>
      formatCanvasJson(boardFile(notes.map((text, at) => node(`n${at}`, 'text', { text }))))
    await using game = await startProject([{ [path]: board('old') }, { [path]: board('old', 'new', 'new') }])
    // The nodes are n0, n1 and n2. The turn added n1 and n2, and the person has since changed n1,
    // so that node alone is a conflict. Keeping it removes n2 and leaves "old" and "mine".
    await game.write(path, board('old', 'mine', 'new'))
    const undo = (payload?: object) => game.request('POST', `${game.turn(1)}/undo`, { payload })
    expect(await undo()).toMatchObject({
      status: 409,
      body: { conflicts: [path], nodes: { [path]: ['n1'] } },
    })
    expect((await undo({ conflicts: 'keep' })).body).toMatchObject({
      changed: [path],
      conflicts: [path],
      kept: 1,
    })
    const read = () => readFile(join(game.project.workspacePath, path), 'utf8')
    expect(await read()).toBe(board('old', 'mine'))

    await game.write(path, board('moved on', 'mine'))
    // n2 is gone already and n1 is the node in question, so naming n2 alone confirms nothing.
    // Adding n1 makes the list sufficient; the extra n2 does no harm.
    const expected = [`${path}#n2`]
    expect(await undo({ conflicts: 'overwrite', expected })).toMatchObject({ status: 409 })
    expected.push(`${path}#n1`)
    expect((await undo({ conflicts: 'overwrite', expected })).body).toMatchObject({ kept: 0 })
    expect(await read()).toBe(board('moved on'))
    expect((await game.request('POST', `${game.turn(1)}/reapply`)).body).toMatchObject({ undone: false })
    expect(JSON.parse(await read()).nodes).toHaveLength(3)
    // The reapplied turn brings back what both undo steps took: n2 from the first, and n1 from the
    // second with the person's "mine". The text "moved on" in n0, which this turn didn't write, is
    // left as it is.
    expect(await read()).toBe(board('moved on', 'mine', 'new'))
  })

  test.each([
    [
      // From top to bottom, nothing of the agent's comes back.
      ['undo 1, asked', 'a0 b2', 'a0 b2', 'applied 0 2'],
      ['undo 2', 'a0', 'a0', 'applied 0 0'],
      ['reapply 1', 'a2', 'a2', 'applied applied 1'],
      ['reapply 2', 'a2 b2', 'a2 b2', 'applied applied applied'],
    ],
    [
      ['undo 1, asked', 'a0 b2', 'a0 b2', 'applied 0 2'],
      ['reapply 2', 'a2 b2', 'a2 b2', 'applied 1 applied'],
      ['reapply 1', 'a2 b2', 'a2 b2', 'applied applied applied'],
    ],
    [
      ['undo 2', 'a1', 'a1', 'applied applied 0'],
      ['undo 1', 'a0', 'a0', 'applied 0 0'],
      ['reapply 2, asked', 'a2 b2', 'a2 b2', 'applied 1 applied'],
    ],
  ])('also undoes what it overwrites of later turns: %j', async (...steps) => {
    const path = 'canvas/boards/main.json'
    const board = (texts: Record<string, string>) =>
      formatCanvasJson(boardFile(Object.entries(texts).map(([id, text]) => node(id, 'text', { text }))))
    // The file `a` and the board's node `a` take the same values, so the second and third columns
    // must agree. In the first table, undoing turn 1 takes `a` from 2 to 0, which overwrites turn
    // 2 and marks it undone, with `b` and the board kept. Reapplying turn 1 then gives 2 and not
    // 1, since 2 is what the undo had taken.
    await using game = await startProject([
      { a: '0', [path]: board({ a: '0' }) },
      { a: '1', [path]: board({ a: '1' }) },
      { a: '2', b: '2', [path]: board({ a: '2', b: '2' }) },
    ])
    // A missing file reads as empty text, and the row below then leaves out `b`: "a0" means that
    // `b` doesn't exist.
    const read = (name: string) => readFile(join(game.project.workspacePath, name), 'utf8').catch(() => '')
    const found: string[][] = []
    for (const [step] of steps) {
      const done = await game.overwrite(step!)
      const [a, b, drawn] = await Promise.all(['a', 'b', path].map(read))
      const nodes: { id: string; data: { text: string } }[] = JSON.parse(drawn!).nodes
      found.push([
        done,
        `a${a}${b && ` b${b}`}`,
        nodes.map(({ id, data }) => id + data.text).join(' '),
        (await game.undone()).join(' '),
      ])
    }
    expect(found).toEqual(steps)
  })

  test('of the first of three turns that wrote one text on a board also undoes the others', async () => {
    const path = 'canvas/boards/main.json'
    const board = (text: string) => formatCanvasJson(boardFile([node('a', 'text', { text })]))
    // Four turns set one node to 0, 1, 2 and 3. Undoing turn 1 goes from 3 to 0 and marks turns 1
    // to 3 as undone. Reapplying turn 2 brings back 3, the text that was taken, and turn 3 with
    // it. Reapplying turn 1 afterwards changes its mark and leaves the text at 3.
    await using game = await startProject(['0', '1', '2', '3'].map((text) => ({ [path]: board(text) })))
    const found: string[][] = []
    const steps = [
      ['undo 1, asked', '0', 'applied 0 0 0'],
      ['reapply 2', '3', 'applied 0 applied applied'],
      ['reapply 1', '3', 'applied applied applied applied'],
    ]
    for (const [step] of steps) {
      const done = await game.overwrite(step!)
      const { nodes } = JSON.parse(await readFile(join(game.project.workspacePath, path), 'utf8'))
      found.push([done, nodes[0].data.text, (await game.undone()).join(' ')])
    }
    expect(found).toEqual(steps)
  })

  test('a turn stays undone when a file comes back from before it began', async () => {
    await using game = await startProject([{ a: '0' }, { a: '1' }])
    await game.overwrite('undo 1')
    await game.takeTurn({ a: '2' })
    await game.overwrite('undo 2')
    await game.write('a', 'mine')
    expect(await game.overwrite('reapply 1')).toBe('reapply 1, asked')
    // Reapplying turn 1 puts `a` at "1", which is older than turn 2. The file changes, but nothing
    // of turn 2 returns with it, so that turn must not count as applied again.
    expect(await game.undone()).toEqual(['applied', 'applied', 0])
  })

  test("what it overwrites of a later turn comes back alone, beside the person's changes", async () => {
    const path = 'canvas/boards/main.json'
    const board = (texts: Record<string, string>) =>
      formatCanvasJson(boardFile(Object.entries(texts).map(([id, text]) => node(id, 'text', { text }))))
    await using game = await startProject([
      { [path]: board({ a: '0' }) },
      { [path]: board({ a: '1' }) },
      { [path]: board({ a: '2', b: '2' }) },
    ])
    // Undoing turn 1 resets node `a` to 0 and leaves the person's `b` alone. Reapplying turn 2
    // brings back its `a` without touching `b`. Undoing turn 2 has to ask, because removing the
    // node it added now also removes "mine".
    await game.write(path, board({ a: '2', b: 'mine' }))
    const steps = [
      ['undo 1, asked', 'a0 bmine'],
      ['reapply 2', 'a2 bmine'],
      ['undo 2, asked', 'a1'],
    ]
    const found: string[][] = []
    for (const [step] of steps) {
      const done = await game.overwrite(step!)
      const { nodes } = JSON.parse(await readFile(join(game.project.workspacePath, path), 'utf8'))
      const texts = nodes.map(({ id, data }: { id: string; data: { text: string } }) => id + data.text)
      found.push([done, texts.join(' ')])
    }
    expect(found).toEqual(steps)
  })

  test.each(['one conversation', 'two conversations', 'two conversations, one of them branched,'])(
    'switches between two turns of %s by reapplying one in place of the other',
    async (conversations) => {
      await using game = await startProject([{ a: '0' }, { a: '1' }])
      if (conversations.includes('branched')) await game.branch()
      // With `undefined`, `takeTurn` falls back to the first conversation. Turn 2 is so either the
      // third turn there or the first of another one, and the steps expect the same states in both
      // cases.
      const other =
        conversations === 'one conversation' ? undefined : await game.conversations.create(game.project)
      // The edit comes before the undo, so the undo takes "1 and mine" away. Each later switch to
      // turn 1 must return that text and not the plain "1" that the agent wrote.
      await game.write('a', '1 and mine')
      await game.overwrite('undo 1')
      await game.takeTurn({ a: '2' }, other)
      const found: string[][] = []
      const steps = [
        ['reapply 1, asked', '1 and mine', 'applied applied 0'],
        ['reapply 2', '2', 'applied 0 applied'],
        ['reapply 1', '1 and mine', 'applied applied 0'],
        ['undo 0, asked', '', '0 0 0'],
      ]
      for (const [step] of steps) {
        const done = await game.overwrite(step!)
        // Undoing turn 0, which created the file, deletes it; the missing name is then shown as
        // empty text.
        const { a = '' } = await game.files()
        const states = [...(await game.undone()), ...(other ? await game.undone(other) : [])]
        found.push([done, a, states.join(' ')])
      }
      expect(found).toEqual(steps)
    },
  )

  test('asks whenever it overwrites what another turn has written on a board, and leaves the rest', async () => {
    const path = 'canvas/boards/main.json'
    const board = (...texts: string[]) =>
      formatCanvasJson(boardFile(texts.map((text, index) => node(`${index}`, 'text', { text }))))
    await using game = await startProject([{ [path]: board('0', '') }, { [path]: board('1', '') }])
    await game.overwrite('undo 1')
    await game.takeTurn({ [path]: board('2', '') })
    const found: string[][] = []
    const steps = [
      ['reapply 1, asked', '1', 'mine'],
      ['reapply 2, asked', '2', 'mine, too'],
      ['reapply 1, asked', '1', 'mine again'],
    ]
    let texts = ['2']
    for (const [step, , mine] of steps) {
      // The first node gets the text it already has, so the write changes the second node alone.
      // The turns left that one empty, and each switch has to keep what the person put there. The
      // third column is therefore both what is written and what must remain.
      await game.write(path, board(texts[0]!, mine!))
      const done = await game.overwrite(step!)
      const { nodes } = JSON.parse(await readFile(join(game.project.workspacePath, path), 'utf8'))
      texts = nodes.map(({ data }: { data: { text: string } }) => data.text)
      found.push([done, ...texts])
    }
    expect(found).toEqual(steps)
  })

  test.each(['edited', 'deleted'])(
    'asks before it overwrites the work of a turn whose message was %s',
    async (fate) => {
      await using game = await startProject([{ a: '0' }, { a: '1' }])
      const { conversations, project } = game
      const other = await conversations.create(project)
      await game.overwrite('undo 1')
      await game.takeTurn({ a: '2' }, other)
      await game.write('a', '2 and mine')
      // These two switches put the person's version of `a` aside and bring it back, so turn 2 is
      // on record as the one that wrote it. The edit or deletion below then removes that turn from
      // its conversation while `a` stays as it is.
      await game.overwrite('reapply 1')
      await game.overwrite('reapply 2')
      if (fate === 'edited') await game.edit({ b: '3' }, other)
      else {
        // The conversation is archived first, since the deletion is one of archived conversations.
        await conversations.archive(project, other.summary.id)
        await conversations.deleteArchived(project, other.summary.id)
      }
      expect(await game.files()).toMatchObject({ a: '2 and mine' })
      expect(await game.overwrite('reapply 1')).toBe('reapply 1, asked')
    },
  )

  test('asks before it overwrites the work of a turn whose file history was cleared', async () => {
    await using game = await startProject([{ a: '1' }])
    const { conversation, project, store } = game
    await game.overwrite('undo 0')
    // The moment lies between the two turns, so clearing up to it concerns the history of turn 0
    // while turn 1 can still be reapplied.
    const before = Date.now()
    await game.takeTurn({ a: '2' })
    await game.overwrite('reapply 0')

    vi.useFakeTimers({ now: before + 2 * 24 * 60 * 60 * 1000, toFake: ['Date'] }) // the last day's objects stay
    const named = () => referencedSnapshots(dirname(conversation.sessionPath), { before })
    // The real clock must return even if clearing fails, or the later tests would run two days
    // ahead.
    await store.clear(project, named, { before }).finally(() => vi.useRealTimers())
    expect(await game.overwrite('reapply 1')).toBe('reapply 1, asked')
  })

  test('of an edited message also undoes what it overwrites of work from before the edit', async () => {
    await using game = await startProject([{ a: '1' }])
    const other = await game.conversations.create(game.project)
    await game.takeTurn({ a: '2', b: '2' }, other)
    await game.write('b', '2 and mine')
    // Edits the message of turn 0, while turn 1 belongs to the other conversation. The edited turn
    // is number 2 and covers both attempts: undoing it deletes `a` from the first and takes `b`
    // back to "2 and mine". The other conversation's turn loses its `a` but still has `b`, hence
    // one file kept.
    await game.edit({ b: '3' })
    await game.write('b', '3 and mine')
    expect(await game.overwrite('undo 2')).toBe('undo 2, asked')
    expect(await game.files()).toEqual({ b: '2 and mine' })
    expect([await game.undone(), await game.undone(other)]).toEqual([[0], [1]])
  })

  test('keeps what another conversation made since, also after an edit or while that is archived', async () => {
    await using game = await startProject([{ a: '1' }, { b: '1' }])
    const { conversations, project } = game
    await game.overwrite('undo 0')
    const other = await conversations.create(project)
    // This is turn 2, and the edit after it is turn 3. Reapplying turn 0 replaces "2 and mine"
    // while the other conversation is archived. Turn 2 can bring that text back after unarchiving
    // only if it was recorded all the same.
    await game.takeTurn({ a: '2' }, other)
    await game.edit({ b: '2' })

    await game.write('a', '2 and mine')
    await conversations.archive(project, other.summary.id)
    await game.overwrite('reapply 0')
    await conversations.unarchive(project, other.summary.id)
    await game.overwrite('reapply 2')
    expect(await game.files()).toEqual({ a: '2 and mine', b: '2' })
  })

  test('after one of an earlier release keeps what that one took back', async () => {
    await using game = await startProject([{ a: '1', b: '1' }])
    const { agents, conversations, project, store } = game
    await game.write('a', 'mine')
    // Imitates an undo that kept `a`: the snapshot holds the files as they were just before, then
    // `b` is deleted by hand, and a version 1 entry records both. The reapply at the end has to
    // combine the two steps, with `b` from this snapshot and `a` from the later undo.
    const previous = await store.snapshot(project)
    await rm(join(project.workspacePath, 'b'))
    const [summary] = await conversations.list(project)
    const file = await conversations.open(project, (await conversations.get(project, summary!.id))!)
    const checkpoint = game.turn(0).split('/').at(-1)
    file.appendCustomEntry(CHECKPOINT_UNDONE_ENTRY, { version: 1, checkpoint, previous, kept: 1 })
    // The entry was added to the session file without going through the agents, so any sessions
    // they hold for the project are invalidated before the routes are called.
    agents.invalidateProjectSessions(project.id)

    const payload = { conflicts: 'overwrite', expected: ['a'] }
    await game.request('POST', `${game.turn(0)}/undo`, { payload })
    expect(await game.files()).toEqual({})
    await game.request('POST', `${game.turn(0)}/reapply`)
    expect(await game.files()).toEqual({ a: 'mine', b: '1' })
  })

  test('in a branch of its conversation leaves what was made since', async () => {
    await using game = await startProject([{ a: '1' }])
    const branch = await game.branch()
    await game.write('b', 'mine')
    await game.takeTurn({ c: '1' }, branch)

    // The branch shares the checkpoint of turn 0, so the same id works with the other
    // conversation's id in the path. The undo must take back that turn's `a` and no more, although
    // the branch has moved on to `c`, and the original conversation must learn of it too.
    const turn = game.turn(0).replace(game.conversation.summary.id, branch.summary.id)
    expect(await game.request('POST', `${turn}/undo`)).toMatchObject({ body: { changed: ['a'] } })
    expect(await game.files()).toEqual({ b: 'mine', c: '1' })
    expect(await game.undone()).toEqual([0])
    expect(game.published.findLast(({ type }) => type === 'workspace.undone')).toMatchObject({
      conversationId: game.conversation.summary.id,
    })
  })

  test('in a branch that was never told of an earlier undo leaves its work to be reapplied', async () => {
    await using game = await startProject([{ a: '1' }])
    const branch = await game.branch()
    // Putting these bytes back after the undo gives a branch that has no entry about it. Its own
    // undo then finds the file already gone, and must not replace the record of what the first
    // undo took, or reapplying would have nothing to bring back.
    const untold = await readFile(branch.sessionPath)
    await game.overwrite('undo 0')
    await writeFile(branch.sessionPath, untold)

    await game.request(
      'POST',
      `${game.turn(0).replace(game.conversation.summary.id, branch.summary.id)}/undo`,
    )
    expect([await game.undone(), await game.undone(branch)]).toEqual([[0], [0]])
    await game.overwrite('reapply 0')
    expect(await game.files()).toEqual({ a: '1' })
  })

  test('says so when the project folder is away', async () => {
    await using game = await startProject([{ a: '1' }])
    const { workspacePath } = game.project
    await rename(workspacePath, `${workspacePath} away`)
    expect(await game.request('POST', `${game.turn(0)}/undo`)).toMatchObject({
      status: 409,
      body: { code: 'project_folder_missing' },
    })
    await rename(`${workspacePath} away`, workspacePath)
    // Succeeds with the full change, which shows that the refused attempt didn't mark the turn as
    // undone.
    expect((await game.request('POST', `${game.turn(0)}/undo`)).body).toMatchObject({ changed: ['a'] })
  })

  test('goes on beside a request that waits for a model', async () => {
    await using game = await startProject([{ a: '1' }])
    const answer = Promise.withResolvers<void>()
    // The handler stays open until `answer` resolves, so the undo runs in the middle of this
    // request. Fastify accepts no new routes once it is ready, which the first injected request
    // brings about, so the route has to be added before that.
    game.server.post('/projects/:projectId/canvas/text/generate', () => answer.promise)
    const writing = game.request('POST', 'canvas/text/generate')
    expect(await game.request('POST', `${game.turn(0)}/undo`)).toMatchObject({ body: { changed: ['a'] } })
    answer.resolve()
    await writing
  })

  test('is refused while something else works on the files', async () => {
    await using game = await startProject([{ a: '1' }])
    const undo = () => game.request('POST', `${game.turn(0)}/undo`)
    const answers = await Promise.all([undo(), undo()])
    // Either request may win, hence the sorting.
    expect(answers.map(({ status }) => status).toSorted((a, b) => a - b)).toEqual([200, 409])
    game.state.isBusy = true
    expect((await undo()).body).toMatchObject({ code: 'workspace_busy' })
    // The project is still marked busy here, so the refusal that names the generation takes
    // precedence over the general one.
    game.state.generating = 'A fox runs'
    expect((await undo()).body).toEqual({
      error:
        '"A fox runs" is still being generated on the Canvas. Stop it there, or try again when it is done.',
      code: 'generation_running',
      values: { title: 'A fox runs' },
    })
  })
})

test('a restore takes files and conversation back, and always makes editors reload', async () => {
  await using game = await startProject([{ a: '1' }, { a: '2' }])
  const heard = game.listen()
  expect((await game.request('POST', `${game.turn(1)}/restore`)).status).toBe(204)
  expect(await game.files()).toEqual({ a: '1' })
  expect(heard()).toContain('workspace.restored')
  expect(game.writes.version('game')).not.toBe('0')
})

test('an interrupted restore keeps changes away until it is recovered', async () => {
  await using game = await startProject([{ a: '1' }])
  const { project, store } = game
  expect((await game.request('POST', 'checkpoints/unfinished/restore')).status).toBe(404)
  const previous = await store.snapshot(project)
  await game.write('a', 'half restored')
  // Leaves the record that a restore has on disk while it runs, without any restore running in
  // this process. That is what a crash looks like to the next start: the record names the snapshot
  // from before, and `a` is in between.
  await writeFile(
    join(project.storagePath, 'checkpoints/brivalto-unfinished.json'),
    JSON.stringify({ previous }),
  )

  const recovery = { status: 409, body: { code: 'workspace_recovery' } }
  expect(await game.request('POST', 'files')).toMatchObject(recovery)
  // A GET is refused here as well, because opening a canvas may write to it. Reading the files, as
  // below, stays possible.
  expect(await game.request('GET', 'canvas')).toMatchObject(recovery)
  expect((await game.request('GET', 'files')).status).toBe(200)
  // The wording differs from the gate's refusal: the undo isn't stopped by the gate but makes this
  // check itself.
  expect((await game.request('POST', `${game.turn(0)}/undo`)).body).toMatchObject({
    error: 'Recover the interrupted file restore first.',
  })
  expect((await game.request('GET', 'checkpoints/unfinished')).body).toEqual({ unfinished: true })
  expect((await game.request('GET', 'checkpoints/unfinished/changes')).body).toEqual({
    changes: [{ path: 'a', kind: 'modified' }],
  })
  expect((await game.request('POST', 'checkpoints/unfinished/restore')).status).toBe(204)
  expect(await game.files()).toEqual({ a: '1' })
  expect((await game.request('GET', 'checkpoints/unfinished')).body).toEqual({ unfinished: false })
})

test('a restore cut off at its very end is recovered with its conversation', async () => {
  await using game = await startProject([{ a: '1' }, { a: '2' }, { a: '3' }])
  const { project, conversations, store } = game
  const talk = async () => {
    const [summary] = await conversations.list(project)
    const file = await conversations.open(project, (await conversations.get(project, summary!.id))!)
    return file.getBranch().filter(({ type }) => type === 'message')
  }
  const messages = await talk()
  const previous = await store.snapshot(project)
  const record = join(project.storagePath, 'checkpoints/brivalto-unfinished.json')
  const began = new Date()
  await game.request('POST', `${game.turn(1)}/restore`)
  expect((await talk()).length).toBeLessThan(messages.length)
  await writeFile(record, JSON.stringify({ previous }))
  // The restore has finished, and the record is put back with a time from before it, as if the
  // process had ended just before removing it. Recovery compares that time with the conversation:
  // what was rewound after it is taken back along with the files.
  await utimes(record, began, began)

  expect((await game.request('POST', 'checkpoints/unfinished/restore')).status).toBe(204)
  expect(await game.files()).toEqual({ a: '3' })
  expect(await talk()).toEqual(messages)
  expect(game.published.findLast(({ type }) => type === 'workspace.restored')).toMatchObject({
    conversationId: expect.any(String),
  })

  // An undo that is cut off later leaves the conversation alone.
  await game.request('POST', `${game.turn(1)}/restore`)
  const rewound = await talk()
  await writeFile(record, JSON.stringify({ previous }))
  // A second in the future puts the record after the rewinding, which then belongs to earlier,
  // completed work. Recovery restores the files and leaves the messages as they are.
  await utimes(record, new Date(), new Date(Date.now() + 1000))
  expect((await game.request('POST', 'checkpoints/unfinished/restore')).status).toBe(204)
  expect(await talk()).toEqual(rewound)
})

test("an undo cut off at its very end is taken back whole, also when the computer's clock was ahead before", async () => {
  await using game = await startProject([{ a: '1' }])
  const { project, store } = game
  // The clock is 1e9 ms ahead, about eleven and a half days, so the entries of this undo and
  // reapply carry later times than those of the undo that follows. Recovery must still take back
  // the last undo, and not be misled by times that run backwards.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1e9 })
  for (const direction of ['undo', 'reapply']) await game.request('POST', `${game.turn(0)}/${direction}`)
  vi.useRealTimers()
  const previous = await store.snapshot(project)
  const began = new Date()
  await game.request('POST', `${game.turn(0)}/undo`)
  const record = join(project.storagePath, 'checkpoints/brivalto-unfinished.json')
  await writeFile(record, JSON.stringify({ previous }))
  await utimes(record, began, began)

  expect((await game.request('POST', 'checkpoints/unfinished/restore')).status).toBe(204)
  expect(await game.files()).toEqual({ a: '1' })
  expect(await game.undone()).toEqual(['applied'])
  expect((await game.request('POST', `${game.turn(0)}/undo`)).body).toMatchObject({ changed: ['a'] })
})

test('an undo that cannot be recorded changes nothing', async () => {
  await using game = await startProject([{ a: '1' }])
  // Fails once, and the second undo reaches the real method again. The files must be untouched
  // after the failure, since an undo without its entry could not be reapplied.
  vi.spyOn(SessionManager.prototype, 'appendCustomEntry').mockImplementationOnce(() => {
    throw new Error('No space left')
  })
  expect((await game.request('POST', `${game.turn(0)}/undo`)).status).toBe(409)
  expect(await game.files()).toEqual({ a: '1' })
  expect((await game.request('POST', `${game.turn(0)}/undo`)).body).toMatchObject({ changed: ['a'] })
})

test('the file history is counted and cleared', async () => {
  await using game = await startProject([{ a: '1' }])
  const history = 'checkpoints/history'
  expect((await game.request('GET', history)).body).toEqual({ bytes: expect.any(Number) })
  const before = Date.now()
  expect((await game.request('GET', `${history}?before=${before}`)).body).toEqual({
    bytes: expect.any(Number),
    removableBytes: 0,
    turns: 3,
  })
  const clear = (payload: object) => game.request('POST', `${history}/clear`, { payload })
  // A time in the future is invalid: it would include turns that haven't happened yet.
  expect((await clear({ before: before + 60_000 })).status).toBe(400)
  // Nothing is deleted, since the objects are less than a day old, yet the turn counts as cleared
  // from now on. Its undo is answered with a code of its own, which tells it from an unknown
  // checkpoint.
  expect(await clear({ before })).toMatchObject({ status: 200, body: { removed: 0, bytes: 0 } })
  expect(await game.request('POST', `${game.turn(0)}/undo`)).toMatchObject({
    status: 404,
    body: { code: 'checkpoint_cleared' },
  })
})

describe('the gate in front of project routes', () => {
  test('refuses what was made from an earlier version', async () => {
    await using game = await startProject()
    game.server.patch('/projects/:projectId', async () => ({ done: true }))
    const save = (version?: string, path = 'files') =>
      game.request('POST', path, { headers: version ? { 'x-workspace-version': version } : {} })
    expect(await save()).toMatchObject({ status: 200, headers: { 'x-workspace-version': '0' } })
    // Raises the version without changing a file. A request that names no version passes at
    // version 0 but is refused from here on, and the reply carries the current version.
    const version = game.writes.changed('game')
    expect(await save()).toMatchObject({
      status: 409,
      body: { code: 'workspace_stale' },
      headers: { 'x-workspace-version': version },
    })
    expect((await save(version)).status).toBe(200)
    expect((await save('0', 'conversations/1/turns')).body).toMatchObject({ code: 'workspace_stale' })
    // Exporting and saving tuning values are accepted from an old version, unlike saving a file or
    // sending a message.
    expect((await save('0', 'export')).status).toBe(200)
    expect((await save('0', 'tuning/save')).status).toBe(200)
    // The project list renames projects that its window has never opened.
    expect((await game.server.inject({ method: 'PATCH', url: '/projects/game' })).statusCode).toBe(200)
  })

  test.each(['checkpoints', 'conversations', 'plugin-storage', 'tuning'])(
    'a file in a folder named %s escapes nothing',
    async (name) => {
      await using game = await startProject()
      const { promise, resolve } = Promise.withResolvers<void>()
      const restore = game.writes.exclusive('game', () => promise)
      // The query contains words from other routes' paths. Admission goes by the route's pattern,
      // so this remains a deletion of a file: it is refused as busy during the restore and as
      // stale after it.
      const path = `files?path=levels/${name}/a.json&then=/events`
      expect((await game.request('DELETE', path)).body).toMatchObject({ code: 'workspace_busy' })
      resolve()
      await restore
      game.writes.changed('game')
      expect((await game.request('DELETE', path)).body).toMatchObject({ code: 'workspace_stale' })
    },
  )

  test('while a plugin works, what only reads goes on, and the refusal names the work', async () => {
    await using game = await startProject()
    vi.useFakeTimers({ toFake: ['performance'] })
    // Registered at once, so the real clock returns even when an expectation below fails.
    onTestFinished(() => void vi.useRealTimers())
    const titles = { en: 'Draw maps', 'zh-CN': '绘制地图' }
    void game.writes.exclusive('game', () => new Promise(() => {}), titles)
    // Moves the clock past the time up to which the gate treats work as short, so the refusals
    // below are those for long work and name the plugin. The work itself never ends, which is why
    // nothing awaits it.
    vi.advanceTimersByTime(SHORT_WORK_MS)
    for (const path of ['plugin-files/acme/maps', 'files'])
      expect((await game.request('GET', path)).status).toBe(200)
    for (const path of ['conversations/1/turns', 'files', 'export'])
      expect((await game.request('POST', path)).body).toEqual({
        error: '"Draw maps" is running. Stop it, or try again when it is done.',
        code: 'plugin_working',
        values: { title: '绘制地图' },
      })
  })

  test('while the workspace is restored, reads wait and messages are refused', async () => {
    await using game = await startProject()
    const { promise, resolve } = Promise.withResolvers<void>()
    const change = game.writes.exclusive('game', () => promise)
    // The work was started without titles, so the refusal is the general one. Listing the
    // conversations goes on meanwhile.
    expect((await game.request('POST', 'conversations/1/turns')).body).toMatchObject({
      error: 'Another workspace operation is running.',
    })
    expect((await game.request('GET', 'conversations')).status).toBe(200)

    const ended: string[] = []
    const waiting = ['plugin-files/acme/maps', 'files'].map((path) =>
      game.request('GET', path).then(() => ended.push(path)),
    )
    ended.push('change')
    resolve()
    await Promise.all([change, ...waiting])
    expect(ended[0]).toBe('change')
  })

  test('publishing waits for the closing of a turn, whose snapshot waits for no one', async () => {
    await using game = await startProject()
    const { agents, conversations, project, models } = game
    models.reply(...writing({ a: '1' }))
    const conversation = await conversations.create(project)
    // Listens before the prompt is sent, so the event can't be missed. It arrives before the turn
    // is closed, and the two requests below fall into that gap.
    const completed = game.next('agent.completed')
    const sent = agents.prompt(project, conversation, { prompt: 'Build' })
    await completed
    const publishing = game.request('POST', 'publish')
    // No checkpoint is called `none`. The 404 shows that the undo waited for its turn and then
    // looked for it, where a refusal for a busy workspace would be a 409.
    const undoing = game.request('POST', `conversations/${conversation.summary.id}/checkpoints/none/undo`)
    expect((await publishing).status).toBe(200)
    expect(agents.isProjectBusy('game')).toBe(false)
    expect((await undoing).status).toBe(404)
    await sent.result
  })
})
