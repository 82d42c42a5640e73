import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'

const SKILL = 'plugin-creator'

/** Relative paths and contents of a skill's files. */
export type SkillFiles = Record<string, string>

/** The built-in agent's own folder, with the skill that agents follow to make plugins. */
export class AgentFolder {
  readonly path: string
  readonly #loadSkill: () => Promise<SkillFiles>
  readonly #preparations = new KeyedQueue()
  #skill?: SkillFiles

  constructor(path: string, pluginCreatorSkill: () => Promise<SkillFiles>) {
    this.path = path
    this.#loadSkill = pluginCreatorSkill
  }

  /** Updates the folder for this release. Files that are already current aren't rewritten. */
  async prepare(): Promise<void> {
    await this.#preparations.run(this.path, async () => {
      await mkdir(this.path, { recursive: true })
      const files = (this.#skill ??= await this.#loadSkill())
      const folder = join(this.path, 'skills', SKILL)
      for (const [path, text] of Object.entries(files)) await writeChanged(join(folder, path), text)
      await removeStaleReferences(folder, files)
    })
  }
}

async function writeChanged(path: string, text: string) {
  const present = await readFile(path, 'utf8').catch(ifMissing(undefined))
  if (present !== text) await writeFileAtomic(path, text)
}

/** Removes reference files left by an earlier release. */
async function removeStaleReferences(folder: string, files: SkillFiles) {
  const names = await readdir(join(folder, 'references')).catch(ifMissing([]))
  const stale = names.filter((name) => !Object.hasOwn(files, `references/${name}`))
  await Promise.all(
    stale.map((name) => rm(join(folder, 'references', name), { recursive: true, force: true })),
  )
}
