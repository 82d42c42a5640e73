import Type from 'typebox'
import { ownEntry } from '#shared/core/record.ts'
import { SkillName } from '#shared/skills/api.ts'
import { isSignedBy, type ReleaseKeys } from '../../plugins/market/releases/release-keys.ts'

/**
 * The key of the default Skills market, a setting of the build. Apart from the plugin market's, so that neither can sign
 * for the other.
 */
export const SKILL_RELEASE_KEYS: ReleaseKeys = {}

/** What a signature vouches for: the archive of one version of a Skill. */
export const SkillRelease = Type.Object({
  name: SkillName,
  /** A hash of the contents. */
  version: Type.String({ pattern: '^[0-9a-f]{16}$' }),
  url: Type.String({ pattern: '^https://', maxLength: 2048 }),
  size: Type.Integer({ minimum: 1 }),
  sha256: Type.String({ pattern: '^[0-9a-f]{64}$' }),
  key: Type.String({ minLength: 1, maxLength: 64 }),
  signature: Type.String({ minLength: 1, maxLength: 200 }),
})
export type SkillRelease = Type.Static<typeof SkillRelease>

export function skillReleaseMessage({
  name,
  version,
  sha256,
}: Pick<SkillRelease, 'name' | 'version' | 'sha256'>): Buffer {
  return Buffer.from(['brivalto-skill-release:1', name, version, sha256].join('\n'))
}

/** Never fails. */
export function verifySkillRelease(release: SkillRelease, keys: ReleaseKeys): boolean {
  const key = ownEntry(keys, release.key)
  if (key?.publishers !== '*') return false
  return isSignedBy(key, skillReleaseMessage(release), release.signature)
}
