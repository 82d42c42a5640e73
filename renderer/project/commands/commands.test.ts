/*
 * Runs three commands against a real `ProjectWindow` with a stubbed host and a replaced `fetch`,
 * then compares the resulting settings or the order of the steps. `openedWindow` dispatches
 * `initialized` before it returns the window, because the commands take the conversation, its id
 * or its settings from window state. The stubs are global, so they are removed after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ConversationSettings, ConversationView } from '#shared/agent/conversation-view.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import { ProjectWindow } from '../window/project-window.ts'
import { retryTurn } from './answers.ts'
import { changeControls } from './file-changes.ts'
import { changeNativeReasoningLevel } from './model-settings.ts'

afterEach(() => vi.unstubAllGlobals())

type WindowHost = ConstructorParameters<typeof ProjectWindow>[1]

/**
 * The host has just two methods, so a command that reaches another one, such as `toast`, fails
 * with a TypeError. `followWork` hands back the promise of the work itself.
 */
function openedWindow(settings: ConversationSettings = {}) {
  const host: Partial<WindowHost> = { followLatest() {}, followWork: (_texts, work) => work() }
  const projectWindow = new ProjectWindow('p', host as WindowHost)
  const detail = {
    conversation: { id: 'c' },
    agent: { status: 'idle' },
    turns: [],
    pendingPrompts: [],
    settings,
  }
  projectWindow.dispatch({
    type: 'initialized',
    project: { id: 'p' } as ProjectRecord,
    detail: detail as unknown as ConversationView,
  })
  return projectWindow
}

test('another reasoning level leaves the conversation its account', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ level: 'high' }))
  const model = { provider: 'codex-cli', id: 'm' }
  const settings = { model, accountProfiles: { 'codex-cli': 'work' } }
  const projectWindow = openedWindow(settings)
  await changeNativeReasoningLevel(projectWindow, 'high', model)
  // `accountProfiles` has to survive because the command spreads the current settings under its
  // two new values.
  expect(projectWindow.conversation.settings).toEqual({ ...settings, nativeReasoningLevel: 'high' })
})

test.each([
  { provider: 'openai', request: 'revise-last' },
  { provider: 'codex-cli', request: 'turns' }, // a revision would cost an outside agent its memory
])('"Retry" after a passing failure of $provider asks for $request', async ({ provider, request }) => {
  const requests: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    // Cuts everything up to the last slash and from the question mark on: `/a/b/turns?x=1` becomes
    // `turns`.
    requests.push(url.replace(/.*\/|\?.*/g, ''))
    return Response.json({})
  })
  const projectWindow = openedWindow()
  projectWindow.dispatch({ type: 'connection', status: 'open' })
  const error = { code: 'rate_limited', diagnostics: { provider } }
  const items = [
    { type: 'userMessage', text: 'Build a level' },
    { type: 'agentMessage', error },
  ]
  await retryTurn(projectWindow, { id: 'turn', items } as ShownTurn)
  expect(requests).toEqual([request])
})

test('what was just written is saved before a turn is undone', async () => {
  const steps: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    steps.push(url.replace(/.*\//, ''))
    return Response.json({ files: 1 })
  })
  const projectWindow = openedWindow()
  projectWindow.dispatch({ type: 'connection', status: 'open' })
  // The save yields once before it records its step, so a `change` that didn't await it could
  // record `undo` first.
  projectWindow.registerPanelSave(async () => {
    await Promise.resolve()
    steps.push('saved')
  })
  await changeControls(projectWindow, 'c').change('undo', 'turn')
  expect(steps).toEqual(['saved', 'undo'])
})
