import { expect, test, vi } from 'vitest'
import { errorMessage } from '#shared/core/error-message.ts'
import { PLUGIN_HOOKS } from '#shared/plugins/host/plugin-hooks.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { ToolRequest } from '../../tools/runner/tool-request.ts'
import { PluginToolApprovals } from '../runtime/store/tool-approvals.ts'
import { applyImageChange } from './image-changes.ts'
import { PluginHooks } from './plugin-hooks.ts'
import type { ApproveToolCall } from './tool-gate.ts'

const CALL = { callId: '1', tool: 'write', args: {}, source: 'agent' } as const
const REMEMBER = { key: 'levels', label: 'Change levels' }
const ASK = { decision: 'ask', reason: 'A level', remember: REMEMBER }
const MALFORMED =
  'a/0: tool.beforeCall must return allow, deny or ask, with a reason for deny/ask; it cannot change arguments'

/** One plugin for each answer, which it gives to every hook. */
async function setUp(...answers: unknown[]) {
  const manifest = { entrypoints: { native: './main.js' }, contributes: { hooks: PLUGIN_HOOKS } }
  const plugins = answers.map((_, index) => {
    const entry = {
      id: `a/${index}`,
      version: '1.0.0',
      digest: 'one',
      manifest,
    } as unknown as PluginIndexEntry
    return { ...entry, status: 'active', entry }
  })
  const approvals = new PluginToolApprovals(await temporaryFolder())
  const [inputs, notices, errors]: [unknown[], unknown[], string[]] = [[], [], []]
  const hooks = new PluginHooks({
    approvals,
    resolve: async () => ({ ok: true, plugins }),
    native: {
      async hook(id, _event, { input }) {
        inputs.push(input)
        const answer = answers[Number(id.slice(2))]
        if (answer instanceof Error) throw answer
        return answer
      },
    },
    onNotice: (_, notice) => notices.push(notice),
    onError: (plugin, _, error) => errors.push(`${plugin} ${errorMessage(error)}`),
  })
  const pass = (approve?: ApproveToolCall) =>
    hooks
      .tools('game', approve)
      .before(CALL, new AbortController().signal)
      .then(() => 'passed', errorMessage)
  return { hooks, plugins, approvals, inputs, notices, errors, pass }
}

test('answers may carry notices, and a failure reaches nobody but the log', async () => {
  const { hooks, notices, errors } = await setUp(
    { notice: ` ${'x'.repeat(301)}`, tone: 'warning' },
    { notice: ' ' },
    new Error('Broken'),
    { notice: 'Too big', tone: 'danger' },
  )
  await hooks.notify('game', 'asset.added', {})
  expect(notices).toEqual([
    { plugin: 'a/0', message: `${'x'.repeat(299)}…`, tone: 'default' },
    { plugin: 'a/3', message: 'Too big', tone: 'danger' },
  ])
  expect(errors).toEqual(['a/2 Broken'])
})

test('image changes apply one after the other, each whole or not at all', async () => {
  const { hooks, inputs, errors } = await setUp(
    { prompt: 'A pixel fox' },
    { prompt: 'Lost', size: 'huge' },
    { prompt: 'A pixel fox' },
    { imageModel: { provider: 'p', id: 'm', key: 'dropped' }, transparentBackground: true },
  )
  expect(await hooks.beforeImage('game', { prompt: 'A fox', params: { steps: 4 } })).toEqual({
    prompt: 'A pixel fox',
    imageModel: { provider: 'p', id: 'm' },
    transparentBackground: true,
    requestedPrompt: 'A fox',
    pluginChanges: [
      { plugin: 'a/0', version: '1.0.0', fields: ['prompt'] },
      { plugin: 'a/3', version: '1.0.0', fields: ['imageModel', 'transparentBackground'] },
    ],
  })
  expect(inputs.at(-1)).toEqual({ prompt: 'A pixel fox', references: 0 })
  expect(errors).toEqual(['a/1 image.beforeGenerate: size must be one of 1024x1024, 1536x1024, 1024x1536'])
})

test.each<[ToolRequest, unknown, string]>([
  [{}, [], 'must return an object of changes, or nothing'],
  [{}, { seed: 1 }, "can't change seed"],
  [{}, { prompt: ' ' }, 'prompt must be text of at most 8000 characters'],
  [{}, { imageModel: { id: 'm' } }, 'imageModel must be { provider, id }'],
  [{}, { aspectRatio: '1:1' }, 'this request uses size, not aspectRatio'],
  [{ resolution: '1K' }, { size: '1024x1024' }, 'this request uses resolution and aspectRatio, not size'],
])('on %j the image change %j is refused', (request, answer, problem) => {
  expect(() => applyImageChange(request, answer)).toThrow(problem)
})

test.each([
  [{ decision: 'allow' }, 'passed'],
  [{ decision: 'deny', reason: 'Finished' }, 'a/0: Finished'],
  [{ decision: 'deny', reason: '  ' }, MALFORMED],
  [{ decision: 'allow', reason: 'x'.repeat(301) }, MALFORMED],
  [{ decision: 'allow', args: {} }, MALFORMED],
  [undefined, MALFORMED],
  [new Error('Timed out'), 'a/0: Timed out'],
  [
    { decision: 'allow', remember: REMEMBER },
    'a/0: remember must be an explicit key and label on an ask decision',
  ],
  [ASK, 'a/0: Approval requires an active conversation in Brivalto'],
])('the gate answer %#', async (answer, outcome) => {
  expect(await (await setUp(answer)).pass()).toBe(outcome)
})

test('a remembered answer spares the question until the package changes', async () => {
  const { pass, plugins } = await setUp(ASK)
  const approve = vi.fn<ApproveToolCall>(async () => 'allow-always')
  expect([await pass(approve), await pass(approve), approve.mock.calls.length]).toEqual([
    'passed',
    'passed',
    1,
  ])
  plugins[0]!.entry.digest = 'two'
  expect(await pass(async () => false)).toBe('a/0: The person did not approve this call')
})

test('what changes while the person is asked blocks the call', async () => {
  const { pass, plugins, approvals } = await setUp(ASK)
  const revoking = async () => approvals.revoke('a/0', 'levels').then(() => true)
  expect(await pass(revoking)).toBe('Plugin access changed; retry the call')
  expect(await pass(async () => Boolean(plugins.pop()))).toBe(
    "The project's tool hooks changed; retry the call",
  )
})
