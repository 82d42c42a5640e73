import { generateKeyPairSync } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../daemon/core/files/atomic-file.ts'
import {
  PREPARED_INDEX,
  preinstalledSkillFile,
  type PreinstalledSkillsLock,
} from '../daemon/skills/preinstalled/prepared-skills.ts'
import { packSkill, signSkill } from './skill-releases.ts'

// Run by `preinstalled-skills.mjs` with the sources' folder, the prepared one and the sources' state.

const KEY = 'prepared'
/** Nothing is downloaded from here; a release record always names an address. */
const ADDRESS = 'https://brivalto.example/skills'

/**
 * Packs the Skills that come with the application: `sources` holds a folder for each collection. They are signed with a
 * key that is made for this and forgotten, so nothing else can ever pass for them.
 */
export async function prepareSkills(sources: string, prepared: string, state: string): Promise<void> {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const der = publicKey.export({ type: 'spki', format: 'der' })
  const skills: PreinstalledSkillsLock['skills'] = []
  for (const collection of await folders(sources)) {
    for (const name of await folders(join(sources, collection))) {
      const packed = await packSkill(join(sources, collection, name))
      const file = preinstalledSkillFile(packed)
      await writeFileAtomic(join(prepared, file), packed.archive, { mode: 0o644 })
      skills.push({
        collection,
        release: signSkill(packed, { url: `${ADDRESS}/${file}`, key: privateKey, id: KEY }),
      })
    }
  }
  const keys = { [KEY]: { publicKey: der.toString('base64'), publishers: '*' as const } }
  const lock: PreinstalledSkillsLock & { state: string } = { version: 1, state, keys, skills }
  // Last, so that a service never meets a list without its archives.
  await writeFileAtomic(join(prepared, PREPARED_INDEX), `${JSON.stringify(lock, null, 2)}\n`, { mode: 0o644 })
  const current = new Set([PREPARED_INDEX, ...skills.map(({ release }) => preinstalledSkillFile(release))])
  for (const file of await readdir(prepared))
    if (file.endsWith('.zip') && !current.has(file)) await rm(join(prepared, file), { force: true })
}

async function folders(parent: string) {
  const entries = await readdir(parent, { withFileTypes: true })
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)
    .sort()
}

if (import.meta.main) {
  const [sources, prepared, state] = process.argv.slice(2)
  await prepareSkills(sources!, prepared!, state!)
}
