/*
 * Sends requests through the Canvas writing routes, with projects, canvas content and models
 * supplied by `open`. The model gives a fixed answer and records what it was asked, so a test can
 * check both the reply and the request behind it. An empty `requests` list shows that a refusal
 * came before the model was reached.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { createHttpServer } from '../core/http/http-server.ts'
import { canvasTextRoutes } from './canvas-text-routes.ts'
import type { AnswerRequest, TextAnswer, TextModel } from './text-models/index.ts'

const ref = { provider: 'acme', id: 'writer' }
const facts = { name: 'Writer', providerName: 'Acme', images: false }
/**
 * This model can't reason, so its requests go out with "off" although the default level below is
 * "high".
 */
const writer = { ...facts, kind: 'pi', ref, model: { reasoning: false } } as TextModel
const agentRef = { provider: 'codex-cli', id: 'agent' }
const agent = {
  ...facts,
  kind: 'agent',
  ref: agentRef,
  model: { nativeReasoningLevels: ['deep'] },
} as TextModel
/**
 * Serves as the current table and, written as JSON, as the model's answer, so a successful
 * revision returns it unchanged.
 */
const table = {
  version: 1 as const,
  id: 't',
  title: 'Items',
  columns: [{ id: 'c', title: 'Name', type: 'text' as const }],
  rows: [],
}

/**
 * The first model is the default when a request names none. An empty list leaves no model to
 * choose.
 */
function open(answerText: string, { models = [writer, agent] } = {}) {
  const requests: AnswerRequest[] = []
  const server = createHttpServer()
  canvasTextRoutes(server, {
    projects: { get: (id) => (id === 'p' ? ({ id, workspacePath: '/game' } as ProjectRecord) : undefined) },
    canvas: {
      read: async (_project, id) =>
        id === 'd' ? { document: { title: 'Story', markdown: 'Once' }, revision: '1' } : undefined,
      table: async () => ({ table, revision: '1' }),
      async references(_workspace, { nodeId }) {
        // The status code travels on the error itself, and the route answers with it.
        if (nodeId === 'image') throw Object.assign(new Error('Not a text node'), { statusCode: 400 })
        return [{ type: 'text', label: 'Mood', text: 'Calm' }]
      },
    },
    textModels: {
      choose: async (wanted) => (wanted ? models.find((model) => model.ref.id === wanted.id) : models[0]),
      async answer(_model, request): Promise<TextAnswer> {
        requests.push(request)
        const usage = { input: 0, output: 0 }
        // An aborted request yields no text, so a signal that has already ended shows up as a
        // failed reply.
        if (request.signal?.aborted) return { text: '', stopReason: 'aborted', usage }
        return { text: answerText, stopReason: 'stop', usage }
      },
    },
    providerEnabled: (provider) => provider !== 'off',
    defaultReasoningLevel: async () => 'high',
  })
  // The body is spread after the default instruction, so a case can replace it.
  const ask = async (path: string, body: object, project = 'p') => {
    const url = `/projects/${project}/canvas/${path}/generate`
    const reply = await server.inject({ method: 'POST', url, payload: { instruction: 'Write', ...body } })
    return [reply.statusCode, reply.json()] as unknown
  }
  return { ask, requests }
}

test('texts, documents and tables are written from the copy that the person sees', async () => {
  const { ask, requests } = open('Calm waves')
  const referenceSource = { boardId: 'b', nodeId: 'text' }
  expect(await ask('text', { referenceSource })).toEqual([200, { text: 'Calm waves', model: ref }])
  // "Calm" comes only from the referenced node, so finding it in the message shows that the
  // reference was read.
  expect(requests[0]).toMatchObject({
    reasoningLevel: 'off',
    messages: [{ text: expect.stringContaining('Calm') }],
  })
  expect(await ask('documents/d', { revision: '1', model: agentRef, nativeReasoningLevel: 'deep' })).toEqual([
    200,
    { status: 'complete', markdown: 'Calm waves', model: agentRef, revision: '1' },
  ])
  const revised = open(JSON.stringify(table))
  expect(await revised.ask('tables/t', { revision: '1' })).toEqual([
    200,
    { status: 'complete', table, model: ref, revision: '1' },
  ])
})

test('a model may write for longer than any time limit', async () => {
  // Any time limit made with `AbortSignal.timeout` would now be over at once. Had the code set
  // one, the model would see an aborted signal and answer nothing.
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort())
  // Registered before the first check, so the real function returns even if the test fails.
  onTestFinished(() => limit.mockRestore())
  const { ask } = open('Calm waves')
  expect(await ask('text', {})).toMatchObject([200, { text: 'Calm waves' }])
  expect(await ask('documents/d', { revision: '1' })).toMatchObject([200, { status: 'complete' }])
  expect(await open(JSON.stringify(table)).ask('tables/t', { revision: '1' })).toMatchObject([
    200,
    { status: 'complete' },
  ])
})

// The canvas content has revision "1", so "0" is out of date. The last row has 32,000 characters
// of instruction plus 18 for the JSON around it, just over the body limit of 32,000 bytes.
test.each<[path: string, body: object, status: number, error: string]>([
  ['documents/none', { revision: '1' }, 404, 'Document not found'],
  ['documents/d', { revision: '0' }, 409, 'The document changed. Retry with the latest version.'],
  ['tables/t', { revision: '0' }, 409, 'The table changed. Retry with the latest version.'],
  [
    'text',
    { model: { provider: 'off', id: 'writer' } },
    409,
    'The selected provider is disabled. Enable it in',
  ],
  ['text', { model: { provider: 'acme', id: 'none' } }, 409, 'The selected language model is not available'],
  ['text', { nativeReasoningLevel: 'deep' }, 400, 'Native reasoning is only available for coding agents'],
  [
    'text',
    { reasoningLevel: 'high' },
    400,
    'The selected language model does not support this reasoning level',
  ],
  [
    'text',
    { reasoningLevel: 'high', model: agentRef },
    400,
    "Use nativeReasoningLevel for a coding agent's model",
  ],
  ['text', { referenceSource: { boardId: 'b', nodeId: 'image' } }, 400, 'Not a text node'],
  ['text', { instruction: 'x'.repeat(32_000) }, 413, ''],
])('%s with %j is refused before a model is asked', async (path, body, status, error) => {
  const { ask, requests } = open('')
  // The size is refused while the body is read, so only the status matters for 413.
  const refusal =
    status === 413 ? expect.anything() : expect.objectContaining({ error: expect.stringContaining(error) })
  expect(await ask(path, body)).toEqual([status, refusal])
  expect(requests).toEqual([])
})

test('a missing model and an empty answer are told', async () => {
  expect(await open('').ask('text', {})).toEqual([502, { error: 'The language model returned no text' }])
  expect(await open('', { models: [] }).ask('text', {})).toEqual([
    409,
    expect.objectContaining({ code: 'no_text_model' }),
  ])
  // The project is looked up before anything is written: the answer is 404, not the 502 of an
  // empty text.
  expect(await open('').ask('text', {}, 'none')).toEqual([404, { error: 'Project not found' }])
})
