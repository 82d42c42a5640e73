import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const SOURCES = join(root, 'resources', 'skills')
const PREPARED = join(root, '.runtime', 'preinstalled-plugins', 'skills')

/**
 * Packs the Skills that come with the application when a source has changed. Without them the service still works, so a
 * failure is only told.
 */
export function preparePreinstalledSkills() {
  const state = sourceState()
  if (preparedState() === state) return
  const script = join(import.meta.dirname, 'prepare-skills.ts')
  const { status } = spawnSync(process.execPath, [script, SOURCES, PREPARED, state], {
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

function sourceState() {
  const state = createHash('sha256')
  for (const name of readdirSync(SOURCES, { recursive: true }).toSorted()) {
    const { size, mtimeMs } = statSync(join(SOURCES, name))
    state.update(`${name} ${size} ${mtimeMs}\n`)
  }
  return state.digest('hex').slice(0, 16)
}
