import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ScheduledMessages } from './scheduled-messages.ts'

const NOW = Date.parse('2026-01-01T12:00:00Z')
const MINUTE = 60_000

beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
})

async function scheduler(dataDirectory: string) {
  const sent: string[] = []
  const conversation = { exists: true, busy: false }
  const changes: number[] = []
  const messages = new ScheduledMessages({
    dataDirectory,
    lookup: async (_project, _conversation, prompt) => {
      if (!conversation.exists) return undefined
      return () => {
        if (conversation.busy) return false
        sent.push(prompt)
        return Promise.resolve()
      }
    },
    changed: (_project, _conversation, listed) => changes.push(listed.length),
    warn: (message) => sent.push(message),
  })
  return { messages, sent, conversation, changes }
}

test('a message goes at its time, once its project is free', async () => {
  const { messages, sent, conversation, changes } = await scheduler(await temporaryFolder())
  await messages.load()
  await messages.add('game', 'talk', 'Later', NOW + 2 * MINUTE)
  await messages.add('game', 'talk', 'Soon', NOW + MINUTE)
  expect(messages.list('game', 'talk').map(({ prompt }) => prompt)).toEqual(['Soon', 'Later'])

  conversation.busy = true
  await vi.advanceTimersByTimeAsync(1.5 * MINUTE)
  expect(sent).toEqual([])
  conversation.busy = false
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(sent).toEqual(['Soon', 'Later'])
  expect(changes).toEqual([1, 2, 1, 0])
  await messages.close()
})

test('a message whose conversation is gone is dropped, and one that was removed never goes', async () => {
  const { messages, sent, conversation } = await scheduler(await temporaryFolder())
  await messages.add('game', 'talk', 'One', NOW + MINUTE)
  const [listed] = messages.list('game', 'talk')
  expect(await messages.remove('game', 'other', listed!.id)).toBe(false)
  expect(await messages.remove('game', 'talk', listed!.id)).toBe(true)
  await messages.add('game', 'talk', 'Two', NOW + MINUTE)
  conversation.exists = false
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect([sent, messages.list('game', 'talk')]).toEqual([[], []])
  await messages.close()
})

test('what came due while the application was closed is left to the person', async () => {
  const folder = await temporaryFolder()
  const before = await scheduler(folder)
  await before.messages.add('game', 'talk', 'Missed', NOW + MINUTE)
  await before.messages.close()

  vi.setSystemTime(NOW + 2 * MINUTE)
  const { messages, sent } = await scheduler(folder)
  await messages.load()
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(messages.list('game', 'talk')).toMatchObject([{ prompt: 'Missed', missed: true }])
  expect(sent).toEqual([])
  await messages.close()
})

test('a damaged file is left as it is, and refuses new messages', async () => {
  const folder = await temporaryFolder()
  const path = join(folder, 'scheduled-messages.json')
  await writeFile(path, '{"messages":[{"id":"a"')
  const { messages } = await scheduler(folder)
  await expect(messages.load()).rejects.toThrow('Scheduled messages cannot be read.')
  await expect(messages.add('game', 'talk', 'New', NOW)).rejects.toThrow(
    'Fix or remove scheduled-messages.json',
  )
  await messages.keep({ id: 'b', projectId: 'game', conversationId: 'talk', prompt: 'Not sent' })
  messages.giveBack('b')
  expect(messages.list('game', 'talk')).toMatchObject([{ prompt: 'Not sent', missed: true }])
  await messages.close()
  expect(await readFile(path, 'utf8')).toBe('{"messages":[{"id":"a"')
})

test('a message that waited behind a turn comes back when it never began', async () => {
  const folder = await temporaryFolder()
  const { messages, sent } = await scheduler(folder)
  const place = { projectId: 'game', conversationId: 'talk' }
  const attachments = [{ id: 'a', batchId: 'b', relativePath: 'sky.png', size: 3 }]
  for (const id of ['begun', 'stopped', 'waiting'])
    await messages.keep({ id, ...place, prompt: `${id} text` })
  await messages.keep({ id: 'picture', ...place, prompt: '', attachments })
  expect(messages.list('game', 'talk')).toEqual([])
  messages.forget('begun')
  messages.giveBack('stopped')
  expect(messages.list('game', 'talk')).toMatchObject([{ prompt: 'stopped text', missed: true }])
  await vi.advanceTimersByTimeAsync(MINUTE)
  await messages.close()

  const next = await scheduler(folder)
  await next.messages.load()
  expect(next.messages.list('game', 'talk')).toMatchObject([
    { prompt: 'stopped text', missed: true },
    { prompt: 'waiting text', missed: true },
    { prompt: '', missed: true, attachments },
  ])
  expect(sent).toEqual([])
})

test('what can not be stored is refused, and nothing changes', async () => {
  const folder = join(await temporaryFolder(), 'data')
  const { messages } = await scheduler(folder)
  await messages.add('game', 'talk', 'First', NOW + MINUTE)
  const [first] = messages.list('game', 'talk')
  await rm(folder, { recursive: true })
  await writeFile(folder, '') // no file can be made in it, as on a full disk

  await expect(messages.add('game', 'talk', 'Second', NOW)).rejects.toThrow()
  await expect(messages.remove('game', 'talk', first!.id)).rejects.toThrow()
  const waiting = { id: 'b', projectId: 'game', conversationId: 'talk', prompt: 'Third' }
  await expect(messages.keep(waiting)).rejects.toThrow()
  expect(messages.list('game', 'talk')).toEqual([first])

  await rm(folder)
  await messages.add('game', 'talk', 'Fourth', NOW + 2 * MINUTE)
  await messages.close()
  const next = await scheduler(folder)
  await next.messages.load()
  expect(next.messages.list('game', 'talk').map(({ prompt }) => prompt)).toEqual(['First', 'Fourth'])
})
