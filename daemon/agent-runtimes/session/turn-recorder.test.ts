import type { Message } from '@earendil-works/pi-ai'
import { expect, test } from 'vitest'
import type { NativeTurnOutcome, NativeTurnSink } from './driver.ts'
import { textResult } from './tool-mapping.ts'
import { TurnRecorder, type NativeSessionEvent } from './turn-recorder.ts'

type Report = (sink: Required<NativeTurnSink>) => unknown

function record(report: Report, outcome: NativeTurnOutcome = { status: 'completed' }) {
  const messages: Message[] = []
  const events: NativeSessionEvent[] = []
  const entries: unknown[] = []
  const approvals: string[] = []
  const recorder = new TurnRecorder(
    {
      runtime: 'codex-cli',
      sessionManager: { appendCustomEntry: (type, data) => String(entries.push([type, data])) },
      reportLimits() {},
      reportUsage() {},
      recordNativeSession() {},
      askUserInput: async () => ({ cancelled: true, answers: [] }),
      approve: async (_details, callId) => (approvals.push(callId), 'allow'),
      emit: (event) => void events.push(event),
      storeMessage: (message) => void messages.push(structuredClone(message)),
    },
    'small',
  )
  report(recorder.sink())
  recorder.finish(outcome)
  return { messages, events, entries, approvals }
}

function inShort(message: Message): string {
  if (message.role !== 'assistant' && message.role !== 'toolResult') return message.role
  const blocks = message.content.map((block) =>
    block.type === 'text'
      ? block.text
      : block.type === 'thinking'
        ? `(${block.thinking})`
        : `[${block.type}]`,
  )
  const kind = message.role === 'assistant' ? message.stopReason : message.isError ? 'failure' : 'result'
  return `${kind}: ${blocks.join('|')}`
}

const runTool = (sink: NativeTurnSink) => {
  sink.toolCall('1', 'bash', {})
  sink.toolResult('1', textResult('ok'), false)
}

test.each<{ name: string; report: Report; outcome?: NativeTurnOutcome; stored: string[] }>([
  {
    name: 'a block that a tool cut continues with its unseen part',
    report: (sink) => [
      sink.text('a', 'One '),
      sink.text('a', 'two'),
      runTool(sink),
      sink.textDone('a', 'One two three'),
    ],
    stored: ['toolUse: One two|[toolCall]', 'result: ok', 'stop:  three'],
  },
  {
    name: 'a different final text is a new block after a tool',
    report: (sink) => [sink.text('a', 'Draft'), runTool(sink), sink.textDone('a', 'Final')],
    stored: ['toolUse: Draft|[toolCall]', 'result: ok', 'stop: Final'],
  },
  {
    name: 'a final text replaces an open block, and reasoning has its own keys',
    report: (sink) => [
      sink.thinking('a', 'Hm'),
      sink.text('a', 'Draft'),
      sink.textDone('a', 'Final'),
      sink.textDone('a', 'Final'),
    ],
    stored: ['stop: (Hm)|Final'],
  },
  {
    name: 'repeats and unknown calls are ignored',
    report: (sink) => [
      sink.textDone('a'),
      sink.toolResult('2', textResult('no'), true),
      runTool(sink),
      runTool(sink),
    ],
    stored: ['toolUse: [toolCall]', 'result: ok', 'stop: '],
  },
  {
    name: 'a stop closes the running call',
    report: (sink) => [sink.toolCall('1', 'bash', {}), sink.toolStarted('1')],
    outcome: { status: 'aborted' },
    stored: ['toolUse: [toolCall]', 'failure: Stopped', 'aborted: '],
  },
  {
    name: 'a failure closes a call that never started',
    report: (sink) => [sink.proposedPlan('0', '# Plan'), sink.toolCall('1', 'bash', {})],
    outcome: { status: 'failed', error: 'Gone' },
    stored: [
      'toolUse: [toolCall]',
      'result: The plan is shown to the user.',
      'toolUse: [toolCall]',
      'failure: The agent did not finish this tool call',
      'error: ',
    ],
  },
])('$name', ({ report, outcome, stored }) => {
  expect(record(report, outcome).messages.map(inShort)).toEqual(stored)
})

test('the final message carries the latest usage, and only what was spent gets an entry', () => {
  const usage = { input: 1, output: 2, cacheRead: 3, cacheWrite: 4 }
  const { messages, entries } = record((sink) => {
    sink.spent({ input: 0, output: 0, cacheRead: 0, cacheWrite: 0 })
    sink.spent(usage, 'helper')
    sink.usage(usage, 1000, undefined, { tokensPerSecond: 50 })
  })
  expect(messages).toMatchObject([
    {
      api: 'brivalto-native',
      provider: 'codex-cli',
      model: 'small',
      usage: { ...usage, totalTokens: 10 },
      responseTokensPerSecond: 50,
    },
  ])
  expect(entries).toEqual([
    [
      'brivalto-native-usage',
      { version: 1, runtime: 'codex-cli', model: 'helper', ...usage, at: expect.any(Number) },
    ],
  ])
})

test('retries, failures and compactions are announced', () => {
  const { events, entries } = record((sink) => {
    sink.retryRecovered()
    sink.retryStart({ attempt: 1, errorMessage: 'Busy' })
    sink.error('Gone')
    sink.retryRecovered()
    sink.compaction('end', { error: 'Too long' })
  })
  expect(events.slice(0, -1)).toEqual([
    { type: 'native_retry_start', attempt: 1, errorMessage: 'Busy' },
    { type: 'native_turn_error', message: 'Gone' },
    { type: 'compaction_end', reason: 'manual', aborted: false, willRetry: false, errorMessage: 'Too long' },
  ])
  expect(entries).toEqual([['brivalto-native-compaction', { version: 1, error: 'Too long' }]])
})

test('an approval without a call id belongs to the last open call', () => {
  const { approvals } = record((sink) => {
    const ask = () => void sink.requestApproval({ kind: 'command', tool: 'bash' })
    ask()
    sink.toolCall('1', 'bash', {})
    sink.toolCall('2', 'bash', {})
    ask()
  })
  expect(approvals).toEqual([expect.stringMatching(/^[\da-f-]{36}$/), '2'])
})
