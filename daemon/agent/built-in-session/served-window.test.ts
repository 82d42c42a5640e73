import { expect, test } from 'vitest'
import { servedWindow } from './served-window.ts'

const listed = (entry: object = {}) => ({ data: [{ id: 'small', ...entry }, { id: 'other' }] })
const loaded = { models: [{ model: 'small:latest', context_length: 4096 }] }

/** An order that isn't answered here fails. */
test.each<{
  server: string
  id?: string
  answers: Record<string, object | object[]>
  window: number | undefined
}>([
  {
    server: 'llama.cpp',
    answers: {
      '/v1/models': { data: [{ id: 'small.gguf', meta: { n_ctx: 32_768, n_ctx_train: 131_072 } }] },
    },
    window: 32_768,
  },
  {
    server: 'llama.cpp with several models',
    answers: {
      '/v1/models': listed(),
      '/props?model=small': { default_generation_settings: { n_ctx: 8192 } },
    },
    window: 8192,
  },
  { server: 'vLLM', answers: { '/v1/models': listed({ max_model_len: 40_960 }) }, window: 40_960 },
  { server: 'Ollama', answers: { '/v1/models': listed(), '/api/ps': loaded }, window: 4096 },
  {
    server: 'Ollama before it has loaded the model',
    answers: { '/v1/models': listed(), '/api/ps': [{ models: [] }, loaded], '/api/generate': {} },
    window: 4096,
  },
  {
    server: 'llama.cpp that still loads the model',
    answers: { '/props?model=small': { error: { code: 503, message: 'Loading model' } } },
    window: 0,
  },
  {
    server: 'Ollama, whose model is in the cloud,',
    id: 'small:120b-cloud',
    answers: { '/v1/models': listed(), '/api/ps': { models: [] } },
    window: undefined,
  },
  {
    server: 'KoboldCpp',
    answers: {
      '/v1/models': listed(),
      '/api/ps': { models: [{ model: 'koboldcpp:latest' }] },
      '/api/extra/true_max_context_length': { value: 8192 },
    },
    window: 8192,
  },
  {
    server: 'LM Studio before it has loaded the model',
    answers: {
      '/v1/models': listed(),
      '/api/v1/models': { models: [{ key: 'small', loaded_instances: [] }] },
    },
    window: 0,
  },
  {
    server: 'LM Studio',
    answers: {
      '/v1/models': listed(),
      '/api/v1/models': {
        models: [
          { key: 'other', loaded_instances: [{ id: 'other', config: { context_length: 1 } }] },
          { key: 'small', loaded_instances: [{ id: 'small:2', config: { context_length: 8192 } }] },
        ],
      },
    },
    window: 8192,
  },
  {
    server: 'an older LM Studio',
    answers: {
      '/v1/models': listed(),
      '/api/v0/models': { data: [{ id: 'small', loaded_context_length: 4096, max_context_length: 8192 }] },
    },
    window: 4096,
  },
  { server: 'a relay', answers: { '/v1/models': listed() }, window: undefined },
])('$server gives a window of $window', async ({ id = 'small', answers, window }) => {
  const request: typeof fetch = async (url, init) => {
    const answer = answers[(url as string).replace('http://here', '')]
    if (init?.method === 'POST' && !answer) throw new Error('Unexpected order')
    return Response.json(
      (Array.isArray(answer) ? answer.shift() : answer) ?? { error: 'Unexpected endpoint' },
    )
  }
  const model = { baseUrl: 'http://here/v1/', id }
  expect(await servedWindow(model, request, new AbortController().signal)).toBe(window)
})
