/*
 * Runs out of disk space on purpose, on a small mounted disk, and checks that content is either
 * kept or refused with an error. The first test fails single writes; the second lets a
 * conversation run into the full disk at 16 different points and then go on with room again. Both
 * fill the disk with `fill` just before the write in question, and skip themselves where no such
 * disk can be mounted.
 */
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { conversationItems } from '../../daemon/agent/conversations/conversation-items.ts'
import { ScheduledMessages } from '../../daemon/agent/deferred-messages/scheduled-messages.ts'
import { overwriteFile } from '../../daemon/core/files/overwrite-file.ts'
import { startAgentFixture } from '../support/agent/agent-fixture.ts'
import { fill, smallDisk } from '../support/small-disk.ts'

test("a file that an agent can't write over keeps its content", async ({ skip }) => {
  const disk = await smallDisk()
  if (!disk) return skip('only root can mount a small disk')
  const path = join(disk, 'game.js')
  await writeFile(path, 'old')
  await fill(disk, 1)
  // 30,000 bytes don't fit in what `fill` left. The old text has to survive the failed write, so
  // the file can't be emptied before the new content has found room.
  await expect(overwriteFile(path, 'new'.repeat(10_000))).rejects.toThrow('ENOSPC')
  expect(await readFile(path, 'utf8')).toBe('old')
  await expect(overwriteFile(join(disk, 'level.js'), 'new'.repeat(10_000))).rejects.toThrow('ENOSPC')
  // Where there was no file before, a failed write must not leave part of one.
  expect(await readdir(disk)).not.toContain('level.js')
})

test('a message on a disk that fills up is refused or comes back, and with room the conversation goes on', async ({
  skip,
}) => {
  const disk = await smallDisk()
  if (!disk) return skip('only root can mount a small disk')
  const dataDirectory = join(disk, 'data')
  const waitingMessages = new ScheduledMessages({
    dataDirectory,
    lookup: async () => undefined,
    changed() {},
    warn() {},
  })
  // Far longer than the message, so there are rounds in which the message still fits and its
  // answer doesn't.
  const answer = () => ({ text: `Sure. ${'x'.repeat(20_000)}` })
  await using fixture = await startAgentFixture(dataDirectory, {
    steps: Array.from({ length: 80 }, () => answer),
    manager: { waitingMessages, warn() {} },
  })
  const { agents, conversations, project, models } = fixture
  const outcomes = new Set<string>()

  // Each round the disk is full a little later: while the message is kept, in the first write, in the answer.
  for (let free = 0; free < 16; free++) {
    const { summary } = await conversations.create(project, { model: { provider: 'test', id: 'scripted' } })
    const stored = async () => (await conversations.get(project, summary.id))!
    const shown = async () => {
      const view = await conversations.view(project, await stored())
      return JSON.stringify(conversationItems(view.getBranch(), { markInterrupted: true }))
    }
    await fill(disk, free)

    const sent = agents.prompt(project, await stored(), { prompt: `First ${'y'.repeat(3000)}` })
    // `kept` settles on whether the message was stored, `result` on how the turn ended. A
    // rejection of either is turned into a value, because both are expected here.
    const isKept = await sent.kept!.then(
      () => true,
      () => false,
    )
    const outcome = await sent.result.catch((error: Error) => error.message)
    // The filler goes after this, so that the end of the turn still meets the full disk.
    await agents.turnsClosed(project.id)
    await rm(join(disk, 'filler'))
    outcomes.add([isKept, outcome].join(' '))

    const returned = waitingMessages.list(project.id, summary.id)
    // A message that was accepted may be in the conversation or back among the waiting ones, but
    // not gone from both.
    if (isKept) expect((await shown()) + JSON.stringify(returned)).toContain('First yyy')
    if (outcome === 'completed') expect(await shown()).toContain('Sure. xxx')
    expect(await agents.prompt(project, await stored(), { prompt: 'Second' }).result).toBe('completed')
    const { messages, tools } = models.requests.at(-1)!.body
    expect([messages[0].role, tools.length]).toEqual(['system', 4])
    expect(await shown()).toContain('Second')
  }
  // A set keeps the order of first appearance, so this also checks the sequence: with the least
  // room the message is refused, with more it is kept but the turn fails, and at last the turn
  // completes.
  expect([...outcomes]).toEqual([
    expect.stringMatching(/^false ENOSPC/),
    expect.stringMatching(/^true ENOSPC/),
    'true completed',
  ])
})
