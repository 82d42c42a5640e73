// A process to be killed: its agent has written a file and waits for an answer that never comes.
import { startAgentFixture } from './agent-fixture.ts'

const { agents, conversations, models, project } = await startAgentFixture(process.argv[2]!, {
  steps: [
    { text: 'On it.', calls: [{ name: 'write', args: { path: 'game.js', content: 'start()\n' } }] },
    { text: 'Almost', until: new Promise(() => {}) },
  ],
  session: { snapshotBeforeMessage: async () => 'a'.repeat(40) },
})
const conversation = await conversations.create(project, { provider: 'test', id: 'scripted' })
agents.prompt(project, conversation, { prompt: 'Make a game' }).result.catch(() => {})
await models.request(1)
console.log(conversation.summary.id)
