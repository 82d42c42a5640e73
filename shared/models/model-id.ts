// Kept apart from `model-ref.ts`, so that the 3D presets reach the page without TypeBox.
import { hasControlCharacter } from '#shared/core/control-characters.ts'

export const MAX_MODEL_ID_LENGTH = 200

/** Whether an id is valid for a new model. */
export function isModelId(id: string): boolean {
  return id.length <= MAX_MODEL_ID_LENGTH && /^\S+$/.test(id) && !hasControlCharacter(id)
}
