import { asList, asRecord } from '#shared/core/record.ts'

const TIME_LIMIT = 3000

/**
 * The context window, in tokens, that a model server has given a model: mostly less than the model could take. `undefined`
 * when the server doesn't say. The first question is enough for llama.cpp, vLLM and SGLang.
 */
export async function servedWindow(
  { baseUrl, id }: { baseUrl: string; id: string },
  request: typeof fetch,
  signal: AbortSignal,
): Promise<number | undefined> {
  const root = baseUrl.replace(/\/+$/, '').replace(/\/v1$/, '')
  const read = async (path: string) => {
    const limit = AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT)])
    const response = await request(root + path, { signal: limit })
    return asRecord(await response.json().catch(() => undefined))
  }

  const listed = records((await read('/v1/models')).data)
  const model = listed.length === 1 ? listed[0] : listed.find((each) => each.id === id)
  const named = tokens(asRecord(model?.meta).n_ctx) ?? tokens(model?.max_model_len)
  if (named) return named

  const { models: running } = await read('/api/ps')
  if (Array.isArray(running)) {
    const window = ollamaWindow(running, id)
    if (window) return window
    // Ollama decides on a window when it loads the model, which the next message would make it do anyway.
    await (
      await request(`${root}/api/generate`, { method: 'POST', body: JSON.stringify({ model: id }), signal })
    ).text()
    return ollamaWindow((await read('/api/ps')).models, id)
  }
  return (
    studioWindow((await read('/api/v1/models')).models, id) ??
    tokens(
      records((await read('/api/v0/models')).data).find((each) => each.id === id)?.loaded_context_length,
    ) ??
    // A llama.cpp that serves several models
    tokens(asRecord((await read(`/props?model=${encodeURIComponent(id)}`)).default_generation_settings).n_ctx)
  )
}

function ollamaWindow(running: unknown, id: string) {
  const model = records(running).find(({ model: name }) => name === id || name === `${id}:latest`)
  return tokens(model?.context_length)
}

function studioWindow(models: unknown, id: string) {
  const instances = records(models).flatMap(({ key, loaded_instances: loaded }) =>
    records(loaded).map((instance) => ({ key, id: instance.id, config: asRecord(instance.config) })),
  )
  const instance = instances.find((each) => each.id === id) ?? instances.find(({ key }) => key === id)
  return tokens(instance?.config.context_length)
}

function records(value: unknown) {
  return asList(value).map(asRecord)
}

function tokens(value: unknown): number | undefined {
  return typeof value === 'number' && value > 0 ? value : undefined
}
