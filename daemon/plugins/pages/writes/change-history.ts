import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import type { PluginAction, PluginChangeEntry } from '#shared/plugins/pages/files-api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { writeFileAtomic } from '../../../core/files/atomic-file.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { SettingsFileError } from '../../../core/settings/settings-file.ts'

const HISTORY_FILE = 'plugin-changes.json'

/** A change that is about to run, or that ran and isn't recorded yet. */
export interface PendingNote extends PluginAction {
  id: string
  before: string
  at: string
  failed?: string
}

export interface ChangeHistory {
  /** Oldest first. */
  changes: PluginChangeEntry[]
  pending?: PendingNote
}

/** Throws for a damaged file, so that it is never written over and the snapshots that it names are never pruned. */
export async function readHistory(project: ProjectRecord): Promise<ChangeHistory> {
  const text = await readFile(join(project.storagePath, HISTORY_FILE), 'utf8').catch(ifMissing('{}'))
  const stored = parseJson(text)
  if (!isRecord(stored))
    throw new SettingsFileError(
      `The project's plugin changes cannot be read. Fix or remove ${HISTORY_FILE} in its storage folder.`,
    )
  const { changes, pending } = stored
  return {
    changes: Array.isArray(changes) ? changes.filter(isEntry) : [],
    ...(isNote(pending) && { pending }),
  }
}

/** The caller holds the workspace, so writes never overlap. */
export async function writeHistory(project: ProjectRecord, { changes, pending }: ChangeHistory) {
  const text = JSON.stringify({ version: 1, changes, pending }, null, 2)
  await writeFileAtomic(join(project.storagePath, HISTORY_FILE), `${text}\n`)
}

/** Goes by the entry's own time, since its first snapshot can be much older. A time that doesn't parse is never earlier. */
export function madeBefore({ at }: PluginChangeEntry, time: number | undefined): boolean {
  return time !== undefined && Date.parse(at) < time
}

function isNote(value: unknown): value is PendingNote {
  const { id, before } = asRecord(value)
  return typeof id === 'string' && typeof before === 'string'
}

function isEntry(value: unknown): value is PluginChangeEntry {
  const { after, changed } = asRecord(value)
  return isNote(value) && typeof after === 'string' && Array.isArray(changed)
}
