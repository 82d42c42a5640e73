import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sourceState } from './source-state.mjs'

const root = join(import.meta.dirname, '..')
const SOURCES = 'resources/skills'
const PREPARED = join(root, '.runtime', 'preinstalled-plugins', 'skills')

/**
 * Packs the Skills that come with the application when a source has changed. Without them the service still works, so a
 * failure is only told.
 */
export function preparePreinstalledSkills() {
  const state = sourceState({ folders: [SOURCES] })
  if (preparedState() === state) return
  const script = join(import.meta.dirname, 'prepare-skills.ts')
  const { status } = spawnSync(process.execPath, [script, join(root, SOURCES), PREPARED, state], {
    stdio: ['ignore', 2, 2],
  })
  if (status !== 0) console.error('The Skills that come with the application could not be prepared.')
}

function preparedState() {
  try {
    return JSON.parse(readFileSync(join(PREPARED, 'index.json'), 'utf8')).state
  } catch {
    return undefined // not prepared yet
  }
}
