import { afterEach, expect, test, vi } from 'vitest'
import type { ConversationSettings, ConversationView } from '#shared/agent/conversation-view.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ProjectWindow } from '../window/project-window.ts'
import { changeControls } from './file-changes.ts'
import { changeNativeReasoningLevel } from './model-settings.ts'

afterEach(() => vi.unstubAllGlobals())

function openedWindow(settings: ConversationSettings = {}) {
  const projectWindow = new ProjectWindow('p', {} as ConstructorParameters<typeof ProjectWindow>[1])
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
  expect(projectWindow.conversation.settings).toEqual({ ...settings, nativeReasoningLevel: 'high' })
})

test('what was just written is saved before a turn is undone', async () => {
  const steps: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    steps.push(url.replace(/.*\//, ''))
    return Response.json({ files: 1 })
  })
  const projectWindow = openedWindow()
  projectWindow.dispatch({ type: 'connection', status: 'open' })
  projectWindow.registerPanelSave(async () => {
    await Promise.resolve()
    steps.push('saved')
  })
  await changeControls(projectWindow, 'c').change('undo', 'turn')
  expect(steps).toEqual(['saved', 'undo'])
})
