import { existsSync, readFileSync } from 'node:fs'
import { extname } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { GameRecordingState } from '#shared/desktop/bridge.ts'
import { MemoryPage } from '../platform/memory.ts'
import { GameRecorder, type RecordingFile } from './game-recorder.ts'
import { PersonRecordings } from './person-recordings.ts'

/** A person's recordings with a recorder page that writes "film" and ends after three seconds of it. */
function setUp(refusals: string[] = [], serviceAnswer?: Promise<void>) {
  const [game, page] = [new MemoryPage(), new MemoryPage()]
  // Does nothing until the recorder subscribes to the page's devtools events, which puts its
  // listener here. `tell` looks `post` up at each call, so it has an effect only once the page is
  // starting.
  let post = (_event: object) => {}
  const tell = (name: string, value: unknown) =>
    post({
      name: 'brivaltoRecorderPost',
      payload: JSON.stringify({ channel: `brivalto:game-recorder-${name}`, value }),
    })
  Object.assign(page.devtools, {
    send: async () => {},
    on: (_name: string, listener: typeof post) => (post = listener),
  })
  page.run = async (script) => {
    if (script === 'stopRecording()') tell('chunk', btoa('film'))
    // The end is told only after the chunk has been answered, so the four bytes of "film" are
    // counted before the duration of 3 arrives.
    if (script.startsWith('brivaltoRecorderReply')) tell('finished', 3)
    return { mediaType: 'video/webm', extension: 'webm' }
  }
  const files: (RecordingFile & { text: string })[] = []
  const states: GameRecordingState[] = []
  const recorder = new GameRecorder({
    capture: { openRecorder: async () => ({ page, allowCapture: (ask) => ask() }) },
    hostUrl: '',
    // `recordings` is declared further down. That works because this runs only when a recording is
    // asked to stop, long after `setUp` has returned.
    onSaving: (id) => recordings.saving(id),
    async save(file) {
      // The text is read now because the recorder deletes the file's folder once the save
      // succeeds.
      files.push({ ...file, text: readFileSync(file.path, 'utf8') })
      await serviceAnswer
      // Each save uses up one refusal, so with a single one the first save fails and the next
      // succeeds.
      const refusal = refusals.shift()
      if (refusal) throw new Error(refusal)
      return { path: 'a.webm', name: 'a.webm', duration: file.duration, bytes: file.bytes }
    },
  })
  const player = {
    recordingTarget: async () => ({ contents: game, title: 'Snake' }),
    setRecording: vi.fn(async () => {}),
  }
  const recordings = new PersonRecordings({ recorder, player, onState: (state) => states.push(state) })
  const reached = (...wanted: GameRecordingState['status'][]) =>
    vi.waitUntil(() => states.find(({ status }) => wanted.includes(status)), 30_000)
  const ended = () => reached('idle')
  return {
    game,
    page,
    tell,
    recorder,
    recordings,
    player,
    files,
    reached,
    ended,
    statuses: () => states.map(({ status }) => status),
  }
}

test('a second start is refused, and closing the game saves what was recorded', async () => {
  const { game, page, recordings, player, files, ended, statuses } = setUp()
  await Promise.all([recordings.startGameRecording('p'), recordings.startGameRecording('p')])
  await expect(recordings.startGameRecording('p')).rejects.toThrow('This game is already recording.')
  expect([recordings.state('p').status, player.setRecording.mock.calls]).toEqual([
    'recording',
    [
      ['p', 'preparing'],
      ['p', 'running'],
    ],
  ])
  // A closed game counts as a stop once recording has started: the page is asked to finish, and
  // its 4 bytes and 3 seconds are saved.
  game.destroy()
  expect((await ended()).saved).toMatchObject({ duration: 3, bytes: 4 })
  expect([statuses(), files[0]!.text, existsSync(files[0]!.path), page.isClosed]).toEqual([
    ['recording', 'saving', 'idle'],
    'film',
    false,
    true,
  ])
})

test('a stop while the page starts is carried out, and what the project refuses can be saved again', async () => {
  const { page, recorder, recordings, files, reached, ended, statuses } = setUp(['The disk is full.'])
  // The page is still starting here, so the stop is only remembered, and `start` carries it out
  // once the encoder runs. Hence no "recording" among the statuses below.
  page.once('document-changed', () => recorder.stop('p'))
  await recordings.startGameRecording('p')
  const { error } = await reached('unsaved')
  const { path } = files[0]!
  expect([error, existsSync(path), extname(path)]).toEqual([
    `The disk is full. The recording is still at ${path}.`,
    true,
    '.webm',
  ])
  await recordings.saveGameRecording('p')
  expect([(await ended()).saved?.bytes, files[1]!.text, existsSync(path)]).toEqual([4, 'film', false])
  expect(statuses()).toEqual(['saving', 'unsaved', 'saving', 'idle'])
})

test('closing the application saves a recording first, and a crash keeps what was written', async () => {
  const closing = setUp()
  await closing.recordings.startGameRecording('p')
  // Resolves only after the recording is released, which follows the save, so the files can be
  // checked without waiting for a state.
  await closing.recorder.close()
  expect(closing.files).toMatchObject([{ text: 'film', duration: 3 }])

  const crashing = setUp()
  await crashing.recordings.startGameRecording('p')
  crashing.tell('chunk', btoa('half'))
  // The crash rejects the recording's end before the page can report one. As bytes were counted,
  // the file is still saved, with a duration taken from the clock, which is why only its size and
  // text are checked.
  crashing.page.emit('process-gone', { reason: 'crashed' })
  expect((await crashing.ended()).saved).toMatchObject({ bytes: 4 })
  expect(crashing.files).toMatchObject([{ text: 'half' }])
})

test('closing the application does not wait for a service that hangs', async () => {
  const answer = Promise.withResolvers<void>()
  const { recorder, recordings, files, ended } = setUp([], answer.promise)
  await recordings.startGameRecording('p')
  recorder.stop('p')
  // The file is finished with real disk work, so the clock is faked only once the save is pending.
  await expect.poll(() => files).toHaveLength(1)
  vi.useFakeTimers()
  const closing = recorder.close()
  // `close` sets its 30-second limit before it first waits, so the timer already exists and fires
  // here.
  vi.runAllTimers()
  vi.useRealTimers()
  await closing
  answer.resolve()
  await ended()
})

type Scene = ReturnType<typeof setUp>
// Neither case has written a byte, so there is nothing to keep: the error is passed on, the
// temporary file is discarded and `save` is never called.
test.each([
  [
    'The recorder stopped unexpectedly.',
    ({ page }: Scene) => page.emit('process-gone', { reason: 'crashed' }),
  ],
  ['The recording failed.', ({ tell }: Scene) => tell('failed', null)],
])('%s', async (error, happen) => {
  const scene = setUp()
  await scene.recordings.startGameRecording('p')
  happen(scene)
  expect([await scene.ended(), scene.files, scene.recorder.isRecording('p')]).toEqual([
    { projectId: 'p', status: 'idle', error },
    [],
    false,
  ])
})
