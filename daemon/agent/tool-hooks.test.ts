import { expect, test, vi } from 'vitest'
import { startAgentFixture } from '../../tests/support/agent/agent-fixture.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { pluginToolApprovalRequest, toolHookResult, toolHooksExtension } from './tool-hooks.ts'

const call = { callId: 'c', tool: 'bash', args: {}, source: 'agent' } as const

test("a plugin's refusal reaches the model in place of the tool's result", async () => {
  const before = vi.fn().mockRejectedValueOnce(new Error('Not on Sundays')).mockResolvedValue(undefined)
  const after = vi.fn()
  await using fixture = await startAgentFixture(await temporaryFolder(), {
    steps: [
      { calls: [{ name: 'bash', args: { command: 'echo one' } }] },
      { calls: [{ name: 'bash', args: { command: 'echo two' } }] },
      { text: 'Done.' },
    ],
    session: { toolHooks: (signal) => toolHooksExtension({ before, after }, signal) },
  })
  const { agents, conversations, project, models } = fixture
  await agents.prompt(project, await conversations.create(project), { prompt: 'Count' }).result

  expect(JSON.stringify(models.requests[1]?.body.messages.at(-1))).toContain('Not on Sundays')
  expect(before.mock.calls.map(([{ args }]) => args)).toEqual([
    { command: 'echo one' },
    { command: 'echo two' },
  ])
  expect(after).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ status: 'succeeded', text: 'two\n' }),
  )
})

test('hooks and people see a bounded part of a call', () => {
  const part = (length: number) => ({ type: 'text', text: 'x'.repeat(length) })
  expect(toolHookResult(call, false, [part(5000), part(5000)])).toMatchObject({
    text: `${'x'.repeat(5000)}\n${'x'.repeat(2999)}`,
    truncated: true,
  })
  expect(toolHookResult(call, true, [{ type: 'image' }])).toEqual({ ...call, status: 'failed', text: '' })
  // The quotes around a text count too.
  const request = (length: number) =>
    pluginToolApprovalRequest('acme/a', { ...call, args: 'x'.repeat(length) }, 'Why', {
      key: 'k',
      label: 'Bash',
    })
  expect(request(7998)).toMatchObject({ title: 'acme/a: bash', always: { rules: ['Bash'] } })
  expect(() => request(7999)).toThrow('too large to review')
})
