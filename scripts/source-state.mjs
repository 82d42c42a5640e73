import { hash } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')

/**
 * A hash of names, sizes and times, to tell whether something must be built again. Comparing with the build's time would
 * miss a restored file, whose time is old. Paths are from the root; of the folders, only what `isSource` accepts counts.
 */
export function sourceState({ folders, files = [], isSource = () => true }) {
  const states = [...files, ...folders.flatMap(filesBelow).filter(isSource)].map((path) => {
    const { size, mtimeMs } = statSync(`${root}/${path}`) // `join` would take as long as the look itself
    return `${path} ${size} ${mtimeMs}`
  })
  return hash('sha256', states.sort().join('\n')).slice(0, 16)
}

/** Node's own recursion looks up each file once more, which takes as long as all the rest. */
function filesBelow(folder) {
  return readdirSync(`${root}/${folder}`, { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`
    return entry.isDirectory() ? filesBelow(path) : [path]
  })
}
