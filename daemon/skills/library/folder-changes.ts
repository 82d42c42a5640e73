import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { SKILL_STAGING_PREFIX } from '#shared/projects/project-layout.ts'
import { isSkillName } from '#shared/skills/skill-files.ts'
import { moveEntry } from '../../core/files/held-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus, isRealFolder } from '../../core/files/real-folder.ts'

/** In a staging folder, the Skills that a change replaces or moves away. They are kept until it is complete. */
const REPLACED_FOLDER = 'old'

/** The folder moves of one change. They stay within a root, and so on one file system, and can all be undone. */
export class SkillFolderChanges {
  #staged: string[] = []
  #moves: { from: string; to: string }[] = []

  /** Makes a folder inside a root that listings pass over. */
  async stage(root: string): Promise<string> {
    const folder = await mkdtemp(join(root, SKILL_STAGING_PREFIX))
    this.#staged.push(folder)
    return folder
  }

  /** Where a change puts a Skill aside that must not be lost: if the service is killed, `restoreStaged` finds it here. */
  async stageReplaced(root: string): Promise<string> {
    const folder = join(await this.stage(root), REPLACED_FOLDER)
    await mkdir(folder)
    return folder
  }

  async move(from: string, to: string): Promise<void> {
    await moveEntry(from, to)
    this.#moves.push({ from, to })
  }

  async restore(): Promise<void> {
    for (const { from, to } of this.#moves.toReversed()) await moveEntry(to, from)
  }

  async cleanup(): Promise<void> {
    await Promise.all(this.#staged.map((folder) => rm(folder, { recursive: true, force: true })))
  }
}

/**
 * Clears away what a killed service left of its changes. A Skill that was being replaced or moved goes back to its place
 * if nothing has taken it.
 */
export async function restoreStaged(root: string): Promise<void> {
  for (const entry of await readdir(root, { withFileTypes: true }).catch(ifMissing([]))) {
    if (!entry.isDirectory() || !entry.name.startsWith(SKILL_STAGING_PREFIX)) continue
    const staging = join(root, entry.name)
    const replaced = join(staging, REPLACED_FOLDER)
    // A project from elsewhere could hold a link here, to folders that aren't ours to move.
    const names = (await isRealFolder(replaced)) ? await readdir(replaced) : []
    for (const name of names.filter(isSkillName)) {
      const isFree = (await entryStatus(join(root, name))) === undefined
      if (isFree && (await isRealFolder(join(replaced, name))))
        await moveEntry(join(replaced, name), join(root, name))
    }
    await rm(staging, { recursive: true, force: true })
  }
}
