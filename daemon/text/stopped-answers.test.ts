/*
 * Checks that stopping a turn ends the model request even if garbage was collected while the
 * answer was still open, and that the conversation can go on afterwards. Each case scripts a first
 * answer that never finishes, either silent or broken off after some text, and a second that does.
 */
import { expect, test } from 'vitest'
import { startAgentFixture } from '../../tests/support/agent/agent-fixture.ts'
import { collectGarbage } from '../../tests/support/collect-garbage.ts'
import type { ScriptedStep } from '../../tests/support/scripted-model-server.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { prepareModelRequests } from '../models/runtime/model-requests.ts'
import { sessionRequests } from './session-requests.ts'

/**
 * Never settles, so only a stop can end an answer that waits for it.
 */
const never = new Promise<never>(() => {})
const SILENT: ScriptedStep = () => never
const HALF: ScriptedStep = { text: 'First the walls', until: never }

test.each([
  { api: 'openai-completions', answer: 'silent', step: SILENT },
  { api: 'openai-completions', answer: 'half', step: HALF },
  { api: 'openai-responses', answer: 'silent', step: SILENT },
  { api: 'openai-responses', answer: 'half', step: HALF },
  { api: 'anthropic-messages', answer: 'silent', step: SILENT },
  { api: 'anthropic-messages', answer: 'half', step: HALF },
])('a stop ends the request after a garbage collection: $api, $answer', async ({ api, step }) => {
  const folder = await temporaryFolder()
  await using fixture = await startAgentFixture(folder, {
    steps: [step, { text: 'Done.' }],
    model: { id: 'scripted', api },
    session: { requestHandling: sessionRequests({ agentDirectory: folder, transportMode: () => 'auto' }) },
  })
  const { agents, conversations, project, models, modelRuntime, next } = fixture
  prepareModelRequests(modelRuntime)
  const conversation = await conversations.create(project)
  // Listens before the prompt is sent, or the first text could be missed. A silent answer has no
  // text to wait for, and awaiting `false` goes straight on.
  const begun = step === HALF && next('item.agentMessage.delta')
  const { turnId } = agents.prompt(project, conversation, { prompt: 'Build a level' })
  const request = await models.request(0)
  await begun
  // Has to run while the request is open: if the link from the stop to the request were only
  // weakly held, it could be lost here and the request would stay open.
  collectGarbage()

  await agents.cancel(project.id, conversation.summary.id, turnId)
  // Asks the model server how the request ended, so a turn that merely looks stopped on the
  // agent's side isn't enough.
  expect(await request.ended).toBe('aborted')
  const again = next('agent.completed')
  agents.prompt(project, conversation, { prompt: 'Go on' })
  await again
})
