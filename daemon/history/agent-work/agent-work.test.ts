import { mkdir, readFile, rename, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { boardFile, node } from '../../../tests/support/canvas/canvas-boards.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { type FolderWatchListener, watchFolder } from '../../core/files/folder-watch.ts'
import { formatCanvasJson } from '../../projects/canvas-files.ts'
import { readFileClock } from '../checkpoint-store/file-clock.ts'
import { checkpointDirectory, CheckpointStore } from '../checkpoint-store/index.ts'
import { AgentWork } from './index.ts'

vi.mock(import('../../core/files/folder-watch.ts'), { spy: true })
vi.mock(import('../checkpoint-store/file-clock.ts'), { spy: true })

const store = new CheckpointStore()
let project: ProjectRecord
let work: AgentWork
beforeEach(async () => {
  vi.restoreAllMocks()
  const storagePath = await temporaryFolder()
  project = { id: 'game', workspacePath: join(storagePath, 'workspace'), storagePath } as ProjectRecord
  await mkdir(project.workspacePath)
  work = new AgentWork(store, () => true)
})

const at = (name: string) => join(project.workspacePath, name)
const write = (name: string) => writeFile(at(name), name)
const snapshot = () =>
  work.turnSnapshot(project, (beginsRun) =>
    beginsRun ? store.snapshotForTurn(project) : store.snapshot(project),
  )

const start = (call: string) => work.callStarts('game', call, 'bash')
const report = (id: string, hasRun = false) => work.callReported('game', { id, tool: 'bash', hasRun })
const end = (call: string) => work.callEnds('game', call)
const runOver = () => work.runOver('game')

/** The clock goes on, while files keep their times. */
function secondsPass(seconds: number) {
  vi.spyOn(Date, 'now').mockReturnValue(performance.timeOrigin + performance.now() + seconds * 1_000)
}

/** After a crash, the service goes on with the turn that was cut off. */
function restart() {
  work = new AgentWork(store, () => true)
  work.resume(project)
}

/** What the agent changed between two snapshots. */
async function changes(before: string, after: string) {
  const own = (await work.rangeOf(project, { before, after }))!
  return await store.diff(project, own.before, own.after)
}

test('a call of an outside agent may have begun shortly before its report, and no earlier', async () => {
  const before = await snapshot()
  await write('saved long before')
  secondsPass(1)
  await Promise.all([report('quick'), end('quick')])
  await report('1')
  await write('during')
  await end('1')
  await write('just before')
  await report('2')
  await end('2')
  await write('long before a report that comes with the end')
  secondsPass(2)
  await Promise.all([report('3', true), end('3')])
  await write('saved after')
  const after = await snapshot()

  expect((await changes(before, after)).map(({ path }) => path)).toEqual([
    'during',
    'just before',
    'long before a report that comes with the end',
  ])
})

/** Begins to watch as for an outside agent, and returns what the watch tells of changes. */
async function watched() {
  const watch = Promise.withResolvers<FolderWatchListener>()
  vi.mocked(watchFolder).mockImplementationOnce(async (_folder, _ignored, listener) => {
    watch.resolve(listener)
    return async () => {}
  })
  await work.watch('game')
  return await watch.promise
}

test('what the person deleted before an outside agent wrote beside it stays so', async () => {
  for (const name of ['mine', "the agent's"]) await write(name)
  secondsPass(-1)
  const before = await snapshot()
  const watch = await watched()
  await rm(at('mine'))
  watch.gone!(['mine'])
  vi.restoreAllMocks()
  await rm(at("the agent's"))
  await write('its')
  await report('1')
  await end('1')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([
    { path: 'its', kind: 'added' },
    { path: "the agent's", kind: 'removed' },
  ])
})

test('what the person saved is there to come back when an outside agent removes it at once', async () => {
  const before = await snapshot()
  const watch = await watched()
  const snapshots = vi.spyOn(store, 'snapshot')
  await write('mine')
  watch.changed(['mine'])
  await expect.poll(() => snapshots.mock.settledResults.map(({ type }) => type)).toEqual(['fulfilled'])
  await rm(at('mine'))
  await report('1')
  await end('1')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([{ path: 'mine', kind: 'removed' }])
})

test("what a command changed before its report is the agent's, and what the person saved before that isn't", async () => {
  for (const name of ['rewritten', 'removed']) await write(name)
  const before = await snapshot()
  const watch = await watched()
  const snapshots = vi.spyOn(store, 'snapshot')
  await write('mine')
  const saved = await changedAt('mine')
  while ((await changedAt('rewritten')) <= saved + 50) await writeFile(at('rewritten'), 'its')
  const began = await changedAt('rewritten')
  await rm(at('removed'))
  watch.changed(['mine', 'rewritten', 'removed'])
  watch.gone!(['removed'])
  await expect.poll(() => snapshots.mock.settledResults.map(({ type }) => type)).toEqual(['fulfilled'])
  await work.callReported('game', { id: '1', tool: 'bash', began })
  await end('1')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([
    { path: 'removed', kind: 'removed' },
    { path: 'rewritten', kind: 'modified' },
  ])
})

test('asks about what changed while a turn was stopped, and a tool may have run unreported', async () => {
  const before = await snapshot()
  await write('mine')
  const since = (await changedAt('mine')) + 50
  while ((await changedAt('saved at the stop')) < since) await write('saved at the stop')
  work.toolMayRun('game', since)
  const after = await snapshot()
  const stopped = Date.now()
  while ((await changedAt('saved later')) < stopped + 50) await write('saved later')
  const next = await snapshot()
  const own = await work.rangeOf(project, { before, after })

  expect(own!.asked).toEqual(['saved at the stop'])
  expect(await changes(after, next)).toEqual([])
  expect(await store.diff(project, own!.before, own!.after)).toEqual([
    { path: 'saved at the stop', kind: 'added' },
  ])
})

test('what the person made is there to come back when an outside agent reads and then changes it', async () => {
  const before = await snapshot()
  await write('mine')
  await work.callReported('game', { id: 'read', tool: 'Read', onlyReads: true })
  await writeFile(at('mine'), 'its')
  await report('1')
  await end('1')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([{ path: 'mine', kind: 'modified' }])
})

test('what others made during a turn is there to come back when the agent removes or moves it', async () => {
  const before = await snapshot()
  for (const name of ['moved', 'removed', 'removed by others']) await write(name)
  await work.callStarts('game', '1', 'bash')
  await rename(at('moved'), at('new place'))
  await rm(at('removed'))
  await write('passing')
  await work.callEnds('game', '1')
  await rm(at('passing'))
  await rm(at('removed by others'))
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([
    { path: 'moved', kind: 'removed' },
    { path: 'new place', kind: 'added' },
    { path: 'removed', kind: 'removed' },
  ])
})

test.each([
  {
    what: 'a snapshot fails after a call',
    turn: async () => {
      await start('1')
      await write('its')
      vi.spyOn(store, 'snapshot').mockRejectedValueOnce(new Error('The disk is full'))
      await end('1')
      await start('2')
      await end('2')
    },
  },
  {
    what: 'one call asks while another writes',
    turn: async () => {
      await start('asks')
      await start('writes')
      await work.whileAsked('game', 'asks', () => write('its'))
      await end('asks')
      await end('writes')
    },
  },
  {
    what: 'a call asks, and the person writes meanwhile',
    turn: async () => {
      await start('1')
      await work.whileAsked('game', '1', () => write('mine'))
      await write('its')
      await end('1')
    },
  },
  {
    what: 'the person writes just before an outside agent that waits',
    turn: async () => {
      await write('mine')
      await work.beforeReport('game', 'bash')
      await write('its')
      await report('1')
      await end('1')
    },
  },
  {
    what: 'a call never ends, and the next message follows',
    turn: async () => {
      await start('1')
      await write('its')
      await snapshot()
    },
  },
  {
    what: 'a crash follows a call',
    turn: async () => {
      await start('1')
      await write('its')
      await end('1')
      restart()
    },
  },
])("$what: what the agent wrote is its own, and what the person writes next isn't", async ({ turn }) => {
  const before = await snapshot()
  await turn()
  await write('mine')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([{ path: 'its', kind: 'added' }])
})

test.each([
  { what: 'the person writes, and the agent reads', changes: false, calls: [write, start, end] },
  { what: 'a call of the agent goes on, and has only read', changes: false, calls: [start] },
  { what: 'a call of the agent goes on, and has written', changes: true, calls: [start, write] },
  { what: 'a call of the agent has written', changes: true, calls: [start, write, end] },
  { what: '"Stop" cut off a call that had written', changes: true, calls: [start, write, snapshot] },
  { what: 'an outside agent reports too late', changes: true, calls: [write, report, end] },
  { what: 'a whole turn has come and gone', changes: true, calls: [start, write, end, snapshot, runOver] },
])('a build learns whether the agent has changed files: $what', async ({ calls, changes }) => {
  await snapshot()
  await start('left behind')
  runOver()
  const hasChanged = work.watchChanges('game')
  await snapshot()
  for (const call of calls) await call('1')
  expect(await hasChanged()).toBe(changes)
})

test('what a turn changed and ignored is still there when another message follows in its run', async () => {
  await write('log')
  const before = await snapshot()
  await start('1')
  await writeFile(at('log'), 'more')
  await writeFile(at('.gitignore'), 'log')
  await end('1')
  expect(await changes(before, await snapshot())).toEqual([
    { path: '.gitignore', kind: 'added' },
    { path: 'log', kind: 'modified' },
  ])
})

test('a tool that no longer waits for a long snapshot is told from the person by the time of the files', async () => {
  const before = await snapshot()
  await write('mine')
  const snapshots = Promise.withResolvers<void>()
  const take = store.snapshot.bind(store)
  vi.spyOn(store, 'snapshot').mockImplementationOnce(async (of) => {
    await snapshots.promise
    return await take(of)
  })
  await start('1')
  await write('its')
  snapshots.resolve()
  await end('1')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([{ path: 'its', kind: 'added' }])
})

test.each([
  { behind: 10 },
  { behind: 5_000 },
  { behind: -5_000 },
  { behind: 1_500, clock: { offset: 0, uncertainty: 2_000 } }, // a USB stick, whose files have times in steps of 2 s
])(
  'what a call does at once is its own, though the clock that files get their times from is $behind ms behind',
  async ({ behind, clock }) => {
    if (clock) vi.mocked(readFileClock).mockResolvedValueOnce(clock)
    const setClock = (ahead: number) =>
      vi.spyOn(Date, 'now').mockImplementation(() => performance.timeOrigin + performance.now() + ahead)
    await mkdir(at('.brivalto'))
    await write('old')
    setClock(behind)
    const before = await snapshot()
    await start('1')
    await rm(at('old'))
    await write('its')
    const take = store.snapshot.bind(store)
    vi.spyOn(store, 'snapshot').mockImplementationOnce(async (of) => {
      const commit = await take(of)
      setClock(behind + 1_000) // so long that others had time to change something, too
      return commit
    })
    await end('1')
    expect(await changes(before, await snapshot())).toEqual([
      { path: 'its', kind: 'added' },
      { path: 'old', kind: 'removed' },
    ])
  },
)

test('with the turn that it replaced, a turn asks about the files of both, and lacks what was undone', async () => {
  const save = async (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) await writeFile(at(name), text)
    return await store.snapshot(project)
  }
  const before = await save({ kept: 'old', undone: 'old' })
  const after = await save({ kept: 'its', undone: 'its' })
  const next = await save({ undone: 'mine' })
  const end = await save({ kept: 'its again' })
  const joined = await work.joined(
    project,
    { before, after, asked: ['first', 'kept'], undone: ['undone'] },
    { before: next, after: end, asked: ['kept', 'other'] },
  )

  expect(joined.asked).toEqual(['first', 'kept', 'other'])
  expect(await store.diff(project, joined.before, joined.after)).toEqual([{ path: 'kept', kind: 'modified' }])
})

test('what an earlier turn ordered stays when the turn is undone in which it arrives', async () => {
  await snapshot()
  const arrival = Promise.withResolvers<void>()
  const order = work.asAgent(async () => {
    await arrival.promise
    await writeFileAtomic(at('picture'), 'paid')
  })
  const before = await snapshot()
  await start('1')
  arrival.resolve()
  await order
  await write('its')
  await end('1')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([{ path: 'its', kind: 'added' }])
})

const board = (texts: Record<string, string>) => ({
  'canvas/boards/main.json': formatCanvasJson(
    boardFile(Object.entries(texts).map(([id, text]) => node(id, 'text', { text }))),
  ),
})
const doc = (...lines: string[]) => ({ 'canvas/documents/list.md': lines.join('\n') })
type Files = Record<string, string | undefined>

test.each<{ what: string; start?: Files; turn: Files[]; asks?: string[]; kept?: Files; undone: Files }>([
  {
    what: 'a node and a text that the agent then removed and rewrote',
    start: board({ a: 'old', b: 'old' }),
    turn: [
      board({ a: 'old', b: 'agent', c: 'agent' }),
      board({ a: 'mine', b: 'agent', c: 'agent', d: 'mine', e: 'mine' }),
      board({ a: 'agent', b: 'agent again', e: 'agent' }),
    ],
    undone: board({ a: 'mine', b: 'old', d: 'mine', e: 'mine' }),
  },
  {
    what: 'a line beside those that the agent ticks, and one between those that it adds',
    start: doc('- [ ] a', '- [ ] b', '- [ ] c', ''),
    turn: [
      doc('- [x] a', '- [x] b', '- [ ] c', '', 'agent', 'agent'),
      doc('- [x] a', 'mine', '- [x] b', 'mine', '- [ ] c', '', 'agent', 'mine', 'agent'),
      doc('- [x] a', '- [x] b', 'mine', '- [x] c', '', 'agent', 'mine', 'agent'),
    ],
    undone: doc('- [ ] a', 'mine', '- [ ] b', 'mine', '- [ ] c', '', 'mine'),
  },
  {
    what: 'a line where the agent removed another',
    start: doc('a', 'removed', 'b'),
    turn: [doc('a', 'b'), doc('a', 'mine', 'b'), doc('a', 'mine', 'B')],
    undone: doc('a', 'removed', 'mine', 'b'),
  },
  {
    what: "a change of the agent's text, which is asked about, and a text of their own",
    start: board({ a: 'old', b: 'old' }),
    turn: [
      board({ a: 'agent', b: 'old' }),
      board({ a: 'agent, mine', b: 'old', c: 'mine' }),
      board({ a: 'agent, mine', b: 'agent', c: 'agent' }),
      board({ a: 'agent, mine', b: 'agent', c: 'agent', d: 'mine' }),
      board({ a: 'agent, mine', b: 'agent', c: 'agent again', d: 'mine' }),
    ],
    asks: ['canvas/boards/main.json'],
    kept: board({ a: 'agent, mine', b: 'agent', c: 'agent again', d: 'mine' }),
    undone: board({ a: 'agent, mine', b: 'old', c: 'mine', d: 'mine' }),
  },
  {
    what: "a line amid the agent's that the agent removed, which is asked about",
    start: doc('a', 'b', 'end'),
    turn: [doc('x', 'y', 'z', 'end'), doc('x', 'mine', 'y', 'z', 'end'), doc('x', 'y', 'z', 'end')],
    asks: ['canvas/documents/list.md'],
    kept: doc('x', 'y', 'z', 'end'),
    undone: doc('a', 'b', 'mine', 'end'),
  },
  {
    what: "a change of the agent's text that the agent took back, which is asked about",
    start: board({ a: 'old', b: 'old' }),
    turn: [
      board({ a: 'agent', b: 'agent' }),
      board({ a: 'agent, mine', b: 'agent' }),
      board({ a: 'agent', b: 'agent' }),
    ],
    asks: ['canvas/boards/main.json'],
    kept: board({ a: 'agent', b: 'agent' }),
    undone: board({ a: 'agent, mine', b: 'old' }),
  },
  {
    what: "a change of the agent's text that the agent removed, which is asked about",
    start: board({ a: 'old', b: 'old' }),
    turn: [board({ a: 'agent', b: 'old' }), board({ a: 'mine', b: 'old' }), board({ b: 'old' })],
    asks: ['canvas/boards/main.json'],
    kept: board({ b: 'old' }),
    undone: board({ a: 'mine', b: 'old' }),
  },
  {
    what: "a change of the agent's code, which is asked about",
    start: { code: 'old' },
    turn: [
      { code: 'agent', new: 'agent' },
      { code: 'mine', new: 'mine' },
      { code: 'agent', new: 'again' },
    ],
    asks: ['code', 'new'],
    kept: { code: 'agent', new: 'again' },
    undone: { code: 'mine', new: 'mine' },
  },
  {
    what: 'a file in the place of a folder that the agent removed, which is asked about',
    start: { 'place/a': 'old' },
    turn: [{ place: undefined }, { place: 'mine' }],
    asks: ['place', 'place/a'],
    kept: { place: 'mine' },
    undone: { 'place/a': 'old' },
  },
])('between two steps of the agent, others make $what', async ({ start = {}, turn, asks, kept, undone }) => {
  const save = async (files: Files) => {
    for (const [path, text] of Object.entries(files)) {
      if (text === undefined) await rm(at(path), { recursive: true })
      else await mkdir(dirname(at(path)), { recursive: true }).then(() => writeFile(at(path), text))
    }
  }
  const found = async (files: Files) => {
    const texts = Object.keys(files).map(async (path) => [path, await readFile(at(path), 'utf8')])
    return Object.fromEntries(await Promise.all(texts))
  }
  await save(start)
  const before = await snapshot()
  for (const [step, files] of turn.entries()) {
    if (step % 2 === 0) await work.callStarts('game', `${step}`, 'bash')
    await save(files)
    if (step % 2 === 0) await work.callEnds('game', `${step}`)
  }
  const range = (await work.rangeOf(project, { before, after: await snapshot() }))!
  if (asks) {
    await expect(store.undo(project, range)).rejects.toMatchObject({ conflicts: asks, blocked: [] })
    await store.undo(project, range, { conflicts: 'keep' })
    expect(await found(kept!)).toEqual(kept)
  }
  await store.undo(project, range, { conflicts: asks && { overwrite: asks } })
  expect(await found(undone)).toEqual(undone)
})

test("what the person saves beside a call is not the agent's, also where a link leads to the project", async () => {
  const folder = project.workspacePath
  const link = join(await temporaryFolder(), 'link')
  await symlink(dirname(folder), link)
  project = { ...project, workspacePath: join(link, 'workspace') }
  const before = await snapshot()
  await start('1')
  await write('its')
  await work.asPerson(() => writeFileAtomic(join(folder, 'mine'), 'mine'))
  await end('1')

  expect(await changes(before, await snapshot())).toEqual([{ path: 'its', kind: 'added' }])
})

test("a turn that is closed late is the agent's work alone too", async () => {
  const before = await snapshot()
  await write('mine')
  await work.callStarts('game', '1', 'bash')
  await write('its')
  await work.callEnds('game', '1')
  work.runOver('game')
  const after = await snapshot()

  expect(await changes(before, after)).toEqual([{ path: 'its', kind: 'added' }])
})

test("what changed after a crash in the middle of a call is not the agent's", async () => {
  await write('moved')
  const before = await snapshot()
  await work.callStarts('game', '1', 'bash')
  await write('its')
  const crash = await changedAt('its')
  const lastPulse = (crash - 1_000 + 1) / 1000
  await utimes(join(checkpointDirectory(project), 'brivalto-turn.jsonl'), lastPulse, lastPulse)
  while ((await changedAt('mine')) <= crash + 50) await write('mine')
  await rename(at('moved'), at('moved by the person'))

  restart()
  secondsPass(1)
  const after = await snapshot()
  expect(await changes(before, after)).toEqual([{ path: 'its', kind: 'added' }])
})

test("all of a turn is the agent's that a crash of an earlier release cut off", async () => {
  const before = await snapshot()
  await start('1')
  await write('first')
  await end('1')
  await start('2')
  await write('second')
  const log = join(checkpointDirectory(project), 'brivalto-turn.jsonl')
  const untimed = (await readFile(log, 'utf8')).replace(/^(\{"(call|ended)":"\d+").*$/gm, '$1}')
  await writeFile(log, untimed)

  secondsPass(5)
  restart()
  expect((await changes(before, await snapshot())).map(({ path }) => path)).toEqual(['first', 'second'])
})

async function changedAt(name: string) {
  return (await stat(at(name)).catch(() => ({ ctimeMs: 0 }))).ctimeMs
}
