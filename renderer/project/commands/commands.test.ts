import { afterEach, expect, test, vi } from 'vitest'
import type { ConversationSettings, ConversationView } from '#shared/agent/conversation-view.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { ProjectWindow } from '../window/project-window.ts'
import { sendInitialPrompt } from './initial-prompt.ts'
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
  projectWindow.dispatch({ type: 'conversation-loaded', detail: detail as unknown as ConversationView })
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

test("a project's first message comes back into the box when the service doesn't answer", async () => {
  vi.stubGlobal('fetch', async () => {
    throw new TypeError('Failed to fetch')
  })
  const projectWindow = openedWindow()
  await sendInitialPrompt(projectWindow, {
    prompt: 'Make a kart game',
    mode: 'normal',
    mentions: [],
    attachments: [],
    projectId: 'p',
    conversationId: 'c',
    generation: 1,
  })
  expect(composerDrafts.peek({ projectId: 'p', conversationId: 'c' })?.prompt).toBe('Make a kart game')
})
