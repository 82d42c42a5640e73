import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { expect, test } from 'vitest'
import { SEALED } from '../../../tests/outside-agents/scripted-streams.ts'
import { startAgentFixture } from '../../../tests/support/agent/agent-fixture.ts'
import type { ScriptedReply, ScriptedStep } from '../../../tests/support/scripted-model-server.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'

const command = { thinking: 'Let me look.', calls: [{ name: 'bash', args: { command: 'echo one' } }] }

test.each([
  {
    api: 'openai-responses',
    refusal: { error: 'Refused', errorDetails: { code: 'invalid_encrypted_content' } },
  },
  { api: 'openai-responses', refusal: { error: 'The encrypted content gAAA…Rg== could not be verified.' } },
  {
    api: 'anthropic-messages',
    refusal: { error: 'messages.1.content.0: Invalid `signature` in `thinking` block' },
  },
  {
    api: 'anthropic-messages',
    refusal: {
      error:
        'messages.1.content.0: `thinking` or `redacted_thinking` blocks in the latest assistant message cannot be modified.',
    },
  },
  {
    api: 'google-generative-ai',
    refusal: { error: 'Corrupted thought signature.', errorDetails: { status: 'INVALID_ARGUMENT' } },
  },
])(
  'a conversation goes on when a relay changes its account: $api, $refusal.error',
  async ({ api, refusal }) => {
    const folder = await temporaryFolder()
    await writeFileAtomic(join(folder, 'agent/settings.json'), JSON.stringify({ retry: { baseDelayMs: 1 } }))
    /** How much sealed thinking each request to another account brought. */
    const seals: number[] = []
    const asOther =
      (reply: ScriptedReply): ScriptedStep =>
      ({ body }) => {
        seals.push(JSON.stringify(body).split(SEALED).length - 1)
        return seals.at(-1) ? { status: 400, ...refusal } : reply
      }
    const model = { id: 'gemini-3-pro', api }
    const first = await startAgentFixture(folder, {
      model,
      steps: [command, asOther(command), asOther(command), command, { text: 'Done.' }],
    })
    const conversation = await first.conversations.create(first.project)
    const send = ({ agents, project }: typeof first, prompt: string) =>
      agents.prompt(project, conversation, { prompt }).result
    expect(await send(first, 'Build a level')).toBe('completed')
    expect(seals).toEqual([1, 0])
    await first[Symbol.asyncDispose]()

    // Now it changes with every request: a turn is refused twice, not once for every step.
    const steps = [command, command, command, command, { text: 'Done.' }].map(asOther)
    await using again = await startAgentFixture(folder, { model, steps })
    expect(await send(again, 'Make it snow')).toBe('completed')
    expect(seals).toEqual([1, 0, 2, 0, 1, 0, 0])
  },
)

test("Gemini goes on after a call over Google's chat-completions interface", async () => {
  const folder = await temporaryFolder()
  await writeFileAtomic(join(folder, 'agent/settings.json'), JSON.stringify({ retry: { baseDelayMs: 1 } }))
  const asGoogle =
    (reply: ScriptedReply): ScriptedStep =>
    ({ body }) => {
      const calls: object[] = body.messages.flatMap(
        (message: { tool_calls?: object[] }) => message.tool_calls ?? [],
      )
      const signature = { google: { thought_signature: 'skip_thought_signature_validator' } }
      const isSigned = calls.every((call) => isDeepStrictEqual(Reflect.get(call, 'extra_content'), signature))
      const refusal = 'Function call is missing a thought_signature in functionCall parts.'
      return isSigned ? reply : { status: 400, error: refusal }
    }
  const steps = [command, command, command, { text: 'Done.' }].map(asGoogle)
  await using turns = await startAgentFixture(folder, { model: { id: 'gemini-3-pro' }, steps })
  const conversation = await turns.conversations.create(turns.project)
  const { result } = turns.agents.prompt(turns.project, conversation, { prompt: 'Build a level' })
  expect(await result).toBe('completed')
})
