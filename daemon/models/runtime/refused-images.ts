import type { ModelRef } from '#shared/models/model-ref.ts'

const refused = new WeakMap<object, Set<string>>()

/** Whether the model has refused an image, although its entry says that it sees them. */
export function refusesImages(runtime: object, model: ModelRef): boolean {
  return refused.get(runtime)?.has(keyOf(model)) ?? false
}

export function noteRefusedImages(runtime: object, model: ModelRef) {
  const models = refused.get(runtime) ?? new Set()
  refused.set(runtime, models.add(keyOf(model)))
}

/** The next image is sent again: its server may have been started anew with what it lacked. */
export function forgetRefusedImages(runtime: object, model: ModelRef) {
  refused.get(runtime)?.delete(keyOf(model))
}

function keyOf({ provider, id }: ModelRef) {
  return JSON.stringify([provider, id])
}
