import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { GameMetadata } from '#shared/publish/published-game.ts'
import { onProjectRemoved } from '../../client/project-changes.ts'
import { readStored, writeStored } from '../../local-storage.ts'

// What the person wrote about a game and hasn't published. They close the dialog to look at the game.

type Project = Pick<ProjectRecord, 'id' | 'publication'>

/** Nothing once the game was published, edited or unpublished since, in whichever window. */
export function writtenDetails({ id, publication }: Project): Partial<GameMetadata> {
  const { since, ...details } = JSON.parse(readStored(keyOf(id)) ?? '{}') as StoredDetails
  return since === versionOf(publication) ? details : {}
}

export function keepDetails(project: Project, details: Partial<GameMetadata>) {
  const since = versionOf(project.publication)
  const stored: StoredDetails = { ...writtenDetails(project), ...details, since }
  writeStored(keyOf(project.id), JSON.stringify(stored))
}

interface StoredDetails extends Partial<GameMetadata> {
  since?: string
}

function versionOf(publication: Project['publication']) {
  return publication && [publication.deploymentId, publication.title, publication.description].join('\n')
}

function keyOf(projectId: string) {
  return `brivalto:publish-details:${projectId}`
}

onProjectRemoved((projectId) => writeStored(keyOf(projectId), undefined))
