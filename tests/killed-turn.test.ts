/*
 * Kills a working agent process and checks that its conversation can still be read and continued.
 * The child runs a turn in a temporary folder and reports the conversation's id. After its death,
 * this process opens the same folder with a manager of its own, so all it knows comes from disk.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { groupThreadItems } from '#shared/agent/turns.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ConversationImageStore } from '../daemon/agent/conversations/conversation-images.ts'
import { conversationItems } from '../daemon/agent/conversations/conversation-items.ts'
import { ConversationManager } from '../daemon/agent/conversations/index.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

test('a conversation whose service was killed opens with the turn as far as it came', async () => {
  const folder = await temporaryFolder()
  const script = fileURLToPath(new URL('support/busy-agent.ts', import.meta.url))
  const agent = spawn(process.execPath, [script, folder], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void agent.kill('SIGKILL'))
  // The child's first line of output is the conversation's id, and the kill must wait for it.
  const [id] = (await once(createInterface(agent.stdout), 'line')) as [string]
  // SIGKILL cannot be caught, so the child gets no chance to finish or tidy up its files. Waiting
  // for the exit makes sure that nothing writes to them any more.
  agent.kill('SIGKILL')
  await once(agent, 'exit')

  const storagePath = join(folder, 'project')
  const workspacePath = join(storagePath, 'workspace')
  const project = { id: 'game', storagePath, workspacePath } as ProjectRecord
  const conversations = new ConversationManager(new ConversationImageStore(join(folder, 'images')))
  const stored = (await conversations.get(project, id))!
  await appendFile(stored.sessionPath, '{"type":"message","id":"torn') // the last write may have been cut
  // Goes through the manager on each call, so that the same steps can be compared before and after
  // the conversation goes on.
  const read = async () =>
    groupThreadItems(id, conversationItems((await conversations.view(project, stored)).getBranch()))

  expect(await readFile(join(workspacePath, 'game.js'), 'utf8')).toBe('start()\n')
  const [turn] = await read()
  expect(turn).toMatchObject({
    status: 'interrupted',
    items: [
      { type: 'userMessage', text: 'Make a game', checkpointId: expect.any(String) },
      { type: 'agentMessage', text: 'On it.', status: 'completed' },
      { type: 'dynamicToolCall', tool: 'write', status: 'completed' },
      { type: 'agentMessage', status: 'interrupted' },
    ],
  })

  // The torn fragment has no line break, so a message put right behind it would share its
  // unreadable line and be lost.
  const session = await conversations.open(project, stored)
  session.appendMessage({ role: 'user', content: 'Go on', timestamp: 1 })
  // The first turn counted four items above and now counts three: once the conversation goes on,
  // the interrupted message is no longer among them. The new message starts the second turn.
  expect((await read()).map(({ items }) => items.length)).toEqual([3, 2])
})
