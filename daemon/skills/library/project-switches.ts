/*
 * Decides which of the Skills for every project a single project does without, and records a
 * person's choice in the project file. Two sources are combined: collections whose retired plugin
 * the project had switched off, and the explicit entries under `skills`, which win. Reading
 * tolerates a missing or invalid project file, whereas switching refuses an invalid one.
 */
import { ownEntry } from '#shared/core/record.ts'
import type { ProjectFile } from '#shared/projects/project-file.ts'
import { readProjectFile, writeProjectFile } from '../../projects/project-file.ts'
import { RETIRED_SKILL_PLUGINS } from '../retired-plugins.ts'
import { SkillLibraryError } from './places.ts'
import type { SkillRecords } from './sources-file.ts'

/** Reads the records of the Skills for every project; they are needed only for a retired plugin's switch. */
type ReadRecords = () => Promise<SkillRecords>

/** The Skills for every project that this project does without. None when its project file can't be read. */
export async function skillsOffIn(folder: string, readRecords: ReadRecords): Promise<Set<string>> {
  const current = await readProjectFile(folder).catch(() => undefined)
  // An unreadable file hides nothing: every Skill counts as on.
  if (!current?.ok) return new Set()
  const { skills = {} } = current.file
  const off = await offByRetiredPlugins(current.file, readRecords)
  // Explicit entries come last, so `art: true` brings back a Skill that a retired plugin's switch
  // had removed.
  for (const [name, on] of Object.entries(skills)) {
    if (on) off.delete(name)
    else off.add(name)
  }
  return off
}

/** False when there was nothing to change. */
export async function switchSkill(
  folder: string,
  { name, on, initialType }: { name: string; on: boolean; initialType: string },
  readRecords: ReadRecords,
): Promise<boolean> {
  const current = await readProjectFile(folder)
  // Without a project file nothing is off, so none is created just to say so.
  if (on && !current) return false
  if (current && !current.ok)
    throw new SkillLibraryError(`brivalto.json is invalid: ${current.issues.join('; ')}`, 409)
  // Turning on needs a written `true` only when a retired plugin's switch would otherwise keep the
  // Skill off.
  const isOverruling = on && current && (await offByRetiredPlugins(current.file, readRecords)).has(name)
  await writeProjectFile(
    folder,
    ({ skills, ...file }) => {
      const { [name]: _, ...others } = skills ?? {}
      // Off writes `art: false`; on normally just drops the entry, and `skills` itself goes once
      // it is empty.
      const changed = { ...others, ...((isOverruling || !on) && { [name]: on }) }
      return Object.keys(changed).length > 0 ? { ...file, skills: changed } : file
    },
    { type: initialType },
  )
  return true
}

async function offByRetiredPlugins({ plugins }: ProjectFile, readRecords: ReadRecords) {
  const collections = Array.from(RETIRED_SKILL_PLUGINS)
    .filter(([plugin]) => ownEntry(plugins, plugin) === false)
    .map(([, collection]) => collection)
  // Spares reading the records when no retired plugin is switched off.
  if (collections.length === 0) return new Set<string>()
  const records = Object.entries(await readRecords())
  return new Set(
    records
      .filter(([, { collection }]) => collection !== undefined && collections.includes(collection))
      .map(([name]) => name),
  )
}
