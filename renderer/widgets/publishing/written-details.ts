import type { GameMetadata } from '#shared/publish/published-game.ts'
import { onProjectRemoved } from '../../client/project-changes.ts'
import { readStored, writeStored } from '../../local-storage.ts'

// What the person wrote about a game and hasn't published. They close the dialog to look at the game.

function keyOf(projectId: string) {
  return `brivalto:publish-details:${projectId}`
}

export function writtenDetails(projectId: string) {
  return JSON.parse(readStored(keyOf(projectId)) ?? '{}') as Partial<GameMetadata>
}

export function keepDetails(projectId: string, details: Partial<GameMetadata>) {
  writeStored(keyOf(projectId), JSON.stringify({ ...writtenDetails(projectId), ...details }))
}

export function forgetDetails(projectId: string) {
  writeStored(keyOf(projectId), undefined)
}

onProjectRemoved(forgetDetails)
