import type { ToolDefinition } from '@earendil-works/pi-coding-agent'
import Type from 'typebox'
import { expect, test, vi } from 'vitest'
import type { ToolHookResult } from '../../agent/tool-hooks.ts'
import { ToolBridge } from './tool-bridge.ts'

function tool(
  name: string,
  parameters: object = Type.Object({ fail: Type.Optional(Type.Boolean()) }),
): ToolDefinition {
  return {
    name,
    label: name,
    description: `The ${name} tool`,
    parameters,
    async execute(_id, input) {
      if ((input as { fail?: boolean }).fail) throw new Error('It broke')
      return { content: [{ type: 'text', text: 'ok' }], details: { path: 'fox.png' } }
    },
  }
}

const failure = (text: unknown) => ({ result: { content: [{ type: 'text', text }] }, isError: true })
const names = (tools: { name: string }[]) => tools.map(({ name }) => name)

test('offers the active tools, and file tools only when sealed', async () => {
  const tools = [tool('write'), tool('questionnaire'), tool('update_plan')]
  expect(new ToolBridge(tools, { sealed: {} }).names).toEqual(names(tools))
  const bridge = new ToolBridge(tools)
  bridge.setActive(['write', 'questionnaire'])
  expect([names(bridge.list()), names(bridge.list('all'))]).toEqual([
    ['questionnaire'],
    ['questionnaire', 'update_plan'],
  ])
  for (const name of ['write', 'update_plan'])
    expect(await bridge.call(name, {}, '1')).toEqual(failure(`Tool ${name} is not available`))
})

test('refuses a cancelled call and invalid arguments', async () => {
  const numbers = Object.fromEntries(['a', 'b', 'c', 'd', 'e', 'f'].map((key) => [key, { type: 'number' }]))
  const onCall = vi.fn()
  const bridge = new ToolBridge([tool('sum', { properties: numbers, required: ['z'] })], {
    sealed: { onCall },
  })
  expect(await bridge.call('gone', {}, '1', AbortSignal.abort())).toEqual(failure('The turn was cancelled'))
  expect(onCall).toHaveBeenCalledWith('gone')
  expect(await bridge.call('sum', [1], '1')).toEqual(
    failure(expect.stringMatching(/^Invalid arguments for sum: \/ must[^;]+$/)),
  )
  expect(await bridge.call('sum', { a: '', b: '', c: '', d: '', e: '', f: '', z: 1 }, '1')).toEqual(
    failure(expect.stringMatching(/: (\/[a-d] [^;]+; ){4}\/e [^;]+$/)),
  )
  expect(bridge.list()[0]!.inputSchema).toEqual({ type: 'object', properties: numbers, required: ['z'] })
})

test('hooks gate a call and hear of those that started', async () => {
  const heard: ToolHookResult[] = []
  const bridge = new ToolBridge([tool('paint'), tool('mcp')], {
    hooks: {
      before: async ({ callId }) => (callId === 'refused' ? Promise.reject(new Error('Not now')) : undefined),
      after: (result) => void heard.push(result),
    },
  })
  expect(await bridge.call('paint', {}, 'refused')).toEqual(failure('Not now'))
  expect(await bridge.call('mcp', {}, 'refused')).toMatchObject({ isError: false })
  expect(await bridge.call('paint', { fail: true }, 'broken')).toEqual(failure('It broke'))
  await expect
    .poll(() => heard)
    .toEqual([
      {
        callId: 'broken',
        tool: 'paint',
        args: { fail: true },
        source: 'agent',
        status: 'failed',
        text: 'It broke',
      },
    ])
})

test.each([
  { message: { id: 1, method: 'initialize' }, answer: { result: { protocolVersion: '2025-06-18' } } },
  {
    message: { id: 'a', method: 'initialize', params: { protocolVersion: '1' } },
    answer: { result: { protocolVersion: '1' } },
  },
  {
    message: { id: 1, method: 'tools/list' },
    answer: { result: { tools: [{ name: 'paint', _meta: { 'anthropic/alwaysLoad': true } }] } },
  },
  { message: { id: 1, method: 'tools/call', params: null }, answer: { result: { isError: true } } },
  {
    message: { id: 1, method: 'resources/read' },
    answer: { error: { code: -32601, message: 'Method not found: resources/read' } },
  },
])('answers $message.method', async ({ message, answer }) => {
  expect(await new ToolBridge([tool('paint')]).handle(message)).toMatchObject({
    jsonrpc: '2.0',
    id: message.id,
    ...answer,
  })
})

test('the observer gets the details that the answer leaves out, and notifications get no answer', async () => {
  const bridge = new ToolBridge([tool('paint')])
  const observe = vi.fn()
  const call = (id: unknown, _meta?: object) =>
    bridge.handle({ id, method: 'tools/call', params: { name: 'paint', _meta } }, { observe })
  expect(await call(7)).toEqual({
    jsonrpc: '2.0',
    id: 7,
    result: { content: [{ type: 'text', text: 'ok' }] },
  })
  await call(8, { 'claudecode/toolUseId': 'toolu_1' })
  expect([await call(null), await bridge.handle([])]).toEqual([undefined, undefined])
  expect(observe.mock.calls).toMatchObject([
    [{ callId: 'paint:7' }, { result: { details: { path: 'fox.png' } } }],
    [{ callId: 'toolu_1' }, {}],
  ])
})
