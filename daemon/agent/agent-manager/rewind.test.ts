/*
 * Checks edits of the last message, checkpoint restores and undone file changes on conversations
 * that are stored on disk. The setup runs two turns to their end, and a test that needs another
 * turn passes the model's next reply, since replies are used in order. Callbacks take the place of
 * the real file work, so a test decides what it reports and when it fails. Results are mostly read
 * from the reopened conversation, which proves that a change was persisted and not just held in
 * memory.
 */
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { PromptReference } from '#shared/agent/turns.ts'
import { startAgentFixture } from '../../../tests/support/agent/agent-fixture.ts'
import type { ScriptedStep } from '../../../tests/support/scripted-model-server.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { UndoneFiles } from '../../history/checkpoint-routes/services.ts'
import { conversationItems } from '../conversations/conversation-items.ts'
import { openSession } from '../conversations/open-session.ts'
import type { AgentManagerOptions } from './options.ts'

/**
 * Gives a letter the length of a full Git commit hash: "a" becomes forty times "a".
 */
const commit = (letter: string) => letter.repeat(40)

/** A conversation with two finished turns; snapshots are named a, b, c and so on. */
async function startTalk(more: ScriptedStep[] = [], manager?: Partial<AgentManagerOptions>) {
  // One counter serves the snapshots before messages and those at the end of turns. So "a" is
  // taken before "First", "b" after it and "c" before "Second"; the expected commits below depend
  // on this order.
  let snapshots = 0
  const snapshot = async () => commit(String.fromCharCode(97 + snapshots++))
  const fixture = await startAgentFixture(await temporaryFolder(), {
    steps: [{ text: 'One.' }, { text: 'Two.' }, ...more],
    manager: { checkpoints: { snapshot, changed: async () => ({ files: 0 }) }, ...manager },
    session: { snapshotBeforeMessage: snapshot },
  })
  const { agents, conversations, project, published } = fixture
  const conversation = await conversations.create(project)
  await agents.prompt(project, conversation, { prompt: 'First' }).result
  await agents.prompt(project, conversation, { prompt: 'Second' }).result
  /** What the conversation's file shows, as after a restart. */
  const shown = async () => {
    // The record is fetched again because the one from the start may be out of date. Reading the
    // branch follows the current leaf, so messages that an edit or a restore left behind don't
    // appear.
    const stored = (await conversations.get(project, conversation.summary.id))!
    return conversationItems((await conversations.open(project, stored)).getBranch())
  }
  // Collected once, after both turns: index 0 belongs to "First" and index 1 to "Second".
  // Checkpoints of later turns are not added.
  const checkpoints = published
    .filter((event) => event.type === 'checkpoint.created')
    .map(({ data }) => data.checkpointId)
  return {
    ...fixture,
    conversation,
    checkpoints,
    shown,
    texts: async () => (await shown()).flatMap((item) => ('text' in item ? item.text : [])),
  }
}

test('an edited message takes the place of the last one', async () => {
  await using talk = await startTalk([{ text: 'Three.' }])
  const { agents, project, conversation, published } = talk
  const revise = (turnId: string) =>
    agents.rewind.reviseLast(project, conversation, { turnId, prompt: 'Third' }, async (file) => file)
  const [first, second] = published.flatMap(({ type, turnId }) => (type === 'agent.started' ? turnId! : []))
  // The first turn is refused before the session moves, so the conversation is still intact for
  // the valid edit that follows.
  await expect(revise(first!)).rejects.toThrow('Only the last message can be edited')
  // This resolves when the new run has started; how the run ended comes from `result`.
  const sent = await revise(second!)
  expect(await sent.result).toBe('completed')
  expect(await talk.texts()).toEqual(['First', 'One.', 'Third', 'Three.'])
  expect(published.findLast(({ type }) => type === 'agent.started')?.data).toMatchObject({
    revision: 'last-turn',
  })
  // The first turn keeps its end, which was written after the message that is gone.
  expect((await talk.shown())[0]).toMatchObject({ changes: { files: 0 } })
})

test('a message that never reached the conversation is edited without touching the one before it', async () => {
  // Keeping and forgetting go into one list, so that their order relative to each other can be
  // checked.
  const kept: string[] = []
  const waitingMessages = {
    keep: async ({ prompt }: { prompt: string }) => void kept.push(prompt),
    forget: (id: string) => void kept.push(`forget ${id}`),
    giveBack() {},
  }
  await using talk = await startTalk([{ text: 'Three.' }], { waitingMessages })
  const { agents, project, conversation } = talk
  const references = [{ type: 'workspace-file' as const, path: 'index.html' }]
  const stopped = agents.prompt(project, conversation, { prompt: 'Thrid', references })
  // Cancelled right after prompting, before the message gets an entry in the conversation. The
  // manager remembers it as unsent, together with its references.
  await agents.cancel(project.id, conversation.summary.id, stopped.turnId)
  expect(await stopped.result).toBe('cancelled')

  const revision = { turnId: stopped.turnId, prompt: 'Third' }
  const validate = vi.fn(async (file: PromptReference) => file)
  // Without an entry there is nothing to replace, so the edit starts as a new message and the leaf
  // stays after "Two.".
  const sent = await agents.rewind.reviseLast(project, conversation, revision, validate)
  expect(await sent.result).toBe('completed')
  expect(await talk.texts()).toEqual(['First', 'One.', 'Second', 'Two.', 'Third', 'Three.'])
  expect(validate).toHaveBeenCalledOnce()
  // The old text is forgotten only once the new one is kept, so a failure in between would not
  // lose both. The slice leaves out the entries of the first two turns.
  expect(kept.slice(-4)).toEqual(['Thrid', 'Third', `forget ${stopped.turnId}`, `forget ${sent.turnId}`])
})

test('an edit that was stopped before it was sent has replaced nothing, and still can', async () => {
  await using talk = await startTalk([{ text: 'Three.' }])
  const { agents, project, conversation, published } = talk
  const edit = (turnId: string, prompt: string) =>
    agents.rewind.reviseLast(project, conversation, { turnId, prompt }, async (file) => file)
  const second = published.findLast(({ type }) => type === 'agent.started')!.turnId!
  const stopped = await edit(second, 'Thrid')
  // The edit has already moved the session's leaf in memory, but nothing was written yet. The file
  // must therefore still show "Second".
  await agents.cancel(project.id, conversation.summary.id, stopped.turnId)
  expect(await stopped.result).toBe('cancelled')
  expect(await talk.texts()).toEqual(['First', 'One.', 'Second', 'Two.'])

  // The stopped edit is now the last message, so its turn id is the one to revise. It still has to
  // replace "Second"; treated as a plain unsent message, "Third" would be added after "Two.".
  expect(await (await edit(stopped.turnId, 'Third')).result).toBe('completed')
  expect(await talk.texts()).toEqual(['First', 'One.', 'Third', 'Three.'])
})

test('a restore takes files and conversation back together', async () => {
  await using talk = await startTalk([{ text: 'Again.' }])
  const { agents, project, conversation, checkpoints } = talk
  // Plays a successful restore: it calls `rewind` with the commit that holds the files from before
  // the restore.
  const restored = vi.fn(async (_commit: string, rewind: (before: string) => Promise<void>) =>
    rewind(commit('f')),
  )
  await agents.rewind.restoreCheckpoint(project, conversation, checkpoints[1]!, restored)
  // The second checkpoint was taken before "Second", hence "c", and both that message and its
  // reply leave the branch.
  expect(restored).toHaveBeenCalledWith(commit('c'), expect.anything())
  expect(await talk.texts()).toEqual(['First', 'One.'])

  expect(await agents.prompt(project, conversation, { prompt: 'Again' }).result).toBe('completed')
  expect(await talk.texts()).toEqual(['First', 'One.', 'Again', 'Again.'])
})

test('a conversation stays where it was when its files could not be restored', async () => {
  await using talk = await startTalk()
  const { agents, project, conversation, checkpoints } = talk
  const restore = agents.rewind.restoreCheckpoint(project, conversation, checkpoints[0]!, async () => {
    // Checked inside the callback because the project is blocked only while its files are being
    // put back.
    expect(() => agents.prompt(project, conversation, { prompt: 'Now' })).toThrow('files have been put back')
    throw new Error('Disk full')
  })
  await expect(restore).rejects.toThrow('Disk full')
  // Getting as far as "Checkpoint not found" also shows that the failed restore lifted its block;
  // otherwise this call would be refused earlier.
  await expect(
    agents.rewind.restoreCheckpoint(project, conversation, 'none', async () => {}),
  ).rejects.toThrow('Checkpoint not found')
  expect(await talk.texts()).toEqual(['First', 'One.', 'Second', 'Two.'])
  expect(agents.isProjectBusy('game')).toBe(false)
})

test("a turn's changes are undone and put back, and its conversation stays", async () => {
  await using talk = await startTalk([{ text: 'Three.' }])
  const { agents, project, conversation, checkpoints } = talk
  // Acts on the first turn, whose files went from "a" to "b". Calling `record` is what writes the
  // undo to the conversation, and `previous` names the snapshot that holds the undone work.
  const change = (result: Partial<UndoneFiles>, direction: 'undo' | 'reapply') =>
    agents.rewind.undoCheckpoint(
      project,
      conversation,
      checkpoints[0]!,
      async ({ range }, record) => {
        expect(range).toEqual({ before: commit('a'), after: commit('b') })
        const files = { changed: [], conflicts: [], kept: 0, previous: commit('e'), ...result }
        record(files)
        return files
      },
      direction,
    )
  // Refused before the callback runs, as no undo has been recorded for this turn yet.
  await expect(change({}, 'reapply')).rejects.toThrow('There are no undone changes to reapply')
  // An undo that met only conflicts can be asked for again.
  await change({ conflicts: ['game.js'] }, 'undo')
  expect((await talk.shown())[0]).not.toHaveProperty('changes.undone')

  const undone = await change({ changed: ['src/a.js', 'src'] }, 'undo')
  // Each changed path points to the snapshot to reapply it from, here "e" for the file and its
  // folder.
  expect(undone).toMatchObject({ kept: 0, reapply: { 'src/a.js': commit('e'), src: commit('e') } })
  expect((await talk.shown())[0]).toMatchObject({ changes: { undone: true } })
  // Reapplying removes the changed paths from the recorded targets. Both are among them, so none
  // remain and the turn no longer counts as undone.
  expect(await change({ changed: ['src/a.js', 'src'] }, 'reapply')).toMatchObject({ reapply: {} })
  expect((await talk.shown())[0]).not.toHaveProperty('changes.undone')
  expect(await talk.texts()).toHaveLength(4)

  const turnId = talk.published.findLast(({ type }) => type === 'agent.started')!.turnId!
  const edit = { turnId, prompt: 'Third' }
  await (
    await agents.rewind.reviseLast(project, conversation, edit, async (file) => file)
  ).result
  // The edit branches off before the second message, while the first turn's end and undo records
  // were written after later entries. They have to be carried over in their latest state, or the
  // turn would lose its changes or show as undone again.
  expect((await talk.shown())[0]).toMatchObject({ changes: { files: 0 } })
  expect((await talk.shown())[0]).not.toHaveProperty('changes.undone')
})

test("a turn is undone also when its agent can't start any more", async () => {
  const openFile: AgentManagerOptions['openFile'] = async ({ workspacePath }, { sessionPath }) =>
    openSession(sessionPath, dirname(sessionPath), workspacePath)
  await using talk = await startTalk([], { openFile })
  const { agents, conversations, project, conversation, checkpoints } = talk
  // Drops the loaded session, so the undo has to open the conversation again and meets the failure
  // below.
  agents.invalidateProjectSessions(project.id)
  // Fails only once: the undo then falls back to `openFile`, while `shown` needs `open` to work
  // again afterwards.
  vi.spyOn(conversations, 'open').mockRejectedValueOnce(new Error('The selected model is not available'))
  const files = { changed: ['game.js'], conflicts: [], kept: 0, previous: commit('e') }
  await agents.rewind.undoCheckpoint(project, conversation, checkpoints[1]!, async (_turn, record) => {
    record(files)
    return files
  })
  // Index 2 is "Second", after "First" and "One.", which is the message of the second checkpoint.
  expect((await talk.shown())[2]).toMatchObject({ changes: { undone: true } })
})
