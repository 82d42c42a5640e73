/*
 * Runs damaged, outdated and duplicated session files through a real `ConversationManager` on a
 * temporary folder. The damage cases check what a person sees in the list and the view, what
 * context an agent gets, and that opening leaves the bytes on disk alone. The other tests cover
 * the upgrade on opening and the archiving of files that share an id.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { ConversationImageStore } from './conversation-images.ts'
import { conversationItems } from './conversation-items.ts'
import { ConversationManager } from './index.ts'

const timestamp = '2026-01-01T00:00:00.000Z'
/**
 * The key order matters: serialized, this begins with exactly the text that `isCurrent` in
 * `open-session.ts` compares, so opening the file skips the upgrade.
 */
const HEADER = { type: 'session', version: 3, id: 'talk', timestamp, cwd: '/game' }

/**
 * The text defaults to the id, so the texts of a shown branch, joined, spell out which messages
 * survived.
 */
function said(id: string, parentId: string | null, message: object = { role: 'user', content: id }) {
  return { type: 'message', id, parentId, timestamp, message: { timestamp: 1, ...message } }
}

/**
 * Strings are written as they are, so a case can supply broken JSON; other values are serialized.
 * Even a broken line ends with a newline, so a later append starts on a line of its own.
 */
async function storedConversation(lines: readonly unknown[]) {
  const folder = await temporaryFolder()
  const sessions = join(folder, 'session')
  await mkdir(sessions)
  const path = join(sessions, '2026_talk.jsonl')
  await writeFile(
    path,
    lines.map((line) => `${typeof line === 'string' ? line : JSON.stringify(line)}\n`).join(''),
  )
  const project = { id: 'game', workspacePath: folder, storagePath: folder } as ProjectRecord
  const conversations = new ConversationManager(
    new ConversationImageStore(join(folder, 'images')),
    (_, id) => id,
  )
  return { project, conversations, sessions, path }
}

const [a, b, c] = [said('a', null), said('b', 'a'), said('c', 'b')]
/**
 * Finite, so it passes the `Number.isFinite` check in `SessionInfoReader`, but beyond what a
 * `Date` can hold: `getTime()` gives NaN and the time is ignored.
 */
const HUGE_TIME = 1e300

// `left` names the surviving messages in branch order. When the line for `b` is cut, `c` points to
// a missing parent and is attached to `a`, which gives `ac`; without that the branch would hold
// only `c`.
test.each([
  { damage: 'a line cut in the middle', lines: [a, '{"type":"message","id":"b","par', c], left: 'ac' },
  { damage: 'two records in one line', lines: [a, `{"type":"mess${JSON.stringify(b)}`, c], left: 'ac' },
  { damage: 'the end of a lost disk block', lines: [a, b, c, '\0'.repeat(5000)], left: 'abc' },
  { damage: 'values that are no entries', lines: [a, b, c, 'null', '5', '[]', '{}'], left: 'abc' },
  {
    damage: 'a message without its content',
    lines: [a, b, c, said('d', 'c', { role: 'user' })],
    left: 'abc',
  },
  { damage: 'an entry without a message', lines: [a, b, { ...c, message: undefined }], left: 'ab' },
  {
    damage: 'an answer with an empty block',
    lines: [a, b, said('d', 'b', { role: 'assistant', content: [null], usage: {} }), said('c', 'd')],
    left: 'abc',
  },
  {
    damage: 'a name that is no text',
    lines: [a, b, c, { type: 'session_info', id: 'd', name: 5 }],
    left: 'abc',
  },
  {
    damage: 'a time that is none',
    lines: [a, b, { ...c, message: { ...c.message, timestamp: HUGE_TIME } }],
    left: 'abc',
  },
  { damage: 'an entry that is its own parent', lines: [a, b, said('c', 'c')], left: 'abc' },
  { damage: 'parents in a circle', lines: [said('a', 'c'), b, c], left: 'abc' },
  { damage: 'a repeated id', lines: [a, b, c, said('a', 'c')], left: 'abc' },
  { damage: 'the whole file twice', lines: [a, b, c, HEADER, a, b, c], left: 'abc' },
])('with $damage, person and agent still have the rest', async ({ lines, left }) => {
  const { project, conversations, path } = await storedConversation([HEADER, ...lines])
  const before = await readFile(path, 'utf8')
  expect(await conversations.list(project)).toMatchObject([{ id: 'talk', title: 'a' }])
  const stored = (await conversations.get(project, 'talk'))!
  const shown = conversationItems((await conversations.view(project, stored)).getBranch())
  expect(shown.flatMap((item) => (item.type === 'userMessage' ? item.text : [])).join('')).toBe(left)

  const session = await conversations.open(project, stored)
  expect(session.buildSessionContext().messages).toHaveLength(left.length)
  expect(await readFile(path, 'utf8')).toBe(before)
  session.appendMessage({ role: 'user', content: 'more', timestamp: 1 })
  // One more than before shows that the new message was attached to the last surviving entry and
  // hid nothing.
  expect((await conversations.view(project, stored)).getBranch()).toHaveLength(left.length + 1)
})

test('a file of an earlier release is brought up to date whole', async () => {
  // `JSON.stringify` leaves out undefined members, so neither version nor parents reach the file,
  // and the upgrade counts the header as version 1.
  const old = [HEADER, a, b].map((entry) => ({ ...entry, version: undefined, parentId: undefined }))
  const { project, conversations, sessions, path } = await storedConversation([...old, 'null'])
  const session = await conversations.open(project, (await conversations.get(project, 'talk'))!)
  const [header, ...entries] = (await readFile(path, 'utf8'))
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
  expect([header.version, entries]).toEqual([3, session.getBranch()])
  expect(entries).toHaveLength(2)
  // A leftover temporary file would make this two.
  expect(await readdir(sessions)).toHaveLength(1)
})

test('copies of a conversation show once, and never take the place of each other', async () => {
  const { project, conversations, sessions, path } = await storedConversation([HEADER, a])
  const copy = await readFile(path, 'utf8')
  await writeFile(join(sessions, 'a copy.jsonl'), copy)
  expect(await conversations.list(project)).toHaveLength(1)

  await conversations.archive(project, 'talk')
  // Writes the same conversation again, so the second archiving meets an id that is already
  // archived.
  await writeFile(path, copy)
  await conversations.archive(project, 'talk')
  expect(await readdir(join(sessions, 'archived'))).toHaveLength(2)
  expect(await conversations.unarchive(project, 'talk')).toMatchObject({ id: 'talk' })
})
