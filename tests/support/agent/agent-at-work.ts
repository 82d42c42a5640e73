// A process of its own for tests that kill it: its agent works on one message while another waits.
import { ScheduledMessages } from '../../../daemon/agent/deferred-messages/scheduled-messages.ts'
import { startAgentFixture } from './agent-fixture.ts'

const folder = process.argv[2]!
const scheduledMessages = new ScheduledMessages({
  dataDirectory: folder,
  lookup: async () => undefined,
  changed: () => {},
  warn: console.warn,
})
/**
 * The second step waits for a promise that never settles, so the agent stays in the middle of its
 * answer until the process is killed.
 */
const { agents, conversations, project, models } = await startAgentFixture(folder, {
  steps: [
    { text: 'First a floor.', calls: [{ name: 'bash', args: { command: 'echo floor' } }] },
    { text: 'Now the walls', until: new Promise(() => {}) },
  ],
  manager: { waitingMessages: scheduledMessages },
  session: { snapshotBeforeMessage: async () => 'a'.repeat(40) },
})
const conversation = await conversations.create(project)
agents.prompt(project, conversation, { prompt: 'Build a level' })
// The first message must have reached the model before the second is sent, or the second wouldn't
// find the agent at work.
await models.request(1)
await agents.prompt(project, conversation, { prompt: 'Then a tower' }).result
// Sent last, so the parent process hears the id only when both messages are in place.
// `process.send` exists only in a child with an IPC channel.
process.send?.(conversation.summary.id)
