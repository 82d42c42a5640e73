import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import { saveInputMap } from '../../../client/requests/preview.ts'
import { readStored, writeStored } from '../../../local-storage.ts'

function inputMapStorageKey(projectId: string) {
  return `brivalto:input-map:${projectId}`
}

/** The id of the gamepad map that the person chose for a project. */
export function readStoredInputMap(projectId: string): string | undefined {
  return readStored(inputMapStorageKey(projectId))
}

export function storeInputMap(projectId: string, id: string | undefined) {
  writeStored(inputMapStorageKey(projectId), id)
}

let lastSave: Promise<unknown> = Promise.resolve()

/** Serialized, so that clearing a map can't overtake the next save. */
export function queueInputMapSave(projectId: string, map: GamepadKeyMap | null) {
  const save = () => saveInputMap(projectId, map)
  lastSave = lastSave.then(save).catch(() => undefined) // the game can be played without a gamepad
}
