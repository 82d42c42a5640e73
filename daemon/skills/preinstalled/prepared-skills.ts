/*
 * Describes the folder of prepared Skills: an index, and a ZIP for each release it lists. A reader
 * checks the parsed index with isPreinstalledSkillsLock, then passes a release and the index's
 * keys to readPreparedArchive, which returns the bytes in the form of a download.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { SkillName } from '#shared/skills/api.ts'
import type { ReleaseKeys } from '../../plugins/market/releases/release-keys.ts'
import type { SkillDownload } from '../installing/fetched-skills.ts'
import { SKILL_RELEASE_KEYS, SkillRelease, verifySkillRelease } from '../market/skill-releases.ts'

/** The file that lists the prepared folder's Skills. */
export const PREPARED_INDEX = 'index.json'

const PreparedSkill = Type.Object({ collection: SkillName, release: SkillRelease })
export type PreparedSkill = Type.Static<typeof PreparedSkill>

const PreinstalledSkillsLock = Type.Object({
  version: Type.Literal(1),
  skills: Type.Array(PreparedSkill),
  /** Made for this folder, and good for nothing else: their private halves were thrown away. */
  keys: Type.Optional(
    Type.Record(Type.String(), Type.Object({ publicKey: Type.String(), publishers: Type.Literal('*') })),
  ),
})
export type PreinstalledSkillsLock = Type.Static<typeof PreinstalledSkillsLock>
const checkLock = jsonCheck(PreinstalledSkillsLock)

/**
 * Names must be unique because receipts are kept by name. Two entries for paint give a set of one
 * against a list of two, so the index is refused; an empty list passes.
 */
export function isPreinstalledSkillsLock(value: unknown): value is PreinstalledSkillsLock {
  const skills = checkLock(value).value?.skills
  return skills !== undefined && new Set(skills.map(({ release }) => release.name)).size === skills.length
}

export function preinstalledSkillFile({ name, version }: Pick<SkillRelease, 'name' | 'version'>): string {
  return `${name}-${version}.zip`
}

export async function readPreparedArchive(
  folder: string,
  release: SkillRelease,
  keys: ReleaseKeys = {},
): Promise<SkillDownload> {
  const { name, version, size, sha256 } = release
  const archive = await readFile(join(folder, preinstalledSkillFile(release)))
  const isWhole = archive.length === size && createHash('sha256').update(archive).digest('hex') === sha256
  // The built-in keys are spread last, so an index key with the same id can't replace one of them.
  if (!isWhole || !verifySkillRelease(release, { ...keys, ...SKILL_RELEASE_KEYS }))
    throw new Error(`${name}'s archive failed its check`)
  return { name, version, archive }
}
