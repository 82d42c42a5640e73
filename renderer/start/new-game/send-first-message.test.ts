import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { sendFirstMessage } from './send-first-message.ts'

test("a project's first message is kept once when the page is left and no answer comes", async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.stubGlobal('window', new EventTarget())
  const fetching = Promise.withResolvers<Response>()
  vi.stubGlobal('fetch', () => fetching.promise)
  const message = { prompt: 'Make a kart game', mentions: [], attachments: [] }
  const started = { ...message, conversationId: 'c', mode: 'planning' as const }
  const { answer } = sendFirstMessage({ id: 'p' } as ProjectRecord, started)
  window.dispatchEvent(new Event('pagehide'))
  fetching.reject(new TypeError('Failed to fetch'))
  await expect(answer).rejects.toThrow()
  const draft = composerDrafts.peek({ projectId: 'p', conversationId: 'c' })
  expect(draft).toMatchObject({ sending: [{ text: 'Make a kart game', interrupted: true }], planning: true })
})
