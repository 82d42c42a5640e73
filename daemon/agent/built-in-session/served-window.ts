import { asList, asRecord } from '#shared/core/record.ts'

const TIME_LIMIT = 3000
/** Ollama itself gives up loading a model then. */
const LOAD_TIME_LIMIT = 5 * 60_000

/**
 * The context window, in tokens, that a model server has given a model: mostly less than the model could take. 0 while
 * the model isn't loaded, `undefined` when the server never says. The first question is enough for llama.cpp, vLLM and
 * SGLang.
 */
export async function servedWindow(
  { baseUrl, id }: { baseUrl: string; id: string },
  request: typeof fetch,
  signal: AbortSignal,
): Promise<number | undefined> {
  const root = baseUrl.replace(/\/+$/, '').replace(/\/v1$/, '')
  const within = (time: number) => AbortSignal.any([signal, AbortSignal.timeout(time)])
  const read = async (path: string) => {
    const response = await request(root + path, { signal: within(TIME_LIMIT) })
    return asRecord(await response.json().catch(() => undefined))
  }

  const listed = records((await read('/v1/models')).data)
  const model = listed.length === 1 ? listed[0] : listed.find((each) => each.id === id)
  const named = tokens(asRecord(model?.meta).n_ctx) ?? tokens(model?.max_model_len)
  if (named) return named

  const { models: running } = await read('/api/ps')
  if (Array.isArray(running)) {
    const loaded = ollamaModel(running, id)
    const window =
      tokens(loaded?.context_length) ?? tokens((await read('/api/extra/true_max_context_length')).value) // KoboldCpp
    if (window || loaded || /[:-]cloud$/.test(id)) return window
    // Ollama decides on a window when it loads the model, which the next message would make it do anyway.
    const load = { method: 'POST', body: JSON.stringify({ model: id }), signal: within(LOAD_TIME_LIMIT) }
    await (await request(`${root}/api/generate`, load)).text()
    return tokens(ollamaModel((await read('/api/ps')).models, id)?.context_length) ?? 0
  }
  const { models: studio } = await read('/api/v1/models')
  if (Array.isArray(studio)) return studioWindow(studio, id) ?? 0
  const older = records((await read('/api/v0/models')).data).find((each) => each.id === id)
  if (older?.max_context_length) return tokens(older.loaded_context_length) ?? 0
  // A llama.cpp that serves several models
  const props = await read(`/props?model=${encodeURIComponent(id)}`)
  if (asRecord(props.error).code === 503) return 0 // any llama.cpp, while it loads the model
  const { n_ctx: window } = asRecord(props.default_generation_settings)
  return typeof window === 'number' ? window : undefined
}

function ollamaModel(running: unknown, id: string) {
  return records(running).find(({ model: name }) => name === id || name === `${id}:latest`)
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
