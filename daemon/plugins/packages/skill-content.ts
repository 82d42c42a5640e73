/*
 * Finds and reads the file of a Skill that a plugin lists. Callers get `undefined` when there is
 * nothing to show, a dedicated error when the content is too large, and any other failure as it
 * came.
 */
import { lstat } from 'node:fs/promises'
import { posix, resolve } from 'node:path'
import { sizeText } from '#shared/core/limit-text.ts'
import { PLUGIN_SKILL_CONTENT_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { FileTooLargeError, NotAFileError, readFileBounded } from '../../core/files/bounded-read.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { ifMissing, isMissing } from '../../core/files/if-missing.ts'

/** A Skill's `id` is the path of its file in the package, without "./": "skills/level-design/SKILL.md". */
interface PluginWithSkills {
  skills: readonly { id: string }[]
}

export class PluginSkillContentError extends Error {
  /**
   * The HTTP status for content that is too large.
   */
  readonly statusCode = 413

  constructor() {
    super(`Skill content is larger than ${sizeText(PLUGIN_SKILL_CONTENT_MAX_BYTES)}`)
  }
}

/** `undefined` unless the plugin lists the Skill and its file is a regular one inside the package. */
export async function resolvePluginSkillFile(
  plugin: PluginWithSkills,
  skillId: string,
  root: string,
): Promise<string | undefined> {
  // The id must equal a listed one exactly, so another spelling of the same path finds nothing.
  if (posix.basename(skillId) !== 'SKILL.md' || !plugin.skills.some(({ id }) => id === skillId))
    return undefined
  const path = resolve(root, skillId)
  // A listed id may still contain "..": "../x/SKILL.md" resolves outside the root.
  if (!isInside(path, root)) return undefined
  const status = await lstat(path).catch(ifMissing(undefined))
  return status?.isFile() ? path : undefined
}

export async function readPluginSkillContent(
  plugin: PluginWithSkills,
  skillId: string,
  root: string,
): Promise<string | undefined> {
  const path = await resolvePluginSkillFile(plugin, skillId, root)
  if (!path) return undefined
  try {
    return (await readFileBounded(path, PLUGIN_SKILL_CONTENT_MAX_BYTES, { followLinks: false })).toString()
  } catch (error) {
    if (error instanceof FileTooLargeError) throw new PluginSkillContentError()
    // The file can vanish or be swapped for a link between the check and the read. Both then count
    // as no Skill, just as if the check had seen them.
    const hasBecomeLink = (error as NodeJS.ErrnoException).code === 'ELOOP'
    if (isMissing(error) || hasBecomeLink || error instanceof NotAFileError) return undefined
    throw error
  }
}
