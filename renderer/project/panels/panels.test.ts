import { expect, test } from 'vitest'
import type { GameTuningState } from '#shared/preview/game-tuning.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import { webGamePlayerUrl } from '#shared/preview/web-game-player-url.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { followPages, normalizePreviewPath, openPage, visitPage } from './game/page-tracking.ts'
import { logSourceReference } from './run/preview-prompts.ts'
import { runSettingsFields, savedRunSettings } from './run/run-settings.ts'
import { tuningRows, TuningStore } from './tuning/tuning-store.ts'

test.each([
  { typed: ' levels\\two ', path: '/levels/two' },
  { typed: '//evil.example', path: '/evil.example' },
  { typed: '', path: '/' },
])('the page "$typed" is $path', ({ typed, path }) => {
  expect(normalizePreviewPath(typed)).toBe(path)
})

const page = (client: string, source: 'editor' | 'player', path: string) => ({ client, source, path })
const ready = (...pages: ReturnType<typeof page>[]): PreviewState => ({ status: 'ready', pages })
const situation = {
  projectId: 'a',
  previewPath: '/',
  preview: ready(),
  client: 'panel',
  popupOpen: false,
}

test.each([
  {
    change: 'a link in the game',
    now: { preview: ready(page('other', 'editor', '/x'), page('panel', 'editor', '/two')) },
    track: { framePath: '/', currentPath: '/two', knownPaths: ['/', '/two'] },
  },
  {
    change: 'a game that starts again',
    from: visitPage(openPage('/'), '/two'),
    now: { preview: { status: 'starting' as const } },
    track: { framePath: '/two', currentPath: '/two', knownPaths: ['/', '/two'] },
  },
  {
    change: 'a closed Play window',
    before: { popupOpen: true },
    now: { preview: ready(page('popup', 'player', '/end'), page('panel', 'editor', '/')) },
    track: { framePath: '/end', currentPath: '/end', knownPaths: ['/', '/end'] },
  },
  {
    change: 'another project',
    from: visitPage(openPage('/'), '/two'),
    now: { projectId: 'b', previewPath: '/menu' },
    track: { framePath: '/menu', currentPath: '/menu', knownPaths: ['/'] },
  },
])('after $change the panel is on the right page', ({ from = openPage('/'), before, now, track }) => {
  expect(followPages(from, { ...situation, ...before }, { ...situation, ...now })).toEqual(track)
})

test('a game is played from the computer alone', () => {
  expect(webGamePlayerUrl('http://127.0.0.1:4000', '/two?x=1&brivaltoPlaytest=1')).toBe(
    'http://127.0.0.1:4000/two?x=1',
  )
  expect(() => webGamePlayerUrl('http://example.com')).toThrow('Play requires a local game server.')
  expect(() => webGamePlayerUrl('http://127.0.0.1:4000', '//example.com')).toThrow('Play must stay')
})

test.each([
  { text: 'Failed to resolve import "x" from "./src/main.ts"', file: 'src/main.ts' },
  { text: 'ReferenceError\n/games/one/src/light.js:4:2', file: 'src/light.js' },
  { text: 'C:\\elsewhere\\a.js:1', file: undefined },
  { text: 'Error: Boom\n    at jump (http://127.0.0.1:4000/src/game.js:3:7)', file: 'src/game.js' },
  { text: '/etc/a.js:1', file: undefined },
  { text: '../other/a.js:1', file: undefined },
])('"$text" names $file', ({ text, file }) => {
  expect(logSourceReference({ workspacePath: '/games/one' }, text)).toBe(file)
})

const project = {
  type: 'general',
  webPreviewEnabled: true,
  previewMode: 'script',
  previewPort: 4000,
  previewArguments: ['--x'],
  previewViewport: 'a/b:gone',
} as ProjectRecord

test.each([
  {
    change: { mode: 'static' as const },
    saved: { previewMode: 'static', previewPort: 4000, previewArguments: ['--x'], webPreviewEnabled: true },
  },
  {
    change: { webPreview: false, port: '1' },
    saved: { previewMode: 'script', previewPort: 4000, webPreviewEnabled: false },
  },
  { change: { port: '', arguments: ' ' }, saved: { previewPort: undefined, previewArguments: undefined } },
])('run settings with $change', ({ change, saved }) => {
  const settings = savedRunSettings(project, { ...runSettingsFields(project), ...change })
  expect(settings).toMatchObject({ ...saved, previewViewport: 'a/b:gone', startupDirectory: '.' })
})

test('arguments that are no list are refused before anything is sent', () => {
  const fields = { ...runSettingsFields(project), arguments: '--x' }
  expect(() => savedRunSettings(project, fields)).toThrow('JSON')
})

test('quick moves of a slider go out together, one request after the other', async () => {
  const sent: object[] = []
  const answers: ((state: GameTuningState) => void)[] = []
  const state = (sequence: number, draft = {}): GameTuningState => ({
    sequence,
    values: [{ id: 'jump', label: 'Jump', value: 4, min: 0, max: 10 }],
    draft,
    connected: true,
  })
  const store = new TuningStore({
    read: async () => state(1),
    draft: (values) => {
      sent.push(values)
      return new Promise((resolve) => answers.push(resolve))
    },
    save: async () => ({ state: state(9) }),
    undo: async () => {},
  })
  store.receive(state(1))
  for (const value of [5, 6, 7]) store.change('jump', value)
  expect(tuningRows(store.getSnapshot())).toMatchObject([{ value: 7, isChanged: true }])
  answers[0]!(state(2, { jump: 5 }))
  await expect.poll(() => answers.length).toBe(2)
  expect(sent).toEqual([{ jump: 5 }, { jump: 7 }])
  answers[1]!(state(3, { jump: 7 }))
  await expect.poll(() => store.getSnapshot().moved).toEqual({})
  store.receive(state(2, { jump: 5 })) // an event that was overtaken
  expect(tuningRows(store.getSnapshot())).toMatchObject([{ value: 7, isChanged: true }])
})
