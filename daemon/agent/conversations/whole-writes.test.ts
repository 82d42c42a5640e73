import { appendFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { SessionManager } from '@earendil-works/pi-coding-agent'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { lacksEntries, withWholeWrites } from './whole-writes.ts'

test('a write that a full disk cuts off leaves the file as it was, and the next one succeeds', async () => {
  const folder = await temporaryFolder()
  const session = SessionManager.create(folder, folder)
  const path = session.getSessionFile()!
  const persist = session._persist.bind(session)
  let isFull = true
  session._persist = (entry) => {
    if (!isFull) return persist(entry)
    appendFileSync(path, '{"type":"mess')
    throw new Error('ENOSPC')
  }
  withWholeWrites(session)
  const say = (content: string) => session.appendMessage({ role: 'user', content, timestamp: 0 })

  expect(() => say('One')).toThrow('ENOSPC')
  isFull = false
  say('Two')
  const before = await readFile(path, 'utf8')
  isFull = true
  expect(() => say('Three')).toThrow('ENOSPC')
  expect(await readFile(path, 'utf8')).toBe(before)
  isFull = false
  say('Four')
  const lines = (await readFile(path, 'utf8')).trim().split('\n')
  expect(lines.map((line) => JSON.parse(line).message?.content)).toEqual([undefined, 'Two', 'Four'])
  expect(lacksEntries(session)).toBe(true)
})
