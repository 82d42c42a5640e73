import type { ModelRef } from '#shared/models/model-ref.ts'

type ServedModel = ModelRef & { baseUrl: string }

/** Models of which their server has shown what their entry doesn't tell, until the service ends. */
class ModelNotes {
  #noted = new WeakMap<object, Set<string>>()

  has(runtime: object, model: ServedModel): boolean {
    return this.#noted.get(runtime)?.has(keyOf(model)) ?? false
  }

  add(runtime: object, model: ServedModel) {
    const models = this.#noted.get(runtime) ?? new Set()
    this.#noted.set(runtime, models.add(keyOf(model)))
  }

  delete(runtime: object, model: ServedModel) {
    this.#noted.get(runtime)?.delete(keyOf(model))
  }
}

/** Models that have refused an image, although their entries say that they see them. */
export const refusedImages = new ModelNotes()
/** Models whose server doesn't name the context window. */
export const unnamedWindows = new ModelNotes()

function keyOf({ provider, id, baseUrl }: ServedModel) {
  return JSON.stringify([provider, id, baseUrl])
}
