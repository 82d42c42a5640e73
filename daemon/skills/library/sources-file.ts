import { readFile } from 'node:fs/promises'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import type { SkillSource } from '#shared/skills/api.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { SkillLibraryError, type SkillPlace } from './places.ts'

/** Where an installed Skill came from. Keys that this version doesn't know survive a change of the file. */
const SkillRecord = Type.Object({
  source: Type.Unsafe<SkillSource>(Type.Object({ type: Type.String() })),
  collection: Type.Optional(Type.String()),
  installedAt: Type.String(),
  /** `folderHash` right after the install; only for Skills from the market. */
  hash: Type.Optional(Type.String()),
})
export type SkillRecord = Type.Static<typeof SkillRecord>

const Records = Type.Record(Type.String(), SkillRecord)
export type SkillRecords = Type.Static<typeof Records>

const SourcesFile = Type.Object({
  version: Type.Literal(1),
  global: Records,
  /** By the project folder's real path. */
  projects: Type.Record(Type.String(), Records),
})
export type SourcesFile = Type.Static<typeof SourcesFile>
const checkSources = jsonCheck(SourcesFile)

export async function readSources(path: string): Promise<SourcesFile> {
  const text = await readFile(path, 'utf8').catch((error: unknown) => {
    if (!isMissing(error)) throw error
  })
  if (text === undefined) return { version: 1, global: {}, projects: {} }
  const json = parseJson(text)
  const { version = 1 } = asRecord(json)
  if (version !== 1) throw new SkillLibraryError("The Skills' sources were written by a newer Brivalto.", 409)
  const { value } = checkSources(json)
  if (!value) throw new SkillLibraryError("The Skills' sources file can't be read.", 409)
  return value
}

export async function writeSources(path: string, file: SourcesFile): Promise<void> {
  const used = Object.entries(file.projects).filter(([, records]) => Object.keys(records).length > 0)
  const projects = Object.fromEntries(used)
  await writeFileAtomic(path, `${JSON.stringify({ ...file, projects }, null, 2)}\n`)
}

/** The records of a place, to read and to change. */
export function recordsOf(file: SourcesFile, place: SkillPlace): SkillRecords {
  if (place.scope === 'global') return file.global
  return (file.projects[place.folder] ??= {})
}
